import { CooperativeTask, runSteps } from '#core/shared/lifecycle/cooperative-task.ts';
import type { Steps } from '#core/shared/lifecycle/steps.ts';

/** One job of a log, run in slices. Its first slice runs at once. */
export class TextLogTask<Result = void> {
  /** Null when it was cancelled; fails with the error of a step. */
  readonly done: Promise<Result | null>;
  readonly #task: CooperativeTask;
  #isCancelled = false;

  /** A slice ends after so many steps, or earlier when its time is spent. */
  constructor(steps: Steps<Result>, stepsPerSlice: number) {
    this.#task = new CooperativeTask(stepsPerSlice, MessageChannel);
    this.done = runSteps(steps, this.#task, () => !this.#isCancelled).then((result) => result ?? null);
  }

  cancel(): void {
    this.#isCancelled = true;
    this.#task.close();
  }
}
