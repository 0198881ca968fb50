/** Runs that follow one another, each to its end. */
import type { TestRunResult } from '#contracts/shared/developer/test/results.ts';
import type { Steps } from '#core/shared/lifecycle/steps.ts';
import { isUnderWay, type TestControllerSnapshot } from '../../../model/developer/test/contract.ts';
import { COLLECTION_SLICE_STEPS } from '../../../model/developer/test/limits.ts';
import type { FailedTest, TestProjectModel } from '../../../model/developer/test/project-model.ts';
import { driveInSlices } from './result-admission.ts';
import type { TestController } from './test-controller.ts';

/**
 * The waits below need no more than the snapshot and its changes.
 */
type FollowedController = Pick<TestController, 'snapshot' | 'onDidChange'>;

export interface RerunPorts {
  readonly current: () => boolean;
  readonly yieldControl: () => Promise<void>;
  readonly run: (entry: FailedTest) => Promise<void>;
  readonly settled: () => Promise<void>;
}

/**
 * Collects the files before the first run, so that results which arrive meanwhile do not change
 * the list. If the work is no longer wanted during the collection, there is no list and nothing
 * runs.
 */
export async function rerunFailedFiles(model: TestProjectModel, ports: RerunPorts): Promise<void> {
  const files = await driveInSlices(failedFileSteps(model), COLLECTION_SLICE_STEPS, ports.current, ports.yieldControl);
  for (const entry of files ?? []) {
    if (!ports.current()) return;
    await ports.run(entry);
    // A controller's `run` resolves when the run has started, and starting another would end it.
    // Hence the wait between two files.
    await ports.settled();
  }
}

/**
 * One entry for a path, however many of its tests failed. For failures in `a`, `b` and `a` again,
 * the map holds `a` first, with its later test, then `b`.
 */
function* failedFileSteps(model: TestProjectModel): Steps<Iterable<FailedTest>> {
  const files = new Map<string, FailedTest>();
  for (const test of yield* model.failedSteps()) {
    files.set(test.path, test);
    yield;
  }
  return files.values();
}

/** A closed controller announces nothing more: the signal ends the wait then. */
export async function waitForTestSettlement(controller: FollowedController, signal?: AbortSignal): Promise<void> {
  await firstSnapshot(controller, (snapshot) => !isUnderWay(snapshot), signal);
}

/** The result of the run of this generation. The signal only ends the wait. */
export async function waitForTestResult(
  controller: FollowedController,
  generation: number,
  signal: AbortSignal,
): Promise<TestRunResult> {
  // A snapshot of another generation ends the wait too, since the awaited run will not come back.
  const last = await firstSnapshot(controller, (each) => each.generation !== generation || !isUnderWay(each), signal);
  // Without a snapshot, the signal has ended the wait.
  if (!last) throw signal.reason ?? new Error('ide_test_run_cancelled');
  // Asked before the result is looked at, which would belong to the other run.
  if (last.generation !== generation) throw new Error('ide_test_run_superseded');
  if (!last.result) throw new Error(last.failureCode ?? 'ide_test_run_unavailable');
  return last.result;
}

/**
 * Resolves with the first snapshot that fits, the present one included, or with undefined when the
 * signal aborts. It never rejects; the callers decide what a missing snapshot means.
 */
function firstSnapshot(
  controller: FollowedController,
  isAwaited: (snapshot: TestControllerSnapshot) => boolean,
  signal?: AbortSignal,
): Promise<TestControllerSnapshot | undefined> {
  return new Promise((resolve) => {
    const finish = (snapshot?: TestControllerSnapshot): void => {
      // Both listeners go, whichever of them ended the wait.
      subscription.dispose();
      signal?.removeEventListener('abort', abort);
      resolve(snapshot);
    };
    const abort = (): void => finish();
    const subscription = controller.onDidChange((snapshot) => isAwaited(snapshot) && finish(snapshot));
    signal?.addEventListener('abort', abort);
    // A signal that has already aborted sends no further event, so it is asked directly.
    if (signal?.aborted) finish();
    else if (isAwaited(controller.snapshot())) finish(controller.snapshot());
  });
}
