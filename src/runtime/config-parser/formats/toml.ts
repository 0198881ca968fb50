/*
 * Scans TOML one line at a time, carrying the current table and its container from line to line. A
 * header opens a table with a container of its own, and each key line below it becomes an entry
 * and moves that container's offset to its end. Values are measured, not read: just their span is
 * kept, and lists and inline tables are marked as unsupported. A list or inline table that needs a
 * second line is refused.
 */
import {
  addContainer,
  addEntry,
  claim,
  keyOf,
  newDoc,
  quotedEnd,
  skipBlanks,
  textLines,
  type ConfigPath,
  type CstDocument,
  type Span,
  type TextLine,
} from '../document.ts';
import { refuse, type ConfigCstRefusalCode } from '../refusal.ts';

const BARE_SEGMENT = /[A-Za-z0-9_-]+/y;

/** TOML line by line: no value of several lines, no arrays of tables. */
export function parseToml(text: string): CstDocument {
  const doc = newDoc('toml', text);
  let table: ConfigPath = [];
  let container = addContainer(doc, table, -1, '', doc.nl, '');
  for (const line of textLines(text)) {
    const content = line.raw.trim();
    if (content === '' || content.startsWith('#')) continue;
    if (content.startsWith('[[')) refuse('unsupported-construct');
    if (content.startsWith('[')) {
      if (!content.endsWith(']')) refuse('syntax');
      table = tomlKey(content.slice(1, -1));
      claim(doc, table.slice(0, -1), table.at(-1)!);
      container = addContainer(doc, table, line.end, '', doc.nl, '');
      addEntry(doc, table, [line.start, line.end], [line.end, line.end], 'map');
    } else {
      addKeyLine(doc, table, line);
      // Moves on with keys only, so a new key lands right behind the table's last one and ahead of
      // the comments that lead into the next header.
      container.at = line.end;
    }
  }
  return doc;
}

function addKeyLine(doc: CstDocument, table: ConfigPath, { raw, start, end }: TextLine): void {
  const equals = raw.indexOf('=');
  if (equals < 0) refuse('syntax');
  const path = [...table, ...tomlKey(raw.slice(0, equals))];
  // Notes the tables that dots imply: a.b.c = 1 below [t] adds t.a and t.a.b. An edit must not
  // open those again by a header.
  for (let length = table.length + 1; length < path.length; length += 1) doc.dotted.add(keyOf(path.slice(0, length)));
  claim(doc, path.slice(0, -1), path.at(-1)!);
  const { span, refusal } = tomlValue(raw, equals + 1);
  addEntry(doc, path, [start, end], [start + span[0], start + span[1]], 'scalar', refusal);
}

/** The segments of a key, which dots part. */
function tomlKey(written: string): ConfigPath {
  const path: string[] = [];
  // The step at the end of each round passes the dot, so a dot with nothing behind it fails on the
  // next bare segment.
  for (let offset = 0; ; offset += 1) {
    offset = skipBlanks(written, offset);
    const start = offset;
    if (written[start] === '"' || written[start] === "'") {
      offset = quotedEnd(written, start);
      path.push(unquoted(written.slice(start, offset)));
    } else {
      BARE_SEGMENT.lastIndex = start;
      if (!BARE_SEGMENT.test(written)) refuse('syntax');
      offset = BARE_SEGMENT.lastIndex;
      path.push(written.slice(start, offset));
    }
    offset = skipBlanks(written, offset);
    if (offset === written.length) return path;
    if (written[offset] !== '.') refuse('syntax');
  }
}

function unquoted(segment: string): string {
  // Single quotes know no escapes in TOML, so what is inside stands for itself.
  if (segment.startsWith("'")) return segment.slice(1, -1);
  try {
    return JSON.parse(segment) as string;
  } catch {
    // TOML has escapes that JSON lacks.
    return refuse('unsupported-construct');
  }
}

function tomlValue(raw: string, from: number): { readonly span: Span; readonly refusal?: ConfigCstRefusalCode } {
  const start = skipBlanks(raw, from);
  // Where the value is missing, first is empty and falls through to bareEnd, which refuses it.
  const first = raw[start] ?? '';
  const isOpaque = first === '[' || first === '{';
  const end = isOpaque
    ? opaqueEnd(raw, start)
    : first === '"' || first === "'"
      ? quotedEnd(raw, start)
      : bareEnd(raw, start);
  const rest = skipBlanks(raw, end);
  if (rest < raw.length && raw[rest] !== '#') refuse('syntax');
  return isOpaque ? { span: [start, end], refusal: 'unsupported-construct' } : { span: [start, end] };
}

function bareEnd(raw: string, start: number): number {
  let end = start;
  while (end < raw.length && !' \t#'.includes(raw[end]!)) end += 1;
  return end === start ? refuse('syntax') : end;
}

/** Behind the bracket that closes the first one. */
function opaqueEnd(raw: string, start: number): number {
  let open = 0;
  for (let offset = start; offset < raw.length; offset += 1) {
    const character = raw[offset]!;
    // Brackets inside a text don't count. The loop adds one itself, so the offset stops at the
    // closing quote: in ["]"] the list ends with the last bracket.
    if (character === '"' || character === "'") offset = quotedEnd(raw, offset) - 1;
    else if ('[{'.includes(character)) open += 1;
    else if (']}'.includes(character) && --open === 0) return offset + 1;
  }
  return refuse('unsupported-construct');
}
