/** Copying a heap's nodes between threads one by one takes longer than parsing them, so they travel as numbers. */
import type { HeapNode } from '#core/shared/developer/insights/profile-document.ts';

export interface PackedHeapNodes {
  readonly names: readonly string[];
  /** For each node: id, index of the name, shallow size, retained size, parent or NaN. */
  readonly cells: Float64Array;
}

const WIDTH = 5;

export function packHeapNodes(nodes: readonly HeapNode[]): PackedHeapNodes {
  const numbers = new Map<string, number>();
  const cells = new Float64Array(nodes.length * WIDTH);
  let at = 0;
  for (const { id, name, shallow, retained, parent } of nodes) {
    if (!numbers.has(name)) numbers.set(name, numbers.size);
    cells[at++] = id;
    cells[at++] = numbers.get(name)!;
    cells[at++] = shallow;
    cells[at++] = retained;
    cells[at++] = parent ?? Number.NaN;
  }
  return { names: [...numbers.keys()], cells };
}

export function unpackHeapNodes({ names, cells }: PackedHeapNodes): HeapNode[] {
  const nodes: HeapNode[] = [];
  for (let at = 0; at < cells.length; at += WIDTH) {
    const parent = cells[at + 4]!;
    nodes.push({
      id: cells[at]!,
      name: names[cells[at + 1]!]!,
      shallow: cells[at + 2]!,
      retained: cells[at + 3]!,
      parent: Number.isNaN(parent) ? null : parent,
    });
  }
  return nodes;
}
