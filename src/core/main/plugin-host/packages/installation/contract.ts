/**
 * Every change of the installed set goes through `PluginInstallCoordinator` (`coordinator.ts`): in its `exclusive`
 * turn, `begin`, the work on the folders, and `commit` or `abort`.
 *
 * - `journal`: the record that is written before a folder moves, and what becomes of one after a crash
 * - `sources`: an archive or a folder as a checked candidate, and its room in the package cache
 * - `graph`: the installed set as updates are planned against it, and who takes part in one
 * - `release`: the plugins' say before the application itself is updated
 */
import type { PluginRetentionChoice } from '#contracts/shared/channels/plugins/plugins.ts';
import type { PluginUpdatePorts } from '../updates/contract.ts';
import type { PluginUpdateCandidate } from '../updates/rules/candidates.ts';
import type { PluginUpdateHandover } from '../updates/rules/handover.ts';
import type { UpdateImpact } from '../updates/rules/impact.ts';

export type PluginInstallKind = 'install' | 'update' | 'update-set' | 'uninstall' | 'rollback-set';

export interface PluginSetMember {
  readonly pluginId: string;
  readonly target: string;
  readonly staging: string;
  readonly retired: string;
}

/** Data that an uninstall moves aside. */
export interface KeptMove {
  readonly from: string;
  readonly to: string;
}

/** Digests are 64 hexadecimal digits, with or without "sha256:". */
interface RetentionRecord<Entry> {
  readonly installationId: string;
  readonly imagePath: string;
  readonly imageDigest: string;
  /** Exactly when the choice is "export". */
  readonly exportPath?: string | undefined;
  readonly entries: readonly (Entry & { readonly file: string; readonly key: string; readonly digest: string })[];
}

export interface SecretRetentionRecord extends RetentionRecord<object> {
  readonly pluginId: string;
  readonly machineFile: string;
  readonly choice: PluginRetentionChoice;
}

export interface BufferRetentionRecord extends RetentionRecord<{
  readonly collection: 'pluginDocuments' | 'pluginDocumentRetained';
}> {
  /** Absent counts as "retain". */
  readonly choice?: PluginRetentionChoice | undefined;
}

/** An operation that has begun and is not closed. It names every folder that it creates, moves or deletes. */
export interface PluginInstallRecord {
  readonly opId: string;
  readonly kind: PluginInstallKind;
  readonly pluginId: string;
  readonly target: string;
  readonly staging: string | null;
  readonly retired: string | null;
  /** What an uninstall deletes. */
  readonly owned: readonly string[];
  readonly kept?: readonly KeptMove[] | undefined;
  readonly secretRetention?: SecretRetentionRecord | undefined;
  readonly bufferRetention?: BufferRetentionRecord | undefined;
  readonly members?: readonly PluginSetMember[] | undefined;
  readonly startedAt: number;
}

export interface PluginInstallTombstone {
  readonly removedAt: number;
  readonly epoch: number;
}

export interface PluginInstallJournalDocument {
  readonly schemaVersion: number;
  readonly epoch: number;
  readonly open: readonly PluginInstallRecord[];
  /** By plugin id. */
  readonly tombstones: Readonly<Record<string, PluginInstallTombstone>>;
}

export type PluginJournalInput = Pick<PluginInstallRecord, 'kind' | 'pluginId' | 'target'> &
  Partial<Omit<PluginInstallRecord, 'opId' | 'startedAt'>> & { readonly now?: number };

/** Asks the person. Answers the digest that they acknowledged, or null. */
export type DiscloseImpact = (impact: UpdateImpact) => Promise<string | null> | string | null;

export interface PluginOperationInput extends Omit<PluginJournalInput, 'owned' | 'members' | 'now'> {
  readonly candidate?: PluginUpdateCandidate;
  readonly disclose?: DiscloseImpact;
  readonly members?: readonly (PluginSetMember & { readonly candidate: PluginUpdateCandidate })[];
  /** The classes of data that an uninstall keeps, for the update coordinator's tombstone. */
  readonly retains?: Iterable<string>;
}

export interface PluginInstallDisk {
  exists(path: string): boolean;
  remove(path: string): void;
  /** Answers whether the retired folder is the target again. */
  restore(retired: string, target: string): boolean;
  validRollbackSet?(members: readonly PluginSetMember[]): boolean;
}

/** Each answers whether it is done, and is repeated by a recovery. */
export interface UninstallSettlements {
  settleSecrets(
    secrets: SecretRetentionRecord,
    userDataDir: string,
    buffers: BufferRetentionRecord | undefined,
    packageFolds: unknown,
  ): boolean;
  settleBuffers(buffers: BufferRetentionRecord, userDataDir: string): boolean;
  finishBuffers(buffers: BufferRetentionRecord, userDataDir: string): boolean;
  /** A recovery has removed the plugin's files: its switch, settings and consent go too. */
  forgetRecovered(pluginId: string): void;
}

/** What the update graph gives the install coordinator. */
export interface PluginInstallUpdatePorts extends Pick<
  PluginUpdatePorts,
  | 'installations'
  | 'quiesce'
  | 'rollBack'
  | 'holdRetained'
  | 'holdRetainedAhead'
  | 'candidateOpened'
  | 'candidate'
  | 'disclose'
  | 'lacksPermission'
  | 'returned'
> {
  onRetainedDiscarded?(): Promise<void>;
  readonly handover?: {
    compose(pluginId: string, previousDir: string, candidateDir: string): PluginUpdateHandover | null;
    apply(plan: PluginUpdateHandover): Promise<void>;
  };
}

export interface PluginInstallCoordinatorPorts extends Pick<PluginUpdatePorts, 'instances'> {
  /** Both without a link in them: a recovery moves nothing below one. */
  readonly pluginsDir: string;
  readonly userDataDir: string;
  /** What an uninstall deletes, all of it below `userDataDir`. */
  ownedPaths(pluginId: string): readonly string[];
  readonly packageFolds?: unknown;
  /** Without them, an uninstall that retains something is never settled. */
  settlements?(): UninstallSettlements | null;
  report(line: string): void;
  announce(generation: number): void;
  /** Reads packages that another instance may have changed, so that their comparison holds nobody up. Never fails. */
  readAhead?(): Promise<void>;
  /** A recovery or another instance has changed packages that this one may hold. */
  changedUnseen?(): void;
  readonly update?: PluginInstallUpdatePorts;
}
