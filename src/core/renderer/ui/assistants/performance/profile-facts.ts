/** What can be said of a profile by comparing it with an earlier one. No agent takes part in it. */
import type { PerformanceProfileFact, ProfileFactFunction } from '#contracts/shared/developer/profiling/evidence.ts';
import type { HeapProfile } from '#core/shared/developer/insights/profile-document.ts';
import { compareHeaps } from '#core/shared/developer/insights/profile-presentation.ts';

const MAX_CONSTRUCTORS = 32;
const NODES_PER_CONSTRUCTOR = 8;
const MAX_PATH = 256;

export interface PerformanceRegression {
  readonly before: ProfileFactFunction;
  readonly after: ProfileFactFunction;
  readonly increasePercent: number;
}

export interface RetainingPathFact {
  readonly constructor: string;
  readonly countGrowth: number;
  readonly retainedGrowth: number;
  readonly nodeId: number;
  /** From the root towards the node. */
  readonly path: readonly { readonly id: number; readonly name: string }[];
}

type Baseline = Pick<PerformanceProfileFact, 'projectId' | 'configurationId' | 'unit' | 'functions'>;

const identityOf = ({ file, name }: ProfileFactFunction): string => `${file}\0${name}`;

/** The functions that take more than they did, those that grew most first. */
export function performanceRegressions(before: Baseline, after: Baseline): PerformanceRegression[] {
  const isOfSame = (['projectId', 'configurationId', 'unit'] as const).every((name) => before[name] === after[name]);
  if (!isOfSame) throw new Error('Performance baseline belongs to another configuration');
  const [old, present] = [before, after].map(({ functions }) => Map.groupBy(functions, identityOf));
  return after.functions
    .flatMap((row) => {
      const [earlier, now] = [old!.get(identityOf(row)) ?? [], present!.get(identityOf(row))!];
      const base = counterpart(row, earlier, now);
      if (!base || base.total <= 0 || base.total >= row.total) return [];
      return [{ before: base, after: row, increasePercent: (100 * (row.total - base.total)) / base.total }];
    })
    .toSorted((left, right) => right.increasePercent - left.increasePercent);
}

/** A caller grows with what it calls. So those that grew most by themselves come first. */
export function byOwnGrowth(regressions: readonly PerformanceRegression[]): PerformanceRegression[] {
  const growth = ({ before, after }: PerformanceRegression): number => after.self - before.self;
  return regressions.toSorted((left, right) => growth(right) - growth(left));
}

/** Functions of one name in one file are told apart by their lines. */
function counterpart(
  { line }: ProfileFactFunction,
  earlier: readonly ProfileFactFunction[],
  now: readonly ProfileFactFunction[],
): ProfileFactFunction | undefined {
  if (earlier.length === 1 && now.length === 1) return earlier[0];
  const [base, ...others] = earlier.filter((each) => each.line === line);
  return others.length === 0 && now.filter((each) => each.line === line).length === 1 ? base : undefined;
}

/** What holds the objects by which a program has grown from one snapshot to the next. */
export function grownHeapRetainingPaths(before: HeapProfile, after: HeapProfile): RetainingPathFact[] {
  if (before.retention !== 'strong-edges' || after.retention !== 'strong-edges') {
    throw new Error('Heap leak analysis requires snapshots with actual strong retaining edges');
  }
  const known = new Set(before.nodes.map(({ id }) => id));
  const nodes = new Map(after.nodes.map((node) => [node.id, node]));
  const grown = compareHeaps(before, after).filter(({ count, retained }) => count > 0 && retained > 0);
  return grown.slice(0, MAX_CONSTRUCTORS).flatMap(({ name, count, retained }) => {
    const { nodeIds = [] } = after.constructors.find((group) => group.name === name) ?? {};
    const added = nodeIds.filter((id) => !known.has(id)).slice(0, NODES_PER_CONSTRUCTOR);
    return added.flatMap((nodeId) => {
      const path: { id: number; name: string }[] = [];
      const seen = new Set<number>();
      for (let id: number | null = nodeId; id !== null && !seen.has(id) && path.length < MAX_PATH;) {
        const node = nodes.get(id);
        if (!node) break;
        seen.add(id);
        path.push({ id, name: node.name });
        id = node.parent;
      }
      if (path.length < 2) return [];
      return [{ constructor: name, countGrowth: count, retainedGrowth: retained, nodeId, path: path.reverse() }];
    });
  });
}
