/*
 * Drives `careForPage` with a fake page and fake time, in which a ping goes out every 5 seconds.
 * The variables above `beforeEach` are the controls and counters: `answers` and `isUsed` say how
 * the page behaves, the numbers what was done to it. The fake hands its listeners out as `pong`
 * and `reloaded`, so that a test can call them itself.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { careForPage } from './page-care.ts';
import type { ApplicationWindow } from './application-window.ts';

let answers: boolean;
let asked: number;
let abandoned: number;
let isUsed: boolean;
let tidied: number;
let reloaded: () => void;
let pong: () => void;
let answerBox: (signal: AbortSignal) => number | Promise<number>;

beforeEach(() => {
  vi.useFakeTimers();
  answers = true;
  asked = 0;
  abandoned = 0;
  isUsed = false;
  tidied = 0;
  pong = () => {};
  // By default the first question is answered with waiting, later ones with closing.
  answerBox = () => (asked === 1 ? 0 : 1);
  const page = {
    onGone: () => {},
    on: (_event: string, listener: () => void) => (reloaded = listener),
    onPong: (listener: () => void) => {
      pong = listener;
    },
    ping() {
      // Answers within the call, before the ping is counted, so even an answered ping leaves the
      // count at one.
      if (answers) pong();
      return true;
    },
    async tidy() {
      if (!isUsed) tidied++;
      return !isUsed;
    },
  };
  const window = { page, on: () => {}, abandon: () => abandoned++ } as unknown as ApplicationWindow;
  careForPage(window, {
    messageBox: async ({ signal }) => {
      asked++;
      return await answerBox(signal!);
    },
    giveUp: () => {},
  });
});
afterEach(() => vi.useRealTimers());

test('a page that is silent for long is asked about: waited for first, then closed', async () => {
  await vi.advanceTimersByTimeAsync(60_000);
  expect(asked).toBe(0);
  answers = false;
  // The ping at 60 s left the count at one; those at 65, 70 and 75 s make it four, over the limit
  // of three. At 74 s nobody has been asked yet.
  await vi.advanceTimersByTimeAsync(14_000);
  expect(asked).toBe(0);
  await vi.advanceTimersByTimeAsync(10_000);
  expect([asked, abandoned]).toEqual([1, 0]);
  // Waiting set the count back to zero at 75 s, so the fourth silent ping from there, at 95 s,
  // asks again and the page is abandoned.
  await vi.advanceTimersByTimeAsync(25_000);
  expect([asked, abandoned]).toEqual([2, 1]);
});

test('each start is tidied up after once, when the person leaves the page alone', async () => {
  isUsed = true;
  // `tidy` is refused at each try here, which must leave it due for the next ping.
  await vi.advanceTimersByTimeAsync(60_000);
  isUsed = false;
  expect(tidied).toBe(0);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(tidied).toBe(1);
  reloaded();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(tidied).toBe(2);
});

test('the question goes as soon as the page answers', async () => {
  const gone = vi.fn();
  answerBox = (signal) =>
    new Promise((resolve) => {
      signal.addEventListener('abort', () => {
        gone();
        resolve(0);
      });
    });
  answers = false;
  await vi.advanceTimersByTimeAsync(60_000);
  expect([asked, gone.mock.calls.length]).toEqual([1, 0]);
  answers = true;
  // Aborts the open question, whose box then answers 0, so the window is not abandoned.
  pong();
  await vi.advanceTimersByTimeAsync(60_000);
  expect([asked, gone.mock.calls.length, abandoned]).toEqual([1, 1, 0]);
});
