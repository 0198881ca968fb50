/*
 * Compares a generated test with a reference by text patterns, without parsing either. The runner
 * picks the patterns; then markers, named tests and claimed fixtures must all agree. The patterns
 * are shared between calls and carry no g flag, because test() would then keep lastIndex from one
 * text to the next.
 */
import type { IdeGeneratedTest } from '#contracts/shared/developer/test/generated-test.ts';
import type { TestRunnerId } from '#contracts/shared/developer/test/runs.ts';
import { escapePattern } from '#core/shared/files/text-search.ts';

interface Vocabulary {
  readonly markers: readonly RegExp[];
  readonly namedTest: RegExp;
  /** Whether a generated test must hold a named test too. */
  readonly needsFunction: boolean;
}

/**
 * The closing quote must equal the opening one, so a title in backticks is not a named test.
 */
const JEST: Vocabulary = {
  markers: [/\b(?:it|test|describe)\s*\(/, /\bexpect\s*\(/],
  namedTest: /\b(?:it|test)\s*\(\s*(['"])[^'"\n]+\1/,
  needsFunction: false,
};
const GO_TEST = /\bfunc\s+Test\w+\s*\(/;

/**
 * A runner without an entry here, such as playwright, matches nothing.
 */
const VOCABULARIES: Partial<Record<TestRunnerId, Vocabulary>> = {
  jest: JEST,
  vitest: { ...JEST, markers: [/\bfrom\s*['"]vitest['"]|\brequire\(['"]vitest['"]\)/, ...JEST.markers] },
  pytest: {
    markers: [/\bdef\s+test_\w*\s*\(/, /\b(?:assert|pytest\.raises)\b/],
    namedTest: /\bdef\s+test_\w+\s*\(/,
    needsFunction: true,
  },
  'go-test': {
    markers: [GO_TEST, /\btesting\.[TB]\b/, /\b(?:Fatal|Error|assert\.|require\.)/],
    namedTest: GO_TEST,
    needsFunction: true,
  },
};

/** Whether a generated test speaks the framework as the project's own test does, and shares the fixtures it claims. */
export function ideTestStyleMatches(
  candidate: Pick<IdeGeneratedTest, 'runner' | 'source' | 'style'>,
  reference: string,
): boolean {
  const { runner, source, style } = candidate;
  const vocabulary = VOCABULARIES[runner];
  if (!vocabulary) return false;
  const { markers, namedTest, needsFunction } = vocabulary;
  const fixtures = style.fixtureNames.map((name) => new RegExp(String.raw`\b${escapePattern(name)}\b`));
  return (
    markers.every((marker) => marker.test(reference) === marker.test(source)) &&
    namedTest.test(reference) &&
    (!needsFunction || namedTest.test(source)) &&
    fixtures.every((fixture) => fixture.test(reference) && fixture.test(source))
  );
}
