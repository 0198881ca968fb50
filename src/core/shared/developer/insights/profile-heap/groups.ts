/*
 * Sums up heap nodes by name in two passes. The first counts them, adds their own sizes and links
 * children to parents; the second walks those trees with a stack of its own and adds the retained
 * sizes.
 */
import type { HeapConstructorGroup, HeapNode } from '../profile-document.ts';

interface Group {
  readonly name: string;
  count: number;
  shallow: number;
  retained: number;
  readonly nodeIds: number[];
}

/** Groups nodes by name. `parents` is a tree by index, in which a root has itself or a negative value. */
export function grouped(nodes: readonly HeapNode[], parents: ArrayLike<number>): HeapConstructorGroup[] {
  const numbers = new Map<string, number>();
  const groups: Group[] = [];
  const groupOf = new Int32Array(nodes.length);
  const firstChild = new Int32Array(nodes.length).fill(-1);
  const nextSibling = firstChild.slice();
  /** An index enters its node; its complement leaves it. */
  const steps: number[] = [];
  for (let index = 0; index < nodes.length; index += 1) {
    const { id, name, shallow } = nodes[index]!;
    const number = numbers.get(name) ?? groups.push({ name, count: 0, shallow: 0, retained: 0, nodeIds: [] }) - 1;
    const group = groups[number]!;
    if (group.count === 0) numbers.set(name, number);
    groupOf[index] = number;
    group.count += 1;
    group.shallow += shallow;
    group.nodeIds.push(id);
    const parent = parents[index]!;
    if (parent < 0 || parent === index) {
      steps.push(index);
    } else {
      nextSibling[index] = firstChild[parent]!;
      firstChild[parent] = index;
    }
  }

  // How many nodes of each group lie open above the current step. Only the outermost adds its
  // retained size, which already includes the inner ones: a Cache of 130 around a Cache of 20 adds
  // 130, not 150.
  const onPath = new Int32Array(groups.length);
  for (let step = steps.pop(); step !== undefined; step = steps.pop()) {
    if (step < 0) {
      onPath[groupOf[~step]!]! -= 1;
      continue;
    }
    const number = groupOf[step]!;
    if (onPath[number]!++ === 0) groups[number]!.retained += nodes[step]!.retained;
    // Goes below the children on the stack, so the node is left only after its whole subtree.
    steps.push(~step);
    for (let child = firstChild[step]!; child >= 0; child = nextSibling[child]!) steps.push(child);
  }
  return groups.sort((left, right) => right.retained - left.retained);
}
