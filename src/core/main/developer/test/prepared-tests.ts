/*
 * Keeps planned tests under random tokens until they are cleaned up. Storing and clearing take
 * turns in one queue, so no other `store` can come between the check for room and the insertion.
 * `store` first drops what has expired, then at most one idle test, and only then admits the new
 * one. Lookups and `remove` don't queue: `store` calls `remove` within its own turn, and would
 * wait for itself if `remove` took one.
 */
import { randomUUID } from 'node:crypto';
import { runConcurrentCleanup } from '#core/shared/lifecycle/cleanup-sequence.ts';
import { fileError } from '../../filesystem/file-errors.ts';
import type { PlannedTest, PreparedTest } from './contract.ts';
import { MAX_PREPARED_TESTS, PREPARED_TEST_TTL_MS } from './limits.ts';

type NewTest = PlannedTest & Pick<PreparedTest, 'root' | 'attachment' | 'owner'>;

export function disposeOwners(label: string, tests: readonly PreparedTest[], reason: string): Promise<void> {
  return runConcurrentCleanup(
    label,
    tests.map(
      ({ owner }) =>
        () =>
          owner.dispose(reason),
    ),
  );
}

/** The prepared tests by their tokens, oldest first. Neither age nor a full table removes one that runs. */
export class PreparedTests {
  readonly #tests = new Map<string, PreparedTest>();
  readonly #now: () => number;
  #lane: Promise<unknown> = Promise.resolve();

  constructor(now: () => number) {
    this.#now = now;
  }

  get(token: string): PreparedTest | undefined {
    return this.#tests.get(token);
  }

  all(): PreparedTest[] {
    return [...this.#tests.values()];
  }

  /** Runs operations one at a time, whatever became of the earlier ones. */
  mutateTokens<Value>(operation: () => Value | Promise<Value>): Promise<Value> {
    // Passed as both handlers, so that a failed turn doesn't block the next. The caller still gets
    // the failure, since the same promise is returned.
    const turn = this.#lane.then(operation, operation);
    this.#lane = turn;
    return turn;
  }

  store(test: NewTest, isCurrent: () => boolean): Promise<PreparedTest> {
    return this.mutateTokens(async () => {
      await this.#evictExpiredTestReports();
      const isFull = (): boolean => this.#tests.size >= MAX_PREPARED_TESTS;
      // The oldest that was never launched or whose owner is already disposed of, as a Map keeps
      // the order of insertion.
      const idle = this.all().find(({ consumed, owner }) => !consumed || owner.disposed);
      if (isFull() && idle) await this.remove(idle.token, 'prepared-test-capacity');
      if (isFull()) throw new Error('too many live tests');
      // Asked after the cleanups above, during which the workspace may have changed. Nothing is
      // awaited from here to the insertion.
      if (!isCurrent()) throw fileError('VORN_TEST_WORKSPACE_DETACHED', 'test workspace attachment changed');
      const { promise: exit, resolve: resolveExit } = Promise.withResolvers<number>();
      const stored: PreparedTest = {
        ...test,
        token: randomUUID(),
        ref: test.plan.ref,
        expiresAt: this.#now() + PREPARED_TEST_TTL_MS,
        exit,
        resolveExit,
        consumed: false,
        startedAt: null,
        exitCode: null,
        outputTail: '',
        report: null,
      };
      this.#tests.set(stored.token, stored);
      return stored;
    });
  }

  /** The entry stays until its owner is gone, so that the service's end waits for a cleanup under way. */
  async remove(token: string, reason: string): Promise<void> {
    // An unknown token does nothing. The entry goes even if the disposal fails.
    await this.#tests
      .get(token)
      ?.owner.dispose(reason)
      .finally(() => this.#tests.delete(token));
  }

  clear(): Promise<void> {
    return this.mutateTokens(() => this.#removeAll('Test report cleanup', this.all(), 'test-service-dispose'));
  }

  #evictExpiredTestReports(): Promise<void> {
    const expired = this.all().filter(({ consumed, expiresAt }) => !consumed && expiresAt <= this.#now());
    return this.#removeAll('Expired test report cleanup', expired, 'prepared-test-expired');
  }

  /**
   * Entries go first here, so a lookup can't find a test that is being disposed of. Both callers
   * hold a turn in the queue, so `clear` still waits for an eviction under way.
   */
  #removeAll(label: string, tests: readonly PreparedTest[], reason: string): Promise<void> {
    for (const { token } of tests) this.#tests.delete(token);
    return disposeOwners(label, tests, reason);
  }
}
