/*
 * Runs the deliveries against real Git repositories in temporary folders, with a bare repository
 * standing in as the remote. One helper opens a lease, changes its copy, scans it and hands back
 * ready-made commit and push calls, and the tests vary the branch, the digest or the remote from
 * there. They check the refusal codes as well as what Git itself holds afterwards: refs, blobs,
 * the index and the reachable history. The scan has to come before a delivery, because its change
 * set digest is what a proposal must name.
 */
import { execFileSync } from 'node:child_process';
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import type { LeaseCommitProposal, LeasePushProposal } from '#contracts/shared/ai-tasks/leases.ts';
import { runGit } from '../../containment/snapshot/testing.ts';
import { OWNER, TestLeases, valueOf } from '../testing.ts';
import { program } from '#test/program.ts';

/**
 * The raw bytes show a rewritten index even where the status reads the same. Read it after `git
 * status`, which may itself refresh the file.
 */
const indexOf = (root: string): Buffer => readFileSync(path.join(root, '.git/index'));

/**
 * The work is done in the lease's copy and scanned before the remote is added, so `origin` plays
 * no part in the review. Settings in `more` win over the defaults, which lets a test spoil a
 * single field of a valid proposal.
 */
async function reviewed(
  files: Readonly<Record<string, string>>,
  work: (copy: string) => void,
  ports: ConstructorParameters<typeof TestLeases>[1] = {},
) {
  const leases = new TestLeases(files, ports);
  const { leaseId } = await leases.open();
  work(await leases.workspaceOf(leaseId));
  const { review } = valueOf(await leases.host.scan(OWNER, leaseId));
  const { root, folder } = leases.origin;
  const remote = path.join(folder, 'remote.git');
  execFileSync(program('git'), ['init', '--quiet', '--bare', remote]);
  runGit(root, 'remote', 'add', 'origin', remote);
  const artifactDigest = review!.changeSetDigest;
  // The digest depends on the branch alone, so a second call for the same branch is a replay of
  // the first unless `more` brings another digest.
  const commit = async (branch: string, more: Partial<LeaseCommitProposal> = {}) =>
    await leases.host.commit(OWNER, leaseId, {
      proposalDigest: `commit ${branch}`,
      artifactDigest,
      branch,
      refMode: 'create-branch',
      message: 'What the agent did',
      ...more,
    });
  // Here the commit is part of the digest too: pushing another commit to the same branch counts as
  // a new proposal, not as a replay.
  const push = async (branch: string, sha: string, more: Partial<LeasePushProposal> = {}) =>
    await leases.host.push(OWNER, leaseId, {
      proposalDigest: `push ${branch} ${sha}`,
      artifactDigest,
      branch,
      refMode: 'create-branch',
      commit: sha,
      remote: 'origin',
      remoteRef: `refs/heads/${branch}`,
      ...more,
    });
  return { leases, leaseId, root, remote, commit, push, artifactDigest };
}

// The person's HEAD, status and index are taken before the first delivery and compared at the end,
// after the refused attempts as well as the successful ones.
test('a reviewed change becomes a commit on a new branch, and then on the remote, and nothing else moves', async () => {
  const files = { 'a.txt': 'one\n', 'gone.txt': 'gone\n', 'run.sh': 'run\n', a: 'a file\n' };
  const { root, remote, commit, push } = await reviewed(files, (copy) => {
    writeFileSync(path.join(copy, 'a.txt'), 'two\n');
    rmSync(path.join(copy, 'gone.txt'));
    // The file is hidden from the copy's own status and then gets the same content back, so it
    // must be missing from the names in the commit below.
    runGit(copy, 'update-index', '--assume-unchanged', 'run.sh');
    writeFileSync(path.join(copy, 'run.sh'), 'run\n', { mode: 0o644 });
  });
  // The person's tags are not sent along, whatever their settings say.
  runGit(root, 'config', 'push.followTags', 'true');
  // With followTags on, a plain push could send an annotated tag that is reachable from the pushed
  // commit, and this one sits on its parent.
  runGit(root, 'tag', '--annotate', '--message', 'private', 'private');
  const before = [runGit(root, 'symbolic-ref', 'HEAD'), runGit(root, 'status', '--porcelain'), indexOf(root)];
  const base = runGit(root, 'rev-parse', 'HEAD');

  const { commit: sha } = valueOf(await commit('agent/work'));
  // The author, the parent and the changed names come out as one flat list after the split, so an
  // extra parent or an extra file would fail the comparison.
  expect(runGit(root, 'show', '--format=%an %P', '--name-status', sha).split(/\s+/)).toEqual([
    'Ann',
    base,
    'M',
    'a.txt',
    'D',
    'gone.txt',
  ]);
  // A new digest gets past the remembered answer, so this attempt meets the branch that is already
  // there. With the first digest it would have answered the first commit again.
  expect(await commit('agent/work', { proposalDigest: 'another' })).toMatchObject({ code: 'git_commit_failed' });
  expect(await commit('-x')).toMatchObject({ code: 'git_commit_failed' });
  // This ends in the delivery check, before Git is asked for anything.
  expect(await commit('b', { artifactDigest: 'sha256:0' })).toMatchObject({ code: 'worktree_artifact_changed' });

  expect(valueOf(await push('agent/work', sha)).remoteCommit).toBe(sha);
  // The full list of refs in the remote is compared, so a tag that came along would show up here.
  expect(runGit(remote, 'for-each-ref', '--format=%(refname)')).toBe('refs/heads/agent/work');
  // The local ref and the base still match; the refusal comes from the remote, where a branch to
  // be created must not exist yet.
  expect(await push('agent/work', sha, { proposalDigest: 'again' })).toMatchObject({ code: 'git_push_ref_stale' });
  // The base is a real commit, but the local delivery ref names its child, so the push stops
  // before the remote is read.
  expect(await push('agent/work', base)).toMatchObject({ code: 'git_push_commit_stale' });
  // This is no configured remote, and it is refused before it could reach a Git command as an
  // option.
  expect(await push('agent/work', sha, { proposalDigest: 'x', remote: '--all' })).toMatchObject({
    code: 'git_push_remote_denied',
  });
  runGit(root, 'fsck', '--strict');
  runGit(remote, 'fsck', '--strict');
  expect([runGit(root, 'symbolic-ref', 'HEAD'), runGit(root, 'status', '--porcelain'), indexOf(root)]).toEqual(before);
});

// The record is written in two steps around the making of the ref, and each failing write below
// hits another one of them.
test('a commit that could not be noted is found again, and one without its branch is made anew', async () => {
  let isFull = (): boolean => false;
  // It asks `isFull` anew at every step, so the test can exchange the function later, once
  // `branch` has a repository to look at.
  const observe = (_step: string, side: string): void => {
    if (side === 'before' && isFull()) throw new Error('disk full');
  };
  const work = (copy: string): void => writeFileSync(path.join(copy, 'a.txt'), 'two\n');
  const { leases, root, commit } = await reviewed({ 'a.txt': 'one\n' }, work, { observe });
  const branch = (): string => runGit(root, 'for-each-ref', '--format=%(objectname)', 'refs/heads/work');
  // Noting the prepared commit fails, and without that note the branch must not come into being.
  isFull = () => true;
  expect(await commit('work')).toMatchObject({ code: 'git_commit_failed' });
  expect(branch()).toBe('');
  // Now the prepared commit is noted and the branch made, and only the closing note fails. That
  // failure is swallowed, so the caller still gets the commit.
  isFull = () => branch() !== '';
  const made = valueOf(await commit('work'));
  expect(made.commit).toBe(branch());
  isFull = () => false;
  // The replay has only the prepared note to go by. It finds the branch at that commit, notes it
  // as done and gives the same answer.
  leases.restart();
  expect(valueOf(await commit('work'))).toEqual(made);
  // By now the commit is noted as done, so the last call answers from the record without looking
  // for the branch.
  runGit(root, 'branch', '-D', 'work');
  expect(valueOf(await commit('work'))).toEqual(made);
});

test('a remote branch moves only from where it was at the review', async () => {
  const { leases, leaseId, root, remote, commit, push, artifactDigest } = await reviewed({ 'a.txt': 'one\n' }, (copy) =>
    writeFileSync(path.join(copy, 'a.txt'), 'two\n'),
  );
  const base = runGit(root, 'rev-parse', 'HEAD');
  runGit(root, 'push', '--quiet', 'origin', 'HEAD:refs/heads/topic');
  const update = { refMode: 'update-remote-branch', expectedRemoteCommit: base } as const;
  // In this mode the commit is kept under a ref outside the person's branches, which is why no
  // local `topic` appears.
  const { commit: sha } = valueOf(await commit('topic', { refMode: 'update-remote-branch' }));
  expect(runGit(root, 'branch', '--list', 'topic')).toBe('');

  // A second child of the base, with the base's own tree, plays the part of someone else's push
  // between review and delivery.
  const other = runGit(root, 'commit-tree', `${base}^{tree}`, '-p', base, '-m', 'Meanwhile');
  runGit(root, 'push', '--quiet', 'origin', `${other}:refs/heads/topic`);
  expect(await push('topic', sha, update)).toMatchObject({ code: 'git_push_ref_stale' });
  const proposal = {
    proposalDigest: 'x',
    artifactDigest,
    branch: 'topic',
    commit: sha,
    remote: 'origin',
    remoteRef: 'refs/heads/topic',
    ...update,
  };
  // It only reads the remote. A branch at some other commit gives `unknown`, since that tells
  // nothing certain about the push.
  const held = async () => valueOf(await leases.host.reconcilePush(OWNER, leaseId, proposal)).outcome;
  expect(await held()).toBe('unknown');
  // With the remote back at the expected commit, the same proposal goes through: a refused push is
  // not remembered, so it is tried afresh.
  runGit(root, 'push', '--quiet', '--force', 'origin', `${base}:refs/heads/topic`);
  expect(valueOf(await push('topic', sha, update)).remoteCommit).toBe(sha);
  expect(runGit(remote, 'rev-parse', 'topic')).toBe(sha);
  expect(await held()).toBe('succeeded');
  // A successful update removes the local delivery ref, as nothing needs it any longer.
  expect(runGit(root, 'for-each-ref', 'refs/vorn')).toBe('');
});

test('files that Git keeps with other line ends are committed as Git keeps them', async () => {
  const files = { '.gitattributes': '*.txt text eol=crlf\n', 'a.txt': 'one\r\n', 'b.txt': 'one\r\n' };
  const { root, commit } = await reviewed(files, (copy) => {
    writeFileSync(path.join(copy, 'a.txt'), 'two\r\n');
    writeFileSync(path.join(copy, 'new.txt'), 'new\r\n');
  });
  const { commit: sha } = valueOf(await commit('work'));
  expect([runGit(root, 'show', `${sha}:a.txt`), runGit(root, 'show', `${sha}:new.txt`)]).toEqual(['two', 'new']);
  // The helper's answers above come without their last line end, so this untrimmed read is what
  // proves that the blob holds a bare newline.
  expect(execFileSync(program('git'), ['show', `${sha}:new.txt`], { cwd: root, encoding: 'utf8' })).toBe('new\n');

  // What the person has not committed is no base for a commit.
  const dirty = new TestLeases({ 'a.txt': 'one\n' });
  // The origin is changed before the lease opens, so the reviewed change rests on content that is
  // in no commit.
  dirty.origin.write('a.txt', 'not committed\n');
  const { leaseId } = await dirty.open();
  valueOf(await dirty.host.writeFile(OWNER, leaseId, { path: 'a.txt', content: 'two\n' }));
  const { review } = valueOf(await dirty.host.scan(OWNER, leaseId));
  const proposal = { proposalDigest: 'x', artifactDigest: review!.changeSetDigest, branch: 'b', message: 'm' };
  expect(await dirty.host.commit(OWNER, leaseId, { ...proposal, refMode: 'create-branch' })).toMatchObject({
    code: 'workspace_delivery_base_dirty',
  });
});

test('files that a filter keeps as something else are committed in that form, also when the change brings the filter', async () => {
  // The working tree has what the filter makes, as after a checkout without it.
  const files = { '.gitattributes': '*.big filter=short\n', 'a.big': 'short\n', 'b.new': 'b\n' };
  const { root, commit } = await reviewed(files, (copy) => {
    // The first rule is already in the base, while the one for `*.new` exists only in the change.
    // So `b.new` and `c.new` show whether the changed attributes are the ones applied.
    writeFileSync(path.join(copy, '.gitattributes'), '*.big filter=short\n*.new filter=short\n');
    for (const name of ['a.big', 'b.new', 'c.new']) writeFileSync(path.join(copy, name), 'something long\n');
  });
  // The filter is set up after the scan and answers `short` for whatever it is given, so a blob
  // with the long text would mean it was passed over.
  runGit(root, 'config', 'filter.short.clean', 'echo short');
  const { commit: sha } = valueOf(await commit('work'));
  expect(['a.big', 'b.new', 'c.new'].map((name) => runGit(root, 'show', `${sha}:${name}`))).toEqual(
    Array(3).fill('short'),
  );
});

test('a verifier gets a copy of the reviewed tree, or of the one before', async () => {
  const { leases, leaseId } = await reviewed({ 'a.txt': 'one\n', 'b.txt': 'b\n' }, (copy) => {
    writeFileSync(path.join(copy, 'a.txt'), 'two\n');
    rmSync(path.join(copy, 'b.txt'));
  });
  const open = async (subject: 'candidate' | 'baseline') =>
    valueOf(await leases.host.verificationCopy(OWNER, leaseId, subject));
  const [candidate, again, baseline] = [await open('candidate'), await open('candidate'), await open('baseline')];
  expect(readFileSync(path.join(candidate.directory, 'a.txt'), 'utf8')).toBe('two\n');
  expect(readFileSync(path.join(baseline.directory, 'a.txt'), 'utf8')).toBe('one\n');
  // The leading blank of the first line is trimmed off. Both changes stand in the second column,
  // so they are in the working tree and not staged.
  expect(runGit(candidate.directory, 'status', '--porcelain')).toBe('M a.txt\n D b.txt');
  expect(candidate.report.treeDigest).toBe(again.report.treeDigest);
  expect(candidate.report.treeDigest).not.toBe(baseline.report.treeDigest);
  // Three verification copies and the lease's own one.
  expect(leases.host.liveGenerations()).toHaveLength(4);
  await Promise.all([candidate, again, baseline].map(async ({ release }) => await release()));
  // Releasing the same copy twice must do no harm: the lease's own copy is still the one left.
  await candidate.release();
  expect(leases.host.liveGenerations()).toHaveLength(1);
});
