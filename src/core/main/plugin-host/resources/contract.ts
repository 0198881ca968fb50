import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { PluginResourceStat } from '#contracts/plugin-api/resources/records.ts';
import type { PluginSpoolEntry } from '#contracts/plugin-api/resources/spool-entries.ts';
import type { PluginServiceRefLifetime, PluginServiceRefMode } from '#contracts/plugin-api/services/ref-delegation.ts';
import type { ReadControl } from '../../filesystem/reads/read-control.ts';

/** The signal of a plugin's call, and the check that throws once the call is no longer current. */
export type CallControl = ReadControl;

/** Gives back what was taken. A second call frees nothing. */
export type Release = () => void;

export interface PluginDelegationParties {
  readonly sourceInstallation: string;
  readonly receiverInstallation: string;
  /** The receiver's principal. */
  readonly receiverGeneration: string;
}

export interface PluginDelegation {
  /** The handle of the source. */
  readonly parent: string;
  readonly mode: PluginServiceRefMode;
  readonly lifetime: PluginServiceRefLifetime;
  /** Only this generation of the receiver may close the child. */
  readonly generation: string;
}

export interface PluginResourceRecord extends PluginRef {
  /** The installation id of the holder. */
  readonly pluginId: string;
  readonly kind: PluginResourceStat['kind'];
  /** The path of the bytes. */
  readonly spooled: string;
  readonly bytes: number;
  readonly digest: string;
  readonly name: string;
  readonly spoolEntry?: PluginSpoolEntry;
  /** The file is the task content store's: it is checked at every read, and never removed or passed on. */
  readonly borrowed?: true;
  /** A child shares its source's copy. */
  readonly delegation?: PluginDelegation;
}

export interface PluginResourceLabel {
  readonly mediaType: string;
  readonly name: string;
}

/** Who acts on files: a broker call's actor, or a window's call with a plugin's principal. */
export interface PluginFileActor {
  readonly pluginId: string;
  readonly installationId: string;
  readonly ownerId: string;
  /** Of the session; a window's call has none. */
  readonly generation?: string;
  readonly signal: AbortSignal;
  assertCurrent(): void;
}
