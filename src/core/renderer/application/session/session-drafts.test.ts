import { Text } from '@codemirror/state';
import { expect, test } from 'vitest';
import { createTestClock } from '#core/shared/lifecycle/testing/clock.ts';
import { SessionDrafts, type UnsavedText } from './session-drafts.ts';

test('only a long text is left alone for a while after it was stored', async () => {
  const clock = createTestClock();
  const drafts = new SessionDrafts(() => clock.advance(40), clock);
  const unsaved = (length: number, revision: number): UnsavedText => {
    return { text: Text.of(['x'.repeat(length)]), revision, baseRevision: null, encoding: 'utf8', eol: 'lf' };
  };
  await drafts.store('small', unsaved(0, 1), null);
  expect(drafts.isResting('small')).toBe(false);
  await drafts.store('huge', unsaved(1_000_000, 1), null);
  await clock.advance(1_000);
  expect([drafts.isResting('small'), drafts.isResting('huge')]).toEqual([false, true]);
  await clock.advance(6_000);
  expect(drafts.isResting('huge')).toBe(false);
});
