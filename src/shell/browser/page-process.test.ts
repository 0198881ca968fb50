/*
 * Checks how `readProcessId` copes with refused, slow and endless traces, using sessions whose
 * answers and events are scripted here. Readings wait for one another in a queue that outlives a
 * single test, so each test has to let its own come to an end.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { readProcessId } from './page-process.ts';
import { ProtocolSession } from './protocol.ts';

/** A browser that refuses a trace as often as `refusals` says: another one is still under way. */
function page(refusals: number, processId: number): ProtocolSession {
  let left = refusals;
  const session = new ProtocolSession('page', async (method) => {
    // With 2 the third start succeeds; Infinity stays Infinity when counted down, so that page
    // refuses for ever.
    if (method === 'Tracing.start' && left-- > 0) throw new Error('Tracing has already been started');
    if (method === 'Tracing.end') {
      const args = { data: { frames: [{ frame: 'frame', processId }] } };
      // The data goes first, because `tracingComplete` ends the reading and later frames would be
      // ignored.
      session.deliver('Tracing.dataCollected', { value: [{ name: 'TracingStartedInBrowser', args }] });
      session.deliver('Tracing.tracingComplete', {});
    }
    return {};
  });
  return session;
}

const browser = new ProtocolSession('', async () => ({ processInfo: [{ type: 'browser', id: 7 }] }));

test('a process is found out also while the browser still ends an older trace', async () => {
  const closed = page(Infinity, 1);
  const [lost, found] = [readProcessId(closed, 'frame', browser), readProcessId(page(2, 42), 'frame', browser)];
  // The second reading is queued behind the first, which is refused each time and would otherwise
  // last until its deadline.
  closed.end();
  expect([await lost, await found]).toEqual([null, 42]);
});

test('a trace that takes longer than a whole start still names the process', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const quick = page(0, 42);
  const slow = new ProtocolSession('page', async (method) => {
    // The end comes after 60 s, within the 90 s that a trace is given.
    if (method === 'Tracing.end') setTimeout(() => void quick.ask(method), 60_000);
    return {};
  });
  for (const event of ['Tracing.dataCollected', 'Tracing.tracingComplete'])
    quick.on(event, (result) => slow.deliver(event, result));
  const found = readProcessId(slow, 'frame', browser);
  await vi.advanceTimersByTimeAsync(120_000);
  expect(await found).toBe(42);
});

test('a browser that is too busy for a small trace is not asked for a large one', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const asked: string[] = [];
  // `push` answers the new length, which is truthy, so each command gets an empty result but no
  // event follows.
  const busy = new ProtocolSession('page', async (method) => asked.push(method) && {});
  const found = readProcessId(busy, 'frame', browser);
  await vi.advanceTimersByTimeAsync(120_000);
  // The small trace runs out at 90 s, and no second pair of commands appears in the remaining 30
  // s.
  expect([await found, asked]).toEqual([null, ['Tracing.start', 'Tracing.end']]);
});
