/*
 * Runs SessionDrafts against write functions that stand in for the host, and checks when it sends,
 * what it sends and what it then counts as stored. Each test brings its own writer and a test
 * clock. The last one has the widest reach: its writer rebuilds the text from pieces and kept
 * ranges, and the result is compared with the window's text after each of 300 seeded edits.
 */
import { Text } from '@codemirror/state';
import { expect, test } from 'vitest';
import { DRAFT_PIECE_UNITS } from '#contracts/shared/workspace/session.ts';
import { createTestClock } from '#core/shared/lifecycle/testing/clock.ts';
import { seededRandom } from '#core/shared/testing/random-steps.ts';
import { DRAFT_PIECES_AT_ONCE, SESSION_SAVE_DELAY_MS } from './limits.ts';
import { SessionDrafts, type UnsavedText } from './session-drafts.ts';

function unsaved(length: number, revision = 1, baseRevision: string | null = null): UnsavedText {
  return { text: Text.of(['x'.repeat(length)]), revision, baseRevision, encoding: 'utf8', eol: 'lf' };
}

test('only a long text is left alone after it was stored, and for two seconds at most with the wait for the next save', async () => {
  const clock = createTestClock();
  // The answer to the last piece takes six seconds on the test clock, so storing either text is
  // slow. The small one still gets no rest, because its length is below DRAFT_REST_LENGTH.
  const drafts = new SessionDrafts(async (...[, , , , last]) => (last ? clock.advance(6_000) : undefined), clock);
  await drafts.store('small', unsaved(0), null);
  expect(drafts.isResting('small')).toBe(false);
  await drafts.store('huge', unsaved(1_000_000), null);
  await clock.advance(1_000);
  expect([drafts.isResting('small'), drafts.isResting('huge')]).toEqual([false, true]);
  await clock.advance(1_000 - SESSION_SAVE_DELAY_MS);
  expect(drafts.isResting('huge')).toBe(false);
});

test('a long text goes one piece a turn, and waits for the host now and then, not for each piece', async () => {
  let length = 0;
  let inThisTurn = 0;
  let mostInOneTurn = 0;
  const pieces: number[] = [];
  const unanswered: (() => void)[] = [];
  const drafts = new SessionDrafts((_folder, _id, piece, text, isLast) => {
    pieces.push(piece);
    length += (text as string).length;
    mostInOneTurn = Math.max(mostInOneTurn, ++inThisTurn);
    // The microtask runs once the sending code gives way, so two pieces sent without a pause
    // between them would count as 2.
    queueMicrotask(() => (inThisTurn = 0));
    const { promise, resolve } = Promise.withResolvers<void>();
    unanswered.push(resolve);
    // Whoever waits for an answer to fewer pieces waits for ever.
    if (isLast || unanswered.length === DRAFT_PIECES_AT_ONCE)
      setImmediate(() => unanswered.splice(0).forEach((answer) => answer()));
    return promise;
  }, createTestClock());
  await drafts.store('huge', unsaved(11_500_000), null);
  expect([length, pieces]).toEqual([11_500_000, [...pieces.keys()]]);
  expect(mostInOneTurn).toBe(1);
});

test('a text of which one piece was refused does not count as stored', async () => {
  // Pieces 0 to 2 are taken. For a new tab, store() makes its entry only after the whole sending
  // has succeeded, so the refusal leaves referenceTo() nothing to name.
  const drafts = new SessionDrafts(async (_folder, _id, piece) => {
    if (piece >= 3) throw new Error(`piece ${piece}`);
  }, createTestClock());
  await expect(drafts.store('huge', unsaved(3_000_000), null)).rejects.toThrow('piece 3');
  expect(drafts.referenceTo('huge', unsaved(3_000_000), null)).toBeUndefined();
});

test('a stored text that is older than the last save does not pass for one made from that save', async () => {
  const drafts = new SessionDrafts(async () => undefined, createTestClock());
  await drafts.store('a', unsaved(1, 5, 'opened'), null);
  // Revision 9 is not the stored revision 5, so the reference keeps the base that the stored text
  // was made from. With equal revisions, as below, the newer base applies.
  expect(drafts.referenceTo('a', unsaved(3, 9, 'saved'), null)?.baseRevision).toBe('opened');
  expect(drafts.referenceTo('a', unsaved(1, 5, 'saved'), null)?.baseRevision).toBe('saved');
});

test('after random edits the host has each text, of which it is sent little', async () => {
  const { below } = seededRandom(12);
  let stored: readonly string[] = [];
  let incoming: string[] = [];
  let sent = 0;
  let isHostNew = false;
  const drafts = new SessionDrafts(async (_folder, _id, message, part, isLast) => {
    if (message === 0) incoming = [];
    // Kept ranges point into a list that a new host lacks. Refusing them makes store() send the
    // whole text again from message 0, which empties incoming.
    if (typeof part !== 'string' && isHostNew) throw new Error('the stored draft is another one');
    const pieces = typeof part === 'string' ? [part] : stored.slice(part.from, part.to);
    if (typeof part === 'string') sent += part.length;
    expect(pieces.every((piece) => piece.isWellFormed() && piece.length <= DRAFT_PIECE_UNITS)).toBe(true);
    incoming.push(...pieces);
    if (!isLast) return;
    stored = incoming;
    isHostNew = false;
  }, createTestClock());
  let text = Text.of(Array.from({ length: 20_000 }, (_, line) => `line ${line} 😀`));
  await drafts.store('a', { ...unsaved(0, 0), text }, null);
  for (let revision = 1; revision <= 300; revision++) {
    sent = 0;
    isHostNew = revision % 100 === 0;
    const isLarge = revision % 20 === 0;
    const line = text.line(1 + below(text.lines));
    // A small edit has equal ends and only inserts an x, while a large one may also remove
    // thousands of lines.
    const to = text.line(Math.min(text.lines, line.number + (isLarge ? below(5000) : 0))).from;
    text = text.replace(line.from, to, Text.of(isLarge ? ['é'.repeat(below(100_000)), '😀'] : ['x']));
    // The text becomes empty, which is sent as one empty piece, and grows back in the next edit.
    // That is why revision 201 is exempt from the limit on what is sent.
    if (revision === 200) text = Text.empty;
    if (revision === 201) text = Text.of(Array.from({ length: 20_000 }, (_, index) => `${index}`));
    const whole = text.toString();
    await drafts.store('a', { ...unsaved(0, revision), text }, null);
    expect(stored.join('') === whole, `edit ${revision}`).toBe(true);
    if (!isLarge && revision !== 201) expect(sent).toBeLessThanOrEqual(3 * DRAFT_PIECE_UNITS);
  }
});
