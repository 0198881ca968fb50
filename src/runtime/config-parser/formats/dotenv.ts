/*
 * Scans a dotenv text line by line and refuses all of it at the first line that is neither blank,
 * a comment nor a plain assignment. Each variable becomes an entry below the one root container,
 * whose offset moves on so that a new variable lands behind the last.
 */
import {
  addContainer,
  addEntry,
  BYTE_ORDER_MARK,
  claim,
  newDoc,
  quotedEnd,
  textLines,
  type CstDocument,
} from '../document.ts';
import { refuse } from '../refusal.ts';

export const DOTENV_KEY_RE = /^[A-Za-z_][A-Za-z0-9_]{0,127}$/;

/** Variables of one line each, which no reader would interpolate or continue. */
export function parseDotenv(text: string): CstDocument {
  const doc = newDoc('dotenv-compose', text);
  const root = addContainer(doc, [], -1, '', doc.nl, '');
  for (const { raw, start, end } of textLines(text)) {
    const content = raw.trim();
    if (content === '' || content.startsWith('#')) continue;
    const equals = raw.indexOf('=');
    const name = raw.slice(0, equals);
    const isWhole = content === raw && text[start - 1] !== BYTE_ORDER_MARK;
    if (!isWhole || equals < 0 || !DOTENV_KEY_RE.test(name)) refuse('unsupported-construct');
    claim(doc, [], name);
    dotenvValue(raw.slice(equals + 1));
    addEntry(doc, [name], [start, end], [start + equals + 1, end], 'scalar');
    root.at = end;
  }
  return doc;
}

function dotenvValue(value: string): void {
  if (!isPlainValue(value)) refuse('unsupported-construct');
}

function isPlainValue(value: string): boolean {
  if (value.endsWith('\\')) return false;
  // The next single quote must be the last character, so 'a'b' is refused.
  if (value.startsWith("'")) return value.length >= 2 && value.indexOf("'", 1) === value.length - 1;
  if (value.startsWith('"')) return !/[$`]/.test(value) && closesAtEnd(value);
  // Without quotes a#b passes, while a #b is refused, since a blank before the sign can start a
  // comment.
  return !/[$`"'\\]| #/.test(value);
}

function closesAtEnd(value: string): boolean {
  try {
    return quotedEnd(value, 0) === value.length;
  } catch {
    return false;
  }
}
