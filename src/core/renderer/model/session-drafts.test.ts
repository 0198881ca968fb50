/*
 * Checks, on a clock moved by hand, that a stored text of a million characters rests while an
 * empty one does not, and that the rest ends.
 */
import { Text } from '@codemirror/state';
import { expect, test } from 'vitest';
import { createTestClock } from '#core/shared/lifecycle/testing/clock.ts';
import { SessionDrafts, type UnsavedText } from './session-drafts.ts';

test('a text that takes long to store is left alone for a while', async () => {
  const clock = createTestClock();
  // The callback itself moves the clock on by 40, so storing takes time without real waiting.
  const drafts = new SessionDrafts(() => clock.advance(40), clock);
  const unsaved = (length: number, revision: number): UnsavedText => {
    return { text: Text.of(['x'.repeat(length)]), revision, baseRevision: null, encoding: 'utf8', eol: 'lf' };
  };
  await drafts.store('small', unsaved(0, 1), null);
  await drafts.store('huge', unsaved(1_000_000, 1), null);
  await clock.advance(1_000);
  expect([drafts.isResting('small'), drafts.isResting('huge')]).toEqual([false, true]);
  await clock.advance(6_000);
  expect(drafts.isResting('huge')).toBe(false);
});
