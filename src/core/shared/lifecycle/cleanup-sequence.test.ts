/*
 * Checks that a failing clean-up step neither stops the others nor hides their failures, which
 * arrive together in one error.
 */
import { expect, test } from 'vitest';
import { runCleanupSequence, runConcurrentCleanup } from './cleanup-sequence.ts';

test('both runners run every step and fail once, with the failures in order', async () => {
  const seen: string[] = [];
  const step = (name: string, fails: boolean) => () => {
    seen.push(name);
    if (fails) throw new Error(name);
  };
  const steps = [step('a', true), step('b', false), step('c', true)];

  expect(() => runCleanupSequence('Panel', steps)).toThrow(
    expect.objectContaining({ message: 'Panel failed', errors: [new Error('a'), new Error('c')] }),
  );
  await expect(runConcurrentCleanup('Servers', steps)).rejects.toMatchObject({
    message: 'Servers failed',
    errors: [new Error('a'), new Error('c')],
  });
  // The concurrent runner also calls its steps in list order, because each one starts
  // synchronously before anything is awaited.
  expect(seen.join('')).toBe('abcabc');
});

test('the synchronous runner refuses an asynchronous step and silences its failure', () => {
  // Only the `TypeError` is reported. The rejection "late" gets an empty handler; without one it
  // would surface as an unhandled rejection.
  expect(() => runCleanupSequence('Panel', [() => Promise.reject(new Error('late'))])).toThrow(
    expect.objectContaining({ errors: [new TypeError('Panel received an asynchronous cleanup')] }),
  );
});
