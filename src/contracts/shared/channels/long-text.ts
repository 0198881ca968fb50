import { BulkText } from '#contracts/shared/shell/index.ts';
import { utf8Length } from '../json/utf8.ts';

/**
 * A text argument or answer of a bulk channel. The page gives and gets a string. The host gets a
 * short text as a string and a long one as its UTF-8 pieces, and may answer with either.
 *
 * A text of many megabytes stays in pieces from the wire to the disk: checks, digests, encoders and
 * writers take one piece at a time and let other work run in between.
 */
export type LongText = string | BulkText;

/** The UTF-8 pieces of either form, none of which ends inside a character. */
export function textPieces(text: LongText): readonly Uint8Array[] {
  return typeof text === 'string' ? [new TextEncoder().encode(text)] : text.pieces;
}

/** Either form piece by piece as strings. */
export function* textStrings(text: LongText): Generator<string, void> {
  if (typeof text === 'string') {
    yield text;
    return;
  }
  const decoder = new TextDecoder('utf-8', { ignoreBOM: true });
  for (const piece of text.pieces) yield decoder.decode(piece);
}

/** The size of either form in UTF-8 bytes. */
export function textBytes(text: LongText): number {
  return typeof text === 'string' ? utf8Length(text) : text.byteLength;
}

/** The whole text as one string. Only for texts known to be small: one of 256 MiB holds the loop for 0.2 s. */
export function wholeText(text: LongText): string {
  return typeof text === 'string' ? text : [...textStrings(text)].join('');
}

/** A record of a bulk channel with each long text in it as one string, for a handler that stores it as JSON. */
export function withWholeTexts<Value>(value: Value): Value {
  if (value instanceof BulkText) return wholeText(value) as Value;
  if (typeof value !== 'object' || value === null || value instanceof Uint8Array) return value;
  if (Array.isArray(value)) return value.map(withWholeTexts) as Value;
  return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, withWholeTexts(member)])) as Value;
}

/**
 * A long text that a page gives in pieces, so that it never stands there as one string: joining one of 100 MB holds the
 * page for a second. No piece is empty or ends inside a character.
 */
export interface TextPieces {
  readonly textPieces: readonly string[];
}

/** What the page may give for an argument that the host declares. */
export type PageGiven<T> = T extends BulkText
  ? TextPieces
  : T extends string | number | boolean | bigint | null | undefined | Uint8Array
    ? T
    : T extends object
      ? { [K in keyof T]: PageGiven<T[K]> }
      : T;

/** What the page sees of a type that the host declares: every long text is a string. */
export type PageSide<T> = T extends BulkText
  ? never
  : T extends string | number | boolean | bigint | null | undefined | Uint8Array
    ? T
    : T extends object
      ? { [K in keyof T]: PageSide<T[K]> }
      : T;
