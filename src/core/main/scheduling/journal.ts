/*
 * Keeps schedule records by key and turns each request into a replacement record with a fresh
 * revision. Reads go through `#current`, which holds one recovered read until the next microtask;
 * writes go through `transact`, which puts a working map into `#open`, lets nested calls read and
 * change it, and hands the whole list to the store once. A refusal or a stale revision comes back
 * as a result, not as an exception. `due` and `projection` change no record: they ask the planner
 * about records at a given moment. An error with a document code drops the store, and the copy in
 * memory carries on.
 */
import { isWholeNumber } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { errorCode } from '../filesystem/file-errors.ts';
import { validScheduleTiming } from './calendar-timing.ts';
import type { PluginScheduleJournalStore, PluginScheduleRecords } from './journal-store.ts';
import {
  PLUGIN_SCHEDULE_CODES as CODES,
  PLUGIN_SCHEDULE_LIMITS as LIMITS,
  PLUGIN_SCHEDULE_SCHEMA_VERSION,
} from './limits.ts';
import { planScheduleOccurrence } from './occurrences.ts';
import { mintScheduleId, pluginScheduleRecordKey } from './record-key.ts';
import { isDispatchable, reanchored } from './run-outcome.ts';
import type { PluginScheduleDeclaration } from './schedule-declaration.ts';
import type { PluginScheduleRecord, ScheduleCatchUp } from './schedule-record.ts';
import { isStateKey } from '../workspace/store/state-directory.ts';

export interface ScheduleEnableRequest {
  readonly declaration: PluginScheduleDeclaration;
  readonly intervalMinutes: number;
  readonly rootGrantId: string | null;
  readonly projectKey?: string | null;
  /** The installation's, when the person decided. */
  readonly consentGeneration: number;
  readonly userGesture: boolean;
  /** The product enables a task of its own plugin. */
  readonly productPregrant?: boolean;
  /** The revision that the caller saw; null for none. */
  readonly ifRevision?: string | null;
}

export interface ScheduleRefusal {
  readonly outcome: 'refused';
  readonly code: string;
  readonly reason: string;
}

export type ScheduleWriteResult =
  | { readonly outcome: 'written'; readonly record: PluginScheduleRecord }
  | ScheduleRefusal
  | { readonly outcome: 'conflict'; readonly current: PluginScheduleRecord | null };

/** What a plugin may see of one of its own tasks. */
export interface ScheduleProjection {
  readonly localTaskId: string;
  readonly records: readonly {
    readonly scopeKey: string;
    readonly rootId: string | null;
    readonly state: PluginScheduleRecord['state'];
    readonly intervalMinutes: number;
    readonly nextDueAt?: number;
    readonly revision: string;
    readonly lastOutcomeCode?: string;
  }[];
  readonly revision: number;
}

/** The process that this journal belongs to, among all of the profile. */
export interface ScheduleInstance {
  readonly id: string;
  isAlive(instance: string): boolean;
}

/**
 * A change to a key without a record answers as a conflict with nothing current, so callers handle
 * it like a record that has gone since they looked.
 */
const MISSING: ScheduleWriteResult = { outcome: 'conflict', current: null };

export function refusedSchedule(code: string, reason: string): ScheduleRefusal {
  return { outcome: 'refused', code, reason };
}

/**
 * The enabled background schedules of a profile, which all its processes share: every change reads the file anew under
 * its lease. Without a store, or over a file that can't be read, it keeps them in memory and the file as it is.
 */
export class PluginScheduleJournal {
  readonly #instance: ScheduleInstance;
  #store: PluginScheduleJournalStore | null;
  /** Where there is no store. */
  #kept: PluginScheduleRecords = [];
  /** What the running turn has read. */
  #seen: ReadonlyMap<string, PluginScheduleRecord> | null = null;
  /**
   * Set only while `transact` runs its work. `isChanged` decides whether a new list is returned or
   * the stored one, so whoever alters `records` must set it too, or the change is lost.
   */
  #open: { readonly records: Map<string, PluginScheduleRecord>; isChanged: boolean } | null = null;

  constructor(
    store: PluginScheduleJournalStore | null = null,
    instance: ScheduleInstance = { id: 'this', isAlive: () => false },
  ) {
    this.#store = store;
    this.#instance = instance;
    this.load();
  }

  load(): void {
    // Without this, a call in the same turn would get the cached map and not look at the store.
    this.#seen = null;
    this.#current();
  }

  get(key: string): PluginScheduleRecord | undefined {
    return this.#current().get(key);
  }

  all(): readonly PluginScheduleRecord[] {
    return [...this.#current().values()];
  }

  /** Reads and changes within `work` are one step for all processes. It must not wait. */
  transact<Answer>(work: () => Answer): Answer {
    // A nested call joins the open step. That is how `enable` can check the capacity and then call
    // `commit` with nothing able to change in between, and with one write at the end.
    if (this.#open) return work();
    let answer: { readonly value: Answer } | undefined;
    let next: PluginScheduleRecords | undefined;
    const decide = (stored: PluginScheduleRecords): PluginScheduleRecords => {
      // The work sees recovered records, not the stored ones, so a run whose process has ended
      // already counts as pending or paused here.
      const open = { records: this.#recovered(stored), isChanged: false };
      this.#open = open;
      try {
        answer = { value: work() };
      } finally {
        // Cleared even when the work throws. Otherwise later reads would take the abandoned map
        // for the current records, and later changes would join a step that never ends.
        this.#open = null;
      }
      // Handing back the same list tells the store to write nothing. Recovery alone therefore does
      // not reach the file; it is repeated on each read until some change saves it.
      next = open.isChanged ? [...open.records.values()] : stored;
      return next;
    };
    // The cached map may be older than what the store hands to `decide`, and after the step it
    // would hide the change just made.
    this.#seen = null;
    if (this.#store === null) {
      this.#kept = decide(this.#kept);
    } else {
      try {
        this.#store.change(decide);
      } catch (error) {
        if (!this.#detach(error)) throw error;
        // If the decision was reached and only the saving failed, its list is kept as it is:
        // deciding again would run the work twice and mint other ids. If the store failed before
        // deciding, the work runs now over the records last kept in memory.
        this.#kept = next ?? decide(this.#kept);
      }
    }
    return answer!.value;
  }

  commit(record: PluginScheduleRecord): ScheduleWriteResult {
    return this.transact(() => {
      this.#open!.records.set(record.key, record);
      this.#open!.isChanged = true;
      return { outcome: 'written', record };
    });
  }

  /** Answers how many there were. */
  drop(isDropped: (record: PluginScheduleRecord) => boolean): number {
    return this.transact(() => {
      const { records } = this.#open!;
      const dropped = [...records.values()].filter(isDropped);
      for (const { key } of dropped) records.delete(key);
      // When nothing matches, the flag stays down and the file is not rewritten.
      if (dropped.length > 0) this.#open!.isChanged = true;
      return dropped.length;
    });
  }

  /**
   * Checks the request alone first, then the revision and the capacity within one step. The digest
   * is part of the identity handed to the key function, and `previous` is looked up by that key.
   * An existing record is replaced in full: only its scope key and its generation count carry
   * over.
   */
  enable(request: ScheduleEnableRequest, now: number): ScheduleWriteResult {
    const refusal = this.enableIssue(request);
    if (refusal) return refusal;
    const { declaration, intervalMinutes, rootGrantId, projectKey = null, consentGeneration, ifRevision } = request;
    const { installationId, pluginId, taskId, declarationDigest, catchUp, timeoutMs, timing } = declaration;
    const identity = { installationId, taskId, declarationDigest, rootGrantId, projectKey };
    const key = pluginScheduleRecordKey(identity);
    return this.transact(() => {
      const previous = this.get(key);
      // Undefined skips the check, while null demands that there is no record yet. With a stored
      // revision `a`, passing null or `b` gives a conflict that carries the record, and passing
      // `a` goes on.
      if (ifRevision !== undefined && ifRevision !== (previous?.revision ?? null)) {
        return { outcome: 'conflict', current: previous ?? null };
      }
      const capacity = this.capacityIssue(installationId, previous);
      if (capacity !== null) return refusedSchedule(CODES.capacity, capacity);
      return this.commit({
        schemaVersion: PLUGIN_SCHEDULE_SCHEMA_VERSION,
        key,
        ...identity,
        pluginId,
        scopeKey: previous?.scopeKey ?? mintScheduleId(),
        state: 'scheduled',
        intervalMinutes,
        catchUp,
        timeoutMs,
        operations: [...new Set(declaration.operations)].sort(),
        ...(timing && { timing: { ...timing } }),
        anchorMs: now,
        lastSettledOrdinal: 0,
        lastSettledAtMs: null,
        lastOutcome: null,
        lastOutcomeCode: null,
        failureStreak: 0,
        pendingConfig: null,
        scheduleGeneration: (previous?.scheduleGeneration ?? 0) + 1,
        consentGeneration,
        pending: false,
        pauseCode: null,
        revision: mintScheduleId(),
      });
    });
  }

  /**
   * Looks at the request only and reads no records, so it can be asked before a step is opened.
   * The first rule broken decides the code; null means that none is.
   */
  enableIssue(request: ScheduleEnableRequest): ScheduleRefusal | null {
    const { declaration, intervalMinutes, rootGrantId, projectKey = null } = request;
    const { scope, timing, operations } = declaration;
    const { min, max } = declaration.intervalMinutes;
    if (timing !== undefined && !validScheduleTiming(timing)) {
      return refusedSchedule(CODES.notEnabled, 'invalid MAIN schedule timing');
    }
    if (!request.userGesture && request.productPregrant !== true) {
      return refusedSchedule(CODES.gestureRequired, 'an enable is a person own action');
    }
    // Comes before the bounds because NaN compares false with both of them and would pass as being
    // within.
    if (!Number.isSafeInteger(intervalMinutes)) {
      return refusedSchedule(CODES.notEnabled, 'interval is an integer of minutes');
    }
    // Both bounds are allowed: for 15 to 60, the values 15 and 60 pass, and 14 and 61 are refused.
    if (intervalMinutes < min || intervalMinutes > max) {
      return refusedSchedule(CODES.notEnabled, 'interval is outside the declared bounds');
    }
    if (scope === 'workspace-root' && rootGrantId === null) {
      return refusedSchedule(CODES.unavailable, 'a workspace-root task needs a root grant');
    }
    if (scope === 'project' && (rootGrantId !== null || !isStateKey(projectKey))) {
      return refusedSchedule(CODES.unavailable, 'a project task needs the current project key and no root grant');
    }
    if (scope !== 'project' && projectKey !== null) {
      return refusedSchedule(CODES.unavailable, 'only a project task may name a project');
    }
    if (scope === 'profile' && rootGrantId !== null) {
      return refusedSchedule(CODES.notEnabled, 'a profile task may not name a root');
    }
    return operations.length > LIMITS.maxOperations
      ? refusedSchedule(CODES.operationUndeclared, 'too many declared operations')
      : null;
  }

  capacityIssue(installationId: string, previous: PluginScheduleRecord | undefined): string | null {
    // Enabling an existing record again takes no new place, so it succeeds even when the journal
    // is full. Disabled and unavailable records still hold theirs, since the counts below ignore
    // the state.
    if (previous) return null;
    const records = this.all();
    if (records.length >= LIMITS.maxRecordsPerApplication) return 'application schedule capacity';
    const own = records.filter((record) => record.installationId === installationId);
    return own.length >= LIMITS.maxRecordsPerInstallation ? 'installation schedule capacity' : null;
  }

  /**
   * A field left out keeps the record's value. What happens then depends on the state: a running
   * record only notes the new settings, a dispatchable one is counted anew from `now`, and another
   * one takes them over without moving its anchor.
   */
  configure(
    key: string,
    next: { readonly intervalMinutes?: number; readonly catchUp?: ScheduleCatchUp },
    now: number,
    ifRevision?: string | null,
  ): ScheduleWriteResult {
    return this.#change(key, (record) => {
      if (ifRevision !== undefined && ifRevision !== record.revision) return { outcome: 'conflict', current: record };
      const config = {
        intervalMinutes: next.intervalMinutes ?? record.intervalMinutes,
        catchUp: next.catchUp ?? record.catchUp,
      };
      if (!isWholeNumber(config.intervalMinutes, 1)) {
        return refusedSchedule(CODES.notEnabled, 'interval is a positive integer of minutes');
      }
      const revision = mintScheduleId();
      // The interval and the anchor that the run was planned with stay untouched while it lasts;
      // the new values wait in `pendingConfig`.
      if (record.state === 'running') return this.commit({ ...record, pendingConfig: config, revision });
      const configured = { ...record, ...config, revision };
      return this.commit(isDispatchable(record) ? reanchored(configured, now, revision) : configured);
    });
  }

  /** The record stays, so that enabling it again is a decision that can be seen. */
  disable(key: string): ScheduleWriteResult {
    return this.#change(key, (record) => this.#rest(record, { state: 'disabled' }));
  }

  /** Only a new enable brings it back. */
  markUnavailable(key: string, code: string): ScheduleWriteResult {
    return this.#change(key, (record) => this.#rest(record, { state: 'unavailable', pauseCode: code }));
  }

  pause(key: string, code: string): ScheduleWriteResult {
    // Unlike `#rest`, this leaves the pending mark, the waiting settings and the schedule
    // generation as they are; only the state, the code and the revision change.
    return this.#change(key, (record) =>
      this.commit({ ...record, state: 'paused', pauseCode: code, revision: mintScheduleId() }),
    );
  }

  /** What the person agreed to for an older generation may not run. Answers the keys. */
  fence(installationId: string, consentGeneration: number): readonly string[] {
    return this.transact(() => {
      // The comparison is strict: at generation 4, a record of generation 3 is fenced and one of 4
      // is not. Since fenced records take the new generation, the same call again finds none and
      // writes nothing.
      const fenced = this.all().filter(
        (record) => record.installationId === installationId && record.consentGeneration < consentGeneration,
      );
      for (const record of fenced) {
        const state = { state: 'unavailable', pending: false, pendingConfig: null, pauseCode: CODES.fenced } as const;
        this.commit({ ...record, ...state, consentGeneration, revision: mintScheduleId() });
      }
      return fenced.map(({ key }) => key);
    });
  }

  /** Those that owe an occurrence, the longest due first. */
  due(now: number): readonly PluginScheduleRecord[] {
    const rows = this.all().flatMap((record) => {
      const plan = isDispatchable(record) ? planScheduleOccurrence(record, now) : null;
      if (plan === null || plan.kind === 'idle') return [];
      return { record, dueMs: plan.kind === 'run' ? plan.scheduledForMs : now };
    });
    const texts = ({ installationId, taskId, rootGrantId }: PluginScheduleRecord) => [
      installationId,
      taskId,
      rootGrantId ?? '',
    ];
    const compared = (left: PluginScheduleRecord, right: PluginScheduleRecord): number => {
      const others = texts(right);
      // The first text that differs decides; once the order is not 0, the later ones are ignored.
      // Rows due at the same moment thus keep a fixed order, whatever their order in the file.
      return texts(left).reduce((order, value, at) => order || value.localeCompare(others[at]!), 0);
    };
    return rows
      .sort((left, right) => left.dueMs - right.dueMs || compared(left.record, right.record))
      .map(({ record }) => record);
  }

  projection(
    installationId: string,
    taskId: string,
    now: number,
    projectKey: string | null = null,
  ): ScheduleProjection {
    const shown = this.all()
      .filter(
        (record) =>
          record.installationId === installationId && record.taskId === taskId && record.projectKey === projectKey,
      )
      .slice(0, LIMITS.maxProjectionRecords);
    const records = shown.map((record) => {
      const { scopeKey, state, intervalMinutes, revision, lastOutcomeCode } = record;
      const plan = planScheduleOccurrence(record, now);
      return {
        scopeKey,
        // A root that the plugin has lost is not named to it.
        rootId: state === 'unavailable' ? null : record.rootGrantId,
        state,
        intervalMinutes,
        ...(plan.kind === 'idle' && { nextDueAt: plan.nextDueAtMs }),
        revision,
        ...(lastOutcomeCode !== null && { lastOutcomeCode }),
      };
    });
    // A sum over the shown records: generations 2 and 3 give 5, and disabling the first makes it
    // 6. Changes that leave the generation alone, such as `pause`, do not move it.
    const revision = shown.reduce((sum, { scheduleGeneration }) => sum + scheduleGeneration, 0);
    return { localTaskId: taskId, records, revision };
  }

  /**
   * Ends what the record still owed and drops waiting settings, so nothing old comes due after a
   * later enable. The higher generation sets this state apart from the one before.
   */
  #rest(record: PluginScheduleRecord, change: Partial<PluginScheduleRecord>): ScheduleWriteResult {
    return this.commit({
      ...record,
      ...change,
      pending: false,
      pendingConfig: null,
      scheduleGeneration: record.scheduleGeneration + 1,
      revision: mintScheduleId(),
    });
  }

  #change(key: string, change: (record: PluginScheduleRecord) => ScheduleWriteResult): ScheduleWriteResult {
    return this.transact(() => {
      const record = this.get(key);
      return record ? change(record) : MISSING;
    });
  }

  #current(): ReadonlyMap<string, PluginScheduleRecord> {
    // The open map goes first, so that a read within a step sees the changes already made in it,
    // even those not yet saved.
    if (this.#open) return this.#open.records;
    if (this.#seen) return this.#seen;
    this.#seen = this.#recovered(this.#read());
    // Another process may change them before the next turn.
    queueMicrotask(() => (this.#seen = null));
    return this.#seen;
  }

  #read(): PluginScheduleRecords {
    try {
      // Each good read is also remembered. If a later one fails with a document code, the records
      // from the last good read carry on in memory.
      return (this.#kept = this.#store?.read() ?? this.#kept);
    } catch (error) {
      if (!this.#detach(error)) throw error;
      return this.#kept;
    }
  }

  /** Whether the file is to be left alone until this process ends. */
  #detach(error: unknown): boolean {
    // Other errors answer false and are thrown on by the callers, with the store still in place,
    // so a later call can try the file again.
    if (!errorCode(error)?.startsWith('document_')) return false;
    console.warn('[schedule] the journal is kept in memory:', error);
    this.#store = null;
    return true;
  }

  /** A run ends with its process: what it owed is owed again, but nobody knows what became of a run that comes once. */
  #recovered(records: PluginScheduleRecords): Map<string, PluginScheduleRecord> {
    const { id, isAlive } = this.#instance;
    // This process is entered as alive from the start and so never asks about itself. Other
    // instances are asked at most once per pass, however many records they run.
    const alive = new Map<string, boolean>([[id, true]]);
    const isRunning = ({ state, instance = '' }: PluginScheduleRecord): boolean => {
      if (state !== 'running') return false;
      // A running record without an instance counts as cut off. `call` is needed because `isAlive`
      // was taken off its object and would lose `this`.
      if (!alive.has(instance)) alive.set(instance, instance !== '' && isAlive.call(this.#instance, instance));
      return alive.get(instance)!;
    };
    // The instance is removed, as no process holds the run any more. A repeating schedule becomes
    // pending and may run again; a single one is paused, since a second start could do its work
    // twice.
    const cutOff = ({ instance: _ended, ...record }: PluginScheduleRecord): PluginScheduleRecord =>
      record.timing?.kind === 'once'
        ? { ...record, state: 'paused', pending: false, lastOutcome: 'outcome_unknown', pauseCode: CODES.deadline }
        : { ...record, state: 'pending', pending: true };
    return new Map(
      records.map((record) => [record.key, record.state === 'running' && !isRunning(record) ? cutOff(record) : record]),
    );
  }
}
