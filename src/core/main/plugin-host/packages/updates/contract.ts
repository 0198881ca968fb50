import type { PluginQuiesceNotice, PluginQuiesceReport } from '#contracts/plugin-api/updates/quiesce.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import type { ApplicationInstances } from '../../../workspace/instances.ts';
import type { InstallationRow, PluginUpdateCandidate } from './rules/candidates.ts';
import type { PluginUpdateHandover } from './rules/handover.ts';
import type { HealthWindow } from './rules/health.ts';
import type { UpdateImpact } from './rules/impact.ts';
import type { UpdateRecord } from './rules/records.ts';
import type { RollbackOutcome, RollbackPlan } from './rules/rollbacks.ts';
import type { UninstallTombstone } from './rules/tombstones.ts';

export interface RollbackRecord extends RollbackPlan, RollbackOutcome {
  readonly pluginIds: readonly string[];
  /** The process that runs it. */
  readonly instance?: string;
}

/** What became of one update, open or closed. */
export interface CandidateDecision {
  readonly opId: string;
  readonly revision: number;
  readonly pluginIds: readonly string[];
  readonly state: 'pending' | 'accepted' | 'rolled-back' | 'superseded';
  /** It was rolled back without being asked, and the person hasn't said that they know. */
  readonly isUntold?: boolean;
  /** Which data an importer read and wrote, for each package at most once. */
  readonly imports?: readonly {
    readonly pluginId: string;
    readonly sourceDigest: string;
    readonly targetDigest: string;
  }[];
}

export interface HealthSnapshot {
  /** The last one that was minted. */
  readonly revision: number;
  readonly health: readonly HealthWindow[];
  readonly rollbacks: readonly RollbackRecord[];
  readonly candidateDecisions: readonly CandidateDecision[];
}

export interface UpdateJournal extends HealthSnapshot {
  readonly schemaVersion: number;
  readonly open: readonly UpdateRecord[];
  /** By installation id. */
  readonly tombstones: Readonly<Record<string, UninstallTombstone>>;
}

/** A journal as it was read: nothing in it has been checked. */
export type StoredUpdateJournal = { readonly [Member in keyof UpdateJournal]?: unknown };

export interface PluginUpdateJournalStore {
  /** False once the file was found damaged or newer, or a write was refused. */
  readonly writable: boolean;
  /** Null when there is no file, or none that can be read. */
  read(): StoredUpdateJournal | null;
  write(next: UpdateJournal): void;
  /** Runs short work while no other process changes the journal. */
  exclusive<Answer>(work: () => Answer): Answer;
}

export interface HealthPorts {
  now(): number;
  /** Without it every retained folder counts as present. */
  exists?(path: string): boolean;
  report?(line: string): void;
  /** Removes a retained folder, and collects the generations that nobody holds any more. */
  discard?(path: string): void;
  /** Keeps a retained package's generation in the cache. Throws when it is revoked or fails its check. */
  holdRetained?(path: string): { release(): void };
  /** The same without holding the host. Null leaves it to `holdRetained`. */
  holdRetainedAhead?(path: string): Promise<{ release(): void } | null>;
  /** Answers whether the old set is back. */
  rollBack?(rollback: RollbackRecord): Promise<boolean>;
  /** A package that came back can't run before the person has allowed it again what it needs. */
  lacksPermission?(pluginId: string): boolean;
  /** An update was taken back, and nobody had asked for it. */
  returned?(pluginIds: readonly string[]): void;
  readonly setTimer?: Clock['after'];
  /** Without it every rollback found at the start counts as interrupted. */
  readonly instances?: Pick<ApplicationInstances, 'claim' | 'abandoned'>;
}

export interface PluginUpdatePorts extends HealthPorts {
  installations(): readonly InstallationRow[];
  readonly handover?: { apply(plan: PluginUpdateHandover): Promise<void> | void };
  /** Answers nothing when there is no window to ask. */
  quiesce?(notice: PluginQuiesceNotice): Promise<PluginQuiesceReport | null | undefined> | undefined;
  /** False when the new package refused to open its data. */
  candidateOpened?(pluginId: string): boolean;
  candidate?(pluginId: string): PluginUpdateCandidate | null;
  /** Asks the person. Answers the digest that they acknowledged, or null. */
  disclose?(impact: UpdateImpact, opId: string): Promise<string | null> | string | null;
}
