import { compileAutomaton } from './glob-automaton.ts';
import { type GlobNode, isRun, parseGlob } from './glob-syntax.ts';
import { MAX_BACKTRACKING_CHOICES, MAX_BACKTRACKING_RUNS } from './limits.ts';

export interface GlobOptions {
  /** Letters match only in the same case. */
  readonly caseSensitive?: boolean;
  /**
   * Whether a match also covers everything below the matched entry: always, or only for a glob
   * without wildcards, which names one entry.
   */
  readonly descendants?: 'literal-only' | 'always';
}

/** Answers whether a path names a match: relative, with "/" between its parts and none before. */
export interface GlobMatcher {
  test(path: string): boolean;
}

/**
 * Compiles a glob. One with a "/" inside, or with `forceRoot`, must match from the path's start;
 * any other may also begin after a "/". Throws on a malformed class such as "[z-a]".
 */
export function globToRegExp(pattern: string, forceRoot = false, options: GlobOptions = {}): GlobMatcher {
  const caseSensitive = options.caseSensitive ?? false;
  const glob = pattern.replaceAll('\\', '/').trim();
  const directoryOnly = glob.length > 1 && glob.endsWith('/');
  const name = directoryOnly ? glob.slice(0, -1) : glob;
  const anchored = forceRoot || name.includes('/');
  const nodes = parseGlob(name);
  const tail = tailOf(name, directoryOnly, options.descendants ?? 'literal-only');
  const expression = new RegExp(
    `${anchored ? '^' : '(?:^|/)'}${compileGlobBody([...nodes, ...tail])}$`,
    caseSensitive ? 'su' : 'isu',
  );
  if (isCheapToBacktrack(nodes)) return expression;
  const start: readonly GlobNode[] = anchored ? [] : [{ kind: 'directories' }];
  return compileAutomaton([...start, ...nodes, ...tail], caseSensitive);
}

/** What may follow a match: nothing, or "/" and the rest of a path below the matched entry. */
function tailOf(name: string, directoryOnly: boolean, descendants: 'literal-only' | 'always'): readonly GlobNode[] {
  const below: readonly GlobNode[] = [{ kind: 'text', text: '/' }, { kind: 'any-run' }];
  if (directoryOnly) return below;
  const namesOneEntry = !/[*?{[]/.test(name);
  if (descendants === 'literal-only' && !namesOneEntry) return [];
  return [{ kind: 'choice', options: [[], below] }];
}

function compileGlobBody(nodes: readonly GlobNode[]): string {
  return nodes.map(sourceOf).join('');
}

function sourceOf(node: GlobNode): string {
  switch (node.kind) {
    case 'text':
      return node.text.replaceAll(/[\\^$.*+?()[\]{}|/]/g, String.raw`\$&`);
    case 'character':
      return '[^/]';
    case 'class':
      return node.source;
    case 'name-run':
      return '[^/]*';
    case 'any-run':
      return '.*';
    case 'directories':
      return '(?:.*/)?';
    case 'choice':
      return `(?:${node.options.map(compileGlobBody).join('|')})`;
  }
}

function isCheapToBacktrack(nodes: readonly GlobNode[]): boolean {
  let runs = 0;
  let choices = 1;
  for (const node of nodes) {
    if (isRun(node)) runs += 1;
    if (node.kind !== 'choice') continue;
    choices *= node.options.length;
    runs += Math.max(...node.options.map((option) => option.filter(isRun).length));
  }
  return runs <= MAX_BACKTRACKING_RUNS && choices <= MAX_BACKTRACKING_CHOICES;
}
