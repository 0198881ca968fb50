/**
 * One reading of a module's tokens. Without a parser it is not always known whether a "/" divides or begins a regular
 * expression, and a wrong guess could take code for text. So nothing is guessed: there a reading ends and hands back
 * both ways to go on. The wrong one soon meets something that is no JavaScript.
 */
import { LINE_BREAK, readIdentifier, scanTemplate, skipLine, skipNumber, skipRegex, skipString } from './lexemes.ts';

export type PluginLinkageViolation = 'import' | 're-export';

/** What the last token was, as far as that matters to the next. */
type After = 'statement' | 'operator' | 'operand' | 'either' | 'dot' | 'control' | 'export' | 'export-list';

/** "head" is the round bracket of an "if" or a loop; a "brace" may be a block, an object or a function's body. */
type Bracket = 'round' | 'head' | 'square' | 'block' | 'brace' | 'export-list' | 'template';

const CLOSING: Readonly<Record<Bracket, readonly [char: string, after: After]>> = {
  round: [')', 'operand'],
  head: [')', 'statement'],
  square: [']', 'operand'],
  block: ['}', 'statement'],
  brace: ['}', 'either'],
  'export-list': ['}', 'export-list'],
  template: ['}', 'operand'],
};

const words = (after: After, list: string) => list.split(' ').map((word) => [word, after] as const);
const AFTER_WORD: ReadonlyMap<string, After> = new Map([
  ...words('control', 'if for while with switch catch'),
  ...words('statement', 'do else try finally'),
  ...words('operator', 'case default delete extends in instanceof new return throw typeof void'),
  // A module reserves these two.
  ...words('operator', 'await yield'),
  ...words('either', 'of'),
]);

/** The brackets that are open. Equal nestings are one object, so that two readings can be seen to have met. */
export class Nesting {
  readonly bracket: Bracket | undefined;
  readonly outer: Nesting | undefined;
  /** The places at which a reading in this nesting has forked. */
  forks: Set<number> | undefined;
  readonly #inner: Partial<Record<Bracket, Nesting>> = {};

  constructor(bracket?: Bracket, outer?: Nesting) {
    this.bracket = bracket;
    this.outer = outer;
  }

  open(bracket: Bracket): Nesting {
    return (this.#inner[bracket] ??= new Nesting(bracket, this));
  }
}

export class Reading {
  /** Characters that it has looked at, also in vain. */
  work = 0;
  /** The readings that go on where this one ended. */
  readonly successors: Reading[] = [];
  readonly #source: string;
  /** It is one of several, and ends at a syntax error. The only reading goes on past one. */
  readonly #isForked: boolean;
  #at: number;
  #nesting: Nesting;
  #after: After;
  #lineBroke = false;
  #ended = false;
  #violation: PluginLinkageViolation | null = null;

  constructor(source: string, at: number, nesting = new Nesting(), after: After = 'statement', isForked = false) {
    this.#source = source;
    this.#at = at;
    this.#nesting = nesting;
    this.#after = after;
    this.#isForked = isForked;
  }

  /** Reads on to a violation, a fork or the end, and no longer than the allowance of work lasts. */
  scanCode(allowance: number): PluginLinkageViolation | null {
    const start = this.#at;
    while (this.#at < this.#source.length && !this.#ended && this.#violation === null && this.work <= allowance) {
      this.#step();
    }
    this.work += this.#at - start;
    return this.#violation;
  }

  #step(): void {
    const source = this.#source;
    const at = this.#at;
    const char = source[at]!;
    switch (char) {
      case ' ':
        this.#at += 1;
        return;
      case '/':
        return this.#slash();
      case '"':
      case "'": {
        const { next, closed } = skipString(source, at);
        if (!closed) this.#syntaxError();
        return this.#take(next, 'operand');
      }
      case '`':
        return this.#template();
      case '(':
        return this.#open(this.#after === 'control' ? 'head' : 'round', 'operator');
      case '[':
        return this.#open('square', 'operator');
      case '{':
        if (this.#after === 'statement' || this.#after === 'control') return this.#open('block', 'statement');
        return this.#open(this.#after === 'export' ? 'export-list' : 'brace', 'operator');
      case ')':
      case ']':
      case '}':
        return this.#close(char);
      case ';':
        return this.#take(at + 1, this.#nesting.bracket === 'head' ? 'operator' : 'statement');
      case '.':
        if (isDigit(source[at + 1])) return this.#take(skipNumber(source, at), 'operand');
        return source.startsWith('...', at) ? this.#take(at + 3, 'operator') : this.#take(at + 1, 'dot');
      case '#':
        return this.#take(at + 1, 'dot');
      case '+':
      case '-':
        return source[at + 1] === char ? this.#take(at + 2, this.#afterIncrement()) : this.#take(at + 1, 'operator');
      case '*':
        if (this.#after === 'export') this.#violation = 're-export';
        return this.#take(at + 1, 'operator');
      default:
        return isDigit(char) ? this.#take(skipNumber(source, at), 'operand') : this.#other(char);
    }
  }

  #other(char: string): void {
    const { name, next } = readIdentifier(this.#source, this.#at);
    if (next > this.#at) return this.#take(next, this.#afterWord(name));
    if (char.trim() === '') {
      this.#lineBroke ||= LINE_BREAK.test(char);
      this.#at += 1;
      return;
    }
    if (char === '\\') this.#syntaxError();
    this.#take(next + 1, 'operator');
  }

  #afterWord(name: string): After {
    const after = this.#after;
    if (name === 'import') this.#violation = 'import';
    if (name === 'from' && after === 'export-list') this.#violation = 're-export';
    if (after === 'dot') return 'operand';
    if (name === 'await' && after === 'control') return after;
    if (name === 'export' && !this.#nesting.outer) return 'export';
    return AFTER_WORD.get(name) ?? 'operand';
  }

  /** "++" ends an operand only when it follows one on the same line. */
  #afterIncrement(): After {
    if (this.#lineBroke) return 'operator';
    return this.#after === 'operand' || this.#after === 'either' ? this.#after : 'operator';
  }

  #slash(): void {
    const source = this.#source;
    const at = this.#at;
    if (source[at + 1] === '/') {
      this.#at = skipLine(source, at);
    } else if (source[at + 1] === '*') {
      const end = source.indexOf('*/', at + 2);
      this.#at = end < 0 ? source.length : end + 2;
      this.#lineBroke ||= LINE_BREAK.test(source.slice(at, this.#at));
    } else if (this.#after === 'operand' && !this.#lineBroke) {
      this.#take(at + 1, 'operator');
    } else {
      this.#regex();
    }
  }

  #regex(): void {
    const at = this.#at;
    // After an operand, a line break may have ended the statement: "let a" and then a regular expression.
    const mayDivide = this.#after === 'either' || this.#after === 'operand';
    const { next, closed } = skipRegex(this.#source, at);
    if (closed && !mayDivide) return this.#take(next, 'operand');
    this.work += next - at;
    if (!closed) {
      if (!mayDivide) this.#syntaxError();
      return this.#take(at + 1, 'operator');
    }
    this.#ended = true;
    const forks = (this.#nesting.forks ??= new Set());
    if (forks.has(at)) return;
    forks.add(at);
    this.successors.push(
      new Reading(this.#source, at + 1, this.#nesting, 'operator', true),
      new Reading(this.#source, next, this.#nesting, 'operand', true),
    );
  }

  #template(): void {
    const { next, embeds } = scanTemplate(this.#source, this.#at);
    if (embeds) this.#nesting = this.#nesting.open('template');
    this.#take(next, embeds ? 'operator' : 'operand');
  }

  #open(bracket: Bracket, after: After): void {
    this.#nesting = this.#nesting.open(bracket);
    this.#take(this.#at + 1, after);
  }

  #close(char: string): void {
    const { bracket, outer } = this.#nesting;
    if (!bracket || !outer || CLOSING[bracket][0] !== char) {
      this.#syntaxError();
      return this.#take(this.#at + 1, 'operand');
    }
    this.#nesting = outer;
    return bracket === 'template' ? this.#template() : this.#take(this.#at + 1, CLOSING[bracket][1]);
  }

  #take(next: number, after: After): void {
    this.#at = next;
    this.#after = after;
    this.#lineBroke = false;
  }

  #syntaxError(): void {
    this.#ended ||= this.#isForked;
  }
}

function isDigit(char: string | undefined): boolean {
  return char !== undefined && char >= '0' && char <= '9';
}
