/*
 * Turns a folder list and an intent into the next frozen snapshot, with no state of its own.
 * reduceIntent works out the new list, then makeSnapshot drops duplicates and takes the first
 * folder left as the primary one. Both leave it to the given comparison to say when two paths are
 * the same.
 */
import type { PathComparison } from '#core/shared/platform/path-comparison.ts';

/** What a person wants of the window's folders. Replacing by null closes all. */
export type RootsIntent =
  | { readonly type: 'replace'; readonly folder: string | null }
  | { readonly type: 'attach' | 'close'; readonly folder: string };

export interface RootsSnapshot {
  /** The primary one, which is the window's project, first. */
  readonly folders: readonly string[];
  readonly primary: string | null;
  readonly revision: number;
}

export function reduceIntent(
  folders: readonly string[],
  intent: RootsIntent,
  { isSame }: Pick<PathComparison, 'isSame'>,
): readonly string[] {
  const { folder } = intent;
  if (folder === null) return [];
  if (intent.type === 'replace') return [folder];
  const rest = folders.filter((each) => !isSame(each, folder));
  if (intent.type === 'close') return rest;
  // Attaching a folder that is already there returns the list untouched, so the folder keeps its
  // place: B attached to [A, B] gives [A, B], while C gives [A, B, C].
  return rest.length < folders.length ? folders : [...folders, folder];
}

export function makeSnapshot(
  folders: readonly string[],
  revision: number,
  { comparable }: Pick<PathComparison, 'comparable'>,
): RootsSnapshot {
  const distinct = new Map<string, string>();
  for (const folder of folders) if (!distinct.has(comparable(folder))) distinct.set(comparable(folder), folder);
  const kept = Object.freeze([...distinct.values()]);
  return Object.freeze({ folders: kept, primary: kept[0] ?? null, revision });
}
