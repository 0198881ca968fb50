import { CooperativeTask, runSteps, type TaskChannel } from '#core/shared/lifecycle/cooperative-task.ts';
import type { Steps } from '#core/shared/lifecycle/steps.ts';
import { SYMBOL_SLICE_STEPS } from './limits.ts';

export type ChannelConstructor = new () => TaskChannel;

/** Runs steps in slices as long as they are wanted. None runs before the caller has gone on. */
export class CooperativePreparation<Value> {
  /** Null when it was cancelled or is no longer current. Rejects with what the steps throw. */
  readonly done: Promise<{ readonly value: Value } | null>;
  readonly #task: CooperativeTask;
  #isCancelled = false;

  constructor(steps: Steps<Value>, current: () => boolean, Channel: ChannelConstructor | undefined) {
    this.#task = new CooperativeTask(SYMBOL_SLICE_STEPS, Channel);
    const isWanted = (): boolean => !this.#isCancelled && current();
    function* wanted(): Steps<{ readonly value: Value } | null> {
      return isWanted() ? { value: yield* steps } : null;
    }
    this.done = Promise.resolve().then(async () => (await runSteps(wanted(), this.#task, isWanted)) ?? null);
  }

  cancel(): void {
    this.#isCancelled = true;
    this.#task.close();
  }
}
