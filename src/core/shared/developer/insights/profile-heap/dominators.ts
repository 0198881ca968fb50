/** Which object keeps which alive. Nothing here recurses: a linked list is as deep as it is long. */
import { MAX_DOMINATOR_STEPS } from '../limits.ts';
import type { HeapNode } from '../profile-document.ts';
import { profileLimit } from '../profile-parser/fields.ts';

/** Node `n` holds the nodes `targets[starts[n]]` up to `targets[starts[n + 1]]`: a list for each would cost more. */
export interface HeapEdges {
  readonly starts: Int32Array;
  readonly targets: Int32Array;
}

const NONE = -1;

/** The nodes that the root reaches, numbered in the order in which a depth-first walk enters them. */
interface Walk {
  readonly count: number;
  readonly nodeAt: Int32Array;
  readonly numberOf: Int32Array;
  /** By number, as a number. */
  readonly parents: Int32Array;
}

function walkDepthFirst({ starts, targets }: HeapEdges): Walk {
  const nodeAt = new Int32Array(starts.length - 1);
  const numberOf = nodeAt.slice().fill(NONE);
  const parents = numberOf.slice();
  const nextEdge = starts.slice();
  let count = 1;
  numberOf[0] = 0;
  for (let current = 0; current !== NONE;) {
    const node = nodeAt[current]!;
    if (nextEdge[node] === starts[node + 1]) {
      current = parents[current]!;
      continue;
    }
    const next = targets[nextEdge[node]!++]!;
    if (numberOf[next] !== NONE) continue;
    nodeAt[count] = next;
    numberOf[next] = count;
    parents[count] = current;
    current = count++;
  }
  return { count, nodeAt, numberOf, parents };
}

/** The edges turned round, between the numbers of the walk. */
function holdersOf(edges: HeapEdges, { count, nodeAt, numberOf }: Walk): HeapEdges {
  const eachEdge = (visit: (from: number, to: number) => void): void => {
    for (let from = 0; from < count; from += 1) {
      const end = edges.starts[nodeAt[from]! + 1]!;
      for (let edge = edges.starts[nodeAt[from]!]!; edge < end; edge += 1) visit(from, numberOf[edges.targets[edge]!]!);
    }
  };
  const starts = new Int32Array(count + 1);
  eachEdge((_, to) => starts[to]!++);
  for (let number = 1; number <= count; number += 1) starts[number]! += starts[number - 1]!;
  const targets = new Int32Array(starts[count]!);
  eachEdge((from, to) => (targets[--starts[to]!] = from));
  return { starts, targets };
}

/** Immediate dominators by number, after Lengauer and Tarjan. */
function immediateDominators(edges: HeapEdges, walk: Walk): Int32Array {
  const { count, parents } = walk;
  const { starts, targets: holders } = holdersOf(edges, walk);
  const semi = new Int32Array(count).map((_, number) => number);
  const best = semi.slice();
  const ancestors = new Int32Array(count).fill(NONE);
  const [bucketHeads, bucketLinks] = [ancestors.slice(), ancestors.slice()];
  const dominators = new Int32Array(count);
  const path = new Int32Array(count);
  let steps = 0;

  /** The ancestor with the lowest semidominator; shortens the way for the next time. */
  function lowestAncestor(start: number): number {
    let length = 0;
    for (let at = start; ancestors[at] !== NONE && ancestors[ancestors[at]!] !== NONE; at = ancestors[at]!) {
      path[length++] = at;
    }
    steps += length + 1;
    profileLimit(steps < MAX_DOMINATOR_STEPS, 'heap dominator work limit');
    while (length > 0) {
      const at = path[--length]!;
      const above = ancestors[at]!;
      if (semi[best[above]!]! < semi[best[at]!]!) best[at] = best[above]!;
      ancestors[at] = ancestors[above]!;
    }
    return best[start]!;
  }

  for (let number = count - 1; number > 0; number -= 1) {
    for (let index = starts[number]!; index < starts[number + 1]!; index += 1) {
      semi[number] = Math.min(semi[number]!, semi[lowestAncestor(holders[index]!)]!);
    }
    bucketLinks[number] = bucketHeads[semi[number]!]!;
    bucketHeads[semi[number]!] = number;
    const parent = parents[number]!;
    ancestors[number] = parent;
    for (let waiting = bucketHeads[parent]!; waiting !== NONE; waiting = bucketLinks[waiting]!) {
      const lowest = lowestAncestor(waiting);
      dominators[waiting] = semi[lowest]! < semi[waiting]! ? lowest : parent;
    }
    bucketHeads[parent] = NONE;
  }
  for (let number = 1; number < count; number += 1) {
    if (dominators[number] !== semi[number]) dominators[number] = dominators[dominators[number]!]!;
  }
  return dominators;
}

/** Breadth first, so that following the parents gives a shortest way from the root. */
function setRetainers(nodes: readonly HeapNode[], { starts, targets }: HeapEdges): void {
  const reached = new Uint8Array(nodes.length);
  const queue = [0];
  reached[0] = 1;
  for (const from of queue) {
    for (let edge = starts[from]!; edge < starts[from + 1]!; edge += 1) {
      const to = targets[edge]!;
      if (reached[to]) continue;
      reached[to] = 1;
      nodes[to]!.parent = nodes[from]!.id;
      queue.push(to);
    }
  }
}

/**
 * Adds to each node what would be freed with it, and names its first retainer. Node 0 is the root. Answers each node's
 * immediate dominator: 0 for the root, -1 for a node that the root doesn't reach.
 */
export function retainedSizes(nodes: readonly HeapNode[], edges: HeapEdges): Int32Array {
  const dominators = new Int32Array(nodes.length).fill(NONE);
  if (nodes.length === 0) return dominators;
  const walk = walkDepthFirst(edges);
  const byNumber = immediateDominators(edges, walk);
  dominators[0] = 0;
  // A dominator is entered before all that it dominates.
  for (let number = walk.count - 1; number > 0; number -= 1) {
    const node = walk.nodeAt[number]!;
    const dominator = walk.nodeAt[byNumber[number]!]!;
    dominators[node] = dominator;
    nodes[dominator]!.retained += nodes[node]!.retained;
  }
  setRetainers(nodes, edges);
  return dominators;
}
