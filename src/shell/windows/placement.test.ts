/*
 * Tests how `WindowPlacement` keeps its mirror right when the window manager lags behind the
 * browser. The fake sessions answer both protocol calls, either with a state that changes after a
 * delay or with answers that the test gives by hand. Fake time then shows when the mirror has
 * caught up.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ProtocolSession, Result } from '../browser/protocol.ts';
import { type PlacementState, WindowPlacement } from './placement.ts';

const place = { x: 100, y: 80, width: 900, height: 600 };

vi.mock('node:timers/promises', () => ({
  setTimeout: (delay: number) => new Promise((resolve) => setTimeout(resolve, delay)),
}));

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => vi.useRealTimers());

/** A window whose manager carries out each command so many milliseconds after the browser has passed it on. */
function openWindow(delay: number): WindowPlacement {
  let state: PlacementState = 'normal';
  const ask = async (method: string, { bounds }: Result): Promise<Result> => {
    // The command is answered at once but takes effect only after `delay`, so its answer proves
    // nothing about the state.
    if (method === 'Browser.setWindowBounds') setTimeout(() => (state = bounds.windowState), delay);
    const { x: left, y: top, width, height } = place;
    return { windowId: 1, bounds: { left, top, width, height, windowState: state } };
  };
  const start = { normal: place, actual: place, state } as const;
  return new WindowPlacement({ ask } as unknown as ProtocolSession, 'page', start, () => {});
}

test.each([0, 100, 3_000])('knows that a window is minimized, also when that takes %i ms', async (delay) => {
  const placement = openWindow(delay);
  void placement.enter('minimized');
  // A change is seen at a reading up to 60 ms later and confirmed by an equal one 60 ms after
  // that, which 200 ms cover.
  await vi.advanceTimersByTimeAsync(delay + 200);
  expect(placement.current).toEqual({ normal: place, actual: place, state: 'minimized' });
});

test('a command does not wait until the one before is carried out', async () => {
  const placement = openWindow(1_000);
  void placement.enter('minimized');
  await vi.advanceTimersByTimeAsync(100);
  void placement.enter('normal');
  // If the second command waited for the first, it would go out after 1,000 ms and take effect
  // after 2,000. At 1,300 ms the mirror would still say minimized.
  await vi.advanceTimersByTimeAsync(1_200);
  expect(placement.current.state).toBe('normal');
});

test('a reading that is asked for during another finds what that one missed', async () => {
  // Holds the questions not yet answered, so that the test decides when each reading ends and what
  // it finds.
  const answers: Array<(state: PlacementState) => void> = [];
  const ask = async (): Promise<Result> => {
    const windowState = await new Promise<PlacementState>((resolve) => answers.push(resolve));
    const { x: left, y: top, width, height } = place;
    return { windowId: 1, bounds: { left, top, width, height, windowState } };
  };
  const start = { normal: place, actual: place, state: 'normal' } as const;
  const placement = new WindowPlacement({ ask } as unknown as ProtocolSession, 'page', start, () => {});
  // Answers the constructor, which has already asked for the window's id.
  answers.pop()!('normal');
  // The first call asks the browser at once; the second joins it and marks it as outdated.
  const readings = [placement.read(), placement.read()];
  // This equals the mirror, so the first round ends here. Only the mark left by the second call
  // brings another round, which finds the window minimized; without it the loop below would not
  // end.
  answers.pop()!('normal');
  while (placement.current.state === 'normal') {
    await vi.advanceTimersByTimeAsync(10);
    answers.pop()?.('minimized');
  }
  // Lets a confirming question come up and answers it, or the readings would stay open.
  await vi.advanceTimersByTimeAsync(100);
  answers.pop()?.('minimized');
  await Promise.all(readings);
  expect(placement.current.state).toBe('minimized');
});
