/*
 * Runs one prepared test in a child process and keeps a receipt of the result. The run checks the
 * plan, consumes its token, executes the command, hands the output to the observer and then
 * completes the token, which yields the result. If an authority is present, a receipt built from
 * it and the result goes out through the ports. The store holds a bounded number of such receipts
 * by run id.
 */
import type { TestCompletion } from '#contracts/shared/developer/test/requests.ts';
import type { TestRunResult } from '#contracts/shared/developer/test/results.ts';
import type { ExecuteProcess } from '../../../platform/process/process-execution.ts';
import type { PreparedTest, PreparedTestLaunch } from '../contract.ts';
import { IDE_TEST_TIMEOUT_MS, MAX_IDE_TEST_RECEIPTS } from '../limits.ts';
import type { IdeTestAuthority } from './snapshots.ts';

export interface IdeTestReceipt
  extends
    Pick<IdeTestAuthority, 'taskId' | 'attemptId' | 'originRoot' | 'snapshotRoot'>,
    Pick<TestRunResult, 'outcome' | 'exitCode' | 'counts'> {
  readonly runId: string;
  readonly revision: string;
  readonly verification: Readonly<Record<string, unknown>> | null;
}

/** What the last runs on snapshots proved. Everybody gets copies. */
export class IdeTestReceiptStore {
  readonly #receipts = new Map<string, IdeTestReceipt>();
  readonly #forward: ((receipt: IdeTestReceipt) => void) | undefined;

  constructor(forward?: (receipt: IdeTestReceipt) => void) {
    this.#forward = forward;
  }

  read(runId: string): IdeTestReceipt | null {
    // An unknown run id reads as null.
    return structuredClone(this.#receipts.get(runId) ?? null);
  }

  record(receipt: IdeTestReceipt): void {
    // A Map lists its keys in insertion order, so the first is the oldest. With 128 receipts held,
    // that one goes before the next is added.
    const [oldest] = this.#receipts.keys();
    if (oldest !== undefined && this.#receipts.size >= MAX_IDE_TEST_RECEIPTS) this.#receipts.delete(oldest);
    this.#receipts.set(receipt.runId, structuredClone(receipt));
    // The listener gets a clone of its own, so changing it cannot alter the stored receipt.
    this.#forward?.(structuredClone(receipt));
  }

  clear(): void {
    this.#receipts.clear();
  }
}

/**
 * What the executor adds to the errors of a program that it could not start, or had to stop. Such a run says nothing
 * about its tests. One that crashed does: they did that.
 */
const GIVEN_UP = /(?:^|\n)(spawn .*|.* timed out after \d+ ms|std(?:out|err) maxBuffer exceeded \(\d+ bytes\))$/;

export class TestTimeoutError extends Error {}

interface IdeRunPorts {
  readonly exec: ExecuteProcess;
  stored(token: string): PreparedTest | undefined;
  now(): number;
  consume(token: string): Promise<PreparedTestLaunch | null>;
  complete(token: string, completion: TestCompletion): Promise<TestRunResult>;
  authority(): IdeTestAuthority | null;
  receipt(receipt: IdeTestReceipt): void;
  cleanup(token: string): Promise<void>;
}

export async function runPreparedIdeTest(
  ports: IdeRunPorts,
  token: string,
  root: string,
  revision: string,
  signal: AbortSignal,
): Promise<TestRunResult> {
  const test = ports.stored(token);
  // Either the root of the test or the workspace root of its request may equal the given root.
  const isOfRoot = test?.root === root || test?.request.workspaceRoot === root;
  // This throws before the try block, so a mismatched plan is neither completed nor cleaned up
  // here.
  if (!test || !isOfRoot || test.ref.revision !== revision || signal.aborted) throw new Error('ide_test_plan_mismatch');
  const startedAt = ports.now();
  const elapsed = (): number => Math.max(0, Math.round(ports.now() - startedAt));
  try {
    const launch = await ports.consume(token);
    // The signal is checked again because it may have been aborted while the token was being
    // consumed.
    if (!launch || signal.aborted) throw new Error('ide_test_plan_stale');
    const { command, args, cwd, env, observer } = launch;
    const { code, stdout, stderr } = await ports.exec(command, args, {
      cwd,
      env,
      signal,
      timeoutMs: IDE_TEST_TIMEOUT_MS,
    });
    // An aborted run is left out, since it ends as cancelled below. The pattern matches the last
    // line of stderr: "note\nspawn go ENOENT" gives "spawn go ENOENT".
    const givenUp = code === -1 && !signal.aborted ? GIVEN_UP.exec(stderr)?.[1] : undefined;
    if (givenUp?.endsWith(' ms')) throw new TestTimeoutError(givenUp);
    if (givenUp !== undefined) throw new Error(givenUp);
    // A terminal would show both, and a compiler's errors stand only in the second.
    observer.onData(stderr === '' ? stdout : `${stdout}\n${stderr}`);
    // The observer needs the whole output and the exit before complete is asked for the result.
    observer.onExit(code);
    const completion = {
      exitCode: code,
      durationMs: elapsed(),
      outcome: signal.aborted ? 'cancelled' : 'exited',
    } as const;
    const result = await ports.complete(token, completion);
    const authority = ports.authority();
    if (authority) ports.receipt(receiptOf(authority, root, result));
    return result;
  } catch (error) {
    // A plan that was not consumed is still closed as start-failed. allSettled swallows a
    // rejection there, so the caller sees the original error.
    if (!test.consumed) {
      await Promise.allSettled([
        ports.complete(token, { exitCode: null, durationMs: elapsed(), outcome: 'start-failed' }),
      ]);
    }
    throw error;
  } finally {
    test.resolveExit(-1);
    await ports.cleanup(token);
  }
}

function receiptOf(authority: IdeTestAuthority, snapshotRoot: string, result: TestRunResult): IdeTestReceipt {
  const { taskId, attemptId, originRoot, verification = null } = authority;
  const { ref, outcome, exitCode, counts } = result;
  return {
    taskId,
    attemptId,
    originRoot,
    snapshotRoot,
    runId: ref.runId,
    revision: ref.revision,
    outcome,
    exitCode,
    counts,
    verification,
  };
}
