import type { TestAssertion } from '#contracts/shared/developer/test/results.ts';
import { plainText } from './report-values.ts';

/** The names of the tests that failed in one way, and what is said of it above the place in their source. */
const FAILURE = /((?:^ FAIL .+\n)+)([\s\S]*?)(?=^ (?:❯|FAIL) |^⎯)/gm;
const DIFF = /^- Expected\n\+ Received\n\n([\s\S]+)/m;
const VALUES = /^- Expected:\n([\s\S]+?)\n\n\+ Received:\n([\s\S]+)/m;
const SHORT_VALUES = /^Expected: (.*)\nReceived: (.*)/m;

function assertionIn(text: string): TestAssertion | undefined {
  const [, diff] = DIFF.exec(text) ?? [];
  if (diff !== undefined) {
    const lines = diff.trimEnd().split('\n');
    const without = (sign: string): string =>
      lines
        .filter((line) => !line.startsWith(sign))
        .map((line) => (line.startsWith('@@ ') ? '…' : line.slice(2)))
        .join('\n');
    return { expected: without('+'), actual: without('-') };
  }
  const [, expected, actual] = VALUES.exec(text) ?? SHORT_VALUES.exec(text) ?? [];
  return expected === undefined || actual === undefined ? undefined : { expected, actual };
}

/** Finds the values that a failed test compared, which Vitest prints but leaves out of its report. */
export function printedAssertions(
  output: string,
): (file: string, titles: readonly string[]) => TestAssertion | undefined {
  const failures = Array.from(plainText(output).matchAll(FAILURE), ([, names = '', text = '']) => ({
    names: names.trimEnd().split('\n'),
    assertion: assertionIn(text),
  }));
  return (file, titles) => {
    const name = ` ${[file, ...titles].join(' > ')}`;
    return failures.find(({ names, assertion }) => assertion && names.some((each) => each.endsWith(name)))?.assertion;
  };
}
