/*
 * Scans JSON with comments by recursive descent, keeping offsets rather than values. Each object
 * member outside a list becomes an entry, with one span that starts at its key and one for its
 * value. Each such object becomes a container that says where a new member goes and which commas,
 * breaks and indents it needs. The helpers answer with the offset behind what they read, and the
 * caller goes on from there; a text that breaks the grammar is refused on the spot.
 */
import { PLUGIN_CONFIG_CST_LIMITS as LIMITS } from '#contracts/plugin-api/configuration/formats.ts';
import {
  addContainer,
  addEntry,
  BYTE_ORDER_MARK,
  claim,
  indentAt,
  isBlank,
  lineEnd,
  lineStart,
  newDoc,
  skipBlanks,
  textStart,
  type ConfigPath,
  type CstDocument,
  type EntryKind,
} from '../document.ts';
import { refuse, type ConfigCstRefusalCode } from '../refusal.ts';

const SPACES = ` \t\r\n${BYTE_ORDER_MARK}`;
const JSON_ATOM_RE = /-?(?:0|[1-9][0-9]*)(?:\.[0-9]+)?(?:[eE][+-]?[0-9]+)?|true|false|null/y;
// eslint-disable-next-line no-control-regex -- JSON refuses them in a text
const STRING_RE = /"[^"\\\u0000-\u001f]*(?:\\(?:["\\/bfnrt]|u[0-9A-Fa-f]{4})[^"\\\u0000-\u001f]*)*"/y;
const INDENT_STEP = '  ';

interface JsonValue {
  readonly end: number;
  readonly kind: EntryKind;
  readonly refusal?: ConfigCstRefusalCode;
}

/** JSON whose comments stay. Inside a list nothing can be addressed, and a comma before a closing bracket is refused. */
export function parseJson(text: string): CstDocument {
  const doc = newDoc('json', text);
  const start = jsonSpace(text, 0);
  if (start === text.length) {
    const isNewLine = text.length === textStart(text) || text.endsWith('\n');
    // An empty text has no object to add to, so the first member brings the braces along.
    const lead = `${isNewLine ? '' : doc.nl}{${doc.nl}`;
    addContainer(doc, [], text.length, INDENT_STEP, lead, `${doc.nl}}${doc.nl}`);
    return doc;
  }
  if (text[start] !== '{') {
    // Scanned without a path, so nothing is recorded. It only tells broken text, refused as
    // syntax, from a valid list or scalar, refused as unsupported.
    jsonValue(doc, start, undefined, 1);
    refuse('unsupported-construct');
  }
  const { end } = jsonCollection(doc, start, [], 1);
  if (jsonSpace(text, end) < text.length) refuse('syntax');
  return doc;
}

/** Behind spaces and comments. */
export function jsonSpace(text: string, from: number): number {
  for (let offset = from; ;) {
    if (offset < text.length && SPACES.includes(text[offset]!)) offset += 1;
    else if (text[offset] === '/') offset = commentEnd(text, offset);
    else return offset;
  }
}

function commentEnd(text: string, from: number): number {
  if (text[from + 1] === '/') return lineEnd(text, from);
  // Searches from behind the opening star, so that a slash right after it doesn't close the
  // comment.
  const end = text[from + 1] === '*' ? text.indexOf('*/', from + 2) : -1;
  return end < 0 ? refuse('syntax') : end + 2;
}

function matchEnd(pattern: RegExp, text: string, from: number): number {
  // The patterns are sticky and shared: they match at lastIndex or not at all, so it has to be set
  // before each test.
  pattern.lastIndex = from;
  return pattern.test(text) ? pattern.lastIndex : refuse('syntax');
}

function jsonString(text: string, from: number): { readonly value: string; readonly end: number } {
  const end = matchEnd(STRING_RE, text, from);
  return { value: JSON.parse(text.slice(from, end)) as string, end };
}

function jsonValue(doc: CstDocument, from: number, path: ConfigPath | undefined, depth: number): JsonValue {
  const first = doc.text[from];
  if (first === '{' || first === '[') return jsonCollection(doc, from, path, depth);
  return { end: matchEnd(first === '"' ? STRING_RE : JSON_ATOM_RE, doc.text, from), kind: 'scalar' };
}

function jsonCollection(doc: CstDocument, open: number, path: ConfigPath | undefined, depth: number): JsonValue {
  if (depth > LIMITS.depth) refuse('too-large');
  const { text } = doc;
  const isList = text[open] === '[';
  // A list has no path to hand on, and so neither have the objects inside it: they are checked but
  // not recorded.
  const own = isList ? undefined : path;
  const close = isList ? ']' : '}';
  const found = (end: number): JsonValue =>
    isList ? { end, kind: 'list', refusal: 'unsupported-construct' } : { end, kind: 'map' };

  let offset = jsonSpace(text, open + 1);
  if (text[offset] === close) {
    if (own) addEmptyContainer(doc, own, open, offset);
    return found(offset + 1);
  }
  for (;;) {
    const start = offset;
    let member: ConfigPath | undefined;
    if (!isList) {
      const key = jsonString(text, start);
      offset = jsonSpace(text, key.end);
      if (text[offset] !== ':') refuse('syntax');
      offset = jsonSpace(text, offset + 1);
      if (own) {
        claim(doc, own, key.value);
        member = [...own, key.value];
      }
    }
    const value = jsonValue(doc, offset, member, depth + 1);
    if (member) addEntry(doc, member, [start, value.end], [offset, value.end], value.kind, value.refusal);
    offset = jsonSpace(text, value.end);
    if (text[offset] === close) {
      if (own) addFilledContainer(doc, own, start, value.end);
      return found(offset + 1);
    }
    if (text[offset] !== ',') refuse('syntax');
    offset = jsonSpace(text, offset + 1);
    if (text[offset] === close) refuse('unsupported-construct');
  }
}

function addEmptyContainer(doc: CstDocument, path: ConfigPath, open: number, close: number): void {
  const outer = indentAt(doc.text, open);
  const closeLine = lineStart(doc.text, close);
  // A brace on a line of its own already has the breaks that a member needs.
  const isAlone = closeLine > open && isBlank(doc.text.slice(closeLine, close));
  // For {} on a line indented by two, the member goes in at four, and the closing brace moves to a
  // line of its own at two.
  const indent = outer + INDENT_STEP;
  if (isAlone) addContainer(doc, path, closeLine, indent, '', doc.nl);
  else addContainer(doc, path, close, indent, doc.nl, doc.nl + outer);
}

/** A comment behind the last member stays on its line. Anything else gets a line of its own behind the new member. */
function addFilledContainer(doc: CstDocument, path: ConfigPath, lastStart: number, lastEnd: number): void {
  const { text, nl } = doc;
  const indent = indentAt(text, lastStart);
  const end = lineEnd(text, lastEnd);
  // Puts the comma ahead of the comment: "a": 1 // x turns into "a": 1, // x. The lead repeats the
  // comment, so until has to cover the original, or it would stand there twice.
  if (holdsOnlyComments(text, lastEnd, end)) {
    const container = addContainer(doc, path, lastEnd, indent, `,${text.slice(lastEnd, end)}${nl}`, '');
    container.until = end;
  } else {
    addContainer(doc, path, lastEnd, indent, `,${nl}`, nl + indentAt(text, lastEnd));
  }
}

function holdsOnlyComments(text: string, from: number, end: number): boolean {
  let offset = skipBlanks(text, from);
  // A block comment that runs over the end of the line puts offset past end, so the answer is no.
  while (offset < end && text[offset] === '/') offset = skipBlanks(text, commentEnd(text, offset));
  return offset === end;
}
