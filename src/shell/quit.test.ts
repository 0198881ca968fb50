/*
 * Runs quits over make-believe windows and compares the order of events with the expected story.
 * `application` wires the windows to the sequence: the last one to close reports it through
 * `lastWindowClosed`, as the sequence needs.
 */
import { expect, test } from 'vitest';
import { QuitSequence } from './quit.ts';

/** A quit with windows that close in the next turn, and a record of what happened in which order. */
function application(windows: readonly string[], vetoes: readonly string[] = []) {
  const story: string[] = [];
  // A veto works once, since `delete` is true only the first time, so a second quit gets through.
  const forbidden = new Set(vetoes);
  let open = windows.map((name) => ({
    name,
    tryClose() {
      story.push(`close ${name}`);
      if (forbidden.delete(name)) return false;
      // Closing later keeps every window in the list while `start` is still asking, so the end is
      // reached through `lastWindowClosed`.
      queueMicrotask(() => {
        open = open.filter((window) => window.name !== name);
        if (open.length === 0) quit.lastWindowClosed();
      });
      return true;
    },
  }));
  const quit = new QuitSequence({ windows: () => open, end: () => story.push('end') });
  for (const event of ['before-quit', 'will-quit'] as const) {
    quit.on(event, (veto) => {
      story.push(event);
      if (forbidden.delete(event)) veto.preventDefault();
    });
  }
  return { quit, story, closeAll: () => open.forEach((window) => window.tryClose()) };
}

// The sequence stops asking at the first refusal, so a veto of `a` leaves `b` out of the story.
test.each([
  { vetoes: [], story: ['before-quit', 'close a', 'close b', 'will-quit', 'end'] },
  { vetoes: ['before-quit'], story: ['before-quit'] },
  { vetoes: ['a'], story: ['before-quit', 'close a'] },
  { vetoes: ['will-quit'], story: ['before-quit', 'close a', 'close b', 'will-quit'] },
])('a quit with a veto of $vetoes', async ({ vetoes, story }) => {
  const run = application(['a', 'b'], vetoes);
  run.quit.start();
  await Promise.resolve();
  await Promise.resolve();
  expect(run.story).toEqual(story);
});

test('the last window’s close by a person quits as well', async () => {
  const run = application(['a']);
  run.closeAll();
  await Promise.resolve();
  expect(run.story).toEqual(['close a', 'before-quit', 'will-quit', 'end']);
});

test('a quit after a forbidden end reaches it without windows', async () => {
  const run = application(['a'], ['will-quit']);
  run.quit.start();
  await Promise.resolve();
  // No window is left, so `start` goes from `before-quit` straight to `will-quit`.
  run.quit.start();
  expect(run.story.slice(-3)).toEqual(['before-quit', 'will-quit', 'end']);
});
