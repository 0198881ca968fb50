import { realpathSync } from 'node:fs';
import path from 'node:path';

import { isInsideFsPath } from './comparable-path.ts';
import { MAX_OBSERVED_RESOLUTIONS, MAX_RESOLVED_PER_TURN } from './limits.ts';
import { observationTurn, watchedObservation } from './observations.ts';

interface ObservedPath {
  readonly token: string;
  readonly realPath: string;
}

const resolvedThisTurn = new Map<string, string>();
let resolvedTurn = -1;

const observedPaths = new Map<string, ObservedPath>();

/**
 * The real path of a file that may not exist yet: its deepest existing ancestor is resolved and the missing rest
 * appended. Never throws; where nothing can be resolved it answers the absolute path.
 */
export function realPathOrParent(target: string): string {
  return climb(path.resolve(target), () => undefined);
}

/**
 * Whether an entry that a file of the profile names lies in that very profile. The journals of a copied profile still
 * name the original's entries, and a folder on the way may be a link that leads elsewhere. Ask it before you delete,
 * move or write what only a file names.
 */
export function isOwnEntry(entry: string, profile: string): boolean {
  const isPlain = entry === path.resolve(entry) && entry !== path.resolve(profile) && isInsideFsPath(entry, profile);
  return isPlain && isInsideFsPath(realPathOrParent(path.dirname(entry)), realPathOrParent(profile));
}

/** {@link realPathOrParent} for roots that are asked about many times within one observation turn. */
export function rootRealPathOrParent(target: string): string {
  const turn = observationTurn();
  if (turn !== resolvedTurn) {
    resolvedThisTurn.clear();
    resolvedTurn = turn;
  }
  const absolute = path.resolve(target);
  const known = resolvedThisTurn.get(absolute);
  if (known !== undefined) return known;
  return climb(
    absolute,
    (ancestor) => resolvedThisTurn.get(ancestor),
    (asked, realPath) => {
      if (resolvedThisTurn.size < MAX_RESOLVED_PER_TURN) resolvedThisTurn.set(asked, realPath);
    },
  );
}

/** {@link realPathOrParent}, asked again only when the entry's directory reported a change. */
export function observedRealPathOrParent(target: string): string {
  const absolute = path.resolve(target);
  const token = watchedObservation([{ directory: path.dirname(absolute), names: [path.basename(absolute)] }], 'exact');
  const known = observedPaths.get(absolute);
  if (known?.token === token) return known.realPath;
  const realPath = realPathOrParent(absolute);
  if (!observedPaths.has(absolute) && observedPaths.size >= MAX_OBSERVED_RESOLUTIONS) observedPaths.clear();
  observedPaths.set(absolute, { token, realPath });
  return realPath;
}

function climb(
  absolute: string,
  remembered: (ancestor: string) => string | undefined,
  learn: (asked: string, realPath: string) => void = () => {},
): string {
  let current = absolute;
  let tail = '';
  for (;;) {
    const known = tail === '' ? undefined : remembered(current);
    const realPath = known ?? tryRealPath(current);
    if (realPath !== undefined) {
      if (known === undefined) learn(current, realPath);
      return path.join(realPath, tail);
    }
    const parent = path.dirname(current);
    if (parent === current) return absolute;
    tail = path.join(path.basename(current), tail);
    current = parent;
  }
}

function tryRealPath(target: string): string | undefined {
  try {
    return realpathSync.native(target);
  } catch {
    return undefined;
  }
}
