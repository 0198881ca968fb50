import type { Text } from '@codemirror/state';

/** How much two documents share at least at their start and, beside that, at their end. */
export function sharedEnds(before: Text, after: Text): { readonly head: number; readonly tail: number } {
  const head = sharedLength(before, after, 1);
  return { head, tail: Math.min(sharedLength(before, after, -1), before.length - head, after.length - head) };
}

/** At their start or their end: the branches that an edit left as they were. */
function sharedLength(left: Text, right: Text, direction: 1 | -1): number {
  if (left === right) return left.length;
  if (!left.children || !right.children) return 0;
  let length = 0;
  for (let step = 0; step < Math.min(left.children.length, right.children.length); step++) {
    const index = direction === 1 ? step : -1 - step;
    const [one, other] = [left.children.at(index)!, right.children.at(index)!];
    // Between two branches stands a line break.
    length += Math.min(step, 1) + sharedLength(one, other, direction);
    if (one !== other) break;
  }
  return length;
}
