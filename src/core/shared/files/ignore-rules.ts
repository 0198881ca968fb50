import { type GlobMatcher, globToRegExp } from './glob.ts';
import { MAX_IGNORE_RULE_LENGTH } from './limits.ts';

export interface IgnoreRule {
  /** False for a rule that brings back what earlier rules ignore. */
  readonly ignored: boolean;
  readonly matcher: GlobMatcher;
}

/** The rules of one ".gitignore" file, in its order. */
export interface IgnoreRules {
  readonly hasNegations: boolean;
  readonly rules: readonly IgnoreRule[];
}

/** Rules with the directory of their file, relative to where a walk began: "" for the start. */
export interface IgnoreScope {
  readonly directory: string;
  readonly rules: IgnoreRules;
}

export function parseGitIgnore(content: string, caseSensitive: boolean): IgnoreRules {
  const rules: IgnoreRule[] = [];
  for (const line of content.split('\n')) {
    const rule = parseRule(line.trim(), caseSensitive);
    if (rule) rules.push(rule);
  }
  return { hasNegations: rules.some((rule) => !rule.ignored), rules };
}

/**
 * Whether the last matching rule ignores a path, deeper scopes deciding over those before them. A
 * file can be brought back below an ignored directory.
 */
export function isGitIgnored(path: string, isDirectory: boolean, scopes: readonly IgnoreScope[]): boolean {
  const subject = isDirectory ? `${path}/` : path;
  for (const { directory, rules } of scopes.toReversed()) {
    const relative = belowDirectory(subject, directory);
    if (relative === '') continue;
    const deciding = rules.rules.findLast((rule) => rule.matcher.test(relative));
    if (deciding) return deciding.ignored;
  }
  return false;
}

function parseRule(line: string, caseSensitive: boolean): IgnoreRule | undefined {
  if (line === '' || line.startsWith('#') || line.length > MAX_IGNORE_RULE_LENGTH) return undefined;
  const ignored = !line.startsWith('!');
  const isEscaped = line.startsWith(String.raw`\#`) || line.startsWith(String.raw`\!`);
  const pattern = ignored && !isEscaped ? line : line.slice(1);
  const anchored = pattern.startsWith('/');
  const name = anchored ? pattern.slice(1) : pattern;
  if (name.trim() === '') return undefined;
  try {
    const matcher = globToRegExp(name, anchored, { caseSensitive, descendants: 'always' });
    return { ignored, matcher };
  } catch {
    // A malformed class matches nothing, as in git; the file's other rules still hold.
    return undefined;
  }
}

/** The part of a path below a directory; empty for the directory itself and paths outside it. */
function belowDirectory(path: string, directory: string): string {
  if (directory === '') return path === '/' ? '' : path;
  return path.startsWith(`${directory}/`) ? path.slice(directory.length + 1) : '';
}
