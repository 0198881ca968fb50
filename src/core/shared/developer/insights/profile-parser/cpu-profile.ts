import { PROFILE_VIEW_LIMITS as LIMITS } from '../limits.ts';
import type { SampledProfile } from '../profile-document.ts';
import {
  FrameTable,
  profileAmount,
  profileArray,
  profileFrame,
  profileLimit,
  profileNumber,
  profileRecord,
} from './fields.ts';
import { SampleList } from './sample-list.ts';

interface CallNode {
  /** Undefined for the tree's root, which is no function. */
  readonly frame: number | undefined;
  readonly hits: number;
  parent?: CallNode | undefined;
}

function readNodes(value: unknown, frames: FrameTable): Map<number, CallNode> {
  const records = profileArray(value, LIMITS.nodes).map(profileRecord);
  const nodes = new Map<number, CallNode>();
  for (const record of records) {
    const id = profileNumber(record['id']);
    profileLimit(!nodes.has(id), 'repeated CPU node');
    const frame = profileFrame(record['callFrame']);
    const isRoot = nodes.size === 0 && frame.name === '(root)';
    nodes.set(id, { frame: isRoot ? undefined : frames.indexOf(frame), hits: profileAmount(record['hitCount'] ?? 0) });
  }
  for (const record of records) {
    const node = nodeOf(nodes, record['id']);
    // Profiles cut from a trace name each node's parent instead of its children.
    if (record['parent'] !== undefined) node.parent = nodeOf(nodes, record['parent']);
    for (const child of profileArray(record['children'] ?? [], LIMITS.nodes)) nodeOf(nodes, child).parent = node;
  }
  return nodes;
}

function nodeOf(nodes: ReadonlyMap<number, CallNode>, id: unknown): CallNode {
  const node = nodes.get(profileNumber(id));
  profileLimit(node !== undefined, 'unknown CPU node');
  return node;
}

function stackOf(leaf: CallNode, nodeCount: number): number[] {
  const stack: number[] = [];
  let steps = 0;
  for (let node: CallNode | undefined = leaf; node; node = node.parent) {
    if (node.frame !== undefined) stack.push(node.frame);
    profileLimit(++steps <= nodeCount, 'CPU nodes that call each other in a circle');
  }
  return stack.reverse();
}

/**
 * Reads a CPU profile of DevTools, in milliseconds. The samples of one node become one, in the order of their first
 * appearance: nothing that is shown depends on their times.
 */
export function parseCpuProfile(value: unknown): SampledProfile {
  const profile = profileRecord(value);
  const frames = new FrameTable();
  const nodes = readNodes(profile['nodes'], frames);
  const sampled = profileArray(profile['samples'] ?? [], LIMITS.samples);
  const deltas = profile['timeDeltas'] === undefined ? undefined : profileArray(profile['timeDeltas'], LIMITS.samples);
  profileLimit(!deltas || deltas.length === sampled.length, 'CPU time delta mismatch');

  const weights = new Map<CallNode, number>();
  // Samples come from several threads, so a delta may be below zero: the next ones make up for it.
  let owed = 0;
  for (const [index, id] of sampled.entries()) {
    const node = nodeOf(nodes, id);
    const delta = owed + (deltas ? profileNumber(deltas[index]) : 1);
    owed = Math.min(delta, 0);
    weights.set(node, (weights.get(node) ?? 0) + Math.max(delta, 0));
  }
  if (sampled.length === 0) for (const node of nodes.values()) if (node.hits > 0) weights.set(node, node.hits);

  const isTimed = deltas !== undefined && sampled.length > 0;
  const samples = new SampleList('CPU');
  for (const [node, weight] of weights) {
    samples.add(stackOf(node, nodes.size), isTimed ? weight / 1000 : weight);
  }
  return samples.profile(isTimed ? 'ms' : 'samples', frames.frames);
}
