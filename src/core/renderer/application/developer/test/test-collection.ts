/*
 * Runs the model's collecting steps as a cooperative task and keeps one task as the current one.
 * Accepting a listing closes the task before it, and disposal closes the last and waits for the
 * runs still under way.
 */
import type { TestRunResult } from '#contracts/shared/developer/test/results.ts';
import { CooperativeTask, runSteps } from '#core/shared/lifecycle/cooperative-task.ts';
import { settleAll } from '#core/shared/lifecycle/settle-all.ts';
import { COLLECTION_SLICE_STEPS } from '../../../model/developer/test/limits.ts';
import type { TestProjectModel } from '../../../model/developer/test/project-model.ts';

/** Folds Playwright's listings into the model in slices. A newer listing ends an older one. */
export class TestCollection {
  readonly #createTask: () => CooperativeTask;
  /**
   * Holds replaced runs as well until they settle, so that disposal can wait for them.
   */
  readonly #runs = new Set<Promise<void>>();
  #task: CooperativeTask | undefined;
  #isClosed = false;

  constructor(createTask = () => new CooperativeTask(COLLECTION_SLICE_STEPS)) {
    this.#createTask = createTask;
  }

  async accept(model: TestProjectModel, result: TestRunResult, current: () => boolean): Promise<void> {
    if (this.#isClosed) return;
    this.#task?.close();
    const task = (this.#task = this.#createTask());
    // Compares the task itself, so an older listing stops touching the model as soon as a newer
    // one is accepted.
    const isCurrent = (): boolean => !this.#isClosed && this.#task === task && current();
    const run = runSteps(model.collectedPlaywrightSteps(result, isCurrent), task, isCurrent);
    this.#runs.add(run);
    await run.finally(() => this.#runs.delete(run));
  }

  dispose(): Promise<void> {
    this.#isClosed = true;
    this.#task?.close();
    return settleAll('Test collection cleanup failed', this.#runs);
  }
}
