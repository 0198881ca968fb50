/*
 * Tests retained sizes, the two heap parsers and the comparison of heaps. Random graphs are
 * checked against a slow but plain count of what gets lost; small profiles written by hand have
 * sums that can be followed on paper.
 */
import { expect, test } from 'vitest';
import type { HeapConstructorGroup, HeapNode } from '../profile-document.ts';
import { compareHeaps } from '../profile-presentation.ts';
import { type HeapEdges, retainedSizes } from './dominators.ts';
import { parseHeapSnapshot } from './heap-snapshot.ts';
import { parseSamplingHeap } from './sampling-heap.ts';

function nodesFor(edges: readonly unknown[]): HeapNode[] {
  return edges.map((_, id) => ({ id, name: 'Thing', shallow: 1, retained: 1, parent: null }));
}

/**
 * The empty list in front gives the leading 0: [[1, 2], [2]] becomes starts 0, 2, 3 and targets 1,
 * 2, 2.
 */
function packed(edges: readonly (readonly number[])[]): HeapEdges {
  let end = 0;
  return {
    starts: Int32Array.from([[], ...edges], ({ length }) => (end += length)),
    targets: Int32Array.from(edges.flat()),
  };
}

/**
 * A set's loop also visits what is added while it runs, so this is a whole search. Removing -1
 * removes nothing.
 */
function reachedWithout(edges: readonly (readonly number[])[], removed: number): Set<number> {
  const reached = new Set(removed === 0 ? [] : [0]);
  for (const from of reached) for (const to of edges[from]!) if (to !== removed) reached.add(to);
  return reached;
}

test('a node retains exactly what is lost without it, in random graphs', () => {
  let seed = 7;
  // A fixed seed makes the same graphs on every run, so a failure can be repeated.
  const below = (limit: number): number => (seed = (seed * 48_271) % 0x7f_ff_ff_ff) % limit;
  for (let round = 0; round < 400; round += 1) {
    const size = 2 + below(24);
    const edges = Array.from({ length: size }, () => Array.from({ length: below(4) }, () => below(size)));
    const nodes = nodesFor(edges);
    const dominators = retainedSizes(nodes, packed(edges));
    const all = reachedWithout(edges, -1);
    // What a node retains is the drop in reachable nodes once it is gone, itself included. An
    // unreached node keeps its own size of 1.
    const expected = nodes.map(({ id }) => (all.has(id) ? all.size - reachedWithout(edges, id).size : 1));
    expect(
      nodes.map(({ retained }) => retained),
      JSON.stringify(edges),
    ).toEqual(expected);
    expect(nodes.map(({ id }) => dominators[id] !== -1)).toEqual(nodes.map(({ id }) => all.has(id)));
  }
});

test('a long list whose members all hold one class is neither refused nor too deep', () => {
  const length = 200_000;
  // Each node but the last points to the next, to the last one and one back; node 0 points to
  // itself instead.
  const edges = Array.from({ length }, (_, id) => (id < length - 1 ? [id + 1, length - 1, Math.max(id - 1, 0)] : []));
  const nodes = nodesFor(edges);
  retainedSizes(nodes, packed(edges));
  // Node 1 retains neither node 0 nor the last node, which node 0 also holds directly. That direct
  // edge makes 0 its first retainer.
  expect([nodes[0]!.retained, nodes[1]!.retained, nodes.at(-1)!.parent]).toEqual([length, length - 2, 0]);
});

/** A root that holds a Cache, which holds a Cache and a string, and a Lost object only weakly. */
const SNAPSHOT = {
  snapshot: {
    meta: {
      node_fields: ['type', 'name', 'id', 'self_size', 'edge_count', 'detachedness'],
      node_types: [['synthetic', 'object', 'string']],
      edge_fields: ['type', 'name_or_index', 'to_node'],
      edge_types: [['property', 'weak']],
    },
  },
  nodes: [
    [0, 0, 1, 0, 1, 0],
    [1, 1, 3, 10, 3, 0],
    [1, 1, 5, 20, 0, 0],
    [2, 2, 7, 100, 0, 0],
    [1, 3, 9, 5, 0, 0],
  ].flat(),
  edges: [
    [0, 0, 6],
    [0, 0, 12],
    [0, 0, 18],
    [1, 0, 24],
  ].flat(),
  strings: ['', 'Cache', 'a secret', 'Lost'],
};

const rows = (groups: readonly HeapConstructorGroup[]): string[] =>
  groups.map(({ name, count, shallow, retained }) => `${name} ${count} ${shallow} ${retained}`);

test('a snapshot counts an object inside one of its own name once, and follows no weak edge', () => {
  const { constructors, nodes } = parseHeapSnapshot(SNAPSHOT);
  // The outer Cache retains 10 + 20 + 100 = 130, and the inner 20 isn't added again. Lost is held
  // only weakly, so it adds nothing to the root and has no parent.
  expect(rows(constructors)).toEqual(['(root) 1 0 130', 'Cache 2 30 130', '(string) 1 100 100', 'Lost 1 5 5']);
  expect(nodes.map(({ parent }) => parent)).toEqual([null, 1, 3, 3, null]);
});

// In turn: a target between two rows, three edges where the nodes count four, a node table short
// of one cell, and a name index without a text.
test.each([
  [{ edges: [0, 0, 7, ...SNAPSHOT.edges.slice(3)] }, 'heap edge target'],
  [{ edges: SNAPSHOT.edges.slice(3) }, 'heap edge count'],
  [{ nodes: SNAPSHOT.nodes.slice(1) }, 'heap node table length'],
  [{ strings: [] }, 'a text was expected'],
])('a damaged snapshot is refused: %#', (change, reason) => {
  expect(() => parseHeapSnapshot({ ...SNAPSHOT, ...change })).toThrow(reason);
});

const allocates = (functionName: string, selfSize: number, ...children: object[]) => ({
  callFrame: { functionName },
  selfSize,
  children,
});

test('a sampling profile sums its call tree, and two heaps compare by name', () => {
  const before = parseSamplingHeap({ head: allocates('A', 1, allocates('B', 10, allocates('A', 5))) });
  const after = parseSamplingHeap({ head: allocates('A', 1, allocates('C', 40)) });
  expect(rows(before.constructors)).toEqual(['A 2 6 16', 'B 1 10 15']);
  // Each figure is after minus before: A retained 16 and then 41, hence 25.
  expect(rows(compareHeaps(before, after))).toEqual(['C 1 40 40', 'A -1 -5 25', 'B -1 -10 -15']);
  // The head has no id and gets 1 by its position, so the child's 1 is a duplicate.
  const head = allocates('A', 1, { ...allocates('B', 1), id: 1 });
  expect(() => parseSamplingHeap({ head })).toThrow('sampling heap node/depth/identity');
});
