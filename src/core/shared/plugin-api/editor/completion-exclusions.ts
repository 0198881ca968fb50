import { compileAutomaton } from '../../files/glob-automaton.ts';
import type { GlobNode } from '../../files/glob-syntax.ts';

const MAX_PATTERNS = 64;
const MAX_PATTERN_LENGTH = 256;

/** Files that hold keys and passwords by convention. */
const CREDENTIAL_PATH =
  /(?:^|[/\\])(?:\.(?:ssh|aws|gnupg|kube|docker)[/\\]|(?:\.env(?:\.[^/\\]*)?|\.(?:netrc|npmrc|pypirc|pgpass|git-credentials)|id_(?:rsa|dsa|ecdsa|ed25519)|credentials(?:\.json)?|secrets\.(?:json|ya?ml|toml))$)|\.(?:pem|key|p12|pfx|keystore|jks)$/i;

const WILDCARDS: ReadonlyMap<string, GlobNode> = new Map([
  ['**/', { kind: 'directories' }],
  ['**', { kind: 'any-run' }],
  ['*', { kind: 'name-run' }],
  ['?', { kind: 'character' }],
]);
const END_OR_BELOW: GlobNode = { kind: 'choice', options: [[], [{ kind: 'text', text: '/' }, { kind: 'any-run' }]] };

/** Matched with a set of states: as a regular expression, a pattern of many stars would hold the window for seconds. */
function matches(pattern: string, path: string): boolean {
  if (pattern === '' || pattern.length > MAX_PATTERN_LENGTH) return false;
  const tokens = pattern
    .replaceAll('\\', '/')
    .split(/(\*\*\/|\*\*|\*|\?)/)
    .filter(Boolean);
  const nodes = tokens.map((token): GlobNode => WILDCARDS.get(token) ?? { kind: 'text', text: token });
  return compileAutomaton([{ kind: 'directories' }, ...nodes, END_OR_BELOW], false).test(path);
}

/** Whether no plugin is asked for inline completions in this file. A pattern may match any whole parts of its path. */
export function excludedInlineCompletionFile(file: string, patterns: readonly string[] = []): boolean {
  const path = file.replaceAll('\\', '/');
  return CREDENTIAL_PATH.test(file) || patterns.slice(0, MAX_PATTERNS).some((pattern) => matches(pattern, path));
}
