import type { OutputSnapshot } from '#contracts/shared/terminal/runs.ts';
import { OutputLine } from './output-line.ts';
import { TERMINAL_POLICY, type TerminalPolicy } from './policy.ts';
import { RawTail } from './raw-tail.ts';

export type { OutputSnapshot };

type State = 'ground' | 'escape' | 'csi' | 'osc' | 'string';

const ESCAPE = '\u001B';
const BELL = '\u0007';
const INVALID = '\uFFFD';
const TAB_CELLS = 8;
/** Latin and Cyrillic letters, digits and signs: one unit and one column each, and no controls. */
const NARROW_TEXT = /[\u0020-\u007E\u00A0-\u02FF\u0400-\u0482\u048A-\u052F]+/y;
/** A whole control sequence without anything unusual in it: nearly all of them. */
const WHOLE_CONTROL = /\u001B\[([\u0020-\u003F]*)([@-~])/y;
const ALTERNATE_SCREEN = new Set(['?1049', '?1047', '?47']);

const isHighSurrogate = (text: string): boolean => /^[\uD800-\uDBFF]$/.test(text);
const startsWithLowSurrogate = (text: string): boolean => /^[\uDC00-\uDFFF]/.test(text);

/**
 * Turns the output of one command into bounded records: readable lines as they stood in the end, and
 * the last raw bytes. It follows the cursor in the line being written and nothing else of a terminal.
 */
export class TerminalOutputNormalizer {
  readonly #limits: TerminalPolicy['journal'];
  readonly #rawTail: RawTail;
  readonly #line: OutputLine;
  #committed = '';
  #textDropped = 0;
  #invalidUtf8 = 0;
  #state: State = 'ground';
  #sequence = '';
  #stringEscaped = false;
  #alternateActive = false;
  #alternateSeen = false;
  #pendingHighSurrogate = '';

  constructor(limits: TerminalPolicy['journal'] = TERMINAL_POLICY.journal) {
    this.#limits = limits;
    this.#rawTail = new RawTail(limits.rawTailBytes, limits.decodeChunkUnits);
    this.#line = new OutputLine(limits.currentLineCells);
  }

  /** Takes the next piece of output, in which every invalid sequence of bytes is one U+FFFD. */
  push(chunk: string): void {
    if (chunk === '') return;
    this.#rawTail.push(chunk);
    let text = this.#pendingHighSurrogate + chunk;
    this.#pendingHighSurrogate = isHighSurrogate(text.slice(-1)) ? text.slice(-1) : '';
    if (this.#pendingHighSurrogate !== '') text = text.slice(0, -1);

    for (let at = 0; at < text.length;) at += this.#takeMany(text, at) || this.#takeOne(text, at);
  }

  /** What is known so far; asking changes nothing. */
  snapshot(): OutputSnapshot {
    const whole = (this.#committed + this.#line.render()).replace(/\n+$/, '');
    const text = lastUnits(whole, this.#limits.textUnits);
    return {
      rawTail: this.#rawTail.bytes(),
      text,
      truncatedBytes: this.#rawTail.dropped,
      truncatedTextUnits: this.#textDropped + this.#line.dropped + whole.length - text.length,
      invalidUtf8: this.#invalidUtf8,
      alternateScreen: this.#alternateSeen,
    };
  }

  /** Takes what needs no look at each character, and answers how much that was. */
  #takeMany(text: string, at: number): number {
    if (this.#state !== 'ground') return 0;
    const pattern = text.startsWith(ESCAPE, at) ? WHOLE_CONTROL : NARROW_TEXT;
    pattern.lastIndex = at;
    const [taken = '', parameters = '', final] = pattern.exec(text) ?? [];
    if (parameters.length > this.#limits.escapeSequenceUnits) return 0;
    if (final !== undefined) this.#control(parameters, final);
    else if (taken !== '' && !this.#alternateActive) this.#line.writeNarrow(taken);
    return taken.length;
  }

  #takeOne(text: string, at: number): number {
    const character = String.fromCodePoint(text.codePointAt(at)!);
    if (character === INVALID) this.#invalidUtf8 += 1;
    if (this.#state === 'osc' || this.#state === 'string') this.#skipString(character);
    else if (this.#state === 'escape') this.#escape(character);
    else if (this.#state === 'csi') this.#collectControl(character);
    else if (character === ESCAPE) this.#enter('escape');
    else if (!this.#alternateActive) this.#write(character);
    return character.length;
  }

  #enter(state: State): void {
    this.#state = state;
    this.#sequence = '';
    this.#stringEscaped = false;
  }

  #skipString(character: string): void {
    const ends = (character === BELL && this.#state === 'osc') || (character === '\\' && this.#stringEscaped);
    if (ends) this.#enter('ground');
    else this.#stringEscaped = character === ESCAPE;
  }

  #escape(character: string): void {
    if (character === '[') this.#enter('csi');
    else if (character === ']') this.#enter('osc');
    else if (/^[P^_]$/.test(character)) this.#enter('string');
    else if (!/^[\u0020-\u002F]$/.test(character)) this.#enter('ground');
  }

  #collectControl(character: string): void {
    if (/^[@-~]$/.test(character)) {
      const parameters = this.#sequence;
      this.#enter('ground');
      this.#control(parameters, character);
    } else if (this.#sequence.length < this.#limits.escapeSequenceUnits) {
      this.#sequence += character;
    } else {
      this.#textDropped += this.#sequence.length + 1;
      this.#enter('ground');
    }
  }

  #control(parameters: string, final: string): void {
    if (ALTERNATE_SCREEN.has(parameters) && (final === 'h' || final === 'l')) {
      this.#alternateSeen = true;
      this.#alternateActive = final === 'h';
      return;
    }
    if (this.#alternateActive) return;
    const [first = '', second = ''] = parameters.replace(/^[?>!]/, '').split(';');
    const line = this.#line;
    if (final === 'K') line.erase(first === '' ? 0 : Number(first));
    else if (final === 'G' || final === '`') line.moveTo(positiveParameter(first) - 1);
    else if (final === 'C') line.moveTo(line.column + positiveParameter(first));
    else if (final === 'D') line.moveTo(line.column - positiveParameter(first));
    else if (final === 'H' || final === 'f') line.moveTo(positiveParameter(second) - 1);
  }

  #write(character: string): void {
    const line = this.#line;
    if (character === '\r') line.moveTo(0);
    else if (character === '\n') this.#commit();
    else if (character === '\b') line.moveTo(line.column - 1);
    else if (character === '\t') this.#tab();
    else if (character >= ' ' && character !== '\u007F') line.writeGlyph(character);
  }

  /** Moves the cursor only: what stands in between stays, as in a terminal. */
  #tab(): void {
    const { column } = this.#line;
    const next = (Math.floor(column / TAB_CELLS) + 1) * TAB_CELLS;
    this.#line.moveTo(Math.max(column, Math.min(next, this.#limits.currentLineCells)));
  }

  #commit(): void {
    this.#committed += `${this.#line.render()}\n`;
    this.#line.clear();
    // Cutting at every line would copy the whole text for each of a million lines.
    if (this.#committed.length <= 2 * this.#limits.textUnits) return;
    const kept = lastUnits(this.#committed, this.#limits.textUnits);
    this.#textDropped += this.#committed.length - kept.length;
    this.#committed = kept;
  }
}

/** A parameter of a cursor movement: missing, zero or malformed, it counts as 1. */
function positiveParameter(parameter: string): number {
  const value = /^\d{1,9}$/.test(parameter) ? Number(parameter) : 1;
  return Math.max(1, value);
}

/** At most the last so many units of a text, which never begin with half a character. */
function lastUnits(text: string, units: number): string {
  if (text.length <= units) return text;
  const tail = text.slice(-units);
  return startsWithLowSurrogate(tail) ? tail.slice(1) : tail;
}
