/*
 * Runs a seeded mix of sends, deliveries, detaches and reconnects over two joined streams, then
 * checks that each side got exactly what the other sent. A side's queue stands for its socket:
 * attaching starts it afresh with the frames still kept, and a delivery moves one frame across. A
 * last reconnect and drain come before the lists are compared.
 */
import { expect, test } from 'vitest';
import type { Frame } from './frames.ts';
import { PIECE } from './frames.ts';
import { LastingStream } from './lasting-stream.ts';
import { KEPT_FRAMES } from './limits.ts';

function createSide() {
  const received: string[] = [];
  const stream = new LastingStream((frame) => received.push(String(frame)));
  return { stream, received, sent: [] as string[], onItsWay: [] as Frame[] };
}

test.each([1, 2, 3, 4])('every frame arrives once and in order, however often sockets are lost (seed %i)', (seed) => {
  let state = seed;
  const random = (below: number): number => (state = (state * 48_271) % 2_147_483_647) % below;
  const sides = [createSide(), createSide()] as const;
  const connect = (): void => {
    for (const side of sides) {
      side.onItsWay = [];
      side.stream.attach((frame) => side.onItsWay.push(frame.slice()));
    }
  };
  const carry = (from: number): void => {
    const frame = sides[from]!.onItsWay.shift();
    if (frame !== undefined) sides[1 - from]!.stream.accept(frame);
  };
  const piece = new Uint8Array([PIECE, 0]);

  for (let step = 0; step < 20_000; step++) {
    const at = random(2);
    const { stream, sent } = sides[at]!;
    const choice = random(1_000);
    if (choice < 2) connect();
    else if (choice < 3) stream.detach();
    else if (choice < 100) {
      // The same array is overwritten for each piece, so a stream that kept it uncopied would
      // resend wrong bytes. The byte wraps: step 300 is sent, and expected, as 44.
      piece[1] = step;
      sent.push(String(piece));
      stream.sendCopy(piece);
    } else if (choice < 200) {
      sent.push(`${step}`);
      stream.send(`${step}`, 'text');
    } else carry(at);
  }
  connect();
  while (sides.some((side) => side.onItsWay.length > 0)) for (const at of [0, 1]) carry(at);

  expect(sides[1].received).toEqual(sides[0].sent);
  expect(sides[0].received).toEqual(sides[1].sent);
  // The fresh queue holds one opening frame and whatever is still kept, so its length shows
  // whether confirmed frames were forgotten.
  connect();
  expect(sides[0].onItsWay.length).toBeLessThan(sides[0].sent.length - KEPT_FRAMES);
});
