/** Patterns of paths: "*" and "?" within a component, "**" for any number of whole ones. Nothing else is special. */
import { portablePathIssue } from '../../files/portable-path.ts';

const ANY_COMPONENTS = '**';

/** Why a value is no pattern, or null. */
export function changePatternIssue(pattern: unknown): string | null {
  if (typeof pattern !== 'string') return 'a pattern is not a string';
  const components = pattern.split('/');
  const literal = components.map((part) => (part === ANY_COMPONENTS ? 'x' : part.replaceAll(/[*?]/g, 'x'))).join('/');
  const issue = portablePathIssue(literal);
  if (issue !== null) return `pattern ${pattern}: ${issue}`;
  if (components.some((part) => part !== ANY_COMPONENTS && part.includes(ANY_COMPONENTS))) {
    return `pattern ${pattern}: ** stands only as a whole component`;
  }
  return null;
}

/** Whether a pattern names exactly one path. */
export function isLiteralPattern(pattern: string): boolean {
  return !/[*?]/.test(pattern);
}

export function componentMatches(pattern: string, component: string): boolean {
  const wanted = Array.from(pattern);
  const given = Array.from(component);
  let at = 0;
  let star = -1;
  let mark = 0;
  for (let index = 0; index < given.length;) {
    if (at < wanted.length && (wanted[at] === '?' || wanted[at] === given[index])) {
      at += 1;
      index += 1;
    } else if (wanted[at] === '*') {
      star = at;
      mark = index;
      at += 1;
    } else if (star >= 0) {
      at = star + 1;
      mark += 1;
      index = mark;
    } else return false;
  }
  while (wanted[at] === '*') at += 1;
  return at === wanted.length;
}

export function changePatternMatches(pattern: string, path: string): boolean {
  if (pattern === ANY_COMPONENTS) return true;
  const wanted = pattern.split('/');
  const given = path.split('/');
  /** The path's components from the mark on, by which the rest of the pattern can still begin. */
  let starts = new Set([0]);
  for (const component of wanted) {
    const next = new Set<number>();
    for (const start of starts) {
      if (component === ANY_COMPONENTS) for (let end = start; end <= given.length; end += 1) next.add(end);
      else if (start < given.length && componentMatches(component, given[start]!)) next.add(start + 1);
    }
    starts = next;
  }
  return starts.has(given.length);
}

/** Whether one of the patterns matches. A read scope is such a list. */
export function matchesAnyPattern(patterns: readonly string[], path: string): boolean {
  return patterns.some((pattern) => changePatternMatches(pattern, path));
}
