/*
 * Drives transfer jobs through their life with a clock and a run that the tests control. A job is
 * created, started with the revision the caller knows, reported on and then settled by resolving
 * or rejecting `work`. The cases cover progress rules, failure codes, the queue, long polls and
 * the limits for a package. Jobs made from the same request share one `run` and one `dispose`, so
 * their call counts are sums.
 */
import { describe, expect, it, vi } from 'vitest';
import { createTestClock } from '#core/shared/lifecycle/testing.ts';
import { refusalOf } from '../../../resources/testing.ts';
import { transferFault } from '../errors.ts';
import { PluginSidecarTransferJobs, type SidecarTransferJobRequest, type SidecarTransferReport } from './jobs.ts';

function setUp(more: Partial<SidecarTransferJobRequest> = {}) {
  const clock = createTestClock();
  const jobs = new PluginSidecarTransferJobs({ clock });
  // Stays pending until a test settles it, which keeps a started job running for as long as
  // needed.
  const work = Promise.withResolvers<unknown>();
  const run = vi.fn((_signal: AbortSignal, _startedAt: number) => work.promise);
  const dispose = vi.fn();
  const request = { pluginId: 'p', generation: 'g', direction: 'upload', maxBytes: 10, run, dispose, ...more } as const;
  const { transfer } = jobs.create(request);
  // Waits for the end only. How the job ended is read from its snapshot.
  const settled = () => jobs.wait(transfer).catch(() => {});
  return { clock, jobs, work, run, dispose, request, transfer, settled };
}

describe('a declared job', () => {
  it('starts once, moves only forward, and shows its output at the end', async () => {
    const { jobs, run, work, transfer, settled, dispose } = setUp();
    // The caller must name the revision it last saw, and a new job is at 0.
    expect(await refusalOf(() => jobs.start(transfer, 1))).toBe('transfer_revision');
    expect(jobs.start(transfer, 0)).toMatchObject({ revision: 1, state: 'queued', phase: 'waiting' });
    await vi.waitFor(() => expect(run).toHaveBeenCalledOnce());
    // A repeated start with the old revision is answered with the present state. It is not refused
    // and does not run again.
    expect(jobs.start(transfer, 0).revision).toBe(1);
    jobs.report(transfer, { state: 'transferring', phase: 'remote-transfer', transferredBytes: 4, totalBytes: 8 });
    // In order: back to an earlier state, a local commit in an upload, fewer bytes than the 4
    // already reported, more than the total of 8, and another total. The 9s lie below `maxBytes`,
    // so it is the total of 8 that refuses them.
    const refused: readonly SidecarTransferReport[] = [
      { state: 'preparing', phase: 'verifying-source' },
      { state: 'committing', phase: 'local-commit' },
      { state: 'transferring', phase: 'remote-transfer', transferredBytes: 3 },
      { state: 'transferring', phase: 'remote-transfer', transferredBytes: 9 },
      { state: 'transferring', phase: 'remote-transfer', totalBytes: 9 },
    ];
    for (const update of refused) {
      expect(await refusalOf(() => jobs.report(transfer, update))).toBe('transfer_progress_invalid');
    }
    jobs.setOutput(transfer, { result: 'etag' });
    // The output is held back while the job is still running.
    expect(jobs.snapshot(transfer)).not.toHaveProperty('result');
    expect(await refusalOf(() => jobs.close(transfer))).toBe('transfer_active');
    work.resolve(null);
    await settled();
    // Revision 3 counts the start, the one good report and the end. Neither the refused reports
    // nor `setOutput` raised it.
    const end = { revision: 3, state: 'succeeded', phase: 'remote-commit', result: 'etag', transferredBytes: 4 };
    expect(jobs.snapshot(transfer)).toMatchObject(end);
    jobs.close(transfer);
    expect(dispose).toHaveBeenCalledOnce();
    expect(await refusalOf(() => jobs.snapshot(transfer))).toBe('transfer_ref_unknown');
  });

  // Cancelling doesn't decide the end by itself. An unknown remote commit or a pending cleanup
  // must still be told after a cancel, while "revoked" counts as cancelled only if someone did
  // cancel. ECONNRESET is not in small letters, so it becomes the general code.
  it.each([
    ['remote_commit_unknown', true, { state: 'outcome-unknown', errorCode: 'remote_commit_unknown' }],
    ['cleanup_pending', true, { state: 'failed', errorCode: 'cleanup_pending' }],
    ['revoked', true, { state: 'cancelled' }],
    ['revoked', false, { state: 'failed', errorCode: 'revoked' }],
    ['ECONNRESET', false, { state: 'failed', errorCode: 'transfer_failed' }],
  ] as const)('that fails with %s (cancelled: %s) ends as %j', async (code, isCancelled, end) => {
    const { jobs, run, work, transfer, settled } = setUp();
    jobs.start(transfer, 0);
    // The run begins some time after `start` returns, so its signal can't be looked at before
    // this.
    await vi.waitFor(() => expect(run).toHaveBeenCalled());
    if (isCancelled) jobs.cancel(transfer);
    expect(run.mock.calls[0]![0].aborted).toBe(isCancelled);
    work.reject(transferFault(code));
    await settled();
    expect(jobs.snapshot(transfer)).toMatchObject(end);
  });

  it('without output has broken its protocol', async () => {
    const { jobs, work, transfer, settled } = setUp();
    jobs.start(transfer, 0);
    // The run succeeds, but `setOutput` was never called, and that alone makes the job fail.
    work.resolve(null);
    await settled();
    expect(jobs.snapshot(transfer)).toMatchObject({ state: 'failed', errorCode: 'transfer_protocol_error' });
  });
});

it('a job that is cancelled before its turn never runs', async () => {
  const { jobs, run, request, transfer } = setUp();
  expect(jobs.cancel(transfer)).toMatchObject({ state: 'cancelled', phase: 'cleanup' });
  // Starting it afterwards is no error and doesn't revive it.
  expect(jobs.start(transfer, 0).state).toBe('cancelled');
  const others = Array.from({ length: 6 }, () => jobs.create(request).transfer);
  for (const other of others) jobs.start(other, 0);
  // Six are started and four run. As `work` never settles, those four keep their places and two
  // stay in the queue.
  await vi.waitFor(() => expect(run).toHaveBeenCalledTimes(4));
  // The last one is still waiting, so it is cancelled at once, and the freed place in the queue
  // starts nobody.
  expect(jobs.cancel(others[5]!).state).toBe('cancelled');
  expect(run).toHaveBeenCalledTimes(4);
});

it('long polls share an answer, which comes with a change, after ten seconds, or with the end of the sidecar', async () => {
  const { jobs, clock, dispose, transfer } = setUp();
  // Both ask for news after revision 0, and the one start below answers both.
  const [first, second] = [jobs.waitAfter(transfer, 0), jobs.waitAfter(transfer, 0)];
  jobs.start(transfer, 0);
  expect([(await first).revision, (await second).revision]).toEqual([1, 1]);
  // The job is at 1, so a caller that claims to have seen 2 is refused and not left waiting.
  expect(await refusalOf(() => jobs.waitAfter(transfer, 2))).toBe('transfer_revision');
  const quiet = jobs.waitAfter(transfer, 1);
  await clock.advance(10_000);
  // Nothing changed in the ten seconds, so the poll answers with the revision it already had.
  expect((await quiet).revision).toBe(1);
  const cut = refusalOf(() => jobs.waitAfter(transfer, 1));
  // Gives the poll a turn to get under way before the sidecar ends.
  await Promise.resolve();
  jobs.closeGeneration('g');
  expect([await cut, dispose.mock.calls.length, jobs.live()]).toEqual(['transfer_ref_unknown', 1, 0]);
});

it('a package holds sixteen jobs, and forgotten ones go after ten minutes', async () => {
  const { jobs, clock, request, dispose } = setUp();
  // Counts from 1 because `setUp` has already made the first of the sixteen.
  for (let held = 1; held < 16; held += 1) jobs.create(request);
  expect(await refusalOf(() => jobs.create(request))).toBe('transfer_capacity');
  // The limit is per package, so a full one doesn't hinder another.
  jobs.create({ ...request, pluginId: 'other' });
  // A fresh package has room, so only the size of 0 can be the reason for this refusal.
  expect(await refusalOf(() => jobs.create({ ...request, pluginId: 'new', maxBytes: 0 }))).toBe(
    'transfer_progress_invalid',
  );
  await clock.advance(10 * 60_000);
  jobs.create(request);
  // Seventeen are disposed of: sixteen of "p" and one of "other". The one just created is the only
  // one left.
  expect([jobs.live(), dispose.mock.calls.length]).toEqual([1, 17]);
});
