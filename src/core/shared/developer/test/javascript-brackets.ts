/** Finds its way through the text of a JavaScript file, also one with types or markup, without a parser. */
export interface JavaScriptOutline {
  /** From each opening bracket, and from the first backquote of a template, to its end. */
  readonly closings: ReadonlyMap<number, number>;
  /** Where the asked-for words stand in code. */
  readonly words: readonly number[];
}

interface Opened {
  readonly mark: string;
  readonly at: number;
  /** The template that the braces are a part of. */
  readonly template?: number;
}

const OPENING_OF: Readonly<Record<string, string>> = { ')': '(', ']': '[' };
const TEMPLATE_TOKEN = /\\[^]|`|\$\{/g;
const REGULAR_EXPRESSION = /\/(?:\\.|\[(?:\\.|[^\]\\\n])*\]|[^/\\\n[])+\//y;
/** What may stand before a regular expression, and not before a division or in a closing tag. */
const BEFORE_EXPRESSION = /(?:^|[(,=:[!&|?{;+\-*%~^>]|\b(?:return|typeof|case|do|else|in|of|void|await|yield))\s*$/;
const LOOKBEHIND_CHARS = 32;

/** A quote that its line never closes is an apostrophe in markup. */
export const QUOTED = /(['"])((?:\\[^]|(?!\1)[^\\\n])*)\1/y;

export function matchAt(pattern: RegExp, source: string, at: number): RegExpExecArray | null {
  pattern.lastIndex = at;
  return pattern.exec(source);
}

export function outlineJavaScript(source: string, word: RegExp): JavaScriptOutline {
  const token = new RegExp(`[()[\\]{}'"\`/]|${word.source}`, 'g');
  const closings = new Map<number, number>();
  const words: number[] = [];
  const opened: Opened[] = [];
  let braces = 0;

  /** Answers where code goes on. */
  function readTemplate(template: number, from: number): number {
    for (let found = matchAt(TEMPLATE_TOKEN, source, from); found; found = TEMPLATE_TOKEN.exec(source)) {
      if (found[0] === '`') {
        closings.set(template, found.index);
        return found.index + 1;
      }
      if (found[0] === '${') {
        opened.push({ mark: '{', at: found.index + 1, template });
        braces += 1;
        return found.index + 2;
      }
    }
    return source.length;
  }

  function closeBrace(at: number): number {
    // Brackets that are still open inside belong to a text, such as a smile in markup.
    while (braces > 0) {
      const last = opened.pop();
      if (last?.mark !== '{') continue;
      braces -= 1;
      closings.set(last.at, at);
      return last.template === undefined ? at + 1 : readTemplate(last.template, at + 1);
    }
    return at + 1;
  }

  function readSlash(at: number): number {
    const next = source[at + 1];
    if (next === '*') return endOf('*/', at + 2);
    // An address in markup is no comment.
    if (next === '/') return source[at - 1] === ':' ? at + 2 : endOf('\n', at);
    const isExpression = BEFORE_EXPRESSION.test(source.slice(Math.max(0, at - LOOKBEHIND_CHARS), at));
    return at + ((isExpression && matchAt(REGULAR_EXPRESSION, source, at)?.[0].length) || 1);
  }

  function endOf(mark: string, at: number): number {
    const found = source.indexOf(mark, at);
    return found < 0 ? source.length : found + mark.length;
  }

  for (let found = token.exec(source); found; found = token.exec(source)) {
    const { 0: text, index: at } = found;
    if (text === '(' || text === '[' || text === '{') {
      opened.push({ mark: text, at });
      if (text === '{') braces += 1;
    } else if (text === ')' || text === ']') {
      if (opened.at(-1)?.mark === OPENING_OF[text]) closings.set(opened.pop()?.at ?? at, at);
    } else if (text === '}') {
      token.lastIndex = closeBrace(at);
    } else if (text === '`') {
      token.lastIndex = readTemplate(at, at + 1);
    } else if (text === '/') {
      token.lastIndex = readSlash(at);
    } else if (text === "'" || text === '"') {
      token.lastIndex = at + (matchAt(QUOTED, source, at)?.[0].length ?? 1);
    } else {
      words.push(at);
    }
  }
  return { closings, words };
}
