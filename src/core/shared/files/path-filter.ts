import { type GlobMatcher, globToRegExp } from './glob.ts';
import { withinIncludedDirectory } from './path-relation.ts';

/** The include and exclude globs of one request, on paths relative to the walk's root. */
export interface PathFilter {
  acceptsFile(path: string): boolean;
  excludesDirectory(path: string): boolean;
  /** Whether an include glob names a directory, one above it or one inside it. */
  namesDirectory(path: string): boolean;
}

/** Throws a `SyntaxError` for a glob that doesn't compile. */
export function compilePathFilter(include: readonly string[] = [], exclude: readonly string[] = []): PathFilter {
  const included = compilePatterns(include);
  const excluded = compilePatterns(exclude);
  const directories = includedDirectoriesOf(include);
  const isExcluded = (path: string): boolean => excluded.some((glob) => glob.test(path));
  return {
    acceptsFile: (path) => (included.length === 0 || included.some((glob) => glob.test(path))) && !isExcluded(path),
    excludesDirectory: isExcluded,
    namesDirectory: (path) => withinIncludedDirectory(path, directories),
  };
}

/** A glob without wildcards names a folder as well as a file, and then all that is in it. */
function compilePatterns(patterns: readonly string[]): GlobMatcher[] {
  return patterns.filter((pattern) => pattern.trim() !== '').map((pattern) => globToRegExp(pattern));
}

/** The leading parts of each glob that hold no wildcard. */
function includedDirectoriesOf(patterns: readonly string[]): string[][] {
  return patterns.map((pattern) => {
    const parts = pattern.trim().replaceAll('\\', '/').split('/').filter(Boolean);
    const wildcard = parts.findIndex((part) => /[*?{[]/.test(part));
    return wildcard < 0 ? parts : parts.slice(0, wildcard);
  });
}
