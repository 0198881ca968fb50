/*
 * Finds tests in JavaScript source by pattern and brace matching, without a parser. Calls that
 * look like suites and tests are collected with the block of their callback; a test then gets the
 * titles of the suites whose braces surround it. Offsets are turned into lines, counted from one,
 * at the end. Blocks found by one scan are kept for the next, so nested callbacks need not be
 * scanned again.
 */
import type { TestCandidate } from '#core/shared/developer/test/go-candidates.ts';

interface Block {
  readonly open: number;
  readonly close: number;
}

const CALLBACK_LOOKAHEAD_CHARS = 2048;
/**
 * Group 1 is the opening quote, which `\1` wants again at the end, and group 2 the title. Template
 * strings and titles with a quote inside do not match.
 */
const TITLE = String.raw`\s*\(\s*(['"])([^'"\r\n]{1,512})\1`;
const SUITE = new RegExp(String.raw`\b(?:describe|suite)(?:\.(?:only|skip|serial|parallel))?${TITLE}`, 'g');
// After a dot it is somebody's method, such as a regular expression's.
const TEST = new RegExp(String.raw`(?<![\w$.])(?:it|test)(?:\.(?:only|skip|todo))?${TITLE}`, 'g');
const CALLBACK = /(?:=>|\bfunction\b\s*[\w$]*\s*\([^)]*\))\s*\{/;

export function javascriptCandidates(source: string): TestCandidate[] {
  const closings = new Map<number, number | null>();
  const calls = (pattern: RegExp) =>
    Array.from(source.matchAll(pattern), ({ 0: call, 2: title = '', index }) => ({
      title,
      index,
      block: callbackBlock(source, index + call.length, closings),
    }));
  // A suite without a found block surrounds nothing and is dropped. The earliest suite comes last,
  // so that it can be taken off the end.
  const suites = calls(SUITE)
    .flatMap(({ title, block }) => (block ? [{ title, ...block }] : []))
    .toSorted((left, right) => right.open - left.open);
  const starts = lineStarts(source);
  let around: typeof suites = [];
  return calls(TEST).map(({ title, index, block }) => {
    // Takes over the suites that open before this test; with none left, `index < index` ends the
    // loop.
    while ((suites.at(-1)?.open ?? index) < index) around.push(...suites.splice(-1));
    // Suites that closed before the test go. What stays is in order from outer to inner: `b` in
    // suite `a` gives the name `a > b` and the selector `a b`.
    around = around.filter(({ close }) => close > index);
    const titles = [...around.map((suite) => suite.title), title];
    return {
      name: titles.join(' > '),
      selector: titles.join(' '),
      startLine: lineForOffset(starts, index),
      endLine: lineForOffset(starts, block?.close ?? index),
    };
  });
}

/** The braces of the callback that follows a title. `closings` keeps what earlier scans of this source have found. */
export function callbackBlock(source: string, from: number, closings = new Map<number, number | null>()): Block | null {
  const callback = CALLBACK.exec(source.slice(from, from + CALLBACK_LOOKAHEAD_CHARS));
  if (!callback) return null;
  // The match ends with the brace: from 10, a `=> {` found at 3 puts it at 10 + 3 + 4 - 1 = 16.
  const open = from + callback.index + callback[0].length - 1;
  if (!closings.has(open)) matchBraces(source, open, closings);
  const close = closings.get(open) ?? null;
  return close === null ? null : { open, close };
}

/**
 * Scans from an opening brace to its partner and notes the nested pairs on the way. A brace that
 * is never closed keeps null, which also marks it as scanned.
 */
function matchBraces(source: string, from: number, closings: Map<number, number | null>): void {
  const opened: number[] = [];
  // Answers the mark's last character, since the loop steps on by one. A missing mark ends the
  // scan.
  const endOf = (mark: string, at: number): number => {
    const found = source.indexOf(mark, at);
    return found < 0 ? source.length : found + mark.length - 1;
  };
  for (let at = from; at < source.length; at += 1) {
    const character = source[at];
    if (character === '{') {
      opened.push(at);
      closings.set(at, null);
    } else if (character === '}') {
      closings.set(opened.pop() ?? from, at);
      if (opened.length === 0) return;
    } else if (character === '/' && source[at + 1] === '/') {
      at = endOf('\n', at);
    } else if (character === '/' && source[at + 1] === '*') {
      at = endOf('*/', at + 2);
    } else if (character === "'" || character === '"' || character === '`') {
      at = stringEnd(source, at);
    }
  }
}

/** A quote that its line never closes is an apostrophe in markup or in a regular expression. */
function stringEnd(source: string, start: number): number {
  const quote = source[start];
  for (let at = start + 1; at < source.length; at += source[at] === '\\' ? 2 : 1) {
    if (source[at] === quote) return at;
    // Back at the start, the scan goes on right behind the quote and still sees the braces of that
    // line. A template string may span lines.
    if (source[at] === '\n' && quote !== '`') return start;
  }
  return source.length;
}

function lineStarts(source: string): number[] {
  return [0, ...Array.from(source.matchAll(/\r\n?|\n/g), (found) => found.index + found[0].length)];
}

function lineForOffset(starts: readonly number[], offset: number): number {
  let [low, high] = [0, starts.length];
  while (low < high) {
    const middle = (low + high) >>> 1;
    if ((starts[middle] ?? 0) <= offset) low = middle + 1;
    else high = middle;
  }
  return low;
}
