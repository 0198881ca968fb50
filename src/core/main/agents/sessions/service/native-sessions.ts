/** Agents in terminals: finds the sessions whose tools don't tell them while they run, and measures what all used. */
import type { TaskLedgerDocument } from '#contracts/shared/ai-tasks/ledger/records.ts';
import { type CancelTimer, type Clock, systemClock } from '#core/shared/lifecycle/clock.ts';
import { passes } from '#core/shared/lifecycle/passes.ts';
import type { TerminalProgram } from '../../../terminal/pty/contract.ts';
import type { AttemptIdentity } from '../../ledger/bridge/contract.ts';
import type { ProviderSessionIdentity } from '../usage/contract.ts';
import { nativeMeasuredSession, nativeSessionProfile, nativeTaskProvider } from '../usage/profiles.ts';
import type { CapturedSessionCaller } from './contract.ts';
import { createNativeUsageRecorder, nativeUsageMeasurements, type NativeUsagePorts } from './native-usage.ts';

export interface NativeSessionPorts extends NativeUsagePorts {
  /** What the caller's plugin has running in terminals. */
  readonly terminals: (caller: CapturedSessionCaller) => readonly TerminalProgram[];
  /** The session on which each of these processes works with its tool, if one can be told. */
  readonly openSessions: (providerId: string, processIds: readonly number[]) => Promise<readonly (string | null)[]>;
  /**
   * Null counts as a ledger without records.
   */
  readonly ledger: (caller: CapturedSessionCaller) => Pick<TaskLedgerDocument, 'records'> | null;
  readonly clock?: Clock;
}

/**
 * `follow` compares these as JSON text, so a change in any field counts as a new search.
 * `startedAt` is in milliseconds since the epoch.
 */
interface SoughtAttempt {
  readonly identity: AttemptIdentity;
  readonly providerId: string;
  readonly startedAt: number;
}

/** A tool makes its record with the first prompt, which may come at once or after a long time. */
const FIRST_LOOK_MS = 1000;
/**
 * Waits between looks double up to this: 1, 2, 4, 8, 16 and then 30 seconds.
 */
const SLOWEST_LOOK_MS = 30_000;
/** An attempt and its terminal begin together. */
const TOGETHER_MS = 5 * 60_000;

/**
 * `follow` fills `callers` and starts the timer; `lookEverywhere` walks through them, drops those
 * that are done and plans the next look. One timer and one `isLooking` flag serve all callers, so
 * two looks don't overlap.
 */
export function createNativeSessions(ports: NativeSessionPorts) {
  const { clock = systemClock } = ports;
  const recordUsage = createNativeUsageRecorder(ports);
  const callers = new Map<string, { readonly caller: CapturedSessionCaller; readonly sought: string }>();
  let wait = FIRST_LOOK_MS;
  let cancel: CancelTimer | undefined;
  let isLooking = false;
  let hasFailed = false;

  async function look(caller: CapturedSessionCaller): Promise<void> {
    const { records = [] } = ports.ledger(caller) ?? {};
    const sought = soughtAttempts(caller, records);
    // Sessions that a running attempt already has must not be given to a second one.
    const taken = new Set(measuredSessions(records));
    for (const providerId of new Set(sought.map((each) => each.providerId))) {
      const terminals = ports.terminals(caller);
      // The answer is matched to the terminals by index, so the pids must go out in the order of
      // `terminals`, and a process without a session must hold its place with null.
      const sessions = await ports.openSessions(
        providerId,
        terminals.map(({ pid }) => pid),
      );
      const found = terminals.flatMap(({ startedAt }, index) => {
        const sessionId = sessions[index] ?? null;
        return sessionId === null || taken.has(`${providerId} ${sessionId}`) ? [] : [{ sessionId, startedAt }];
      });
      const attempts = sought.filter((each) => each.providerId === providerId);
      for (const [attempt, sessionId] of paired(attempts, found)) {
        await measure(attempt, { providerId, sessionId });
      }
    }
  }

  async function measure({ identity, startedAt }: SoughtAttempt, session: ProviderSessionIdentity): Promise<void> {
    // The attempt still runs, so the window has no end. A usage of zero is recorded too: with any
    // measurement the attempt is no longer sought, and the recorder can later find the session by
    // it.
    const usage = await ports.read(session, { since: startedAt, until: null });
    if (!usage) return;
    // The time of the look, not of an end. By this the recorder later tells early figures from
    // final ones.
    const observedAt = new Date(clock.now()).toISOString();
    await ports.record(identity, nativeUsageMeasurements(identity, session, usage, observedAt));
  }

  async function lookEverywhere(): Promise<void> {
    isLooking = true;
    for (const [key, followed] of callers) {
      const { caller } = followed;
      // A caller that is no longer current is dropped without a look.
      let isOver = !passes(() => caller.assertCurrent());
      try {
        if (!isOver) await look(caller);
        // The ledger is read again, because the look may just have measured the last attempt, or
        // an attempt may have ended during it.
        isOver ||= soughtAttempts(caller, ports.ledger(caller)?.records ?? []).length === 0;
        hasFailed = false;
      } catch (error) {
        // A full disk may have room the next time.
        if (!hasFailed) ports.failed(error);
        // After a failure the caller stays in the map and is tried again at the next look. The
        // flag keeps repeated failures from being reported until a look gets through.
        hasFailed = true;
      }
      // `follow` may have put a newer entry under this key during the wait. That one has not been
      // looked at and has to stay.
      if (isOver && callers.get(key) === followed) callers.delete(key);
    }
    // Must be cleared before `plan`, which sets no timer while a look runs.
    isLooking = false;
    wait = Math.min(SLOWEST_LOOK_MS, wait * 2);
    plan();
  }

  function plan(): void {
    // Replaces the timer that is set, so that a wait shortened by `follow` takes effect at once.
    // During a look this does nothing more, since the look plans again at its end.
    cancel?.();
    if (callers.size > 0 && !isLooking) {
      cancel = clock.after(wait, () => void lookEverywhere(), { background: true });
    }
  }

  return {
    /** Told of each change of a ledger. */
    follow(caller: CapturedSessionCaller, { records }: Pick<TaskLedgerDocument, 'records'>): void {
      // Comes before the early return below: a ledger in which nothing is sought any more may be
      // the one in which an attempt has just ended.
      recordUsage(caller, { records });
      const key = JSON.stringify([caller.ownerId, caller.projectKey]);
      const attempts = soughtAttempts(caller, records);
      // An entry from before is left in the map; the next look finds nothing sought for it and
      // removes it.
      if (attempts.length === 0) return;
      const sought = JSON.stringify(attempts);
      const isKnown = callers.get(key)?.sought === sought;
      callers.set(key, { caller, sought });
      // The newer caller is kept, but the wait goes on growing. Otherwise each unrelated change of
      // the ledger would bring the looks back to one a second.
      if (isKnown) return;
      wait = FIRST_LOOK_MS;
      plan();
    },
    dispose(): void {
      // Emptying the map also stops a look under way from setting another timer, as `plan` needs
      // at least one caller.
      callers.clear();
      cancel?.();
    },
  };
}

/** Attempts that run in a terminal, and of which nothing is measured yet. */
function soughtAttempts(
  { ownerId, projectKey }: CapturedSessionCaller,
  records: TaskLedgerDocument['records'],
): SoughtAttempt[] {
  return records.flatMap(({ task, attempts, measurements }) => {
    const providerId = nativeTaskProvider(task);
    if (task.ownerPlugin !== ownerId || nativeSessionProfile(providerId ?? '')?.identity !== 'measurement') return [];
    // Once an attempt has ended or has a measurement of its own, it leaves the search.
    return attempts
      .filter(({ id, endedAt }) => endedAt === null && !measurements.some(({ attemptId }) => attemptId === id))
      .map(({ id: attemptId, generation, startedAt }) => ({
        identity: { ownerId, projectKey, taskId: task.id, attemptId, generation },
        providerId: providerId!,
        startedAt: Date.parse(startedAt),
      }));
  });
}

/** Those of attempts that still run. */
function measuredSessions(records: TaskLedgerDocument['records']): string[] {
  return records.flatMap(({ task, attempts, measurements }) => {
    const providerId = nativeTaskProvider(task);
    if (providerId === null) return [];
    // A session whose attempt has ended is free again, so a later attempt that goes on with it can
    // be paired with it.
    const running = new Set(attempts.filter(({ endedAt }) => endedAt === null).map(({ id }) => id));
    const sessionId = nativeMeasuredSession(
      providerId,
      measurements.filter(({ attemptId }) => attemptId !== null && running.has(attemptId)),
    );
    return sessionId === null ? [] : [`${providerId} ${sessionId}`];
  });
}

/** Each attempt with the session of the terminal that began nearest to it. */
function paired(
  attempts: readonly SoughtAttempt[],
  found: readonly { readonly sessionId: string; readonly startedAt: number }[],
): [SoughtAttempt, string][] {
  // Every possible pair is sorted by the gap between the two starts. With attempts at 0 and 60,000
  // ms and terminals at 100 and 60,000, the gaps are 100, 60,000, 59,900 and 0; the pairs with 0
  // and 100 are taken, and the other two find their attempts served.
  const pairs = attempts
    .flatMap((attempt) =>
      found.map(({ sessionId, startedAt }) => ({
        attempt,
        sessionId,
        apart: Math.abs(startedAt - attempt.startedAt),
      })),
    )
    .filter(({ apart }) => apart <= TOGETHER_MS)
    .toSorted((left, right) => left.apart - right.apart);
  const answer = new Map<SoughtAttempt, string>();
  for (const { attempt, sessionId } of pairs) {
    // Attempt and session are each used once. An attempt whose nearest session went to a closer
    // one gets its next nearest, or none.
    if (!answer.has(attempt) && ![...answer.values()].includes(sessionId)) answer.set(attempt, sessionId);
  }
  return [...answer];
}
