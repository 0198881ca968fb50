/*
 * Checks with fake timers when `CursorBlink` shows and hides the cursor, and when it rests.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { CursorBlink } from './cursor-blink.ts';

afterEach(() => void vi.useRealTimers());

it('a cursor blinks anew with each key, and comes to rest in sight', () => {
  vi.useFakeTimers();
  const shown: boolean[] = [];
  const rested = vi.fn();
  const blink = new CursorBlink((isShown) => shown.push(isShown), rested);
  blink.restart();
  vi.advanceTimersByTime(600);
  blink.restart();
  expect(shown).toEqual([false, true]);
  vi.advanceTimersByTime(9_000);
  expect(rested).not.toHaveBeenCalled();
  vi.advanceTimersByTime(60_000);
  expect(rested).toHaveBeenCalledOnce();
  // Two from before the second restart, then twenty changes; the twentieth shows the cursor, so
  // stopping adds none.
  expect(shown).toHaveLength(22);
  expect(shown.at(-1)).toBe(true);
});
