import type { Language } from '@codemirror/language';
import { boundLines } from './bounded-lines.ts';
import { boundMarkdown, innerReading, isMarkdown } from './bounded-markdown.ts';
import { GRAMMAR_DEPTH, GRAMMAR_LINE_UNITS } from './limits.ts';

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
  if ('advanceStack' in reading) boundDepth(Object.getPrototypeOf(reading) as RuleReading);
  else boundLines(language.parser, GRAMMAR_LINE_UNITS);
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
