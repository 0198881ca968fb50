/**
 * What a scanner finds in a text: where each entry stands, and where a new one would go. Every offset points into the
 * text itself, so that an edit replaces one span and leaves every other character.
 */
import { PLUGIN_CONFIG_CST_LIMITS as LIMITS } from '#contracts/plugin-api/configuration/formats.ts';
import { refuse, type ConfigCstRefusalCode } from './refusal.ts';

export type ScannedFormat = 'json' | 'toml' | 'yaml' | 'dotenv-compose';
export type ConfigPath = readonly string[];
export type Span = readonly [start: number, end: number];
export type EntryKind = 'scalar' | 'map' | 'list';

export interface CstEntry {
  readonly path: ConfigPath;
  readonly spanStart: number;
  readonly spanEnd: number;
  readonly valueStart: number;
  readonly valueEnd: number;
  readonly kind: EntryKind;
  /** Every edit of this entry, or below it, is refused with this. */
  readonly refusal?: ConfigCstRefusalCode | undefined;
}

/** Where a new member of a map goes. */
export interface CstContainer {
  /** -1 while a map whose members are lines has none. */
  at: number;
  /** The text from `at` up to here is replaced, and stands in `lead` again: a comment behind the last member. */
  until?: number | undefined;
  /** Where the colon of the mapping's key ends, in YAML. */
  afterKey?: number;
  indent: string;
  lead: string;
  tail: string;
}

export interface CstDocument {
  readonly format: ScannedFormat;
  readonly text: string;
  /** The line break of every line that is added. */
  readonly nl: string;
  readonly entries: Map<string, CstEntry>;
  /** By map, its keys in lower case with their own spelling. */
  readonly scopes: Map<string, Map<string, string>>;
  readonly containers: Map<string, CstContainer>;
  /** The tables that TOML's dotted keys made. No header may open them again. */
  readonly dotted: Set<string>;
  /** What a reader gets, for a format in which a line may change the ones before it. */
  content?: () => unknown;
}

export const BYTE_ORDER_MARK = '\uFEFF';

/** Where the first line begins: behind a byte-order mark, which stays the file's first character. */
export function textStart(text: string): number {
  return text.startsWith(BYTE_ORDER_MARK) ? 1 : 0;
}

export function newDoc(format: ScannedFormat, text: string): CstDocument {
  const firstBreak = text.indexOf('\n');
  return {
    format,
    text,
    nl: firstBreak > 0 && text[firstBreak - 1] === '\r' ? '\r\n' : '\n',
    entries: new Map(),
    scopes: new Map(),
    containers: new Map(),
    dotted: new Set(),
  };
}

export function keyOf(path: ConfigPath): string {
  return JSON.stringify(path);
}

export function addContainer(
  doc: CstDocument,
  path: ConfigPath,
  at: number,
  indent: string,
  lead: string,
  tail: string,
): CstContainer {
  const container: CstContainer = { at, indent, lead, tail };
  doc.containers.set(keyOf(path), container);
  return container;
}

export function addEntry(
  doc: CstDocument,
  path: ConfigPath,
  [spanStart, spanEnd]: Span,
  [valueStart, valueEnd]: Span,
  kind: EntryKind,
  refusal?: ConfigCstRefusalCode,
): void {
  if (doc.entries.size >= LIMITS.entries || path.length > LIMITS.depth) refuse('too-large');
  doc.entries.set(keyOf(path), { path, spanStart, spanEnd, valueStart, valueEnd, kind, refusal });
}

/** Some readers of these files ignore letter case, so two keys that differ only in it are never edited. */
export function claim(doc: CstDocument, parent: ConfigPath, key: string): void {
  const scope = doc.scopes.get(keyOf(parent)) ?? new Map<string, string>();
  doc.scopes.set(keyOf(parent), scope);
  const claimed = scope.get(key.toLowerCase());
  if (claimed !== undefined) refuse(claimed === key ? 'duplicate-key' : 'case-ambiguous-key');
  scope.set(key.toLowerCase(), key);
}

/** The offset behind the quote that closes the one at `from`. Texts of several lines are refused. */
export function quotedEnd(raw: string, from: number): number {
  const quote = raw[from]!;
  if (raw.startsWith(quote.repeat(3), from)) refuse('unsupported-construct');
  for (let index = from + 1; index < raw.length; index += 1) {
    if (raw[index] === quote) return index + 1;
    if (raw[index] === '\\' && quote === '"') index += 1;
  }
  return refuse('syntax');
}

export interface TextLine {
  /** Without its break. */
  readonly raw: string;
  readonly start: number;
  readonly end: number;
}

export function* textLines(text: string): Generator<TextLine> {
  for (let start = textStart(text); ;) {
    const end = lineEnd(text, start);
    yield { raw: text.slice(start, end), start, end };
    const lineBreak = text.indexOf('\n', end);
    if (lineBreak < 0) return;
    start = lineBreak + 1;
  }
}

/** Where the breaks of the text stand that was asked about last. A file on one line would be searched for each entry. */
let known: { readonly text: string; readonly breaks: readonly number[] } = { text: '', breaks: [] };

/** How many of the text's breaks stand before the offset, and all of them. */
function breaksBefore(text: string, offset: number): readonly [count: number, breaks: readonly number[]] {
  if (known.text !== text) known = { text, breaks: Array.from(text.matchAll(/\n/g), ({ index }) => index) };
  const { breaks } = known;
  let low = 0;
  let high = breaks.length;
  while (low < high) {
    const middle = (low + high) >>> 1;
    if (breaks[middle]! < offset) low = middle + 1;
    else high = middle;
  }
  return [low, breaks];
}

export function lineStart(text: string, offset: number): number {
  const [count, breaks] = breaksBefore(text, offset);
  return count === 0 ? textStart(text) : breaks[count - 1]! + 1;
}

/** Before the line's break. */
export function lineEnd(text: string, offset: number): number {
  const [count, breaks] = breaksBefore(text, offset);
  const lineBreak = breaks[count];
  if (lineBreak === undefined) return text.length;
  return lineBreak > offset && text[lineBreak - 1] === '\r' ? lineBreak - 1 : lineBreak;
}

export function indentAt(text: string, offset: number): string {
  const start = lineStart(text, offset);
  return text.slice(start, skipBlanks(text, start));
}

export function skipBlanks(text: string, from: number): number {
  let offset = from;
  while (text[offset] === ' ' || text[offset] === '\t') offset += 1;
  return offset;
}

export function isBlank(text: string): boolean {
  return skipBlanks(text, 0) === text.length;
}
