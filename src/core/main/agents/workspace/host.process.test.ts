/*
 * Runs the lease host against real folders and Git repositories and follows leases from their
 * opening to an apply, a discard or a close. A test opens a lease through TestLeases, changes its
 * copy on disk or through the host, and then compares the answers with what is left in the project
 * and the store. Expected refusals are matched by their code, while valueOf takes the value out of
 * an answer that has to succeed. The order of calls matters throughout: a scan yields the revision
 * and digest that an apply must present, and a later change of the lease makes them stale.
 */
import { randomBytes } from 'node:crypto';
import { chmodSync, existsSync, linkSync, mkdirSync, readdirSync, readFileSync, renameSync } from 'node:fs';
import { rmSync, statSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { describe, expect, test, vi } from 'vitest';
import { createTestClock } from '#core/shared/lifecycle/testing.ts';
import { canMount, SmallDisk } from '#test/driver/small-disk.ts';
import { temporaryFolder } from '../../filesystem/testing/temporary-folder.ts';
import { readTree } from '../containment/apply/testing.ts';
import { runGit } from '../containment/snapshot/testing.ts';
import type { ReviewFacts } from '../containment/review/change-review.ts';
import type { InteractiveJoin } from './contract.ts';
import { agentWorkspaceOpenIssue } from './open-request.ts';
import { transitionPath } from './states.ts';
import { OWNER, TestLeases, valueOf } from './testing.ts';

/**
 * In the first test a.txt gets new text, gone.txt is deleted, old.txt is renamed with its text
 * unchanged, and run.sh changes only its mode. Other tests reuse the same four files.
 */
const FILES = { 'a.txt': 'one\n', 'gone.txt': 'gone\n', 'old.txt': 'a text that moves\n', 'run.sh': 'echo run\n' };
/**
 * Lists the copies that still lie in the store. It throws when the folder was never made, which is
 * why the test of the full disk looks for the folder first.
 */
const generationsOf = ({ storeRoot }: TestLeases): string[] => readdirSync(path.join(storeRoot, 'generations'));

describe('an isolated lease', () => {
  test('keeps the project as it is until its reviewed changes are applied', async () => {
    const onMoved = vi.fn();
    const leases = new TestLeases(FILES, { onMoved });
    const { root } = leases.origin;
    // Uncommitted work, a link and a submodule are no obstacle.
    leases.origin.write('a.txt', 'one\nedited by the person\n');
    symlinkSync('a.txt', path.join(root, 'link'));
    // Git does not clone submodules over the file transport by default, so this one command allows
    // it. The project serves as its own submodule, which saves a second repository.
    runGit(root, '-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', root, 'module');
    // Taken after the person's edit, the link and the submodule, so that the later comparisons
    // show that neither the opening nor the scan touched them.
    const before = readTree(root);
    const status = runGit(root, 'status', '--porcelain');

    const { leaseId } = await leases.open();
    const copy = await leases.workspaceOf(leaseId);
    expect(readFileSync(path.join(copy, 'a.txt'), 'utf8')).toBe('one\nedited by the person\n');
    writeFileSync(path.join(copy, 'a.txt'), 'two\n');
    mkdirSync(path.join(copy, 'new/deep'), { recursive: true });
    writeFileSync(path.join(copy, 'new/deep/b.txt'), 'new\n');
    rmSync(path.join(copy, 'gone.txt'));
    renameSync(path.join(copy, 'old.txt'), path.join(copy, 'moved.txt'));
    // Changes the mode and not the text. The scan still has to report run.sh as replaced, and the
    // apply has to carry the 755 over.
    chmodSync(path.join(copy, 'run.sh'), 0o755);
    // After this commit a comparison with the copy's own HEAD would find nothing. The five entries
    // expected below can only come from a comparison with the state at the opening.
    runGit(copy, 'add', '--all');
    runGit(copy, 'commit', '--quiet', '--message', 'The agent commits in its copy');

    const scanned = valueOf(await leases.host.scan(OWNER, leaseId));
    // The entries are in the order of their paths. A rename is one entry under its new name, so
    // old.txt does not appear as a deletion.
    expect(scanned.review?.entries.map(({ kind, path: name }) => `${kind} ${name}`)).toEqual([
      'replace a.txt',
      'delete gone.txt',
      'rename moved.txt',
      'create new/deep/b.txt',
      'replace run.sh',
    ]);
    expect(readTree(root)).toEqual(before);
    expect(runGit(root, 'status', '--porcelain')).toBe(status);

    const ask = vi.fn((_facts: ReviewFacts) => true);
    const applied = valueOf(await leases.apply(scanned, ask));
    expect(ask).toHaveBeenCalledOnce();
    // Four of the five entries are put to the person: the deletion, the move, the new file and the
    // change of mode. The new text of a.txt, which existed before, is not among the items.
    expect(ask.mock.calls[0]![0].items.map(({ path: name }) => name)).toEqual([
      'gone.txt',
      'moved.txt',
      'new/deep/b.txt',
      'run.sh',
    ]);
    expect(applied).toMatchObject({ state: 'closed', applied: true });
    const after = readTree(root);
    // readTree gives the mode before the text, so one comparison covers both.
    expect(after['a.txt']).toBe('644 two\n');
    expect(after['new/deep/b.txt']).toBe('644 new\n');
    expect(after['moved.txt']).toBe('644 a text that moves\n');
    expect(after['run.sh']).toBe('755 echo run\n');
    // The callback hears of the rename once, with absolute paths, the old one first. The other
    // four changes do not reach it.
    expect(onMoved.mock.calls).toEqual([[path.join(root, 'old.txt'), path.join(root, 'moved.txt')]]);
    expect([after['gone.txt'], after['old.txt']]).toEqual([undefined, undefined]);
    expect(generationsOf(leases)).toEqual([]);
    // The answer was lost, and the same apply is asked for again.
    expect(valueOf(await leases.apply(scanned))).toMatchObject({ applied: true });
  });

  test('is applied whole before the host ends', async () => {
    // Resolves when the host announces the effect, which is just before the apply touches the
    // project.
    const begun = Promise.withResolvers<void>();
    const leases = new TestLeases(FILES, { onDispatchedEffect: () => begun.resolve() });
    const { leaseId } = await leases.open();
    writeFileSync(path.join(await leases.workspaceOf(leaseId), 'run.sh'), 'echo two\n');
    // Deliberately not awaited, so that settle is called while the apply is still under way.
    const applying = leases.apply(valueOf(await leases.host.scan(OWNER, leaseId)));
    // Without this wait settle could run before there is any change of the project to wait for,
    // and the test would prove nothing.
    await begun.promise;
    await leases.host.settle();
    // Read before the apply's own promise is awaited: the end of settle alone must mean that the
    // file is written.
    expect(readTree(leases.origin.root)['run.sh']).toBe('644 echo two\n');
    expect(valueOf(await applying)).toMatchObject({ state: 'closed', applied: true });
  });

  test('is not applied over what the person saved since, nor without their consent', async () => {
    const leases = new TestLeases(FILES);
    const { leaseId } = await leases.open();
    const write = (name: string, content: string) => leases.host.writeFile(OWNER, leaseId, { path: name, content });
    valueOf(await write('new.txt', 'new'));
    valueOf(await write('a.txt', 'two'));
    const scanned = valueOf(await leases.host.scan(OWNER, leaseId));
    // A refusal by the person does not use up the scan. The same one is presented again further
    // down and gets as far as the comparison with the project.
    expect(await leases.apply(scanned, () => false)).toMatchObject({ code: 'workspace_review_declined' });
    // One revision less stands for a review of an earlier state of the lease. It is refused
    // although the digest still fits.
    expect(await leases.apply({ ...scanned, revision: scanned.revision - 1 })).toMatchObject({
      code: 'workspace_review_stale',
    });
    // The lease was opened on the text one, so the project no longer matches what the change was
    // based on. Applying two now would lose what the person saved.
    leases.origin.write('a.txt', 'saved by the person');
    const refused = await leases.apply(scanned);
    expect(refused).toMatchObject({ ok: false, code: 'workspace_input_stale' });
    expect(readFileSync(path.join(leases.origin.root, 'a.txt'), 'utf8')).toBe('saved by the person');
    // The refused apply puts the lease back to where it waited for its review, and from there it
    // can still be discarded.
    expect(valueOf(await leases.host.status(OWNER, leaseId))).toMatchObject({ state: 'awaiting-review' });
    expect(valueOf(await leases.host.discard(OWNER, leaseId)).state).toBe('closed');
    expect(generationsOf(leases)).toEqual([]);
  });

  test('has files that tools edit within its policy and scope', async () => {
    // The bytes ff and fe cannot occur in UTF-8, so bytes.bin can be found but not returned as
    // text.
    const leases = new TestLeases({ ...FILES, 'secret/x': 'x', 'bytes.bin': new Uint8Array([0xff, 0xfe]) });
    const { leaseId } = await leases.open({ readScope: ['*', 'src/**'] });
    const { host } = leases;
    const copy = await leases.workspaceOf(leaseId);
    // An answer without a code gives undefined, so a call that succeeds against expectation fails
    // the comparison instead of throwing.
    const codeOf = async (answer: Promise<unknown>) => ((await answer) as { code?: string }).code;
    const read = (name: string) => codeOf(host.readFile(OWNER, leaseId, name));
    expect(valueOf(await host.readFile(OWNER, leaseId, 'a.txt')).content).toBe('one\n');
    expect(await read('secret/x')).toBe('workspace_path_denied');
    expect(await read('../a.txt')).toBe('workspace_path_invalid');
    expect(await read('bytes.bin')).toBe('workspace_file_not_text');
    expect(await read('none')).toBe('workspace_file_missing');
    // Three ways out of the copy follow: a link to a file, a link to a folder on the way to a
    // file, and a second name for the same file. The last one lies wholly inside the copy and is
    // refused all the same.
    symlinkSync('/etc/passwd', path.join(copy, 'passwd'));
    symlinkSync('/etc', path.join(copy, 'src'));
    linkSync(path.join(copy, 'a.txt'), path.join(copy, 'twice'));
    for (const name of ['passwd', 'src/passwd', 'twice']) expect(await read(name)).toBe('workspace_path_escapes_lease');
    // Removes the link itself and not the folder behind it. The rename below needs the name src
    // for a real folder.
    rmSync(path.join(copy, 'src'));
    // Brings a.txt back to a single name, so that the later edits of it are judged by their own
    // faults.
    rmSync(path.join(copy, 'twice'));

    // The cast lets a test send incomplete changes, such as the rename without a new path below.
    const edit = (change: object) => host.mutateSnapshotFile(OWNER, leaseId, change as never);
    chmodSync(path.join(copy, 'run.sh'), 0o755);
    valueOf(await edit({ kind: 'rename', path: 'run.sh', newPath: 'src/go.sh' }));
    // Masks the three execute bits: 755 and 111 give 111, so the rename has kept the file
    // executable.
    expect(statSync(path.join(copy, 'src/go.sh')).mode & 0o111).toBe(0o111);
    expect(existsSync(path.join(copy, 'run.sh'))).toBe(false);
    // Creating over an existing file is a conflict and never an overwrite.
    expect(await codeOf(edit({ kind: 'create', path: 'a.txt' }))).toBe('workspace_apply_conflict');
    expect(await codeOf(edit({ kind: 'rename', path: 'a.txt' }))).toBe('workspace_path_invalid');
    // The link passwd cannot be deleted through the host either, so it is still there for the scan
    // below.
    expect(await codeOf(edit({ kind: 'delete', path: 'passwd' }))).toBe('workspace_path_escapes_lease');
    // The copy differs from its start, and a plain close does not throw changes away. That takes a
    // discard.
    expect(await codeOf(host.close(OWNER, leaseId))).toBe('workspace_lease_dirty');

    // A link that the agent left never reaches the project.
    expect(await codeOf(host.scan(OWNER, leaseId))).toBe('workspace_change_unsupported');
    // The rejected scan leaves its mark on the lease: it waits for a review that does not exist,
    // and the view counts the one path that stood in the way.
    const view = valueOf(await host.status(OWNER, leaseId));
    expect(view).toMatchObject({ state: 'awaiting-review', review: null, rejected: { count: 1 } });
  });

  test('belongs to one installation, and to one host at a time', async () => {
    const leases = new TestLeases(FILES);
    const { leaseId } = await leases.open();
    // A foreign owner and an unknown id get the very same answer, so nobody learns from it that
    // another installation has such a lease.
    const none = { ok: false, code: 'invalid_agent_workspace_lease_ref', detail: 'no such lease' };
    expect(await leases.host.status({ ...OWNER, installationId: 'other' }, leaseId)).toEqual(none);
    expect(await leases.host.status(OWNER, leaseId.toUpperCase())).toEqual(none);

    // Another instance starts, recovers and sweeps while the first works with the lease.
    const second = leases.start();
    // The lease is held by the first host, so the second neither settles it nor counts it as a
    // failed cleanup, and its copy stays.
    expect(await second.recover()).toEqual({ settled: 0, cleanupUncertain: [] });
    expect(generationsOf(leases)).toHaveLength(1);
    expect(await second.status(OWNER, leaseId)).toMatchObject({ code: 'workspace_lease_elsewhere' });
    valueOf(await leases.host.writeFile(OWNER, leaseId, { path: 'a.txt', content: 'two' }));
    // Gives up the first host's hold. From here on the second can take the lease, and it finds the
    // text that the first one wrote.
    leases.host.dispose();
    expect(valueOf(await second.reattach(OWNER, { taskId: 'task', attemptId: 'attempt' }))).toMatchObject({ leaseId });
    expect(valueOf(await second.readFile(OWNER, leaseId, 'a.txt')).content).toBe('two');
    second.dispose();
  });
});

test('read-only and direct leases show the project, and end without a trace', async () => {
  const leases = new TestLeases(FILES);
  const direct = await leases.open({ mode: 'direct' });
  const readOnly = await leases.open({ mode: 'read-only', attemptId: 'second' });
  // Written after both leases were opened. The direct lease reads the project itself and sees two,
  // while the read-only lease reads its copy and still sees one.
  leases.origin.write('a.txt', 'two\n');
  const textIn = async (leaseId: string) => valueOf(await leases.host.readFile(OWNER, leaseId, 'a.txt')).content;
  expect([await textIn(direct.leaseId), await textIn(readOnly.leaseId)]).toEqual(['two\n', 'one\n']);
  // A direct lease changes the project in place, so there are no separate changes to review.
  expect(await leases.host.scan(OWNER, direct.leaseId)).toMatchObject({ code: 'workspace_mode_unsupported' });

  // The first session gives a direct lease a copy to compare with.
  const sessions = [direct, direct].map(({ leaseId }) => leases.host.sessionWorkspace(OWNER, leaseId));
  const [workspace, again] = await Promise.all(sessions);
  expect(workspace).toMatchObject({ mode: 'direct', capture: { originRoot: leases.origin.root } });
  expect(again!.snapshot.layout.id).toBe(workspace!.snapshot.layout.id);
  await leases.host.registerSessionBaseline(OWNER, direct.leaseId, workspace!.snapshot.layout.id);
  // With no reachable generations given, only the list of live tasks can keep a baseline. While
  // task is in it nothing is retired, and without it the one registered baseline goes.
  const place = { originRoot: leases.origin.root, workspaceId: 'workspace', reachableGenerations: [] };
  expect(await leases.host.retireSessionBaselines(OWNER, { ...place, liveTaskIds: ['task'] })).toBe(0);
  expect(await leases.host.retireSessionBaselines(OWNER, { ...place, liveTaskIds: [] })).toBe(1);

  // The project gets a new commit under the read-only lease, which must not keep that lease from
  // closing.
  leases.origin.commit();
  expect(valueOf(await leases.host.close(OWNER, readOnly.leaseId)).state).toBe('closed');
  expect(generationsOf(leases)).toEqual([]);
});

test('a workstream keeps its lease, and lets the next task work on after a scan', async () => {
  const leases = new TestLeases(FILES);
  const { host } = leases;
  const { leaseId } = await leases.open();
  // From here on the lease belongs to stream. Calls that do not name this workstream are refused,
  // be it a discard, an apply or a continuation under another name.
  valueOf(await host.retainWorkstream(OWNER, leaseId, 'stream'));
  valueOf(await host.writeFile(OWNER, leaseId, { path: 'a.txt', content: 'two\n' }));
  valueOf(await host.scan(OWNER, leaseId));
  const retained = { code: 'workspace_workstream_retained' };
  expect(await host.discard(OWNER, leaseId)).toMatchObject(retained);
  expect(await host.continueWorkstream(OWNER, leaseId, 'other')).toMatchObject(retained);
  // Continuing drops the review along with the waiting state, so what was scanned before cannot be
  // applied later without a new scan.
  expect(valueOf(await host.continueWorkstream(OWNER, leaseId, 'stream'))).toMatchObject({
    state: 'running',
    review: null,
  });
  // The next task takes the place of the one that opened the lease, and the binding for sessions
  // shows it at once.
  valueOf(await host.bindWorkstreamAttempt(OWNER, leaseId, 'stream', { taskId: 'next', attemptId: 'first' }));
  expect(await host.sessionAttemptBinding(OWNER, leaseId)).toEqual({
    taskId: 'next',
    attemptId: 'first',
    workstreamId: 'stream',
  });
  const scanned = valueOf(await host.scan(OWNER, leaseId));
  expect(await leases.apply(scanned)).toMatchObject(retained);
  // Built by hand because this apply has to name its workstream. The revision and the digest come
  // from the second scan.
  const reviewed = {
    revision: scanned.revision,
    reviewedDigest: scanned.review!.changeSetDigest,
    idempotencyKey: 'key',
  };
  expect(valueOf(await host.apply(OWNER, leaseId, reviewed, { workstreamId: 'stream' })).state).toBe('closed');
  // Releasing works after the apply has already closed the lease. Looking for the workstream
  // afterwards rejects instead of answering with a code.
  expect(valueOf(await host.releaseWorkstream(OWNER, leaseId, 'stream')).state).toBe('closed');
  await expect(host.reattachWorkstream(OWNER, 'stream')).rejects.toThrow('workspace_workstream_invalid');
});

test("a terminal starts once with its token, and ends before the lease's copy is read", async () => {
  // A clock that the test moves itself, so that the expiry of a token needs no real waiting.
  const clock = createTestClock();
  const stopped: string[] = [];
  const createInteractiveJoin = (onEnd: () => void): InteractiveJoin => ({
    spawnFailed: onEnd,
    // Records the stop and then reports the end through onEnd, as a real terminal does once it is
    // gone. The scan relies on that report before it reads the copy.
    async stopAndJoin() {
      stopped.push('terminal');
      onEnd();
    },
  });
  const leases = new TestLeases(FILES, { clock, createInteractiveJoin });
  const { host } = leases;
  const { leaseId } = await leases.open();
  const launch = { command: '/bin/sh', args: ['-c', 'true'] };
  const tokenOf = async () => valueOf(await host.openInteractive(leaseId, launch)).runToken;
  // The command has to be an absolute path: /bin/sh is accepted and sh is not.
  expect(await host.openInteractive(leaseId, { ...launch, command: 'sh' })).toMatchObject({
    code: 'workspace_request_invalid',
  });
  expect(await host.openInteractive(leaseId, { ...launch, relativeCwd: '.git' })).toMatchObject({
    code: 'workspace_path_escapes_lease',
  });
  // Asking again replaces a token that was not redeemed, so only the newest of the two is still
  // owned.
  const first = await tokenOf();
  const second = await tokenOf();
  expect([host.ownsRunToken(first), host.ownsRunToken(second)]).toEqual([false, true]);
  expect(await host.consumeRunToken(second, 'another lease')).toBeNull();
  const late = await tokenOf();
  // Moves the clock 61 seconds on, which is longer than a token lives.
  await clock.advance(61_000);
  expect(await host.consumeRunToken(late)).toBeNull();
  const redeemed = await host.consumeRunToken(await tokenOf());
  expect(redeemed).toMatchObject({ ...launch, cwd: expect.stringContaining('workspace') });
  // The scan meets one terminal that runs and one token that nobody has redeemed. It stops the
  // first and withdraws the second, so there is one entry in stopped and not two.
  const pending = await tokenOf();
  valueOf(await host.scan(OWNER, leaseId));
  expect(stopped).toEqual(['terminal']);
  expect(await host.consumeRunToken(pending)).toBeNull();
});

test('a scan ends the program of a signed launch, and waits for none that was never started', async () => {
  const leases = new TestLeases(FILES);
  const { host } = leases;
  const { leaseId } = await leases.open();
  const [dropped, started] = [
    valueOf(await host.openSession(OWNER, leaseId)),
    valueOf(await host.openSession(OWNER, leaseId)),
  ];
  expect(started.cwd).toContain('workspace');
  // Reports that this launch never became a process. Otherwise the scan would have a program to
  // wait for that nobody can end.
  dropped.processJoin.spawnFailed(new Error('nobody redeemed it'));
  // Stopping has to be followed by disposed, since the scan goes on only when the program is known
  // to have ended.
  const stop = vi.fn(() => void started.processJoin.disposed?.());
  // The way to stop the program is handed over before its start is reported, so there is no moment
  // in which it runs and cannot be stopped.
  started.processJoin.beforeSpawn?.(stop);
  started.processJoin.backendStarted?.();
  valueOf(await host.scan(OWNER, leaseId));
  expect(stop).toHaveBeenCalledOnce();
  // After the scan the lease waits for its review, and a new session could change the copy that
  // was just read.
  expect(await host.openSession(OWNER, leaseId)).toMatchObject({ ok: false });
  expect(await host.openSession({ ...OWNER, installationId: 'other' }, leaseId)).toMatchObject({ ok: false });
});

// Each row changes one valid request, and undefined stands for no objection. The last rows differ
// in a detail: null is a valid policy for a read-only lease, while an empty record is not.
test.each([
  [{ more: 1 }, 'the request carries an unknown field'],
  [{ baseRevision: 'git:abc' }, 'the base revision is not a full commit id'],
  [{ readScope: [] }, 'the read scope'],
  [{ readScope: ['/a'] }, 'read scope: pattern /a: the path is absolute'],
  [{ writePolicy: null }, 'write policy: the policy is not a closed record'],
  [{ mode: 'read-only', writePolicy: {} }, 'a read-only lease has no write policy'],
  [{ mode: 'read-only', writePolicy: null }, undefined],
])('a request with %j: %s', (more, detail) => {
  // Forty letters make a commit id of full length, so the base passes by itself. The row is spread
  // last and wins over these values.
  const request = { taskId: 't', attemptId: 'a', mode: 'isolated', baseRevision: `git:${'a'.repeat(40)}` };
  expect(agentWorkspaceOpenIssue({ ...request, automation: false, ...more })?.detail).toBe(detail);
});

test('a lease takes the shortest way to a state', () => {
  // The path leaves out the state it starts from and ends with the one asked for. An empty path
  // means that there is no way, as from closed.
  expect(transitionPath('ready', 'closed')).toEqual(['discarding', 'discarded', 'closed']);
  expect(transitionPath('ready', 'applying')).toEqual(['scanning', 'awaiting-review', 'applying']);
  expect(transitionPath('closed', 'ready')).toEqual([]);
});

test('a copy can be made as soon as Git is there', async () => {
  let isInstalled = false;
  // Git is given as a function, so the host can ask again after a null. The type is written out
  // because the initializer refers to the variable itself.
  const leases: TestLeases = new TestLeases(FILES, { git: async () => (isInstalled ? leases.origin.git : null) });
  await expect(leases.open()).rejects.toThrow('workspace_git_unavailable');
  isInstalled = true;
  expect(await leases.open()).toMatchObject({ state: 'ready' });
});

test.skipIf(!canMount())('a full disk leaves no half copy, and a scan that can be repeated', async () => {
  const disk = new SmallDisk(path.join(temporaryFolder(), 'disk'), 8192);
  const leases = new TestLeases({ 'a.txt': 'one\n' }, {}, disk.folder);
  const before = readTree(leases.origin.root);
  disk.fill();
  await expect(leases.open()).rejects.toThrow();
  disk.free();
  // A failed opening may not even have made the folder, and that counts as no copies too.
  expect(existsSync(path.join(leases.storeRoot, 'generations')) ? generationsOf(leases) : []).toEqual([]);

  const { leaseId } = await leases.open();
  const copy = await leases.workspaceOf(leaseId);
  // Random bytes cannot be compressed, so storing this file takes about its full 300,000 bytes.
  writeFileSync(path.join(copy, 'large.bin'), randomBytes(300_000));
  disk.fill();
  // Room for records, and for nothing that the agent made.
  const filled = path.join(disk.folder, 'fill');
  // Gives back 100,000 bytes: enough for small records, too little for the 300,000 of large.bin.
  // The scan therefore fails while storing the file and can still record what happened.
  truncateSync(filled, statSync(filled).size - 100_000);
  expect(await leases.host.scan(OWNER, leaseId)).toMatchObject({ code: 'workspace_scan_failed' });
  disk.free();
  // The failure has not ended the lease. With room on the disk the same call finds the new file.
  const { review } = valueOf(await leases.host.scan(OWNER, leaseId));
  expect(review?.entries).toMatchObject([{ kind: 'create', path: 'large.bin' }]);
  expect(readTree(leases.origin.root)).toEqual(before);
});
