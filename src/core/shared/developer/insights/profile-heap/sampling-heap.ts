/*
 * Flattens the call tree into a list with a stack of its own, then sums sizes from the leaves up
 * and groups them by function name. Limits on nodes, depth and pending children stop a tree that
 * is too large.
 */
import { PROFILE_VIEW_LIMITS as LIMITS } from '../limits.ts';
import type { HeapNode, HeapProfile } from '../profile-document.ts';
import {
  profileAmount,
  profileArray,
  profileFrame,
  profileLimit,
  profileNumber,
  profileRecord,
} from '../profile-parser/fields.ts';
import { grouped } from './groups.ts';

/** Reads a sampling heap profile of DevTools: a call tree with the bytes that each function allocated. */
export function parseSamplingHeap(value: unknown): HeapProfile {
  const nodes: HeapNode[] = [];
  const parents: number[] = [];
  const ids = new Set<number>();
  const pending = [{ value: profileRecord(value)['head'], parent: -1, depth: 0 }];
  for (let next = pending.pop(); next; next = pending.pop()) {
    const node = profileRecord(next.value);
    // Without an id, a node gets its place counted from one; a clash with a given id is refused.
    const id = profileNumber(node['id'] ?? nodes.length + 1);
    const fits = nodes.length < LIMITS.nodes && next.depth <= LIMITS.depth;
    profileLimit(fits && !ids.has(id), 'sampling heap node/depth/identity');
    ids.add(id);
    const shallow = profileAmount(node['selfSize']);
    const { name } = profileFrame(node['callFrame']);
    const index = nodes.push({ id, name, shallow, retained: shallow, parent: nodes[next.parent]?.id ?? null }) - 1;
    parents.push(next.parent);
    for (const child of profileArray(node['children'] ?? [], LIMITS.nodes)) {
      pending.push({ value: child, parent: index, depth: next.depth + 1 });
    }
    profileLimit(pending.length <= LIMITS.nodes, 'sampling heap pending limit');
  }
  // A parent is listed before its children, so going backwards each node is complete before it is
  // added: 5 into 10 makes 15, then 15 into 1 makes 16. Index 0 has no parent and is left out.
  for (let index = nodes.length - 1; index > 0; index -= 1) nodes[parents[index]!]!.retained += nodes[index]!.retained;
  return { kind: 'heap', retention: 'allocation-stack', nodes, constructors: grouped(nodes, parents) };
}
