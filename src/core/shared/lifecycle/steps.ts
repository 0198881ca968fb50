/** Long work that yields after every small step, so that `runSteps` can slice it. */
export type Steps<Result = void> = Generator<unknown, Result, void>;

/** Runs steps to their end without a pause. Only for work that is known to be small. */
export function finishSteps<Result>(steps: Steps<Result>): Result {
  for (;;) {
    const step = steps.next();
    if (step.done) return step.value;
  }
}
