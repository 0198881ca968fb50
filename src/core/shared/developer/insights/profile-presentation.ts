/** What people and assistants look at: functions, call trees, the difference of two heaps, and a profile in brief. */
import {
  MAX_PROFILE_FACT_FUNCTIONS,
  type PerformanceProfileFact,
  type ProfileFactOrigin,
} from '#contracts/shared/developer/profiling/evidence.ts';
import { PROFILE_VIEW_LIMITS } from './limits.ts';
import type {
  HeapConstructorGroup,
  HeapProfile,
  ProfileDocument,
  ProfileFunctionRow,
  ProfileTreeNode,
  SampledProfile,
} from './profile-document.ts';
import { profileLimit } from './profile-parser/fields.ts';

interface GrowingNode {
  readonly frame: number;
  self: number;
  total: number;
  readonly children: GrowingNode[];
}

export function profileTotal({ samples, presentation }: SampledProfile): number {
  return presentation?.top.total ?? samples.reduce((sum, { weight }) => sum + weight, 0);
}

/** Every frame, the costliest first. A function that calls itself counts once in a sample. */
export function profileFunctions(document: SampledProfile): readonly ProfileFunctionRow[] {
  if (document.presentation) return document.presentation.functions;
  const rows = document.frames.map((each, frame) => ({ ...each, frame, self: 0, total: 0 }));
  const countedIn = new Int32Array(rows.length).fill(-1);
  for (const [index, { stack, weight }] of document.samples.entries()) {
    for (const frame of stack) {
      if (countedIn[frame] !== index) rows[frame]!.total += weight;
      countedIn[frame] = index;
    }
    if (stack.length > 0) rows[stack.at(-1)!]!.self += weight;
  }
  return rows.sort((left, right) => right.total - left.total || right.self - left.self);
}

/** With `heavy`, children stand by their totals, else as they first appeared. A prepared bottom-up tree is heavy. */
export function profileTree(document: SampledProfile, bottomUp = false, heavy = false): ProfileTreeNode {
  const { presentation, frames, samples } = document;
  if (presentation) return presentation[bottomUp ? 'bottom' : heavy ? 'heavy' : 'top'];
  const nodes: GrowingNode[] = [{ frame: -1, self: 0, total: 0, children: [] }];
  /** From a node's index and a frame to the index of that child. */
  const children = new Map<number, number>();
  const childOf = (parent: number, frame: number): number => {
    const key = parent * frames.length + frame;
    const known = children.get(key);
    if (known !== undefined) return known;
    profileLimit(nodes.length < PROFILE_VIEW_LIMITS.nodes, `aggregated node limit ${PROFILE_VIEW_LIMITS.nodes}`);
    const child = { frame, self: 0, total: 0, children: [] };
    nodes[parent]!.children.push(child);
    children.set(key, nodes.length);
    return nodes.push(child) - 1;
  };
  for (const { stack, weight } of samples) {
    let at = 0;
    nodes[at]!.total += weight;
    for (const frame of bottomUp ? stack.toReversed() : stack) {
      at = childOf(at, frame);
      nodes[at]!.total += weight;
    }
    nodes[at]!.self += weight;
  }
  if (heavy) for (const node of nodes) node.children.sort((left, right) => right.total - left.total);
  return nodes[0]!;
}

/** Done once in the worker, so that a window never walks the samples. */
export function prepareProfilePresentation<Document extends ProfileDocument>(document: Document): Document {
  if (document.kind === 'heap') return document;
  profileLimit(Number.isFinite(profileTotal(document)), 'total sample weight range');
  document.presentation = {
    functions: profileFunctions(document),
    top: profileTree(document),
    bottom: profileTree(document, true, true),
    heavy: profileTree(document, false, true),
  };
  return document;
}

/** For each name, after minus before; what grew most stands first. */
export function compareHeaps(before: HeapProfile, after: HeapProfile): HeapConstructorGroup[] {
  const rows = new Map<string, HeapConstructorGroup>();
  const add = ({ constructors }: HeapProfile, sign: number): void => {
    for (const { name, count, shallow, retained } of constructors) {
      const row = rows.get(name) ?? { count: 0, shallow: 0, retained: 0 };
      rows.set(name, {
        name,
        count: row.count + sign * count,
        shallow: row.shallow + sign * shallow,
        retained: row.retained + sign * retained,
        nodeIds: [],
      });
    }
  };
  add(before, -1);
  add(after, 1);
  return [...rows.values()].sort((left, right) => right.retained - left.retained);
}

/** Its members stand in the order in which a baseline is stored. */
export function performanceProfileFact(document: SampledProfile, origin: ProfileFactOrigin): PerformanceProfileFact {
  const whole = profileTotal(document);
  const rows = profileFunctions(document);
  return {
    schemaVersion: 1,
    ...origin,
    unit: document.unit,
    total: whole,
    truncated: rows.length > MAX_PROFILE_FACT_FUNCTIONS,
    functions: rows.slice(0, MAX_PROFILE_FACT_FUNCTIONS).map(({ name, file, line, self, total }) => {
      return { name, file, line, self, total, share: whole > 0 ? total / whole : 0 };
    }),
  };
}
