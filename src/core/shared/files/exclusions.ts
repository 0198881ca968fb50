import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { finishSteps } from '../lifecycle/steps.ts';
import { type GlobMatcher, globToRegExp } from './glob.ts';
import { MAX_EXCLUDE_PATTERN_LENGTH, MAX_EXCLUDE_PATTERNS, PATTERNS_PER_STEP } from './limits.ts';

/** The "files.exclude" and "search.exclude" settings: globs, each switched on or off. */
export type GlobToggleMap = Readonly<Record<string, boolean>>;

/** Answers whether any of a list of globs covers a path, or a directory above it. */
export interface ExclusionMatcher {
  matches(path: string): boolean;
  /** The same in steps of some patterns: a project may list hundreds that each take their time. */
  matchSteps(path: string): Generator<void, boolean, void>;
}

export function isGlobToggleMap(value: unknown): value is GlobToggleMap {
  if (!isPlainRecord(value)) return false;
  const entries = Object.entries(value);
  return (
    entries.length <= MAX_EXCLUDE_PATTERNS &&
    entries.every(
      ([pattern, enabled]) =>
        pattern.trim() !== '' &&
        pattern.length <= MAX_EXCLUDE_PATTERN_LENGTH &&
        !pattern.includes('\0') &&
        typeof enabled === 'boolean',
    )
  );
}

export function enabledPatterns(map: GlobToggleMap): string[] {
  return Object.keys(map).filter((pattern) => map[pattern] === true);
}

/** Compiles globs, a step for each one. Those that don't compile exclude nothing. */
export function* compileExclusionSteps(patterns: readonly string[]): Generator<void, ExclusionMatcher, void> {
  const matchers: GlobMatcher[] = [];
  for (const pattern of patterns) {
    try {
      matchers.push(globToRegExp(pattern, false, { descendants: 'always' }));
    } catch {
      // A half-typed class in the settings: the other patterns still hold.
    }
    yield;
  }
  return {
    matches(path) {
      const subject = path.replaceAll('\\', '/');
      return subject !== '' && matchers.some((matcher) => matcher.test(subject));
    },
    *matchSteps(path) {
      const subject = path.replaceAll('\\', '/');
      if (subject === '') return false;
      for (const [index, matcher] of matchers.entries()) {
        if (matcher.test(subject)) return true;
        if ((index + 1) % PATTERNS_PER_STEP === 0) yield;
      }
      return false;
    },
  };
}

/** `compileExclusionSteps` in one go, where nothing waits for the thread. */
export function compileExclusions(patterns: readonly string[]): ExclusionMatcher {
  return finishSteps(compileExclusionSteps(patterns));
}
