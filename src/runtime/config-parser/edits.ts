/**
 * The two questions about a configuration text: whose its entries are, and what the smallest edit is that adds, changes
 * or removes one. Each edit replaces one span, and its result is scanned again before it is offered.
 */
import {
  isPluginConfigCstOperation,
  isPluginConfigOwner,
  isPluginConfigPathSegment,
  isPluginConfigTargetFormat,
  PLUGIN_CONFIG_CST_LIMITS as LIMITS,
  type PluginConfigTargetFormat,
} from '#contracts/plugin-api/configuration/formats.ts';
import {
  indentAt,
  keyOf,
  lineEnd,
  lineStart,
  skipBlanks,
  textStart,
  type ConfigPath,
  type CstContainer,
  type CstDocument,
  type CstEntry,
} from './document.ts';
import { DOTENV_KEY_RE, parseDotenv } from './formats/dotenv.ts';
import { jsonSpace, parseJson } from './formats/json.ts';
import { parseToml } from './formats/toml.ts';
import { parseYaml } from './formats/yaml.ts';
import { ownerAt, ownerMark } from './owners.ts';
import { ConfigCstRefusal, refuse, type ConfigCstRefusalCode } from './refusal.ts';
import { encode } from './values.ts';

export interface ConfigCstEdit {
  readonly operation: string;
  readonly owner: string;
  readonly path: ConfigPath;
  readonly value?: unknown;
  readonly secret?: boolean;
}

export type ConfigCstRefused = { readonly ok: false; readonly code: ConfigCstRefusalCode };
export type ConfigCstInspection =
  | {
      readonly ok: true;
      readonly format: PluginConfigTargetFormat;
      readonly entries: readonly { readonly path: ConfigPath; readonly owner: string | undefined }[];
    }
  | ConfigCstRefused;
export type ConfigCstPlan =
  | {
      readonly ok: true;
      readonly outcome: 'unchanged' | 'edited';
      readonly text: string;
      readonly diff: { readonly change: 'insert' | 'replace' | 'remove' | 'none'; readonly secret: boolean };
    }
  | ConfigCstRefused;

interface Replacement {
  readonly start: number;
  readonly end: number;
  readonly text: string;
}

/** What YAML would read as something other than a text. */
const YAML_PLAIN_KEY = /^(?!(?:true|false|null|yes|no|on|off|y|n)$)[A-Za-z_][A-Za-z0-9_-]*$/i;
const LONE_RETURN = /\r(?!\n)/;

/**
 * Checks the format first, then the text, and only then scans. What is left after JSON, TOML and
 * YAML goes to the dotenv parser, so a further format needs a branch of its own above that line.
 */
export function parseFor(text: unknown, format: unknown): CstDocument {
  if (!isPluginConfigTargetFormat(format) || format === 'markdown') refuse('format-unsupported');
  if (typeof text !== 'string') refuse('syntax');
  if (text.length > LIMITS.bytes) refuse('too-large');
  // Readers disagree whether a lone carriage return ends a line, and so a comment.
  if (text.includes('\0') || LONE_RETURN.test(text)) refuse('unsupported-construct');
  if (format === 'json') return parseJson(text);
  if (format === 'toml') return parseToml(text);
  return format === 'yaml' ? parseYaml(text) : parseDotenv(text);
}

export function requirePath(path: unknown, format: unknown): ConfigPath {
  if (!Array.isArray(path) || path.length === 0 || path.length > LIMITS.pathSegments) return refuse('path-invalid');
  // Fills the holes of a sparse array with undefined. Without that, the check below would skip
  // them and let such a path through.
  const segments: unknown[] = Array.from(path);
  if (!segments.every(isPluginConfigPathSegment)) return refuse('path-invalid');
  const fits = format !== 'dotenv-compose' || (segments.length === 1 && DOTENV_KEY_RE.test(segments[0]!));
  return fits ? segments : refuse('path-invalid');
}

export function inspectPluginConfigCst(text: unknown, format: unknown): ConfigCstInspection {
  return refusing(() => {
    const doc = parseFor(text, format);
    const entries = [...doc.entries.values()].map(({ path, spanStart }) => ({
      path,
      owner: ownerAt(doc, spanStart),
    }));
    return { ok: true, format: doc.format, entries };
  });
}

/**
 * Reads the text, finds the entry and goes one of three ways: remove, insert or replace. Each
 * refusal on the way is thrown and turned into an answer by refusing, so a caller gets either a
 * complete new text or a code, and nothing in between.
 */
export function planPluginConfigCstEdit(text: unknown, format: unknown, edit: ConfigCstEdit): ConfigCstPlan {
  return refusing(() => {
    const { operation, owner, value } = edit;
    if (!isPluginConfigCstOperation(operation)) refuse('operation-unsupported');
    if (!isPluginConfigOwner(owner)) refuse('owner-invalid');
    const doc = parseFor(text, format);
    const path = requirePath(edit.path, format);
    const entry = doc.entries.get(keyOf(path));
    const secret = edit.secret === true;
    const unchanged = { ok: true, outcome: 'unchanged', text: doc.text, diff: { change: 'none', secret } } as const;
    // Puts the edit in and scans the whole result again, so an edit that breaks the syntax is
    // refused here. Then it compares what both texts say beside the path. Where a parser gives no
    // content, both sides are undefined and the scan alone decides.
    const edited = (change: 'insert' | 'replace' | 'remove', { start, end, text: put }: Replacement) => {
      const result = doc.text.slice(0, start) + put + doc.text.slice(end);
      const next = parseFor(result, format);
      if (contentBeside(next, path) !== contentBeside(doc, path)) refuse('unsupported-construct');
      return { ok: true, outcome: 'edited', text: result, diff: { change, secret } } as const;
    };

    if (operation === 'remove-owned') {
      if (!entry) return unchanged;
      // A JSON object is one span with its braces and can go as a whole, together with all it
      // holds. In the other formats only a scalar can be removed.
      requireOwned(doc, entry, owner, doc.format === 'json');
      return edited('remove', removal(doc, entry));
    }
    const encoded = encode(doc.format, value);
    if (!entry) return edited('insert', insertion(doc, path, encoded, owner));
    if (operation === 'upsert-owned-if-absent') return unchanged;
    requireOwned(doc, entry, owner, false);
    const { valueStart: start, valueEnd: end } = entry;
    // Compares the written form, not the meaning: the same value in other quotes than encode uses
    // is rewritten.
    if (doc.text.slice(start, end) === encoded) return unchanged;
    // A YAML key without a value has no blank behind its colon either.
    const blank = doc.format === 'yaml' && doc.text[start - 1] === ':' ? ' ' : '';
    return edited('replace', { start, end, text: blank + encoded });
  });
}

/** What the document says beside one entry and the maps that hold nothing else. */
function contentBeside({ content }: CstDocument, path: ConfigPath): string | undefined {
  return content && JSON.stringify(withoutEntry(content(), path));
}

/**
 * Walks down the path and drops what lies at its end, then each map on the path that is left
 * empty. For the path a.b, {a: {b: 1}, c: 2} becomes {c: 2}, the same as for a text that has no a.
 * So making or emptying the parent maps doesn't count as a change beside the entry.
 */
function withoutEntry(value: unknown, [key, ...rest]: ConfigPath): unknown {
  if (key === undefined) return undefined;
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return value ?? undefined;
  const members = Object.entries(value).flatMap(([name, member]) => {
    const left: unknown = name === key ? withoutEntry(member, rest) : member;
    return left === undefined ? [] : [[name, left] as const];
  });
  return members.length === 0 ? undefined : Object.fromEntries(members);
}

function refusing<Answer>(work: () => Answer): Answer | ConfigCstRefused {
  try {
    return work();
  } catch (error) {
    // Errors of other kinds, such as those a library throws, are answered as 'syntax', so none
    // leaves the two entry points.
    return { ok: false, code: error instanceof ConfigCstRefusal ? error.code : 'syntax' };
  }
}

/**
 * The refusal of the entry itself comes first. That also stops JSON lists, which mayBeMap alone
 * would let by, since it lifts the check for scalars. An entry for which ownerAt finds no owner is
 * refused like somebody else's.
 */
function requireOwned(doc: CstDocument, entry: CstEntry, owner: string, mayBeMap: boolean): void {
  if (entry.refusal) refuse(entry.refusal);
  if (entry.kind !== 'scalar' && !mayBeMap) refuse('path-unaddressable');
  if (ownerAt(doc, entry.spanStart) !== owner) refuse('not-owned');
}

/** The container that takes a new entry, and the maps that must be made in it first. */
export function locate(doc: CstDocument, path: ConfigPath): { container: CstContainer; rest: ConfigPath } {
  // Nothing can be put below a scalar or a list: with a = 1, the path a.b is refused here, before
  // a container further up could take a second a.
  for (let length = path.length - 1; length > 0; length -= 1) {
    const ancestor = doc.entries.get(keyOf(path.slice(0, length)));
    if (ancestor?.refusal) refuse(ancestor.refusal);
    if (ancestor && ancestor.kind !== 'map') refuse('path-unaddressable');
  }
  if (doc.format === 'toml') return { container: locateTable(doc, path), rest: path.slice(-1) };
  // Looks from the direct parent up to the root for the deepest container. If a.b.c finds one only
  // at a, rest is [b, c], and b is the map to be made.
  for (let length = path.length - 1; length >= 0; length -= 1) {
    const container = doc.containers.get(keyOf(path.slice(0, length)));
    if (container) return { container, rest: path.slice(length) };
    // The map is there, but takes no member.
    if (doc.entries.has(keyOf(path.slice(0, length)))) break;
  }
  return refuse('path-unaddressable');
}

function locateTable({ text, nl, entries, containers, dotted }: CstDocument, path: ConfigPath): CstContainer {
  const isBelow = (entry: CstEntry): boolean =>
    entry.path.length > path.length && path.every((segment, index) => segment === entry.path[index]);
  // A table may stand without a header of its own, or be spread over dotted keys.
  if ([...entries.values()].some(isBelow)) refuse('path-unaddressable');
  const parent = path.slice(0, -1);
  const container = containers.get(keyOf(parent));
  if (container) return container;
  // Dotted keys have already defined such a table, and TOML forbids a header that defines it
  // again.
  if (parent.length === 0 || dotted.has(keyOf(parent))) return refuse('path-unaddressable');
  // Sets the new header apart by an empty line: one break behind a text that ends with one, two
  // behind a text that doesn't, none in an empty text.
  const pad = text.length === textStart(text) ? '' : text.endsWith('\n') ? nl : nl + nl;
  return { at: text.length, indent: '', lead: `${pad}[${parent.join('.')}]${nl}`, tail: nl };
}

export function insertion(doc: CstDocument, path: ConfigPath, encoded: string, owner: string): Replacement {
  const { format, nl } = doc;
  const { container, rest } = locate(doc, path);
  // An offset of -1 marks a root that has no line of its own yet. The member then goes to the top
  // of the text, which in TOML keeps it above the first header; further down it would fall into a
  // table.
  const isFresh = container.at === -1;
  const { indent, lead, tail } = isFresh
    ? { indent: '', lead: '', tail: nl }
    : nested(doc, container, rest.slice(0, -1));
  const start = isFresh ? textStart(doc.text) : container.at;
  const member = memberText(format, rest.at(-1)!, encoded);
  const text = `${lead}${indent}${ownerMark(format, owner)}${nl}${indent}${member}${tail}`;
  return { start, end: container.until ?? start, text };
}

/** Opens the missing maps before the new member, and closes them behind it, so that its mark stands right above it. */
function nested({ format, nl }: CstDocument, container: CstContainer, missing: ConfigPath): Omit<CstContainer, 'at'> {
  let { indent, lead, tail } = container;
  // Maps open from the outside in, so lead grows at its end, while each closing brace goes in
  // front of tail to close the innermost first. For one missing map in a JSON object whose members
  // are indented by two, its key stands at two, the new member at four, and its brace at two
  // again.
  for (const segment of missing) {
    lead += indent + (format === 'json' ? `${JSON.stringify(segment)}: {` : `${yamlKey(segment)}:`) + nl;
    if (format === 'json') tail = `${nl}${indent}}${tail}`;
    indent += '  ';
  }
  return { indent, lead, tail };
}

function yamlKey(segment: string): string {
  return YAML_PLAIN_KEY.test(segment) ? segment : `'${segment}'`;
}

function memberText(format: CstDocument['format'], key: string, encoded: string): string {
  if (format === 'json') return `${JSON.stringify(key)}: ${encoded}`;
  if (format === 'yaml') return `${yamlKey(key)}: ${encoded}`;
  return format === 'toml' ? `${key} = ${encoded}` : `${key}=${encoded}`;
}

/** Takes an owned entry away with its mark. What shares its line stays, on a line of its own. */
export function removal(doc: CstDocument, entry: CstEntry): Replacement {
  const { text, format } = doc;
  const line = lineStart(text, entry.spanStart);
  // The line above holds the mark and goes too. The owner must have been checked before, or this
  // would take away a line that isn't a mark.
  const start = lineStart(text, line - 1);
  let end = skipBlanks(text, entry.spanEnd);
  const hasComma = format === 'json' && text[end] === ',';
  if (hasComma) end = skipBlanks(text, end + 1);
  let kept = '';
  // If nothing else stands on the line, its break goes as well. Otherwise the rest stays behind
  // the old indent: of "a": 1, // note the comment is left.
  if (end === lineEnd(text, end)) end = behindBreak(text, end);
  else kept = indentAt(text, line);
  if (format === 'json' && !hasComma && text[jsonSpace(text, entry.spanEnd)] === '}') {
    const comma = commaBefore(doc, entry);
    // The last member takes the comma before it along, because parseJson refuses one ahead of a
    // closing brace. What stands between that comma and the mark, such as a comment, is put back.
    if (comma !== undefined) return { start: comma, end, text: text.slice(comma + 1, start) + kept };
  }
  if (format === 'yaml') {
    const key = emptiedKeyEnd(doc, entry);
    // Turns a: with its only member b: 1 below it into a: {}, and keeps what stood between the key
    // and the mark.
    if (key !== undefined) return { start: key, end, text: ` {}${text.slice(key, start)}${kept}` };
  }
  return { start, end, text: kept };
}

function behindBreak(text: string, offset: number): number {
  const lineBreak = text.indexOf('\n', offset);
  return lineBreak < 0 ? text.length : lineBreak + 1;
}

function siblingsOf(doc: CstDocument, { path }: CstEntry): CstEntry[] {
  const parent = keyOf(path.slice(0, -1));
  return [...doc.entries.values()].filter(
    (other) => other.path.length === path.length && keyOf(other.path.slice(0, -1)) === parent,
  );
}

/** The comma that parts the last member of an object from the one before it, past any comments. */
function commaBefore(doc: CstDocument, entry: CstEntry): number | undefined {
  const before = siblingsOf(doc, entry).filter(({ spanEnd }) => spanEnd <= entry.spanStart);
  return before.length > 0 ? jsonSpace(doc.text, Math.max(...before.map(({ spanEnd }) => spanEnd))) : undefined;
}

/** Without its only member a YAML mapping would turn into null. Answers where its key's colon ends. */
function emptiedKeyEnd(doc: CstDocument, entry: CstEntry): number | undefined {
  const parent = doc.containers.get(keyOf(entry.path.slice(0, -1)));
  // The entry is among its own siblings, so one means that it is alone. The root has no key and so
  // no afterKey; losing its last member just leaves a text without entries.
  return siblingsOf(doc, entry).length > 1 ? undefined : parent?.afterKey;
}
