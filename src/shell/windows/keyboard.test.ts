/*
 * Runs `Keyboard` against a simulated system in which `inFront` is the one window that has the
 * keyboard. Telling a session to come to the front sets it 10 ms later, and asking the session
 * compares itself with it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ProtocolSession } from '../browser/protocol.ts';
import { Keyboard } from './keyboard.ts';

const CARRIED_OUT_MS = 10;
let inFront: ProtocolSession | null;
let isBusy: boolean;

// Sends the pauses of `Keyboard` through the global `setTimeout`, looked up at each call and so
// the faked one.
vi.mock('node:timers/promises', () => ({
  setTimeout: (delay: number) => new Promise((resolve) => setTimeout(resolve, delay)),
}));

beforeEach(() => {
  inFront = null;
  isBusy = false;
  vi.useFakeTimers();
});
afterEach(() => vi.useRealTimers());

/** A window of a system that forgets what it is asked while it is busy. */
function openWindow(): ProtocolSession {
  const session = {
    // A request made while busy is dropped, not delayed, so only another attempt can succeed.
    tell: () => isBusy || setTimeout(() => (inFront = session), CARRIED_OUT_MS),
    ask: async () => ({ result: { value: inFront === session } }),
  } as unknown as ProtocolSession;
  return session;
}

test('the window asked for last keeps the keyboard, though an earlier one still waits for it', async () => {
  const keyboard = new Keyboard();
  const [first, second] = [openWindow(), openWindow()];
  isBusy = true;
  void keyboard.give(first);
  // The first window has asked at 0 and 120 ms, both in vain, and would ask again at 240 ms if the
  // second request did not end its attempts.
  await vi.advanceTimersByTimeAsync(125);
  isBusy = false;
  void keyboard.give(second);
  await vi.advanceTimersByTimeAsync(5_000);
  expect(inFront).toBe(second);
});

test('a window whose page is drawn late does not take the keyboard from the next', async () => {
  const keyboard = new Keyboard();
  const [first, second] = [openWindow(), openWindow()];
  void keyboard.give(first);
  void keyboard.give(second);
  await vi.advanceTimersByTimeAsync(1_000);
  // The second window is the owner by now, so this must not bring the first to the front.
  void keyboard.handOn(first);
  await vi.advanceTimersByTimeAsync(1_000);
  expect(inFront).toBe(second);
});
