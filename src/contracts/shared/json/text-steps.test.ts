/*
 * Checks the stepwise text measures: exact UTF-8 sizes, answers that need no step, and base64
 * sizes. A helper drives each generator to its end and counts its yields, so a test can state how
 * often the work paused.
 */
import { expect, test } from 'vitest';
import { decodedBase64Size, decodedBase64SizeSteps, utf8Chunks, utf8TextWithinSteps } from './text-steps.ts';

function run<Answer>(steps: Generator<unknown, Answer>): { answer: Answer; pauses: number } {
  for (let pauses = 0; ; pauses += 1) {
    const step = steps.next();
    if (step.done) return { answer: step.value, pauses };
  }
}

// The emoji starts at unit 32,767, so a cut after 32,768 units would split its pair.
test.each([
  ['three bytes each', '€'.repeat(100_000)],
  ['a pair across the end of a slice', `${'a'.repeat(32_767)}😀b`],
  ['halves of pairs', '\ud800'.repeat(40_000)],
])('a text with %s is measured exactly, in several passes', (_name, text) => {
  const bytes = Buffer.byteLength(text);
  const chunks = [...utf8Chunks(text)];
  expect(chunks.length).toBeGreaterThan(1);
  expect(chunks.reduce((sum, chunk) => sum + chunk)).toBe(bytes);
  // The limit is inclusive: the exact size passes, one byte less fails.
  expect([bytes, bytes - 1].map((max) => run(utf8TextWithinSteps(text, max)).answer)).toEqual([true, false]);
});

test.each([
  ['', 0, true],
  ['a', 0, false],
  ['', -1, false],
  ['', 2.5, false],
  [7, 10, false],
])('%j within %d bytes is decided without a step', (value, max, answer) => {
  expect(run(utf8TextWithinSteps(value, max))).toEqual({ answer, pauses: 0 });
});

test('base64 is sized slice by slice, and refused when malformed', () => {
  expect(['', 'YQ==', 'YWI=', 'YWJj'].map(decodedBase64Size)).toEqual([0, 1, 2, 3]);
  // 80,000 characters make three slices of at most 32,768.
  expect(run(decodedBase64SizeSteps('AAAA'.repeat(20_000)))).toEqual({ answer: 60_000, pauses: 3 });
  // The last payload fails only in its third slice.
  for (const payload of ['YWI', 'Y=I=', 'Y===', `${'AAAA'.repeat(20_000)}AA-_`]) {
    expect(() => decodedBase64Size(payload)).toThrow(
      expect.objectContaining({ message: 'Invalid base64 payload', code: 'EINVAL' }),
    );
  }
});
