/*
 * Turns a JSON text into a flat list of tokens, or throws a `StrictJsonError` at the first breach
 * of grammar or limits. `run` reads one value, then lets `#next` work on the innermost open
 * container until none is left, so nesting grows a list and not the call stack. The methods share
 * `#offset`, which each moves behind what it has read.
 */
import { StrictJsonError, type StrictJsonCode } from './strict-error.ts';

/**
 * Reaching a limit is allowed, passing it is refused. The tokenizer enforces depth, tokens and
 * values, not bytes.
 */
export interface StrictJsonLimits {
  /** UTF-8 size of the input. */
  readonly maxBytes: number;
  readonly maxDepth: number;
  readonly maxTokens: number;
  /**
   * Containers count as well as scalars, keys don't: `[1,2]` has three values.
   */
  readonly maxValues: number;
}

/** "k" carries a member's key, "v" a complete scalar; the brackets open and close containers. */
export type StrictJsonToken = readonly [kind: '{' | '[' | '}' | ']' | 'k' | 'v', payload?: unknown];

/**
 * Sticky patterns match only at `lastIndex`, which has to be set before each use.
 */
const BLANKS = /[ \t\n\r]*/y;
/**
 * Stops after the zero of `01`; the 1 left over is then refused as text after the value.
 */
const NUMBER = /-?(?:0|[1-9][0-9]*)(?:\.[0-9]+)?(?:[eE][+-]?[0-9]+)?/y;
const LITERALS = new Map<string, readonly [text: string, value: unknown]>([
  ['t', ['true', true]],
  ['f', ['false', false]],
  ['n', ['null', null]],
]);

/** One open container: an object knows the keys it has seen. */
interface Frame {
  /**
   * Null marks an array, and so also decides the closing bracket.
   */
  readonly keys: Set<string> | null;
  empty: boolean;
}

class Tokenizer {
  readonly #text: string;
  readonly #limits: StrictJsonLimits;
  readonly #tokens: StrictJsonToken[] = [];
  readonly #open: Frame[] = [];
  #offset = 0;
  #values = 0;

  constructor(text: string, limits: StrictJsonLimits) {
    this.#text = text;
    this.#limits = limits;
  }

  run(): readonly StrictJsonToken[] {
    this.#value();
    while (this.#open.length > 0) this.#next(this.#open.at(-1)!);
    this.#skipBlanks();
    if (this.#offset < this.#text.length) this.#refuse('json_syntax', 'text after the value');
    return this.#tokens;
  }

  /** The next member or item of the innermost container, or its end. */
  #next(frame: Frame): void {
    const closer = frame.keys === null ? ']' : '}';
    this.#skipBlanks();
    // The end is accepted only before a comma is read. In `[1,]` the comma demands a value, and
    // `]` is none.
    if (this.#text[this.#offset] === closer) {
      this.#offset += 1;
      this.#open.pop();
      this.#push([closer]);
      return;
    }
    if (!frame.empty) this.#expect(',');
    frame.empty = false;
    if (frame.keys !== null) this.#key(frame.keys);
    this.#value();
  }

  #key(seen: Set<string>): void {
    this.#skipBlanks();
    const start = this.#offset;
    if (this.#text[start] !== '"') this.#refuse('json_syntax', 'expected a member key');
    const key = this.#string();
    if (seen.has(key)) this.#refuse('json_duplicate_key', undefined, start);
    seen.add(key);
    this.#push(['k', key]);
    this.#expect(':');
  }

  #value(): void {
    this.#skipBlanks();
    this.#values += 1;
    if (this.#values > this.#limits.maxValues) this.#refuse('json_values_exceeded');
    const first = this.#text[this.#offset];
    if (first === '{' || first === '[') {
      // Checked before opening: with a depth of 3, the fourth bracket is refused.
      if (this.#open.length >= this.#limits.maxDepth) this.#refuse('json_depth_exceeded');
      this.#offset += 1;
      this.#open.push({ keys: first === '{' ? new Set() : null, empty: true });
      this.#push([first]);
    } else {
      this.#push(['v', first === '"' ? this.#string() : this.#scalar(first)]);
    }
  }

  #scalar(first: string | undefined): unknown {
    // At the end of the text `first` is undefined; the number pattern then finds nothing and the
    // value is refused.
    const literal = first === undefined ? undefined : LITERALS.get(first);
    if (literal !== undefined) {
      if (!this.#text.startsWith(literal[0], this.#offset)) this.#refuse('json_syntax');
      this.#offset += literal[0].length;
      return literal[1];
    }
    NUMBER.lastIndex = this.#offset;
    const number = NUMBER.exec(this.#text)?.[0];
    if (number === undefined) this.#refuse('json_syntax', 'expected a value');
    this.#offset += number.length;
    return Number(number);
  }

  #string(): string {
    const start = this.#offset;
    let end = start + 1;
    // A backslash takes the next character with it, so an escaped quote doesn't end the text. The
    // step may overshoot the end, hence `>=` below.
    while (end < this.#text.length && this.#text[end] !== '"') end += this.#text[end] === '\\' ? 2 : 1;
    if (end >= this.#text.length) this.#refuse('json_syntax', 'unterminated text', start);
    this.#offset = end + 1;
    try {
      // The platform's parser decodes escapes and rejects bad ones and raw line breaks; its error
      // is replaced by one with an offset in the whole input.
      return JSON.parse(this.#text.slice(start, end + 1)) as string;
    } catch {
      return this.#refuse('json_syntax', 'malformed text', start);
    }
  }

  #expect(mark: string): void {
    this.#skipBlanks();
    if (this.#text[this.#offset] !== mark) this.#refuse('json_syntax', `expected "${mark}"`);
    this.#offset += 1;
  }

  #skipBlanks(): void {
    BLANKS.lastIndex = this.#offset;
    this.#offset += BLANKS.exec(this.#text)?.[0].length ?? 0;
  }

  #push(token: StrictJsonToken): void {
    if (this.#tokens.length >= this.#limits.maxTokens) this.#refuse('json_tokens_exceeded');
    this.#tokens.push(token);
  }

  /**
   * The type `never` tells the compiler that nothing after a call runs, so `#scalar` can use
   * `number` as a string.
   */
  #refuse(code: StrictJsonCode, detail?: string, offset = this.#offset): never {
    throw new StrictJsonError(code, offset, detail);
  }
}

/** The tokens of a strict JSON text, without its blanks, commas and colons. */
export function tokenizeStrictJson(text: string, limits: StrictJsonLimits): readonly StrictJsonToken[] {
  // A tokenizer serves one text, since its offset and counts are never reset.
  return new Tokenizer(text, limits).run();
}
