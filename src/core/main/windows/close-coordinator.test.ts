import { describe, expect, test, vi, beforeEach, afterEach } from 'vitest';
import { WindowCloseCoordinator } from './close-coordinator.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

type Step =
  | 'close'
  | 'handling'
  | 'deferred'
  | 'confirmed'
  | 'cancelled'
  | 'page gone'
  | 'page restored'
  | 'quit'
  | 'quit aborted'
  | 'silence';

function run(steps: Step[], wait = false): string[] {
  const log: string[] = [];
  const does = (what: string) => () => void log.push(what);
  const coordinator = new WindowCloseCoordinator(
    {
      askPage: does('ask page'),
      releaseResources: does('release'),
      quitApplication: does('quit application'),
      closeWindow: does('close window'),
      hideWindow: does('hide'),
      showWindow: does('show'),
      askWhetherToWait: async () => {
        log.push('wait?');
        return wait;
      },
    },
    1_000,
  );
  for (const step of steps) {
    if (step === 'close') log.push(coordinator.onCloseAttempt() ? 'closes' : 'held');
    else if (step === 'handling') coordinator.onHandling();
    else if (step === 'deferred') coordinator.onDeferred();
    else if (step === 'confirmed') coordinator.onAnswered();
    else if (step === 'cancelled') log.push(coordinator.onCancelled() ? 'stays' : 'nothing to cancel');
    else if (step === 'page gone') coordinator.onRendererGone();
    else if (step === 'page restored') coordinator.onRendererRestored();
    else if (step === 'quit') coordinator.onQuitRequested();
    else if (step === 'quit aborted') coordinator.onQuitAborted();
    else vi.advanceTimersByTime(1_000);
  }
  return log;
}

describe('closing a window', () => {
  test.each<[string, Step[], string[]]>([
    [
      'asks the page once, hides while it tears down, then closes',
      ['close', 'close', 'handling', 'deferred', 'deferred', 'confirmed', 'close'],
      ['ask page', 'held', 'held', 'hide', 'release', 'close window', 'closes'],
    ],
    [
      'continues a quit',
      ['quit', 'close', 'handling', 'confirmed', 'close'],
      ['ask page', 'held', 'release', 'quit application', 'closes'],
    ],
    [
      'shows the hidden window again when the page cancels, and forgets the quit',
      ['quit', 'close', 'deferred', 'cancelled', 'close', 'confirmed'],
      ['ask page', 'held', 'hide', 'show', 'stays', 'ask page', 'held', 'release', 'close window'],
    ],
    [
      'ignores answers that nobody asked for',
      ['confirmed', 'handling', 'cancelled', 'close'],
      ['nothing to cancel', 'ask page', 'held'],
    ],
    [
      'closes at once when the page dies while asked',
      ['close', 'handling', 'page gone'],
      ['ask page', 'held', 'release', 'close window'],
    ],
    ['does not ask a dead page', ['page gone', 'close'], ['closes']],
    ['asks a page that was loaded anew', ['page gone', 'page restored', 'close'], ['ask page', 'held']],
    ['never times out once the page reacted', ['close', 'handling', 'silence'], ['ask page', 'held']],
  ])('%s', (_name, steps, expected) => {
    expect(run(steps)).toEqual(expected);
  });

  test('a silent page is closed only after the person gave up on it', async () => {
    const waiting = run(['close', 'silence'], true);
    const closing = run(['close', 'silence'], false);
    await vi.advanceTimersByTimeAsync(0);
    expect(waiting).toEqual(['ask page', 'held', 'wait?']);
    expect(closing).toEqual(['ask page', 'held', 'wait?', 'release', 'close window']);
  });
});
