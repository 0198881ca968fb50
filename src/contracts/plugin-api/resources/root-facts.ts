/**
 * A plugin never learns where its roots lie, yet the files it keeps may have to say so. It reads and writes tokens;
 * the host puts the real path in place of each on the way to the disk, and takes it out again on the way back.
 */
import { asText } from '../contracts/own.ts';
import { isRootRefValue, type PluginRef } from '../contracts/refs.ts';
import { hasOnlyKeys, isBoolean, isRecord } from '../workers/argument-primitives/primitives.ts';

export const PLUGIN_ROOT_FACT_LIMITS = Object.freeze({ facts: 8 });
export const PLUGIN_ROOT_FACT_NAME_RE = /^[a-z][A-Za-z0-9]{0,31}$/;

/** Not "${…}", which the files of other tools are full of. */
const TOKEN_RE = /\{\{vorn-root:([a-z][A-Za-z0-9]{0,31})\}\}/g;

const SEPARATOR = String.raw`[/\\]`;
/** Two separators, or the longer run of backslashes that a quoted text makes of them. */
const SHARE_LEAD = String.raw`(?:(?<!\\)\\{2,}|[/\\]{2})`;
const NOT_A_LONGER_NAME = '(?![A-Za-z0-9._~@%+-])';

/** Fact name → the host spelling of its root. */
export type PluginRootSpellings = ReadonlyMap<string, string>;

export type RootFactsOptions<Flag extends string> = { readonly facts?: Readonly<Record<string, PluginRef>> } & Readonly<
  Partial<Record<Flag, boolean>>
>;

export function pluginRootFactToken(name: string): string {
  return `{{vorn-root:${name}}}`;
}

export function isPluginRootFactNames(names: readonly string[]): boolean {
  return names.length <= PLUGIN_ROOT_FACT_LIMITS.facts && names.every((name) => PLUGIN_ROOT_FACT_NAME_RE.test(name));
}

/** The options of a text read or write inside a root: `facts`, and the flags that the method takes. */
export function isRootFactsOptions<const Flag extends string>(
  value: unknown,
  booleans: readonly Flag[],
): value is RootFactsOptions<Flag> {
  if (!isRecord(value) || !hasOnlyKeys(value, ['facts', ...booleans])) return false;
  const { facts = {} } = value;
  return (
    booleans.every((name) => value[name] === undefined || isBoolean(value[name])) &&
    isRecord(facts) &&
    isPluginRootFactNames(Object.keys(facts)) &&
    Object.values(facts).every(isRootRefValue)
  );
}

/** A path with single forward slashes and none at its end, unless it is the root of a drive or of everything. */
export function pluginRootHostSpelling(value: unknown): string {
  const path = asText(value ?? '')
    .trim()
    .replaceAll('\\', '/');
  if (path === '') return '';
  const lead = path.startsWith('//') ? '//' : '';
  const body = path.slice(lead.length).replace(/\/+/g, '/').replace(/\/$/, '');
  return body === '' || /^[A-Za-z]:$/.test(body) ? `${lead}${body}/` : lead + body;
}

/** Throws "root_fact_unknown" for a token that no root is bound to: such a file must not be written. */
export function expandPluginRootFacts(text: string, spellings: PluginRootSpellings): string {
  return text.replace(TOKEN_RE, (_token, name: string) => {
    const spelling = spellings.get(name);
    if (spelling) return spelling;
    throw Object.assign(new Error(`root_fact_unknown: no root is bound to ${name}`), { code: 'root_fact_unknown' });
  });
}

/** Longer spellings first, so that a project inside the home folder keeps its own token. */
export function foldPluginRootFacts(
  text: string,
  spellings: PluginRootSpellings,
  { caseInsensitive = false }: { readonly caseInsensitive?: boolean } = {},
): string {
  return [...spellings]
    .filter(([, spelling]) => spelling.length > 1 && /[^/]/.test(spelling))
    .sort(([, left], [, right]) => right.length - left.length)
    .reduce((folded, [name, spelling]) => {
      const pattern = new RegExp(patternOf(spelling), caseInsensitive ? 'gi' : 'g');
      return folded.replace(pattern, () => pluginRootFactToken(name));
    }, text);
}

/** The lead takes no more slashes than it has: those before it belong to the text, as in "sqlite:////home". */
function patternOf(spelling: string): string {
  const lead = spelling.startsWith('//') ? SHARE_LEAD : spelling.startsWith('/') ? SEPARATOR : '';
  const names = spelling.split('/').filter(Boolean);
  const literals = names.map((name) => name.replace(/[\\^$.*+?()[\]{}|]/g, String.raw`\$&`));
  return lead + literals.join(`${SEPARATOR}+`) + NOT_A_LONGER_NAME;
}
