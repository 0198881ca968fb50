import { type Dirent, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { type IgnoreScope, isGitIgnored } from '#core/shared/files/ignore-rules.ts';
import { realPathOrParent } from '../../platform/paths/real-path.ts';
import { loadGitIgnoreScope } from './ignore-files.ts';
import { MAX_WALKED_FILES } from './limits.ts';
import type { LeftOut } from './text-files.ts';
import { compilePathFilter, type PathFilter } from '#core/shared/files/path-filter.ts';
import { compileWalkExclusions, type WalkExclusions, type WalkPolicy } from './walk-exclusions.ts';

export interface WalkOptions {
  readonly exclusions: WalkExclusions;
  readonly filter: PathFilter;
}

/** Throws for a pattern that can't be read. */
export function compileWalkOptions(
  root: string,
  { include, exclude }: { readonly include?: readonly string[]; readonly exclude?: readonly string[] },
  policy?: WalkPolicy,
): WalkOptions {
  return { filter: compilePathFilter(include, exclude), exclusions: compileWalkExclusions(root, policy) };
}

/** The candidate files of one directory. */
export interface DirectoryFiles {
  /** The directory's real path. */
  readonly directory: string;
  /** The directory as the request writes it. */
  readonly shownAs: string;
  readonly names: readonly string[];
}

/** Told when a walk ends before the last file. */
export interface WalkBudget {
  stopped: boolean;
  /** Hears of a directory that can't be read. */
  readonly leftOut?: LeftOut | undefined;
}

interface Place {
  readonly directory: string;
  readonly shownAs: string;
  /** Relative to the root, with a "/" at the end unless it is the root. */
  readonly prefix: string;
  readonly scopes: readonly IgnoreScope[];
}

/**
 * Finds the files that a request is about, directory by directory in the order of their names.
 * Links are never followed, so that the walk stays below its root and ends.
 */
export function* walkCandidatePaths(
  root: string,
  { exclusions, filter }: WalkOptions,
  budget: WalkBudget,
): Generator<DirectoryFiles, void, void> {
  let left = MAX_WALKED_FILES;
  const places: Place[] = [{ directory: realPathOrParent(root), shownAs: root, prefix: '', scopes: [] }];
  for (let place = places.pop(); place; place = places.pop()) {
    const { directory, shownAs, prefix } = place;
    const entries = readEntries(directory, (error) => budget.leftOut?.(shownAs, error));
    const scopes = exclusions.useIgnoreFiles ? withIgnoreFile(place, entries) : place.scopes;
    const isIgnored = (path: string, isDirectory: boolean): boolean =>
      scopes.length > 0 && isGitIgnored(path, isDirectory, scopes);
    // An ignored directory can hold files that a later rule brings back.
    const prunes = !scopes.some(({ rules }) => rules.hasNegations);
    const names: string[] = [];
    const inner: Place[] = [];
    for (const entry of entries) {
      const path = prefix + entry.name;
      if (entry.isDirectory()) {
        const isEntered =
          (!exclusions.skipsDotDirectories || !entry.name.startsWith('.') || filter.namesDirectory(path)) &&
          !exclusions.hidden(path) &&
          !exclusions.skipped(path) &&
          !filter.excludesDirectory(path) &&
          !(prunes && isIgnored(path, true));
        if (!isEntered) continue;
        const at = (parent: string): string => join(parent, entry.name);
        inner.push({ directory: at(directory), shownAs: at(shownAs), prefix: `${path}/`, scopes });
      } else if (
        entry.isFile() &&
        filter.acceptsFile(path) &&
        !exclusions.hidden(path) &&
        !exclusions.skipped(path) &&
        !isIgnored(path, false)
      ) {
        names.push(entry.name);
      }
    }
    if (names.length > 0) yield { directory, shownAs, names: names.slice(0, left) };
    left -= names.length;
    if (left < 0) {
      budget.stopped = true;
      return;
    }
    places.push(...inner.toReversed());
  }
}

/** The entries of a directory by name; none when it can't be read, so that the others still count. */
export function readEntries(directory: string, failed?: (error: unknown) => void): Dirent[] {
  try {
    const entries = readdirSync(directory, { withFileTypes: true });
    return entries.sort((left, right) => (left.name < right.name ? -1 : 1));
  } catch (error) {
    failed?.(error);
    return [];
  }
}

function withIgnoreFile({ directory, prefix, scopes }: Place, entries: readonly Dirent[]): readonly IgnoreScope[] {
  if (!entries.some((entry) => entry.name === '.gitignore' && entry.isFile())) return scopes;
  const scope = loadGitIgnoreScope(directory, prefix.slice(0, -1));
  return scope.rules.rules.length > 0 ? [...scopes, scope] : scopes;
}
