/*
 * Sends values through a left link and checks what a right link hands on. Two arrays emptied by
 * hand stand between them, so a test can look at what the sender has put out before a receipt
 * reaches it. The cases cover which values survive or are refused, the order of messages, and how
 * long texts travel beside short ones.
 */
import { BulkText } from '#contracts/shared/shell/index.ts';
import { expect, test } from 'vitest';
import { bulkTexts } from '../messages/bulk-texts.ts';
import { Link } from './link.ts';
import { PIECE_BYTES, PIECES_AHEAD } from './limits.ts';

type Frame = string | Uint8Array;

/** Two ends joined by queues that a test empties by hand, as a slow connection would. */
function joined() {
  const received: unknown[] = [];
  const toRight: Frame[] = [];
  const toLeft: Frame[] = [];
  const left = new Link({
    texts: bulkTexts,
    transmit: (frame, as) => toRight.push(as === 'text' ? frame.toString() : frame),
    receive: () => {},
  });
  const right = new Link({
    texts: bulkTexts,
    transmit: (frame) => toLeft.push(frame),
    receive: (_, value) => received.push(value),
  });
  // Each round takes only what is queued when it empties a queue; frames added meanwhile wait for
  // the next. The two pauses let a sender that goes on in a microtask queue its frames before the
  // loop checks for emptiness.
  const flow = async (): Promise<void> => {
    while (toRight.length > 0 || toLeft.length > 0) {
      for (const frame of toRight.splice(0)) right.accept(frame);
      for (const frame of toLeft.splice(0)) left.accept(frame);
      await Promise.resolve();
      await Promise.resolve();
    }
  };
  return { left, toRight, received, flow };
}

test.each([
  ['absent values at the end of a list', ['a', undefined, undefined]],
  ['absent apart from null, in records too', { absent: undefined, empty: null }],
  ['numbers that JSON does not know', [Number.NaN, Number.POSITIVE_INFINITY, -0]],
  ['byte arrays of any length', [new Uint8Array([1, 2]), new Uint8Array(), { deep: new Uint8Array(70_000).fill(7) }]],
  ['records with the keys of the format itself', { '\u0000': ['absent'], list: [{ '\u0000': undefined }] }],
  ['a member named __proto__', JSON.parse('{"__proto__":{"polluted":1},"a":null}')],
  ['texts with lone surrogates and zero bytes', ['\ud800', '\u0000', '𝒳']],
])('keeps %s', async (_, value) => {
  const { left, received, flow } = joined();
  left.send(['event', 'any'], value, 'in pieces');
  await flow();
  // The strict comparison tells undefined from a missing member and -0 from 0, differences that
  // plain JSON would lose.
  expect(received).toStrictEqual([value]);
  expect(Object.hasOwn({}, 'polluted')).toBe(false);
});

test.each([
  ['a function', () => 1],
  ['a map', new Map()],
  ['a date', new Date()],
  ['an error', new Error('x')],
])('refuses %s at once', (_, value) => {
  const { left } = joined();
  expect(() => left.send(['event', 'any'], [value], 'in pieces')).toThrow(TypeError);
});

test('refuses a value that holds itself', () => {
  // Endless descent would end in a RangeError and fail this test, so the loop itself has to be
  // noticed.
  const round: unknown[] = [];
  round.push(round);
  expect(() => joined().left.send(['event', 'any'], round, 'in pieces')).toThrow(TypeError);
});

test('keeps the order of messages whose long texts are to be strings', async () => {
  const { left, toRight, received, flow } = joined();
  // Three bytes a sign make 1,179,648 bytes, or 36 pieces of 32,768. That size is no multiple of
  // three, so cuts at it can fall within a sign.
  const text = '€'.repeat(3 * PIECE_BYTES * PIECES_AHEAD);
  left.send(['request', 'open'], [new BulkText([Buffer.from(text)])], 'in order');
  left.send(['request', 'change'], 'next', 'in order');
  left.send(['request', 'save'], [new BulkText([Buffer.from('é')])], 'in order');
  left.send(['request', 'other'], 'passes', 'in pieces');
  await Promise.resolve();
  // The sender has a pause between the pieces.
  expect(toRight.length).toBeLessThanOrEqual(2 * PIECES_AHEAD + 1);
  await flow();
  left.send(['request', 'last'], 'last', 'in order');
  await flow();
  // 'passes' is not bound to the order and overtakes the long text, while 'next' waits for it
  // although it is short itself.
  expect(received).toEqual(['passes', [text], 'next', ['é'], 'last']);
});

test('lets other messages pass a long text, which arrives whole', async () => {
  const { left, toRight, received, flow } = joined();
  const text = '€'.repeat(3 * PIECE_BYTES * PIECES_AHEAD);
  left.send(['event', 'long'], { text: new BulkText([Buffer.from(text)]) }, 'in pieces');
  left.send(['event', 'small'], 'passes', 'in pieces');
  await Promise.resolve();
  // Each piece has its announcement.
  expect(toRight.length).toBeLessThanOrEqual(2 * PIECES_AHEAD + 1);
  await flow();
  const [small, long] = received as [string, { text: BulkText }];
  expect(small).toBe('passes');
  // The pieces are joined before decoding, since a sign may lie across two of them.
  expect(Buffer.concat(long.text.pieces).toString()).toBe(text);
});

test('sends an empty long text', async () => {
  const { left, received, flow } = joined();
  left.send(['event', 'long'], new BulkText([]), 'in pieces');
  // With both queues empty the flow would end at once, so a send that is put off gets its turn
  // first.
  await Promise.resolve();
  await flow();
  expect(received).toEqual([new BulkText([])]);
});
