/*
 * Checks the queue, the memory limit and the failures of `DiffJobs` with workers that run no
 * thread. Each fake worker leaves its job open until the test calls `answer`, so the test decides
 * the order of events. Without an argument `answer` sends the real comparison, otherwise the reply
 * it was given. Deadlines run on a test clock, which the last test moves on by hand.
 */
import { expect, it, vi } from 'vitest';
import { createTestClock, failOnLeaks } from '#core/shared/lifecycle/testing.ts';
import { JobReceiver, type JobMessage } from '../jobs/job-messages.ts';
import type { JobWorker } from '../jobs/worker-job.ts';
import { computePackedDiff } from './compute.ts';
import { DiffJobs } from './diff-jobs.ts';
import { DIFF_COMPUTE_LIMITS } from './limits.ts';

failOnLeaks();

/** Workers that answer when the test says so. */
function fakeWorkers() {
  const running: Array<{ readonly answer: (reply?: unknown) => void }> = [];
  let ended = 0;
  const createWorker = (): JobWorker => {
    const worker = new EventTarget();
    const receiver = new JobReceiver();
    return Object.assign(worker, {
      postMessage(posted: JobMessage) {
        const received = receiver.receive(posted);
        if (!received) return;
        const answer = (reply: unknown = { ok: true, data: computePackedDiff(received as never) }) =>
          worker.dispatchEvent(Object.assign(new Event('message'), { data: reply }));
        // Entries are not taken out again, so the length counts the jobs started so far, not those
        // still open.
        running.push({ answer });
      },
      terminate: () => (ended += 1),
    }) as unknown as JobWorker;
  };
  return { createWorker, running, ended: () => ended };
}

const input = { leftText: 'a', rightText: 'b', ignoreTrimWhitespace: false };
/**
 * The controller is not kept, so this signal never aborts.
 */
const { signal } = new AbortController();

it('runs few workers at once and hands their places on', async () => {
  const workers = fakeWorkers();
  const jobs = new DiffJobs(workers.createWorker, createTestClock());
  const given = new AbortController();
  const answers = [0, 1, 2, 3].map((index) => jobs.compute(input, index === 2 ? given.signal : signal));
  await vi.waitFor(() => expect(workers.running.length).toBe(2));
  given.abort(new Error('tab closed'));
  await expect(answers[2]).rejects.toThrow('tab closed');
  workers.running[0]!.answer();
  expect((await answers[0]!).data.stats.changed).toBe(1);
  // The aborted job has left the queue, so the free place goes to the fourth one, the third to
  // start.
  await vi.waitFor(() => expect(workers.running.length).toBe(3));
  for (const { answer } of workers.running.slice(1)) answer();
  await Promise.all([answers[1], answers[3]]);
  // Four jobs but three workers: the aborted one was still waiting for its turn.
  expect(workers.ended()).toBe(3);
});

it('refuses what would pass its memory until a result is released', async () => {
  const workers = fakeWorkers();
  const jobs = new DiffJobs(workers.createWorker, createTestClock());
  // Together with the one unit of `rightText` this comes to exactly `inputCodeUnits`.
  const large = { ...input, leftText: 'x'.repeat(DIFF_COMPUTE_LIMITS.inputCodeUnits - 1) };
  const first = jobs.compute(large, signal);
  // The first job holds its reservation from the call on, before any worker has answered.
  await expect(jobs.compute(large, signal)).rejects.toMatchObject({ code: 'capacity' });
  await vi.waitFor(() => expect(workers.running.length).toBe(1));
  workers.running[0]!.answer();
  const lease = await first;
  lease.release();
  // Releasing twice is allowed: the second call finds the reservation given back and does nothing.
  lease.release();
  const second = jobs.compute(large, signal);
  await vi.waitFor(() => expect(workers.running.length).toBe(2));
  workers.running[1]!.answer({ ok: false, code: 'row-limit' });
  await expect(second).rejects.toMatchObject({ code: 'row-limit' });
});

it('fails on a false answer, and on none in time', async () => {
  const workers = fakeWorkers();
  const clock = createTestClock();
  const jobs = new DiffJobs(workers.createWorker, clock);
  const wrong = jobs.compute(input, signal);
  await vi.waitFor(() => expect(workers.running.length).toBe(1));
  // The reply claims success, but its data does not pass as a packed diff.
  workers.running[0]!.answer({ ok: true, data: { rows: [] } });
  await expect(wrong).rejects.toMatchObject({ code: 'failed' });
  // The expectation is attached before the clock moves, so the rejection finds a handler when it
  // comes.
  const late = expect(jobs.compute(input, signal)).rejects.toMatchObject({ code: 'timeout' });
  await clock.advance(DIFF_COMPUTE_LIMITS.timeoutMs);
  await late;
  expect(workers.ended()).toBe(2);
});
