import { expect, test } from 'vitest';
import type { DebugSessionEvent } from '#contracts/shared/debug/records.ts';
import { createTestClock } from '#core/shared/lifecycle/testing.ts';
import { DebugEventBatches, OUTPUT_INTERVAL_MS } from './debug-event-batches.ts';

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
  news.add(output('at once\n'));
  expect(sent.splice(0)).toEqual([[output('at once\n')]]);

  for (let line = 0; line < 1000; line++) news.add(output(`${line}\n`));
  news.add(output('wrong\n', 'stderr'));
  news.add(output('other\n', 'stderr', 'b'));
  expect(sent).toEqual([]);
  await clock.advance(OUTPUT_INTERVAL_MS);
  const lines = Array.from({ length: 1000 }, (_, line) => `${line}\n`).join('');
  expect(sent.splice(0)).toEqual([[output(lines), output('wrong\n', 'stderr'), output('other\n', 'stderr', 'b')]]);

  const ended: DebugSessionEvent = { kind: 'ended', sessionId: 'a' };
  news.add(output('last'));
  news.add(ended);
  news.add(output('printed by what was asked', 'stdout', 'b'));
  news.flush();
  await clock.advance(OUTPUT_INTERVAL_MS);
  expect(sent).toEqual([[output('last'), ended], [output('printed by what was asked', 'stdout', 'b')]]);
});
