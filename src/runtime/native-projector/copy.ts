/** The copy node: a bounded copy of what its patterns keep, with its sensitive texts taken out. */
import { isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type {
  ProjectorCopyNode,
  ProjectorPath,
  ProjectorProtectRule,
} from '#core/shared/plugin-api/native/projectors/descriptor.ts';
import { PLUGIN_NATIVE_REDACTED } from '#core/shared/plugin-api/native/projectors/limits.ts';
import { readPath, textOf, tooLarge, type ProjectionRun } from './run.ts';

/** What is copied at a position: its whole subtree, or a scalar there, or a container on the way to something kept. */
interface Kept {
  readonly all: boolean;
  readonly scalar: boolean;
  readonly container: boolean;
}

const ALL: Kept = { all: true, scalar: true, container: true };

/** On their common length. */
function matches(pattern: ProjectorPath, path: ProjectorPath): boolean {
  // Segments beyond the end of the path count as matching, so `['a', '*', 'id']` matches `['a',
  // 0]`. A caller that needs an exact position compares the lengths itself.
  return pattern.every((segment, at) => at >= path.length || segment === '*' || segment === path[at]);
}

/**
 * A plain pattern keeps everything from its end downwards, while a `leaf` pattern keeps only a
 * scalar at exactly its length. If `keep` is just `['a', 'b']`, then `['a']` is a container on the
 * way, `['a', 'b']` is kept whole and `['a', 'c']` is dropped.
 */
function keptAt({ keep }: ProjectorCopyNode, path: ProjectorPath): Kept {
  if (!keep) return ALL;
  const kept = { all: false, scalar: false, container: false };
  for (const entry of keep) {
    const pattern = 'leaf' in entry ? entry.leaf : entry;
    if (!matches(pattern, path)) continue;
    if (pattern.length > path.length) kept.container = true;
    else if (pattern === entry) return ALL;
    else if (pattern.length === path.length) kept.scalar = true;
  }
  return kept;
}

function isScalar(value: unknown): boolean {
  return value !== undefined && (value === null || typeof value !== 'object');
}

/** Only scalars are lifted: a record in a list would pass by every pattern and rule. */
function lifted(holder: unknown, from: ProjectorPath): unknown {
  const wildcard = from.indexOf('*');
  const found = readPath(holder, wildcard < 0 ? from : from.slice(0, wildcard));
  // Without a wildcard the answer is one scalar, with one it is a flat list. For `['items', '*',
  // 'id']`, two items with the ids 1 and 2 give `[1, 2]`; an item without an id adds nothing.
  if (wildcard < 0) return isScalar(found) ? found : undefined;
  if (typeof found !== 'object' || found === null) return undefined;
  const rest = from.slice(wildcard + 1);
  return Object.values(found)
    .flatMap((item) => (rest.includes('*') ? lifted(item, rest) : readPath(item, rest)))
    .filter(isScalar);
}

function protectedText(text: string, { set, split }: ProjectorProtectRule, run: ProjectionRun): unknown {
  // The prefix runs through the first separator and stays readable. With `=` as `split`, `key=abc`
  // keeps `key=` and only `abc` is hidden; if the separator does not occur, the whole text is.
  const prefix = split !== undefined && text.includes(split) ? text.slice(0, text.indexOf(split) + split.length) : '';
  if (set === null) return prefix + PLUGIN_NATIVE_REDACTED;
  return { sensitive: set, leaf: run.protect(set, textOf(text.slice(prefix.length))), ...(prefix && { prefix }) };
}

export function copyValue(node: ProjectorCopyNode, root: unknown, run: ProjectionRun): unknown {
  // One budget for the whole copy, lifted values included. A `maxNodes` of 3 allows three nodes,
  // and the fourth throws.
  let nodesLeft = node.maxNodes;

  function spend(count: number): void {
    nodesLeft -= count;
    if (nodesLeft < 0) throw tooLarge();
  }

  function copyChild(value: unknown, path: ProjectorPath, parent: Kept): unknown {
    // Below a subtree that is kept whole, the patterns are not consulted again.
    const kept = parent.all ? ALL : keptAt(node, path);
    return kept.scalar || kept.container ? copy(value, path, kept) : undefined;
  }

  function copyRecord(record: Readonly<Record<string, unknown>>, path: ProjectorPath, kept: Kept): unknown {
    const entries = Object.entries(record).map(
      ([key, value]) => [key, copyChild(value, [...path, key], kept)] as const,
    );
    // A lift applies at the record that is to hold its `to`. At `['rows', 0]`, a lift from
    // `['rows', '*', 'user', 'name']` to `['rows', '*', 'name']` reads `['user', 'name']` within
    // the row and adds it as `name`. The leading segments of `from` are cut off unread, so they
    // must agree with those of `to`.
    for (const { from, to } of node.lift ?? []) {
      const value =
        to.length === path.length + 1 && matches(to, path) ? lifted(record, from.slice(path.length)) : undefined;
      if (value === undefined) continue;
      // A list costs one for itself and one for each item.
      spend(Array.isArray(value) ? value.length + 1 : 1);
      entries.push([String(to.at(-1)), value]);
    }
    // Lifted entries come last, so one replaces a copied entry of the same name.
    return Object.fromEntries(entries.filter(([, value]) => value !== undefined));
  }

  function copy(value: unknown, path: ProjectorPath, kept: Kept): unknown {
    spend(1);
    if (path.length > node.maxDepth) throw tooLarge();
    if (typeof value === 'string' && path.length > 0) {
      // A rule holds only at its exact depth, and the first that matches decides.
      const rule = node.protect?.find((one) => one.path.length === path.length && matches(one.path, path));
      if (rule) return protectedText(value, rule, run);
    }
    if (!Array.isArray(value) && !isRecord(value)) return kept.scalar ? value : undefined;
    if (!kept.container) return undefined;
    if (!Array.isArray(value)) return copyRecord(value, path, kept);
    // Dropped items leave no gap, so later ones move up, but the patterns are matched against the
    // original indexes.
    return value.map((item, index) => copyChild(item, [...path, index], kept)).filter((item) => item !== undefined);
  }

  return copy(root, [], keptAt(node, []));
}
