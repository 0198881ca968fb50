/*
 * Checks when debug events reach a window, how output is joined, and what is dropped under a
 * flood. A test clock moves time by hand, and each batch lands in sent, which splice(0) reads and
 * empties between steps. The first test follows a window that keeps up, the second one that does
 * not.
 */
import { expect, test } from 'vitest';
import { MAX_DEBUG_CONSOLE_CHARS } from '#contracts/shared/debug/limits.ts';
import type { DebugSessionEvent } from '#contracts/shared/debug/records.ts';
import { createTestClock } from '#core/shared/lifecycle/testing.ts';
import { DebugEventBatches, OUTPUT_INTERVAL_MS, UNSEEN_INTERVAL_MS } from './debug-event-batches.ts';

const output = (text: string, category = 'stdout', sessionId = 'a'): DebugSessionEvent => ({
  kind: 'output',
  sessionId,
  category,
  text,
});

test('a flood comes in few messages, whole, in order, and never after the news or answers that followed it', async () => {
  const clock = createTestClock();
  const sent: (readonly DebugSessionEvent[])[] = [];
  const news = new DebugEventBatches((events) => sent.push(events), clock);
  // Nothing was sent before, so there is no interval to wait for.
  news.add(output('at once\n'));
  expect(sent.splice(0)).toEqual([[output('at once\n')]]);

  // Without this the window would count as behind, and the lines would wait for the longer
  // interval.
  news.seen();
  for (let line = 0; line < 1000; line++) news.add(output(`${line}\n`));
  news.add(output('wrong\n', 'stderr'));
  news.add(output('other\n', 'stderr', 'b'));
  expect(sent).toEqual([]);
  await clock.advance(OUTPUT_INTERVAL_MS);
  const lines = Array.from({ length: 1000 }, (_, line) => `${line}\n`).join('');
  // The thousand lines share session and category and become one event; a new category or session
  // starts another.
  expect(sent.splice(0)).toEqual([[output(lines), output('wrong\n', 'stderr'), output('other\n', 'stderr', 'b')]]);

  const ended: DebugSessionEvent = { kind: 'ended', sessionId: 'a' };
  news.add(output('last'));
  // News that is not output goes at once and takes "last" along in the same message, ahead of
  // itself.
  news.add(ended);
  news.add(output('printed by what was asked', 'stdout', 'b'));
  news.flush();
  // The flush cancelled the timer, so the passing interval sends nothing twice.
  await clock.advance(OUTPUT_INTERVAL_MS);
  expect(sent).toEqual([[output('last'), ended], [output('printed by what was asked', 'stdout', 'b')]]);
});

test('no news queues behind a flood that the window has not dealt with, and its console still gets the end', async () => {
  const clock = createTestClock();
  const sent: (readonly DebugSessionEvent[])[] = [];
  const news = new DebugEventBatches((events) => sent.push(events), clock);
  news.add(output('first\n'));
  news.add(output('of another\n', 'stderr', 'b'));
  const part = 'x'.repeat(MAX_DEBUG_CONSOLE_CHARS / 8);
  // A hundred parts of an eighth make over twelve times what a console keeps. Alternating
  // categories keep them from being joined, so whole events get dropped as well as cut.
  for (let index = 0; index < 100; index++) news.add(output(`${part}${index}\n`, index % 2 ? 'stdout' : 'stderr'));
  await clock.advance(UNSEEN_INTERVAL_MS / 2);
  expect(sent.splice(0)).toEqual([[output('first\n')]]);

  const ended: DebugSessionEvent = { kind: 'ended', sessionId: 'a' };
  news.add(ended);
  const [events = []] = sent.splice(0);
  const texts = events.map((event) => (event.kind === 'output' ? event.text : event.kind));
  // The single line of session "b" outlives the flood of "a", as room is counted for each session.
  expect([texts[0], texts.at(-2)?.slice(-4), texts.at(-1)]).toEqual(['of another\n', 'x99\n', 'ended']);
  expect(texts.slice(1, -1).join('')).toHaveLength(MAX_DEBUG_CONSOLE_CHARS);

  news.add(output('later'));
  news.seen();
  // seen() replaced the long wait for "later" with the short one.
  await clock.advance(OUTPUT_INTERVAL_MS);
  news.add(output('to a window that starts anew'));
  // No seen() came this time, yet the text goes out once the long interval is over.
  await clock.advance(UNSEEN_INTERVAL_MS);
  expect(sent).toEqual([[output('later')], [output('to a window that starts anew')]]);
});
