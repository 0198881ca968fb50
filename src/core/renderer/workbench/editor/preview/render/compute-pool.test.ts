/*
 * Checks how the compute pool queues, times out and cancels jobs, and how the Markdown pool treats
 * bad replies and oversized sources. Fake workers record each input they get and stay silent until
 * a test answers, and a test clock moves only when told to. The tests therefore let pending
 * promises settle before they look at which jobs have started.
 */
import { expect, it } from 'vitest';
import { createTestClock } from '#core/shared/lifecycle/testing.ts';
import type { JobMessage } from '../../jobs/job-messages.ts';
import type { JobWorker } from '../../jobs/worker-job.ts';
import { BrowserComputePool, ComputeTimeoutError } from './compute-pool.ts';
import { MarkdownRenderPool } from './render-pool.ts';

/** Workers that answer when the test says so. */
function fakeWorkers() {
  const running: { readonly input: unknown; answer(reply: unknown): void }[] = [];
  let ended = 0;
  const create = (): JobWorker => {
    const target = new EventTarget();
    return {
      postMessage(message: JobMessage) {
        if (message.kind !== 'input') return;
        const answer = (reply: unknown): unknown => target.dispatchEvent(new MessageEvent('message', { data: reply }));
        running.push({ input: message.input, answer });
      },
      addEventListener: target.addEventListener.bind(target) as JobWorker['addEventListener'],
      terminate: () => ended++,
    };
  };
  // `ended` is a function because a plain number would be copied at its value of the moment.
  return { create, running, ended: () => ended };
}

/**
 * A timer callback comes after the promise callbacks already queued, so jobs that have their turn
 * reach their worker first.
 */
const settled = (): Promise<void> => new Promise((resolve) => setTimeout(resolve, 0));
const never = new AbortController().signal;

function openPool(limits: { jobs: number; bytes: number }) {
  const workers = fakeWorkers();
  const clock = createTestClock();
  const settings = { ...limits, create: workers.create, name: 'Test', timeoutMs: 1000, receive: Number };
  return { ...workers, clock, pool: new BrowserComputePool(settings, clock) };
}

it('runs jobs within its number and its costs, in their order', async () => {
  const { pool, running } = openPool({ jobs: 2, bytes: 10 });
  const first = pool.compute({ name: 1 }, 6, never);
  const second = pool.compute({ name: 2 }, 6, never);
  const third = pool.compute({ name: 3 }, 1, never);
  await settled();
  // Costs 6 + 6 exceed 10, so the second job waits. The third would fit with 6 + 1, but it may not
  // overtake the second.
  expect(running.map(({ input }) => input)).toEqual([{ name: 1 }]);
  running[0]!.answer(7);
  const lease = await first;
  expect(lease.value).toBe(7);
  await settled();
  // The answer freed the job's place but not its cost: 6 bytes stay taken until the lease is
  // released.
  expect(running).toHaveLength(1);
  lease.release();
  // A second release must change nothing, or the pool would count 6 bytes too few.
  lease.release();
  await settled();
  expect(running.map(({ input }) => input)).toEqual([{ name: 1 }, { name: 2 }, { name: 3 }]);
  for (const { answer } of running) answer(8);
  await Promise.all([second, third]);
  // A job that costs more than the whole budget could never start, so it is refused instead of
  // queued.
  await expect(pool.compute({}, 11, never)).rejects.toThrow('memory limit');
});

it('ends a job that hangs or is no longer wanted, and gives its place to the next', async () => {
  const { pool, running, clock, ended } = openPool({ jobs: 1, bytes: 10 });
  const stop = new AbortController();
  // The expectation is attached before time moves, so that the rejection finds a handler.
  const hanging = expect(pool.compute({ name: 1 }, 1, never)).rejects.toThrow(ComputeTimeoutError);
  const waiting = expect(pool.compute({ name: 2 }, 1, stop.signal)).rejects.toThrow('enough');
  const last = pool.compute({ name: 3 }, 1, never);
  stop.abort(new Error('enough'));
  await waiting;
  await settled();
  await clock.advance(1000);
  await hanging;
  await settled();
  // Only the hanging job had a worker to end; the cancelled one left the queue before it got any.
  expect(ended()).toBe(1);
  expect(running.map(({ input }) => input)).toEqual([{ name: 1 }, { name: 3 }]);
  running[1]!.answer(1);
  await last;
});

// Text instead of bytes fails the check of the reply; the empty list passes that check but not the
// count, as a render without segments expects one part.
it.each([
  [{ ok: true, markup: ['a'] }, 'Invalid Markdown preview reply'],
  [{ ok: true, markup: [] }, 'Invalid Markdown preview reply'],
  [{ ok: false, error: 'Error: b' }, 'Error: b'],
  [undefined, 'Invalid Markdown preview reply'],
])('refuses the reply %o of a render', async (reply, message) => {
  const { create, running } = fakeWorkers();
  const rendered = new MarkdownRenderPool(create).render({ source: '', plain: true, claimed: [] }, never);
  const refused = expect(rendered).rejects.toThrow(message);
  await settled();
  running[0]!.answer(reply);
  await refused;
});

it('starts no worker for a source beyond the limit', async () => {
  const { create, running } = fakeWorkers();
  const source = 'a'.repeat(16_777_217);
  const rendered = new MarkdownRenderPool(create).render({ source, plain: true, claimed: [] }, never);
  await expect(rendered).rejects.toThrow('Markdown preview exceeds its source limit');
  expect(running).toHaveLength(0);
});
