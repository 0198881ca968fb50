/** What the person sees of a plugin's permissions, and what comes of a decision. */
import type { PluginCapability } from './capabilities.ts';
import type { PluginManifest } from './manifest.ts';

export type PluginConsentDecision = 'grant' | 'deny';

export interface PluginPermissionRow {
  readonly capability: PluginCapability;
  readonly optional: boolean;
  /** The plugin runs, and its tier is served the capability. Only then can it be granted. */
  readonly available: boolean;
  /** The plugin may use it now. */
  readonly permitted: boolean;
  /** What was decided for this very package; null when nothing was. */
  readonly decision: PluginConsentDecision | null;
}

export type PluginPrivilegedDeclarations = Pick<PluginManifest, 'privateHttp' | 'nativeOperations' | 'nativeProfiles'>;

/** A decision sends `packageDigest` and `generation` back, and is stale when either has moved. */
export interface PluginPermissionFacts {
  readonly pluginId: string;
  readonly packageDigest: string;
  readonly generation: number;
  readonly rows: readonly PluginPermissionRow[];
  readonly privileged: PluginPrivilegedDeclarations | null;
  /** False while the journal can't be written: decisions then hold until the application ends. */
  readonly durable: boolean;
}

/** "unsaved": in force, but gone after a restart; the host has told the person so. */
export type PluginPermissionOutcome = 'saved' | 'unsaved' | 'cancelled' | 'stale' | 'unavailable';
