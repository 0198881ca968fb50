import type { Steps } from '#core/shared/lifecycle/steps.ts';
import { isFocusOp, type QueuedOp } from './operation-queue.ts';

/** Ends with false when the batch is refused. */
export type PluginViewWork = Steps<boolean | void>;

export function isPluginViewWork(answer: unknown): answer is PluginViewWork {
  return typeof (answer as Partial<PluginViewWork> | null | undefined)?.next === 'function';
}

/** Whoever refused has reported it. */
export class PluginViewApplicationRefused extends Error {
  constructor() {
    super('plugin_view_application_refused');
  }
}

/** A batch in the middle of being applied. */
export class PluginViewFrameApplication {
  #work: PluginViewWork | undefined;
  #operations = 0;
  #focus = false;
  #advancing = false;

  get pending(): boolean {
    return this.#work !== undefined;
  }

  get holdsFocus(): boolean {
    return this.pending && this.#focus;
  }

  /** Takes what the applier answered, and says how many operations are applied by now. */
  begin(answer: unknown, ops: readonly QueuedOp[]): number {
    if (this.pending) throw new Error('plugin_view_application_already_pending');
    if (answer === false) throw new PluginViewApplicationRefused();
    if (!isPluginViewWork(answer)) return ops.length;
    this.#work = answer;
    this.#operations = ops.length;
    this.#focus = ops.some(isFocusOp);
    return 0;
  }

  advance(limit: number, expired: () => boolean): { readonly spent: number; readonly applied: number } {
    const work = this.#work;
    let spent = 0;
    while (work && spent < limit) {
      spent++;
      const step = this.#step(work);
      if (this.#work !== work) {
        work.return(false);
        break;
      }
      if (step.done) {
        this.#work = undefined;
        if (step.value === false) throw new PluginViewApplicationRefused();
        return { spent, applied: this.#operations };
      }
      if (expired()) break;
    }
    return { spent, applied: 0 };
  }

  cancel(): void {
    const work = this.#work;
    this.#work = undefined;
    // A running step can't be ended from inside; `advance` does it when the step returns.
    if (!this.#advancing) work?.return(false);
  }

  #step(work: PluginViewWork): IteratorResult<unknown, boolean | void> {
    this.#advancing = true;
    try {
      return work.next();
    } finally {
      this.#advancing = false;
    }
  }
}
