import { ParseContext, type Language } from '@codemirror/language';
import { boundLines, boundWords } from './bounded-lines.ts';
import { boundMarkdown, innerReading, isMarkdown } from './bounded-markdown.ts';
import { GRAMMAR_DEPTH, GRAMMAR_LINE_UNITS, GRAMMAR_PART_UNITS, GRAMMAR_WORD_UNITS } from './limits.ts';

type Parser = Language['parser'];

/** What all grammars made of rules have in common. The component keeps its type to itself. */
interface RuleReading {
  advanceStack(stack: RuleStack, ...more: readonly unknown[]): unknown;
}
interface RuleStack {
  /** Three numbers for each open rule. */
  readonly stack: readonly number[];
  forceReduce(): boolean;
}

const bounded = new WeakSet<object>();

/**
 * Keeps a grammar from holding the window. It is asked to pause after some milliseconds, but does so between two steps
 * only, and there are texts for which one step would take minutes.
 */
export function boundGrammar(language: Language): void {
  if (bounded.has(language)) return;
  bounded.add(language);
  if (isMarkdown(language.parser)) {
    boundMarkdown(language);
    return;
  }
  const reading = innerReading(language.parser.startParse(''));
  if ('advanceStack' in reading) {
    boundDepth(Object.getPrototypeOf(reading) as RuleReading);
    boundWords(language.parser, GRAMMAR_WORD_UNITS);
    readInParts(language.parser);
  } else boundLines(language.parser, GRAMMAR_LINE_UNITS);
}

/**
 * Such a grammar makes its tree at the end, which takes the longer the more it has read. The editor goes on by itself
 * where a reading has stopped. One inside another language's text has to read its part at once.
 */
function readInParts(parser: Parser): void {
  const createParse = parser.createParse.bind(parser);
  parser.createParse = (input, fragments, ranges) => {
    const reading = createParse(input, fragments, ranges);
    const context = ParseContext.get() as { readonly parser?: Parser } | null;
    if (context?.parser !== parser) return reading;
    let end = 0;
    let left = GRAMMAR_PART_UNITS;
    for (const { from, to } of fragments) {
      if (from - end >= left) break;
      left -= Math.max(from - end, 0);
      end = Math.max(end, to);
    }
    if (end + left < input.length) reading.stopAt(end + left);
    return reading;
  };
}

/** For each open rule, such a grammar may look through all the others. Holds for grammars inside others too. */
function boundDepth(readings: RuleReading): void {
  if (bounded.has(readings)) return;
  bounded.add(readings);
  const { advanceStack } = readings;
  readings.advanceStack = function (stack, ...more) {
    if (stack.stack.length > 3 * GRAMMAR_DEPTH) {
      while (stack.stack.length > 2 * GRAMMAR_DEPTH && stack.forceReduce());
    }
    return advanceStack.call(this, stack, ...more);
  };
}
