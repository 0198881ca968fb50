import type { Cleanup } from './resource-scope.ts';
import { settleAll } from './settle-all.ts';
import { isThenable } from './thenable.ts';

/** Starts all clean-ups at once, waits for every one, then fails once with all their failures. */
export async function runConcurrentCleanup(label: string, cleanups: readonly Cleanup[]): Promise<void> {
  await settleAll(
    `${label} failed`,
    cleanups.map(async (cleanup) => await cleanup()),
  );
}

/**
 * Runs synchronous clean-ups one after another, whatever the earlier ones throw, then fails once
 * with all their failures. A clean-up that answers a promise is a mistake and counts as a failure.
 */
export function runCleanupSequence(label: string, cleanups: readonly Cleanup[]): void {
  const failures: unknown[] = [];
  for (const cleanup of cleanups) {
    try {
      const answer = cleanup();
      if (!isThenable(answer)) continue;
      answer.then(undefined, () => undefined);
      failures.push(new TypeError(`${label} received an asynchronous cleanup`));
    } catch (error) {
      failures.push(error);
    }
  }
  if (failures.length > 0) throw new AggregateError(failures, `${label} failed`);
}

/** Runs clean-ups one after another and waits for each, whatever the earlier ones throw, then fails once with all. */
export async function runAsyncCleanupSequence(label: string, cleanups: readonly Cleanup[]): Promise<void> {
  const failures: unknown[] = [];
  for (const cleanup of cleanups) {
    try {
      await cleanup();
    } catch (error) {
      failures.push(error);
    }
  }
  if (failures.length > 0) throw new AggregateError(failures, `${label} failed`);
}
