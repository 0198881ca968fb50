/*
 * Runs the work of agents through folders on disk, Git, leases and the ledger, and checks what
 * reaches the project and what becomes of the copies. Most tests begin tasks, create a workstream,
 * enter its copy, write files there, and then review it and deliver or discard it. The helper
 * class sends these requests and reads the present revision of a workstream from the ledger for
 * each one, because a step may have moved it. Deliveries carry the revision and digest of a
 * review, so changing a copy after its review calls for another. Other tests go around the
 * requests, straight to the leases or the ledger, to set up states such as those after a crash.
 */
import {
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmdirSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import type { AgentWorkstream } from '#contracts/shared/ai-tasks/ledger/workstreams.ts';
import { LEDGER_OWNER, LEDGER_PROJECT } from '#contracts/shared/ai-tasks/ledger/testing.ts';
import type { LedgerMutation } from '../../ledger/bridge/bridge.ts';
import { AgentWorkspaceSharedCapacity } from '../../containment/capacity/shared-capacity.ts';
import { runGit } from '../../containment/snapshot/testing.ts';
import { leaseOwnerOf } from '../../workspace/project/session-ports.ts';
import { TestLeases } from '../../workspace/testing.ts';
import { TestReviews } from '../review/testing.ts';

/**
 * Only the members of the answer that the tests pass on or compare. The proposal is there when the
 * review was asked for with a branch.
 */
interface Reviewed {
  readonly review: { readonly leaseRevision: number; readonly digest: string; readonly files: number };
  readonly branchProposal?: { readonly proposalDigest: string };
}

class Streams extends TestReviews {
  create(id: string, task: string): Promise<AgentWorkstream> {
    return this.call('workstreamCreate', { id, ...this.attempt(task) });
  }

  /**
   * The same task always gives the same attempt, so `first` is `first-attempt` of generation 1 in
   * its binding and its requests alike.
   */
  attempt(task: string) {
    return { taskId: task, attemptId: `${task}-attempt`, generation: 1 };
  }

  /** A session of the task begins in the copy. */
  async enter(id: string, task: string): Promise<string> {
    const request = { ...this.attempt(task), workspaceChoice: 'isolated', workstreamId: id };
    const { workspace, cwd } = await this.orchestration.workspace(this.binding(task), request, this.caller);
    const session = this.bridge.sessions.read(this.binding(task))!;
    const next = { ...session, workspace, revision: session.revision + 1 };
    // The session must name its copy in the ledger, or later steps would not find the task working
    // there. The swap expects the revision just read.
    await this.bridge.sessions.compareAndSwap(this.binding(task), session.revision, next);
    return cwd;
  }

  stream(id: string): AgentWorkstream {
    return this.bridge.workstreams.read({ id, ownerId: LEDGER_OWNER, projectKey: LEDGER_PROJECT })!;
  }

  /**
   * Read at the time of the call. Keeping the result over a step that changes the workstream would
   * send an old revision.
   */
  at(id: string): { readonly id: string; readonly revision: number } {
    return { id, revision: this.stream(id).revision };
  }
}

test('two tasks work in one copy, and the project has their work only when it is delivered', async () => {
  const streams = new Streams({ 'a.txt': 'one\n' });
  await streams.begin('first', 'second');
  await streams.create('stream', 'first');
  const copy = await streams.enter('stream', 'first');
  const turn = await streams.turn(() => writeFileSync(path.join(copy, 'a.txt'), 'two\n'), 'first');
  expect(turn!.files.map((file) => file.path)).toEqual(['a.txt']);
  // Entering with a second task joins it to the workstream: the folder is the same, and the task
  // is added after the first.
  expect(await streams.enter('stream', 'second')).toBe(copy);
  expect(streams.stream('stream').taskIds).toEqual(['first', 'second']);
  await streams.turn(() => writeFileSync(path.join(copy, 'b.txt'), 'new\n'), 'second');
  expect(streams.tree()).toEqual({ 'a.txt': 'one\n' });

  const early = await streams.call<Reviewed>('workstreamReview', streams.at('stream'));
  // The changed line in `a.txt` counts as one added and one deleted, and the new `b.txt` as one
  // added: two added, one deleted.
  expect(early.review).toMatchObject({ files: 2, added: 2, deleted: 1 });
  await streams.enter('stream', 'second');
  writeFileSync(path.join(copy, 'b.txt'), 'newer\n');
  const target = { kind: 'working-copy' };
  // The revision of the workstream is fresh each time, so only the values of the review can make a
  // delivery stale.
  const deliver = ({ review: { leaseRevision, digest } }: Reviewed) =>
    streams.call('workstreamDeliver', {
      ...streams.at('stream'),
      review: { leaseRevision, digest, key: 'once' },
      target,
    });
  // `b.txt` was written again after this review, so its digest no longer describes the copy.
  await expect(deliver(early)).rejects.toThrow('workstream_review_stale');
  await deliver(await streams.call<Reviewed>('workstreamReview', streams.at('stream')));
  expect(streams.tree()).toEqual({ 'a.txt': 'two\n', 'b.txt': 'newer\n' });
  expect(streams.stream('stream')).toMatchObject({ state: 'delivered' });
  // Delivery to the working copy changes files but makes no commit that could be recorded.
  expect(streams.stream('stream').deliveryCommit).toBeUndefined();
  // A delivered workstream is closed to further sessions, even those of its own tasks.
  await expect(streams.enter('stream', 'first')).rejects.toThrow('workstream_stale');
});

test('a workstream becomes a commit that its turns are named in, and another one is thrown away', async () => {
  const streams = new Streams({ 'a.txt': 'one\n' });
  await streams.begin('first', 'second');
  await streams.create('branch', 'first');
  const copy = await streams.enter('branch', 'first');
  const turn = await streams.turn(() => writeFileSync(path.join(copy, 'a.txt'), 'two\n'), 'first');
  const branch = { branch: 'agent/work', message: 'Two' };
  const { review, branchProposal } = await streams.call<Reviewed>('workstreamReview', {
    ...streams.at('branch'),
    branch,
  });
  const request = {
    ...streams.at('branch'),
    review: { leaseRevision: review.leaseRevision, digest: review.digest, key: 'once' },
    target: { kind: 'branch', ...branch, ...branchProposal },
  };
  // The proposal digest was given for the message `Two`. With another message it does not fit,
  // although the files are the same.
  const other = { ...request, target: { ...request.target, message: 'Another' } };
  await expect(streams.call('workstreamDeliver', other)).rejects.toThrow('workstream_review_stale');
  const delivered = await streams.call<AgentWorkstream>('workstreamDeliver', request);
  // The commit is looked up in Git itself, so the recorded one is compared with where the branch
  // really stands.
  const sha = runGit(streams.leases.origin.root, 'rev-parse', 'agent/work');
  expect(delivered).toMatchObject({ state: 'delivered', deliveryCommit: { sha, paths: ['a.txt'] } });
  // The work is on the branch only; the files in the project folder stay as they were.
  expect(streams.tree()).toEqual({ 'a.txt': 'one\n' });
  const { commitAttributions } = streams.bridge.read({ ownerId: LEDGER_OWNER, projectKey: LEDGER_PROJECT });
  // The commit is traced to the turn that wrote the file, by the id of its changeset, and to the
  // task of that turn.
  expect(commitAttributions).toMatchObject([{ sha, changesetId: turn!.id, taskId: 'first' }]);
  expect(existsSync(copy)).toBe(false);

  await streams.create('waste', 'second');
  const wasted = await streams.enter('waste', 'second');
  writeFileSync(path.join(wasted, 'a.txt'), 'waste\n');
  // The discard below has to work from what was stored, not from what was held in memory.
  streams.restart();
  const first = await streams.call<{ token: string }>('workstreamReviewDiscard', streams.at('waste'));
  // A second look gives a new token and makes the first one useless, so a discard always follows
  // the latest look.
  const { token } = await streams.call<{ token: string }>('workstreamReviewDiscard', streams.at('waste'));
  const discard = (given: string) => streams.call('workstreamDiscard', { ...streams.at('waste'), token: given });
  await expect(discard(first.token)).rejects.toThrow('workstream_discard_review_required');
  await discard(token);
  expect(streams.stream('waste')).toMatchObject({ state: 'discarded' });
  expect(existsSync(wasted)).toBe(false);
  expect(readFileSync(streams.file('a.txt'), 'utf8')).toBe('one\n');
  expect(streams.reports).toEqual([]);
});

test('the results of automations wait together in one copy of the project as it is, and are applied like any work', async () => {
  const streams = new Streams({ 'a.txt': 'one\n', '.gitignore': 'out/\n' });
  const { host } = streams.leases;
  await streams.begin('first', 'second', 'third', 'fourth');
  // The content names the task, so the files show later whose result has stood.
  const propose = (task: string, name: string) =>
    streams.orchestration.propose(streams.binding(task), { path: name, content: `${task}\n` }, streams.caller);
  // Several may end at the same time.
  await Promise.all([propose('first', 'reports/daily.md'), propose('second', 'reports/weekly.md')]);
  // Git ignores `out/`, so no review would show this file. The copy made for it is discarded, and
  // the two results before it go on waiting.
  await expect(propose('second', 'out/weekly.md')).rejects.toThrow('automation_destination_ignored');
  // The project moves on while results wait, so a copy made before this would be behind it.
  streams.write('a.txt', 'two\n');
  // The next result gets a new copy of the project as it is now. The earlier files are carried
  // over first, and then `third` replaces the daily report of `first`.
  const id = await propose('third', 'reports/daily.md');
  // The copy before it was discarded once the new one held everything.
  expect(host.liveGenerations()).toHaveLength(1);

  const { review } = await streams.call<Reviewed>('workstreamReview', streams.at(id));
  // Only the two reports differ. `a.txt` is no change, because the copy began with its new
  // content.
  expect(review.files).toBe(2);
  const { leaseRevision, digest } = review;
  const delivery = { review: { leaseRevision, digest, key: 'once' }, target: { kind: 'working-copy' } };
  await streams.call('workstreamDeliver', { ...streams.at(id), ...delivery });
  const reports = { 'reports/daily.md': 'third\n', 'reports/weekly.md': 'second\n' };
  expect(streams.tree()).toEqual({ 'a.txt': 'two\n', '.gitignore': 'out/\n', ...reports });
  expect(host.liveGenerations()).toEqual([]);

  // A task that has changed its own copy has the result there, beside the rest of its work.
  await streams.create('own', 'fourth');
  await streams.enter('own', 'fourth');
  // The task has a copy of its own, but with no changed files in it, so the result goes to the
  // common one.
  expect(await propose('fourth', 'reports/daily.md')).not.toBe('own');
  const copy = await streams.enter('own', 'fourth');
  writeFileSync(path.join(copy, 'b.txt'), 'new\n');
  // With `b.txt` changed the count is no longer zero, and the result joins that work.
  expect(await propose('fourth', 'reports/daily.md')).toBe('own');
  expect(readFileSync(path.join(copy, 'reports/daily.md'), 'utf8')).toBe('fourth\n');
  // One copy is the task's own, the other still holds the result proposed while that was clean.
  expect(host.liveGenerations()).toHaveLength(2);
});

test('a copy in which nothing was changed makes room for the next one', async () => {
  const streams = new Streams({ 'a.txt': 'one\n' });
  const tasks = ['changed', 'clean', 'busy', 'mine', 'next'];
  await streams.begin(...tasks);
  const stores = [{ root: streams.leases.storeRoot, records: 'leases' }];
  // Three copies fill the project, so a fourth needs one of them to go.
  const sharedCapacity = new AgentWorkspaceSharedCapacity(stores, { capacity: { generationsPerOrigin: 3 } });
  streams.restart({ sharedCapacity });
  // Marks the session as exited, without which its copy counts as in use.
  const end = (task: string): Promise<boolean> => {
    const session = streams.bridge.sessions.read(streams.binding(task))!;
    const next = { ...session, state: 'exited', revision: session.revision + 1 } as const;
    return streams.bridge.sessions.compareAndSwap(streams.binding(task), session.revision, next);
  };
  for (const task of ['changed', 'clean', 'busy']) await streams.create(task, task);
  writeFileSync(path.join(await streams.enter('changed', 'changed'), 'a.txt'), 'two\n');
  await end('changed');
  await end('clean');
  // Of the three copies, `changed` holds work and the session of `busy` has not ended. Only
  // `clean` can give way.
  await streams.create('mine', 'mine');
  expect(['changed', 'clean', 'busy', 'mine'].map((id) => streams.stream(id).state)).toEqual([
    'active',
    'discarded',
    'active',
    'active',
  ]);
  // Now none can: one has changes, and the sessions of the other two still go on. The request
  // fails rather than losing work.
  await expect(streams.create('next', 'next')).rejects.toThrow('workspace_generation_limit_exceeded');
});

test('a copy that was made for the result of an automation, and that nobody can reach, goes at the next start', async () => {
  const leases = new TestLeases({ 'a.txt': 'one\n' });
  // No workstream is created for this lease, so nothing in the ledger leads to it. The attempt id
  // has the form that proposals use.
  await leases.open({ attemptId: 'output-1', automation: true });
  await leases.open();
  expect(leases.host.liveGenerations()).toHaveLength(2);
  await leases.restart().recover();
  // The lease opened with the defaults stays; recovery takes only the one made for an automation.
  expect(leases.host.liveGenerations()).toHaveLength(1);
});

test('a session may look at a copy of its own, also once it is taken up again; old copies make room', async () => {
  const streams = new Streams({ 'a.txt': 'one\n' });
  // The ledger has them the other way round.
  const tasks = Array.from({ length: 7 }, (_, index) => `task-${7 - index}`);
  let now = Date.now();
  await streams.begin(...tasks);
  // Opens a copy for looking and at once records the session as exited, so that it counts among
  // the ended ones for the next call.
  const look = async (task: string): Promise<string> => {
    const binding = streams.binding(task);
    const request = { ...streams.attempt(task), workspaceChoice: 'read-only' };
    const { workspace, cwd } = await streams.orchestration.workspace(binding, request, streams.caller);
    const session = streams.bridge.sessions.read(binding)!;
    // Each session starts a second after the one before, which gives a clear order that differs
    // from the order of the task ids.
    const startedAt = new Date((now += 1000)).toISOString();
    const next = { ...session, workspace, state: 'exited', startedAt, revision: session.revision + 1 } as const;
    await streams.bridge.sessions.compareAndSwap(binding, session.revision, next);
    return cwd;
  };
  const copies: string[] = [];
  for (const task of tasks) copies.push(await look(task));
  expect(new Set(copies).size).toBe(7);
  // When the seventh copy is opened, six sessions have ended. The last four are kept and the two
  // oldest go, which leaves five with the new one.
  expect(copies.map((copy) => existsSync(copy))).toEqual([false, false, true, true, true, true, true]);
  const last = copies.at(-1)!;
  expect(streams.tree(last)).toEqual({ 'a.txt': 'one\n' });
  // No write bit is set for owner, group or others.
  expect(statSync(path.join(last, 'a.txt')).mode & 0o222).toBe(0);
  // Ends every attempt in the ledger, so that no copy is kept merely because its attempt still
  // runs.
  const end: LedgerMutation = (document) => ({
    ...document,
    records: document.records.map((entry) => ({
      ...entry,
      attempts: entry.attempts.map((attempt) => ({ ...attempt, endedAt: attempt.startedAt })),
    })),
  });
  await streams.bridge.mutate(streams.caller, end);
  // A session in the project itself makes room, too, but not here.
  await streams.turn(() => null, tasks[0]);
  expect(existsSync(last)).toBe(true);
  // The task finds its session again in the folder in which it began.
  expect(await look(tasks.at(-1)!)).toBe(last);
  // The first copy had made room, so this task has to begin in a new one.
  expect(await look(tasks[0]!)).not.toBe(copies[0]);
});

test('what is taken out of a copy after it was looked at is not delivered, and stands in the way no more', async () => {
  const streams = new Streams({ 'a.txt': 'one\n' });
  await streams.begin('first');
  await streams.create('stream', 'first');
  const copy = await streams.enter('stream', 'first');
  const turn = await streams.turn(() => {
    writeFileSync(path.join(copy, 'a.txt'), 'two\n');
    writeFileSync(path.join(copy, 'b.txt'), 'new\n');
    symlinkSync('a.txt', path.join(copy, 'link'));
  }, 'first');
  const look = () => streams.call<Reviewed>('workstreamReview', streams.at('stream'));
  // A single link makes the whole review fail, and with it any delivery, until it is taken out.
  await expect(look()).rejects.toThrow('workspace_change_unsupported');
  // The link has no lines to choose from, so it is rejected as a whole file.
  await streams.reject(turn!, 'link', 'file:link');
  expect((await look()).review.files).toBe(2);
  // Rejecting the only change in `a.txt` puts it back in the copy, so the review taken just before
  // is out of date and another follows.
  await streams.reject(turn!, 'a.txt', turn!.files[0]!.hunks[0]!.id);
  const { leaseRevision, digest } = (await look()).review;
  const delivery = { review: { leaseRevision, digest, key: 'once' }, target: { kind: 'working-copy' } };
  await streams.call('workstreamDeliver', { ...streams.at('stream'), ...delivery });
  // Only `b.txt` is left to deliver; neither the rejected text nor the link reaches the project.
  expect(streams.tree()).toEqual({ 'a.txt': 'one\n', 'b.txt': 'new\n' });
});

test.each(['delivers it again', 'discards it'])('of a delivery that was cut off, when the person %s', async (what) => {
  const streams = new Streams({ 'a.txt': 'one\n', 'b.txt': 'one\n', 'c.txt': 'one\n' });
  await streams.begin('first');
  // Stands for the person saving a file while the delivery is writing.
  let save = (): void => writeFileSync(streams.file('b.txt'), 'mine\n');
  // Saves once and then does nothing, so that only the first delivery is disturbed and the second
  // can run through.
  const onDispatchedEffect = (): void => {
    save();
    save = () => undefined;
  };
  streams.restart({ onDispatchedEffect });
  await streams.create('stream', 'first');
  const copy = await streams.enter('stream', 'first');
  for (const name of ['a.txt', 'b.txt', 'c.txt', 'd.txt']) writeFileSync(path.join(copy, name), 'new\n');
  // Every try takes a new review and its own key, so the second is not taken for a repeat of the
  // first.
  const deliver = async (key: string) => {
    const { leaseRevision, digest } = (await streams.call<Reviewed>('workstreamReview', streams.at('stream'))).review;
    const delivery = { review: { leaseRevision, digest, key }, target: { kind: 'working-copy' } };
    return await streams.call('workstreamDeliver', { ...streams.at('stream'), ...delivery });
  };
  await expect(deliver('first')).rejects.toThrow('workspace_apply_recovery_required');
  // The delivery stopped in the middle: `a.txt` is written, `b.txt` holds what the person saved,
  // and `c.txt` and `d.txt` were not reached.
  expect(streams.tree()).toEqual({ 'a.txt': 'new\n', 'b.txt': 'mine\n', 'c.txt': 'one\n' });
  if (what === 'discards it') {
    const { token } = await streams.call<{ token: string }>('workstreamReviewDiscard', streams.at('stream'));
    await streams.call('workstreamDiscard', { ...streams.at('stream'), token });
    // Discarding also takes back what the cut-off delivery had written, here `a.txt`, but leaves
    // what the person saved.
    expect(streams.tree()).toEqual({ 'a.txt': 'one\n', 'b.txt': 'mine\n', 'c.txt': 'one\n' });
  } else {
    expect(await deliver('again')).toMatchObject({ state: 'delivered' });
    // The rest is delivered now, and `b.txt` keeps the person's text.
    expect(streams.tree()).toEqual({ 'a.txt': 'new\n', 'b.txt': 'mine\n', 'c.txt': 'new\n', 'd.txt': 'new\n' });
  }
});

test('a workstream whose copy reached the project by another way, or is gone, does not stay active', async () => {
  const streams = new Streams({ 'a.txt': 'one\n' });
  await streams.begin('first', 'second');
  const { host } = streams.leases;
  const owner = leaseOwnerOf(streams.caller);
  for (const task of ['first', 'second']) {
    await streams.create(task, task);
    writeFileSync(path.join(await streams.enter(task, task), 'b.txt'), 'new\n');
  }
  const { leaseRevision, digest } = (await streams.call<Reviewed>('workstreamReview', streams.at('first'))).review;
  const { lease } = await host.reattachWorkstream(owner, 'first');
  // As it is after a crash, and after an apply that the person has finished.
  const request = { revision: leaseRevision, reviewedDigest: digest, idempotencyKey: 'once' };
  const options = { confirmVisibleReview: () => true, workstreamId: 'first' };
  // Applied through the host alone, so the project has the work while the ledger still calls the
  // workstream active.
  expect(await host.apply(owner, lease.leaseId, request, options)).toMatchObject({ ok: true });
  const review = { leaseRevision, digest, key: 'once' };
  const again = { ...streams.at('first'), review, target: { kind: 'working-copy' } };
  // The same review and key are sent again. The work is already there, so the answer only brings
  // the ledger up to date.
  expect(await streams.call('workstreamDeliver', again)).toMatchObject({ state: 'delivered' });

  // Here the copy is thrown away behind the back of the ledger.
  await host.discardWorkstream(owner, (await host.reattachWorkstream(owner, 'second')).lease.leaseId, 'second');
  streams.restart();
  await expect(streams.call('workstreamReview', streams.at('second'))).rejects.toThrow('workstream_stale');
  // The refused review has also settled the state, so the workstream does not wait for a copy that
  // is gone.
  expect(streams.stream('second').state).toBe('discarded');
  expect(streams.reports).toEqual([]);
});

test('the copy of an agent in a terminal is reviewed, also when the project has a file that no review can name', async () => {
  const streams = new Streams({ 'a.txt': 'one\n', 'why?.txt': 'old\n' });
  await streams.begin('task');
  const goalRef = { kind: 'native-session', id: 'codex:native-session:one' };
  // Turns the task into one of a terminal agent, which has no session in the ledger.
  await streams.bridge.mutate(streams.caller, (document) => ({
    ...document,
    records: document.records.map((entry) => ({
      ...entry,
      session: null,
      task: { ...entry.task, kind: 'native-session', goalRef },
    })),
  }));
  await streams.create('stream', 'task');
  // The odd file name is in the project but unchanged, so it neither counts nor makes the review
  // fail.
  expect((await streams.call<Reviewed>('workstreamReview', streams.at('stream'))).review.files).toBe(0);
});

test('a workstream stays active while the record of its copy cannot be read', async () => {
  const streams = new Streams({ 'a.txt': 'one\n' });
  await streams.begin('task');
  await streams.create('stream', 'task');
  const { lease } = await streams.leases.host.reattachWorkstream(leaseOwnerOf(streams.caller), 'stream');
  const file = path.join(streams.leases.storeRoot, 'leases', `${lease.leaseId}.json`);
  renameSync(file, `${file}.aside`);
  // A folder in the place of the record makes reading it fail in another way than a missing file
  // would.
  mkdirSync(file);
  // After a restart the record has to be read from disk again.
  streams.restart();
  await expect(streams.call('workstreamReview', streams.at('stream'))).rejects.toThrow();
  // A record that cannot be read does not prove that the copy is gone. Closing the workstream here
  // would give up work that still exists.
  expect(streams.stream('stream').state).toBe('active');
  rmdirSync(file);
  renameSync(`${file}.aside`, file);
  streams.restart();
  // With the record back in place the same workstream can be reviewed again, and nothing in its
  // copy has changed.
  expect((await streams.call<Reviewed>('workstreamReview', streams.at('stream'))).review.files).toBe(0);
});
