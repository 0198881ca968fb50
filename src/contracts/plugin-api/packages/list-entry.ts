/** One package as the host lists it. */
import type { PluginPackageAttestationStatus } from './admission.ts';
import type { PluginManifest } from './manifest.ts';

export interface PluginPackageEntry {
  readonly id: string;
  readonly builtin: boolean;
  /** With its texts resolved. Null when it cannot be read or is invalid. */
  readonly manifest: PluginManifest | null;
  /** Switched on, and not blocked. */
  readonly enabled: boolean;
  readonly hasReadme: boolean;
  /** "code-pending": its declarations are known, and its code has not been admitted yet. */
  readonly runtime: 'worker' | 'code-pending' | 'blocked';
  /** Why it is blocked, in the person's language. */
  readonly error?: string;
  /** Changes with what the package declares. */
  readonly declarationTag?: string;
  readonly installationTag?: string;
  /** What the person had decided about its permissions can't be read, and not all of it is decided anew. */
  readonly decisionsLost?: boolean;
  /** It could run agents, and the person has taken that right from it. Absent in the person's own list. */
  readonly agentsDenied?: boolean;
  /** Only once its code has been through admission. */
  readonly attestation?: PluginPackageAttestationStatus;
}
