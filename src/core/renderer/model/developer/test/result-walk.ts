import { sealedTestRunResult, testRunResultValidation } from '#contracts/shared/developer/test/result-validation.ts';
import type { Steps } from '#core/shared/lifecycle/steps.ts';

/** Every node of a tree, parents first and children in order. */
export function* depthFirst<Node extends { readonly children: readonly Node[] }>(
  roots: readonly Node[],
): Generator<Node, void, void> {
  const levels = [roots.values()];
  for (let level = levels.at(-1); level; level = levels.at(-1)) {
    const next = level.next();
    if (next.done) {
      levels.pop();
    } else {
      yield next.value;
      if (next.value.children.length > 0) levels.push(next.value.children.values());
    }
  }
}

/** A result that was admitted can't have changed, and is not walked again. */
export function* validResultSteps(value: unknown): Steps<boolean> {
  return sealedTestRunResult(value) !== null || (yield* testRunResultValidation(value));
}
