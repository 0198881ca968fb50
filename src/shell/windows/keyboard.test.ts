import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ProtocolSession } from '../browser/protocol.ts';
import { Keyboard } from './keyboard.ts';

let inFront: ProtocolSession | null;

beforeEach(() => {
  inFront = null;
  vi.useFakeTimers();
});
afterEach(() => vi.useRealTimers());

/** A window that the system brings to the front so many milliseconds after it is asked. */
function openWindow(delay: number): ProtocolSession {
  const session = {
    tell: () => setTimeout(() => (inFront = session), delay),
    ask: async () => ({ result: { value: inFront === session } }),
  } as unknown as ProtocolSession;
  return session;
}

test.each([10, 100, 300])('the window asked for last keeps the keyboard, %i ms after it is asked', async (delay) => {
  const keyboard = new Keyboard();
  const [first, second] = [openWindow(delay), openWindow(delay)];
  void keyboard.give(first);
  await vi.advanceTimersByTimeAsync(60);
  void keyboard.give(second);
  // The first window's page is drawn later than the second's.
  void keyboard.handOn(second);
  void keyboard.handOn(first);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(inFront).toBe(second);
});
