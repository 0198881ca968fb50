/*
 * Checks which sources a validator with room for two fingerprints scans again.
 */
import { expect, test } from 'vitest';
import { createWorkerSourceValidator, validateWorkerSource } from './worker-validation.ts';

test('a clean source is scanned once until newer ones push it out, and a refused one every time', () => {
  const scanned: string[] = [];
  const validate = createWorkerSourceValidator(
    (source) => (scanned.push(source) && source === 'bad' ? 'import' : null),
    2,
  );
  for (const source of ['a', 'bad', '\ud800', 'a', 'bad', '\ud801', 'a']) validate(source);
  expect(scanned).toEqual(['a', 'bad', '\ud800', 'bad', '\ud801', 'a']);
  expect(validateWorkerSource('export * from "x"')).toContain('(re-export)');
});
