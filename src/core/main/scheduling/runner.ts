/** Turns what is due into runs, and what came of them into the journal. */
import type { PluginScheduleRunToken } from '#contracts/plugin-api/schedules/deliveries.ts';
import { type PluginScheduleOutcome, SCHEDULE_PLUGIN_UNAVAILABLE } from '#contracts/plugin-api/schedules/runs.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import { refusedSchedule, type PluginScheduleJournal, type ScheduleWriteResult } from './journal.ts';
import { PLUGIN_SCHEDULE_CODES as CODES, PLUGIN_SCHEDULE_LIMITS as LIMITS } from './limits.ts';
import { planScheduleOccurrence } from './occurrences.ts';
import { mintScheduleId } from './record-key.ts';
import type { ScheduleRunClosure } from './run-history.ts';
import { applyRunOutcome, isDispatchable, settledState } from './run-outcome.ts';
import type { PluginScheduleRecord } from './schedule-record.ts';

export interface LiveScheduleRun {
  readonly runId: string;
  readonly key: string;
  readonly installationId: string;
  readonly pluginId: string;
  readonly ownerId: string;
  readonly ordinal: number;
  readonly startedAtMs: number;
  /** On the monotonic clock: a machine that sleeps takes nothing of the run's time. Starting the plugin does. */
  readonly endsAt: number;
  readonly scopeKey: string;
  readonly scheduleGeneration: number;
  readonly consentGeneration: number;
  /** How it has ended, while that can't be written down. */
  readonly ending?: RunEnding;
}

interface RunEnding {
  readonly outcome: PluginScheduleOutcome;
  readonly code: string | undefined;
  /** Where the attempt doesn't count, its occurrence is still owed. */
  readonly counts: boolean;
}

export type ScheduleDispatch =
  | {
      readonly kind: 'run';
      readonly token: PluginScheduleRunToken;
      readonly record: PluginScheduleRecord;
      readonly occurrence: PluginScheduleRunToken['occurrence'];
      readonly scheduledForMs?: number;
    }
  /** Recorded, and nothing runs. */
  | { readonly kind: 'settled'; readonly record: PluginScheduleRecord }
  /** Nothing changed: the occurrence is still owed. */
  | { readonly kind: 'refused'; readonly code: string };

function refused(code: string): ScheduleDispatch {
  return { kind: 'refused', code };
}

/** The record was disabled, fenced or enabled anew while the run worked. Only one that was dropped has a new scope. */
function isFenced(run: LiveScheduleRun, record: PluginScheduleRecord): boolean {
  return (['scopeKey', 'scheduleGeneration', 'consentGeneration'] as const).some((each) => run[each] !== record[each]);
}

export class PluginScheduleRunner {
  readonly #journal: PluginScheduleJournal;
  readonly #instanceId: string;
  readonly #observer: ((closure: ScheduleRunClosure) => void) | undefined;
  readonly #clock: Pick<Clock, 'monotonic'>;
  /** Occurrences whose plugin did not start. */
  readonly #unstarted = new Map<string, { readonly ordinal: number; readonly tries: number }>();
  /** One for each record. */
  readonly #live = new Map<string, LiveScheduleRun>();

  constructor(
    journal: PluginScheduleJournal,
    clock: Pick<Clock, 'monotonic'>,
    instanceId = 'this',
    observer?: (closure: ScheduleRunClosure) => void,
  ) {
    this.#journal = journal;
    this.#clock = clock;
    this.#instanceId = instanceId;
    this.#observer = observer;
  }

  get live(): readonly LiveScheduleRun[] {
    // A copy, so that the loops below may end a run, and with it delete the map's entry, while
    // they go through the list.
    return [...this.#live.values()];
  }

  isLive(key: string): boolean {
    return this.#live.has(key);
  }

  dispatch(key: string, ownerId: string, now: number, consentGeneration?: number): ScheduleDispatch {
    // The read, the checks, the plan and the write share one journal transaction. If it throws,
    // #durably takes back the live entry that start may have made.
    return this.#durably(key, () => {
      const record = this.#journal.get(key);
      if (!record) return refused(CODES.notEnabled);
      const code = this.gate(record, consentGeneration);
      if (code !== null) return refused(code);
      const plan = planScheduleOccurrence(record, now);
      if (plan.kind === 'idle') return refused(CODES.notEnabled);
      if (plan.kind === 'exhausted') return settled(this.#journal.pause(key, CODES.revisionExhausted));
      if (plan.kind === 'run') {
        return this.start(record, ownerId, now, plan.ordinal, plan.occurrence, plan.scheduledForMs);
      }
      // What is skipped is settled as one block. With ordinal 2 settled and a plan through 5,
      // ordinals 3 to 5 are given up and 6 is the next to come.
      return settled(
        this.#journal.commit({
          ...record,
          lastSettledOrdinal: plan.throughOrdinal,
          lastSettledAtMs: now,
          pending: false,
          state: 'scheduled',
          ...(plan.reason === 'too-late' && { lastOutcomeCode: CODES.noWindow }),
          revision: mintScheduleId(),
        }),
      );
    });
  }

  /** A run that a person asked for. It takes the place of no other. */
  runNow(key: string, ownerId: string, now: number): ScheduleDispatch {
    return this.#durably(key, () => {
      const record = this.#journal.get(key);
      if (!record) return refused(CODES.notEnabled);
      const code = this.gate(record);
      // The run borrows the ordinal that was settled last. At its end applyRunOutcome takes the
      // greater of two ordinals that are then equal, so with 2 settled it stays at 2 and
      // occurrence 3 is still to come.
      return code === null ? this.start(record, ownerId, now, record.lastSettledOrdinal, 'run-now') : refused(code);
    });
  }

  /** Why the record may not run now. */
  gate(record: PluginScheduleRecord, consentGeneration?: number): string | null {
    // The first reason that holds is the one told, so a paused record answers that it is paused
    // even when no slot is free.
    const { key, state } = record;
    if (state === 'paused') return CODES.paused;
    if (state === 'unavailable') return CODES.unavailable;
    if (state === 'disabled') return CODES.notEnabled;
    // Another process may run it.
    if (state === 'running' || this.#live.has(key)) return CODES.runInFlight;
    if (consentGeneration !== undefined && consentGeneration !== record.consentGeneration) return CODES.fenced;
    return this.#live.size >= LIMITS.maxConcurrentRuns ? CODES.capacity : null;
  }

  /**
   * dispatch and runNow call it inside #durably, so the token goes out only after the transaction
   * has returned, and a failed write leaves neither a token nor a live entry.
   */
  start(
    record: PluginScheduleRecord,
    ownerId: string,
    now: number,
    ordinal: number,
    occurrence: PluginScheduleRunToken['occurrence'],
    scheduledForMs?: number,
  ): ScheduleDispatch {
    if (!isDispatchable(record)) return refused(CODES.notEnabled);
    const { key, pluginId, installationId, taskId, declarationDigest, rootGrantId, operations } = record;
    const { scopeKey, scheduleGeneration, consentGeneration } = record;
    const runId = mintScheduleId();
    // Measured on the clock of `now`, for the holder of the token. What ends the run here is
    // endsAt, on the monotonic clock: a start at 5,000 with a timeout of 60,000 ends at 65,000.
    const expiresAtMs = now + record.timeoutMs;
    const generations = { scheduleGeneration, consentGeneration };
    const running: PluginScheduleRecord = {
      ...record,
      state: 'running',
      pending: false,
      instance: this.#instanceId,
      revision: mintScheduleId(),
    };
    this.#journal.commit(running);
    const times = { startedAtMs: now, endsAt: this.#clock.monotonic() + record.timeoutMs };
    const owner = { installationId, pluginId, ownerId };
    this.#live.set(key, { runId, key, ...owner, ordinal, ...times, scopeKey, ...generations });
    const token = Object.freeze({
      runId,
      recordKey: key,
      installationId,
      taskId,
      runOrdinal: ordinal,
      occurrence,
      ...generations,
      declarationDigest,
      rootGrantId,
      operations,
      expiresAtMs,
    });
    const due = scheduledForMs === undefined ? {} : { scheduledForMs };
    return { kind: 'run', token, record: running, occurrence, ...due };
  }

  /** The answer of a run. One that was overtaken changes nothing. */
  settle(runId: string, outcome: PluginScheduleOutcome, now: number, code?: string): ScheduleWriteResult {
    // Sought by runId and not by key, since the record may have a newer run by now, which a late
    // report must not end.
    const run = this.live.find((live) => live.runId === runId);
    if (!run) return refusedSchedule(CODES.fenced, 'no such live run');
    const hasPlugin = outcome !== 'not_started' || code !== SCHEDULE_PLUGIN_UNAVAILABLE;
    // #isLastTry counts a try each time it is asked, so it stands last in the condition: a run
    // whose plugin did start must not use one up.
    return this.#end(run, { outcome, code, counts: hasPlugin || this.#isLastTry(run) }, now);
  }

  #isLastTry({ key, ordinal }: LiveScheduleRun): boolean {
    // Tries add up for one ordinal only, and another ordinal begins at 1. With a limit of 3 the
    // answers for one occurrence would be false, false, true; the third makes the attempt count,
    // so its occurrence is settled.
    const before = this.#unstarted.get(key);
    const tries = before?.ordinal === ordinal ? before.tries + 1 : 1;
    this.#unstarted.set(key, { ordinal, tries });
    return tries >= LIMITS.startTries;
  }

  /** Ends a run that will never report. Where the attempt doesn't count, its occurrence is still owed. */
  close(key: string, outcome: PluginScheduleOutcome, code: string, now: number, countAttempt: boolean): void {
    const run = this.#live.get(key);
    if (run) this.#end(run, { outcome, code, counts: countAttempt }, now);
  }

  observeClosed(
    { runId, key, ordinal, startedAtMs }: LiveScheduleRun,
    { pluginId, taskId }: PluginScheduleRecord,
    outcome: PluginScheduleOutcome,
    now: number,
    code?: string,
  ): void {
    const closure = { runId, key, pluginId, taskId, ordinal, startedAtMs, endedAtMs: now, outcome };
    // #end and forget call this once their transaction is through, so an observer that throws must
    // not look like a failed write, nor keep forget from telling of the remaining runs.
    try {
      this.#observer?.(code === undefined ? closure : { ...closure, code });
    } catch (error) {
      console.warn('[schedule] a run was not observed:', error);
    }
  }

  /** The window is gone, or shows another project. */
  releaseOwner(ownerId: string, now: number): void {
    // A run that already has an ending is only waiting to be written down; closing it again would
    // put `aborted` in place of how it really ended.
    for (const { key, ending, ownerId: owner } of this.live)
      if (owner === ownerId && !ending) this.close(key, 'aborted', CODES.noWindow, now, false);
  }

  reapExpired(now: number): void {
    const moment = this.#clock.monotonic();
    for (const run of this.live) {
      if (run.endsAt > moment) continue;
      // An ending that was kept from a failed write goes before the deadline: the outcome is
      // known, whatever the time.
      this.#end(run, run.ending ?? { outcome: 'outcome_unknown', code: CODES.deadline, counts: true }, now);
    }
  }

  nextExpiryMs(now: number): number | null {
    const next = Math.min(...this.live.map(({ endsAt }) => endsAt));
    // Carries a monotonic moment over to the clock of `now`: with now at 1,000,000, the monotonic
    // clock at 5,000 and an end at 65,000, the answer is 1,060,000.
    return this.#live.size === 0 ? null : now + next - this.#clock.monotonic();
  }

  forget(installationId: string, now: number): number {
    const ending: RunEnding = { outcome: 'aborted', code: CODES.notEnabled, counts: false };
    const isOwn = (record: Pick<PluginScheduleRecord, 'installationId'>): boolean =>
      record.installationId === installationId;
    // Each run gets its ending before the write is tried, so that #orLater can keep it if the
    // write fails. An ending it already has stays.
    const ended = this.live.filter(isOwn).map((run) => ({ ...run, ending: run.ending ?? ending }));
    // The records are read before they are dropped, since observeClosed needs their plugin and
    // task afterwards.
    const { records, dropped } = this.#orLater(ended, () =>
      this.#journal.transact(() => ({
        records: ended.map(({ key }) => this.#journal.get(key)),
        dropped: this.#journal.drop(isOwn),
      })),
    );
    for (const [at, run] of ended.entries()) {
      const record = records[at];
      const { outcome, code } = run.ending;
      this.#live.delete(run.key);
      if (record) this.observeClosed(run, record, outcome, now, isFenced(run, record) ? CODES.fenced : code);
    }
    return dropped;
  }

  /**
   * settle, close and reapExpired all end a run here. If the record is gone or fenced, it isn't
   * touched, yet the run leaves the live map. Only a throw keeps it there, with its ending.
   */
  #end(run: LiveScheduleRun, ending: RunEnding, now: number): ScheduleWriteResult {
    const { outcome, code, counts } = ending;
    // The cast keeps the declared type. TypeScript doesn't follow the assignment inside the
    // callback and would otherwise take the variable for null at the call below.
    let observe = null as (() => void) | null;
    const answer = this.#orLater([{ ...run, ending }], () =>
      this.#journal.transact(() => {
        const record = this.#journal.get(run.key);
        if (!record) return refusedSchedule(CODES.notEnabled, 'no such record');
        const fenced = isFenced(run, record);
        // Set before the fence is checked, so a fenced run is told of too, under the fenced code
        // instead of its own.
        observe = () => this.observeClosed(run, record, outcome, now, fenced ? CODES.fenced : code);
        if (fenced) return refusedSchedule(CODES.fenced, 'the run was fenced while it worked');
        if (counts) {
          const revisions = [mintScheduleId(), mintScheduleId()] as const;
          return this.#journal.commit(applyRunOutcome(record, run, outcome, now, revisions, code));
        }
        // The attempt doesn't count: lastSettledOrdinal, the failure streak and a pending change
        // stay as they are, and the next plan can find the same occurrence owed.
        return this.#journal.commit({
          ...record,
          state: settledState(record),
          lastOutcome: outcome,
          lastOutcomeCode: code ?? outcome,
          lastSettledAtMs: now,
          revision: mintScheduleId(),
        });
      }),
    );
    this.#live.delete(run.key);
    // Only now, or each further try would tell of the same end again.
    observe?.();
    return answer;
  }

  /** An end that can't be written down is tried again at the next pass: the record would be "running" for good. */
  #orLater<Answer>(runs: readonly LiveScheduleRun[], write: () => Answer): Answer {
    try {
      return write();
    } catch (error) {
      // reapExpired takes a run whose endsAt isn't later than the present moment, so this hands it
      // to the next pass however much time it had left.
      const endsAt = this.#clock.monotonic();
      for (const run of runs) this.#live.set(run.key, { ...run, endsAt });
      throw error;
    }
  }

  /** A run that couldn't be written down never began. */
  #durably(key: string, start: () => ScheduleDispatch): ScheduleDispatch {
    const before = this.#live.get(key);
    try {
      return this.#journal.transact(start);
    } catch (error) {
      // An entry from before belongs to an earlier run that still works; only one that this
      // attempt made is taken back.
      if (!before) this.#live.delete(key);
      throw error;
    }
  }
}

function settled(result: ScheduleWriteResult): ScheduleDispatch {
  return result.outcome === 'written' ? { kind: 'settled', record: result.record } : refused(CODES.notEnabled);
}
