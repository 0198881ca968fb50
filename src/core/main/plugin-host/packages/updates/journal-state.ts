/*
 * Holds the journal's rows as maps and moves them to and from the store as one document. `refresh`
 * reads the file and `#load` rebuilds the maps from the rows that pass their checks. `change`
 * refreshes, runs the work, and writes only if the document before and after differ; when the work
 * throws, the earlier document is loaded back. `#document` sorts its rows, so the order in which
 * they entered a map does not count as a difference.
 */
import { isPluginId } from '#contracts/plugin-api/contracts/identity.ts';
import { isPluginContractDigest } from '#contracts/plugin-api/services/requirement.ts';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { isWholeNumber } from '#contracts/shared/records/members.ts';
import type {
  CandidateDecision,
  HealthSnapshot,
  PluginUpdateJournalStore,
  RollbackRecord,
  StoredUpdateJournal,
  UpdateJournal,
} from './contract.ts';
import { PLUGIN_UPDATE_HEALTH_LIMITS, PLUGIN_UPDATE_SCHEMA_VERSION } from './limits.ts';
import { isName } from './rules/basics.ts';
import { type HealthWindow, pluginUpdateHealthIssue } from './rules/health.ts';
import { pluginUpdateJournalRecordIssue, type UpdateRecord } from './rules/records.ts';
import type { UninstallTombstone } from './rules/tombstones.ts';

/**
 * The rows of the update journal, which every process of a profile changes. Each change reads the file anew under its
 * lease, so none drops another process's rows; one that fails leaves the rows as they were.
 */
export class UpdateJournalState {
  /**
   * `#load` replaces these maps with new ones. A map taken before a `refresh` or a `change` goes
   * stale, so read it from the state again inside the work.
   */
  records = new Map<string, UpdateRecord>();
  /** By installation id; all others by operation id. */
  tombstones = new Map<string, UninstallTombstone>();
  windows = new Map<string, HealthWindow>();
  rollbacks = new Map<string, RollbackRecord>();
  candidateDecisions = new Map<string, CandidateDecision>();
  lastRevision = 0;
  readonly #store: PluginUpdateJournalStore | null;

  /** Without a store the rows live in memory alone. */
  constructor(store: PluginUpdateJournalStore | null) {
    this.#store = store;
    this.refresh();
  }

  /** Whether a change would not outlive this process although it should. */
  get isReadOnly(): boolean {
    // Without a store this is false, since nothing was meant to outlive the process.
    return this.#store?.writable === false;
  }

  /** For looking only: what leads to a write is decided inside `change`. */
  refresh(): void {
    if (!this.#store?.writable) return;
    const file = this.#store.read();
    // Asked again because the read itself can find the file unusable and turn `writable` off. The
    // rows then stay as last loaded and are not emptied. A missing file does empty the maps.
    if (this.#store.writable) this.#load(file ?? {});
  }

  /** `work` changes the maps, and must be short and not call `change` itself. Nothing is written if nothing changed. */
  change<Answer>(work: () => Answer): Answer {
    const changeNow = (): Answer => {
      this.refresh();
      // Taken after the refresh, so it includes what other processes wrote and is the right state
      // to return to.
      const before = this.#document();
      try {
        const answer = work();
        const next = this.#document();
        if (JSON.stringify(next) !== JSON.stringify(before)) this.#store?.write(next);
        return answer;
      } catch (error) {
        // `before` refers to the row objects and does not copy them. The undo works only if `work`
        // puts in new rows and never edits one in place.
        this.#load(before);
        throw error;
      }
    };
    // The lease spans the read, the work and the write. If it covered only the write, two
    // processes could start from the same rows and the later would drop the earlier's change.
    return this.#store?.writable ? this.#store.exclusive(changeNow) : changeNow();
  }

  snapshot(): HealthSnapshot {
    return {
      revision: this.lastRevision,
      health: [...this.windows.values()].toSorted(
        (one, other) => one.releasedAt - other.releasedAt || byOpId(one, other),
      ),
      rollbacks: [...this.rollbacks.values()].toSorted((one, other) => one.startedAt - other.startedAt),
      candidateDecisions: [...this.candidateDecisions.values()].toSorted((one, other) => one.revision - other.revision),
    };
  }

  #document(): UpdateJournal {
    // A record without a start time counts as 0 and sorts first; equal times fall back to the
    // operation id.
    const age = (one: UpdateRecord, other: UpdateRecord): number => (one.startedAt ?? 0) - (other.startedAt ?? 0);
    return {
      schemaVersion: PLUGIN_UPDATE_SCHEMA_VERSION,
      open: [...this.records.values()].toSorted((one, other) => age(one, other) || byOpId(one, other)),
      tombstones: Object.fromEntries([...this.tombstones].toSorted(([one], [other]) => one.localeCompare(other))),
      ...this.snapshot(),
    };
  }

  /** A row that fails its check is left out. */
  #load({ open, tombstones, revision, health, rollbacks, candidateDecisions }: StoredUpdateJournal): void {
    this.records = rowsOf(open, (row) => pluginUpdateJournalRecordIssue(row) === null);
    this.windows = rowsOf(health, (row) => pluginUpdateHealthIssue(row) === null);
    this.rollbacks = rowsOf(rollbacks, isRollback);
    this.candidateDecisions = rowsOf(candidateDecisions, validCandidateDecision);
    const buried = Object.entries(isPlainRecord(tombstones) ? tombstones : {});
    this.tombstones = new Map(buried.filter((entry): entry is [string, UninstallTombstone] => isTombstone(entry[1])));
    // A missing or malformed revision keeps the number already in memory, so the count does not
    // fall back to 0.
    if (isWholeNumber(revision)) this.lastRevision = revision;
  }
}

function byOpId(one: { readonly opId: string }, other: { readonly opId: string }): number {
  return one.opId.localeCompare(other.opId);
}

function rowsOf<Row extends { readonly opId: string }>(
  list: unknown,
  isRow: (row: unknown) => boolean,
): Map<string, Row> {
  // Anything but a list gives no rows. If two rows share an operation id, the later one wins.
  const rows = Array.isArray(list) ? (list.filter(isRow) as Row[]) : [];
  return new Map(rows.map((row) => [row.opId, row]));
}

function isRollback(value: unknown): boolean {
  return isPlainRecord(value) && isName(value['opId']) && Array.isArray(value['pluginIds']);
}

function isTombstone(value: unknown): boolean {
  if (!isPlainRecord(value)) return false;
  return value['schemaVersion'] === PLUGIN_UPDATE_SCHEMA_VERSION && Array.isArray(value['retained']);
}

const DECISION_STATES: readonly unknown[] = ['pending', 'accepted', 'rolled-back', 'superseded'];

export function validCandidateDecision(value: unknown): value is CandidateDecision {
  if (!isPlainRecord(value)) return false;
  const { opId, revision, pluginIds, state, imports = [] } = value;
  if (!isName(opId) || !isWholeNumber(revision) || !DECISION_STATES.includes(state)) return false;
  if (!Array.isArray(pluginIds) || !pluginIds.every(isPluginId) || !Array.isArray(imports)) return false;
  // Serves two checks. A repeated id makes the set smaller than the list, and below each import
  // strikes its package off. With packages `a` and `b` and two imports for `a`, the second
  // `delete` answers false and the decision is rejected, as it is for a package not listed.
  const notImported = new Set<unknown>(pluginIds);
  const { size } = notImported;
  if (size !== pluginIds.length || size === 0 || size > PLUGIN_UPDATE_HEALTH_LIMITS.members) return false;
  return imports.every(
    (entry) =>
      isPlainRecord(entry) &&
      notImported.delete(entry['pluginId']) &&
      isPluginContractDigest(entry['sourceDigest']) &&
      isPluginContractDigest(entry['targetDigest']),
  );
}
