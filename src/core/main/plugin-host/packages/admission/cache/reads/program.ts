/** The cache's procedures are written once, as programs of steps, and run blocking or without blocking. */
import { setImmediate as nextTurn, setTimeout as delay } from 'node:timers/promises';

import { sleep } from '../../../../../filesystem/durable/file-calls.ts';
import { BUSY_RETRY_MS, BUSY_WAIT_MS, BUSY_WAIT_SYNC_MS } from '../limits.ts';

export interface CacheReadStep<Value = unknown> {
  readonly sync?: (() => Value) | undefined;
  readonly async?: (() => Value | Promise<Value>) | undefined;
  /** It runs after an abort too. */
  readonly cleanup?: boolean | undefined;
}

/** A step's failure is thrown inside the program, so that the program's own clean-up runs. */
export type CacheReadProgram<Value = void> = Generator<CacheReadStep, Value, unknown>;

export function* step<Value>(forms: CacheReadStep<Value>): CacheReadProgram<Value> {
  return (yield forms) as Value;
}

/** Work of microseconds, which both runners do in one go: a turn through the thread pool would take far longer. */
export function atOnce<Value>(work: () => Value, cleanup = false): CacheReadProgram<Value> {
  return step({ sync: work, async: work, cleanup });
}

/** Lets the event loop turn, unless the program runs blocking. */
export function pause(): CacheReadProgram {
  return step<void>({ sync: () => {}, async: () => nextTurn() });
}

/** Waits a moment before another try at a busy lock, or answers false when the wait that began at `since` is over. */
export function waitForLock(since: number, mayBlock = true): CacheReadProgram<boolean> {
  const waitedMs = performance.now() - since;
  return step({
    sync() {
      if (!mayBlock || waitedMs >= BUSY_WAIT_SYNC_MS) return false;
      sleep(BUSY_RETRY_MS);
      return true;
    },
    async: () => waitedMs < BUSY_WAIT_MS && delay(BUSY_RETRY_MS, true),
  });
}

export function runCacheReadSync<Value>(program: CacheReadProgram<Value>): Value {
  let next = program.next();
  while (next.done !== true) {
    let result: unknown;
    try {
      result = (next.value.sync ?? modeUnavailable)();
    } catch (error) {
      next = program.throw(error);
      continue;
    }
    next = program.next(result);
  }
  return next.value;
}

/** A late abort drops the value. A program whose value must be given back takes {@link abortable} instead. */
export async function runCacheReadAsync<Value>(program: CacheReadProgram<Value>, signal?: AbortSignal): Promise<Value> {
  signal?.throwIfAborted();
  const steps = abortable(program, signal);
  let next = steps.next();
  while (next.done !== true) {
    let result: unknown;
    try {
      result = await (next.value.async ?? modeUnavailable)();
    } catch (error) {
      next = steps.throw(error);
      continue;
    }
    next = steps.next(result);
  }
  signal?.throwIfAborted();
  return next.value;
}

function modeUnavailable(): never {
  throw new Error('package_cache_io_mode_unavailable');
}

/** After an abort, each step of the program that is no clean-up fails with the abort's reason. */
export function abortable<Value>(program: CacheReadProgram<Value>, signal?: AbortSignal): CacheReadProgram<Value> {
  if (signal === undefined) return program;
  return mapSteps(program, (next) => {
    if (next.cleanup !== true) signal.throwIfAborted();
    return next;
  });
}

function* mapSteps<Value>(
  program: CacheReadProgram<Value>,
  map: (next: CacheReadStep) => CacheReadStep,
): CacheReadProgram<Value> {
  let next = program.next();
  while (next.done !== true) {
    let result: unknown;
    try {
      result = yield map(next.value);
    } catch (error) {
      next = program.throw(error);
      continue;
    }
    next = program.next(result);
  }
  return next.value;
}

/** Runs the clean-up whatever the work does. One failure is thrown as it is, two as an aggregate with the message. */
export function* withCleanup<Value>(
  work: CacheReadProgram<Value>,
  cleanup: CacheReadProgram,
  message: string,
): CacheReadProgram<Value> {
  let value: Value;
  try {
    value = yield* work;
  } catch (error) {
    return yield* undoAndFail(error, [cleanup], message);
  }
  yield* asCleanup(cleanup);
  return value;
}

/** Runs every clean-up, then throws the failure: as it is, or first in an aggregate with those of the clean-ups. */
export function* undoAndFail(
  failure: unknown,
  cleanups: readonly CacheReadProgram[],
  message: string,
): CacheReadProgram<never> {
  const failures = [failure];
  for (const cleanup of cleanups) {
    try {
      yield* asCleanup(cleanup);
    } catch (error) {
      failures.push(error);
    }
  }
  throw failures.length === 1 ? failure : new AggregateError(failures, message);
}

function asCleanup(program: CacheReadProgram): CacheReadProgram {
  return mapSteps(program, (next) => ({ ...next, cleanup: true }));
}
