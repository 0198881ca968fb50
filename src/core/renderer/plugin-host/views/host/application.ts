/*
 * Runs a list of view operations one at a time, either in one go with `apply` or in slices through
 * the generator `steps`. Both end in the same refused flag: the first throw sets it and reports,
 * and from then on each batch stops before its next operation.
 */
import { finishSteps, type Steps } from '#core/shared/lifecycle/steps.ts';
import { pluginErrorText } from '#core/shared/plugin-api/workers/error-text.ts';
import { isPluginViewWork, type PluginViewWork } from '../frames/frame-application.ts';
import type { QueuedOp } from '../frames/operation-queue.ts';

/** Applies the batches of one view. Its first error becomes one report, and nothing is applied after it. */
export class PluginViewApplication {
  readonly #owner: string;
  readonly #report: (message: string) => void;
  #refused = false;

  constructor(owner: string, report: (message: string) => void) {
    this.#owner = owner;
    this.#report = report;
  }

  get refused(): boolean {
    return this.#refused;
  }

  apply<Op extends QueuedOp>(ops: readonly Op[], applyOne: (op: Op) => unknown, after: () => void): boolean {
    return finishSteps(this.steps(ops, applyOne, after));
  }

  *steps<Op extends QueuedOp>(
    ops: readonly Op[],
    applyOne: (op: Op) => unknown,
    after: () => void,
    current: () => boolean = () => true,
  ): Steps<boolean> {
    const goesOn = (): boolean => !this.#refused && current();
    for (const [index, op] of ops.entries()) {
      // The pause lies between operations, so a batch of one has none of its own. The check comes
      // after it, since the view may have ended meanwhile.
      if (index > 0) yield;
      if (!goesOn()) return false;
      try {
        const answer = applyOne(op);
        // An answer of false ends the batch without a report and without `after`.
        if ((isPluginViewWork(answer) ? yield* whileCurrent(answer, goesOn) : answer) === false) return false;
      } catch (error) {
        // There is no return here: the flag makes the next check fail, and after the last
        // operation it keeps `after` from running.
        this.refuse(`${this.#owner}: view operation ${op.op} refused: ${pluginErrorText(error)}`);
      }
    }
    try {
      if (goesOn()) after();
    } catch (error) {
      this.refuse(`${this.#owner}: view application finalization refused: ${pluginErrorText(error)}`);
    }
    return goesOn();
  }

  refuse(message: string): void {
    if (this.#refused) return;
    this.#refused = true;
    this.#report(message);
  }
}

function* whileCurrent(work: PluginViewWork, current: () => boolean): Steps<boolean | void> {
  try {
    while (current()) {
      const step = work.next();
      if (step.done) return step.value;
      yield;
    }
    return false;
  } finally {
    // Closes work that was left halfway, so that its own cleanup runs; on finished work this does
    // nothing.
    work.return(false);
  }
}
