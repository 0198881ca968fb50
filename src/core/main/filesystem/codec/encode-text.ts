import { type LongText, textBytes } from '#contracts/shared/channels/long-text.ts';
import type { FileEncoding } from '#contracts/shared/files/encodings.ts';
import type { FileEol } from '#contracts/shared/files/file-records.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { normalizeEol } from '#core/shared/text/line-endings.ts';

import { fileError } from '../file-errors.ts';
import { encodeTableFor } from './code-pages.ts';
import { BYTE_ORDER_MARKS } from './detect-encoding.ts';
import { TEXT_PIECE_BYTES } from './limits.ts';

export interface TextEncoding {
  readonly encoding: FileEncoding;
  /** Writes every line break so; without it they stay as they are. */
  readonly eol?: FileEol | undefined;
  /** Writes "?" for characters that the encoding lacks, in place of failing with "EILSEQ". */
  readonly allowLossyEncoding?: boolean | undefined;
}

const CARRIAGE_RETURN = 0x0d;
const QUESTION_MARK = 0x3f;

const isUtf8 = (encoding: FileEncoding): boolean => encoding === 'utf8' || encoding === 'utf8bom';

/** How many bytes a text takes in a file at the least, told without encoding it. */
export function leastBytes(text: LongText, { encoding, eol }: TextEncoding): number {
  const bytes = textBytes(text);
  if (!isUtf8(encoding)) return bytes / 3;
  const hasReturns = (): boolean =>
    typeof text === 'string' ? text.includes('\r') : text.pieces.some((piece) => piece.includes(CARRIAGE_RETURN));
  return eol === 'lf' && hasReturns() ? bytes / 2 : bytes;
}

/** The bytes of a text as a file holds them, made piece by piece while earlier ones are written. */
export function* encodedPieces(text: LongText, form: TextEncoding): Generator<Uint8Array, void> {
  const { encoding, eol } = form;
  const mark = BYTE_ORDER_MARKS[encoding];
  if (mark !== undefined) yield mark;
  /** A carriage return at the end of a piece may belong to a line feed at the start of the next. */
  let held = '';
  for (const piece of smallPieces(text)) {
    if (isUtf8(encoding) && typeof piece !== 'string' && held === '' && keepsItsBreaks(piece, eol)) {
      yield piece;
      continue;
    }
    let characters =
      held + (typeof piece === 'string' ? piece : new TextDecoder('utf-8', { ignoreBOM: true }).decode(piece));
    held = eol !== undefined && characters.endsWith('\r') ? '\r' : '';
    if (held !== '') characters = characters.slice(0, -1);
    yield encodeText(eol === undefined ? characters : normalizeEol(characters, eol), form);
  }
  if (held !== '') yield encodeText(held, form);
}

/** The bytes of a short text, without a byte-order mark. */
function encodeText(text: string, { encoding, allowLossyEncoding }: TextEncoding): Uint8Array {
  switch (encoding) {
    case 'utf8':
    case 'utf8bom':
      return Buffer.from(text, 'utf8');
    case 'utf16le':
    case 'utf16lenobom':
      return Buffer.from(text, 'utf16le');
    case 'utf16be':
    case 'utf16benobom':
      return Buffer.from(text, 'utf16le').swap16();
    default:
      return encodeSingleBytes(text, encoding, allowLossyEncoding === true);
  }
}

function encodeSingleBytes(text: string, encoding: FileEncoding, allowLossyEncoding: boolean): Uint8Array {
  const table = encodeTableFor(encoding);
  const bytes = Buffer.allocUnsafe(text.length);
  for (let index = 0; index < text.length; index += 1) {
    const byte = table[text.charCodeAt(index)] ?? 0xffff;
    if (byte > 0xff && !allowLossyEncoding) {
      const character = String.fromCodePoint(text.codePointAt(index) ?? 0);
      throw fileError('EILSEQ', t('ipcErrors.textNotEncodable', { encoding, character }));
    }
    bytes[index] = byte > 0xff ? QUESTION_MARK : byte;
  }
  return bytes;
}

function keepsItsBreaks(piece: Uint8Array, eol: FileEol | undefined): boolean {
  return eol === undefined || (eol === 'lf' && !piece.includes(CARRIAGE_RETURN));
}

/** A text's pieces, none of them long and none ending inside a character. */
function* smallPieces(text: LongText): Generator<string | Uint8Array, void> {
  if (typeof text !== 'string') {
    yield* text.pieces;
    return;
  }
  for (let start = 0; start < text.length;) {
    let end = start + TEXT_PIECE_BYTES;
    const last = text.charCodeAt(end - 1);
    if (last >= 0xd800 && last <= 0xdbff) end += 1;
    yield text.slice(start, end);
    start = end;
  }
}
