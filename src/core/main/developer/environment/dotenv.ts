/*
 * Parses dotenv text into variables, or stops at the first fault with its kind and line number.
 * Each line is trimmed, split at its first "=", checked against the limits and only then unquoted
 * and stored. There is no partial answer: one bad line discards the entries before it. Nothing is
 * expanded, and a value cannot span lines.
 */
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import type { Variables } from './contract.ts';
import {
  MAX_DOTENV_KEY_BYTES,
  MAX_DOTENV_KEY_CHARS,
  MAX_DOTENV_KEYS,
  MAX_DOTENV_LINES,
  MAX_DOTENV_VALUE_BYTES,
  MAX_DOTENV_VALUE_CHARS,
} from './limits.ts';

export type DotenvFailure =
  | 'too-many-lines'
  | 'invalid-line'
  | 'invalid-key'
  | 'unterminated-quote'
  | 'value-too-long'
  | 'too-many-keys';

export type DotenvAnswer =
  | { readonly ok: true; readonly entries: Variables }
  | { readonly ok: false; readonly failure: DotenvFailure; readonly line: number };

const DOTENV_KEY = /^[A-Za-z_][\w.-]*$/;
const ESCAPES: Readonly<Record<string, string>> = { n: '\n', r: '\r', t: '\t' };

/** Reads NAME=value lines. Values are secrets as often as not, so a failure names only its line. */
export function parseDotenv(text: string): DotenvAnswer {
  const lines = text.split(/\r?\n/);
  if (lines.length > MAX_DOTENV_LINES) return { ok: false, failure: 'too-many-lines', line: MAX_DOTENV_LINES + 1 };
  const entries = new Map<string, string>();
  for (const [index, written] of lines.entries()) {
    const line = written.trim();
    if (line === '' || line.startsWith('#')) continue;
    // The blank is required, so `export=1` still defines a variable named `export`.
    const entry = readEntry(line.replace(/^export \s*/, ''));
    if (typeof entry === 'string') return { ok: false, failure: entry, line: index + 1 };
    // A repeated name takes the last value and does not count twice towards the limit.
    entries.set(entry.name, entry.value);
    if (entries.size > MAX_DOTENV_KEYS) return { ok: false, failure: 'too-many-keys', line: index + 1 };
  }
  // `__proto__` passes as a key. Without a prototype the object holds it as an ordinary entry, and
  // looking up a name that was not written finds nothing inherited.
  return { ok: true, entries: Object.assign(Object.create(null) as Variables, Object.fromEntries(entries)) };
}

function readEntry(line: string): { readonly name: string; readonly value: string } | DotenvFailure {
  const equals = line.indexOf('=');
  // Covers both a line without "=" (-1) and one without a name (0).
  if (equals <= 0) return 'invalid-line';
  const name = line.slice(0, equals).trim();
  if (!DOTENV_KEY.test(name) || !fits(name, MAX_DOTENV_KEY_CHARS, MAX_DOTENV_KEY_BYTES)) return 'invalid-key';
  const value = unquoted(line.slice(equals + 1).trim());
  if (value === null) return 'unterminated-quote';
  if (!fits(value, MAX_DOTENV_VALUE_CHARS, MAX_DOTENV_VALUE_BYTES)) return 'value-too-long';
  return value.includes('\0') ? 'invalid-line' : { name, value };
}

function unquoted(value: string): string | null {
  const [quote] = value;
  // An unquoted value ends at the first "#" that follows a blank: `a#b # note` gives `a#b`.
  if (quote !== '"' && quote !== "'") return value.split(' #', 1)[0]!.trimEnd();
  // A lone quote both starts and ends with itself, hence the length test. The closing quote must
  // be the last character of the line.
  if (value.length < 2 || !value.endsWith(quote)) return null;
  const inner = value.slice(1, -1);
  // Single quotes keep backslashes as written. In double quotes one pass reads each pair once, so
  // an escaped backslash followed by "n" stays a backslash and an "n" and does not become a line
  // break.
  return quote === "'" ? inner : inner.replaceAll(/\\([nrt"\\])/g, (_, letter: string) => ESCAPES[letter] ?? letter);
}

function fits(text: string, maxChars: number, maxBytes: number): boolean {
  return text.length <= maxChars && utf8Length(text) <= maxBytes;
}
