import { isAscii } from 'node:buffer';
import { createHash } from 'node:crypto';

import type { FileEncoding } from '#contracts/shared/files/encodings.ts';
import type { FileEol, FileTextForm } from '#contracts/shared/files/file-records.ts';
import { detectEol } from '#core/shared/text/line-endings.ts';

import { BYTE_ORDER_MARKS, detectEncoding } from './detect-encoding.ts';
import { PieceDecoder } from './piece-decoder.ts';
import { Utf8Check } from './utf8-check.ts';

/** Characters that no text has: those that programs of old gave a meaning in texts are left out. */
const NOT_IN_TEXTS = /[\0-\x06\x0e-\x19\x1c-\x1f]/;

/**
 * Looks at a whole file once, chunk by chunk, and settles how its text is read: a guess from the first bytes alone
 * would let a later character be lost on the way back to disk.
 */
export class TextSurvey {
  readonly #hash = createHash('sha256');
  readonly #wanted: FileEncoding | undefined;
  #encoding: FileEncoding = 'utf8';
  #strict: PieceDecoder | Utf8Check | undefined;
  #eol: FileEol = 'lf';
  #onlyAscii = true;
  #lossy = false;
  /** Code pages and bare wide characters give every file a meaning, programs and pictures too. */
  #isNoText = false;

  constructor(wanted?: FileEncoding) {
    this.#wanted = wanted;
  }

  add(chunk: Uint8Array): void {
    this.#hash.update(chunk);
    if (this.#strict === undefined) this.#begin(chunk);
    if (this.#lossy) return;
    if (this.#accepts(chunk)) this.#onlyAscii &&= isAscii(chunk);
    else {
      this.#lossy = true;
      this.#onlyAscii &&= isAsciiText(textBeforeFault(this.#encoding, chunk));
    }
  }

  finish(): FileTextForm {
    if (!this.#endsWhole()) this.#lossy = true;
    const revision = this.#hash.digest('hex');
    const form = { eol: this.#eol, revision };
    // Nothing but ASCII before the first byte that is no UTF-8: the text never was UTF-8.
    if (this.#lossy && this.#wanted === undefined && this.#encoding === 'utf8' && this.#onlyAscii) {
      return { ...form, encoding: 'windows1251', lossy: this.#isNoText };
    }
    const isGuess = this.#wanted === undefined && this.#encoding !== 'utf8' && !(this.#encoding in BYTE_ORDER_MARKS);
    return { ...form, encoding: this.#encoding, lossy: this.#lossy || (isGuess && this.#isNoText) };
  }

  #accepts(chunk: Uint8Array): boolean {
    if (this.#strict instanceof Utf8Check) return this.#strict.accepts(chunk);
    try {
      for (const _piece of this.#strict?.decode(chunk) ?? []);
      return true;
    } catch {
      return false;
    }
  }

  #endsWhole(): boolean {
    if (this.#strict instanceof Utf8Check) return this.#strict.finish();
    try {
      this.#strict?.finish();
      return true;
    } catch {
      return false;
    }
  }

  #begin(chunk: Uint8Array): void {
    this.#choose(this.#wanted ?? detectEncoding(chunk), chunk);
    // A program has many zeros too. In a code page its words can at least be read.
    if (this.#isNoText && this.#wanted === undefined && this.#encoding.endsWith('nobom')) {
      this.#choose('windows1251', chunk);
    }
    const isUtf8 = this.#encoding === 'utf8' || this.#encoding === 'utf8bom';
    this.#strict = isUtf8 ? new Utf8Check() : new PieceDecoder(this.#encoding, 'strict');
  }

  #choose(encoding: FileEncoding, chunk: Uint8Array): void {
    const text = [...new PieceDecoder(encoding, 'lenient').decode(chunk)].join('');
    this.#encoding = encoding;
    this.#eol = detectEol(text);
    this.#isNoText = NOT_IN_TEXTS.test(text);
  }
}

function textBeforeFault(encoding: FileEncoding, chunk: Uint8Array): string {
  const text = [...new PieceDecoder(encoding, 'lenient').decode(chunk)].join('');
  const fault = text.indexOf('\ufffd');
  return fault < 0 ? text : text.slice(0, fault);
}

function isAsciiText(text: string): boolean {
  return !/[^\0-\x7f]/.test(text);
}
