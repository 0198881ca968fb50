/** Brings one reviewed commit to one branch of one remote. */
import type { LeasePushProposal } from '#contracts/shared/ai-tasks/leases.ts';
import { gitText, type GitRunner, isFullObjectName, refuseDelivery, resolveRef } from './git-answers.ts';
import type { PersonGit } from './person-git.ts';

/** It begins with no dash, which would make it an option, and is neither an address nor a path. */
const REMOTE_RE = /^[A-Za-z0-9_][A-Za-z0-9._/-]{0,127}$/;

const PUSH_TIMEOUT_MS = 120_000;
const REMOTE_READ_TIMEOUT_MS = 60_000;

/**
 * The two fields that only the lease record needs are left out, and the branch too, since
 * `remoteRef` already says where the commit goes.
 */
export interface LeasePushInput extends Omit<LeasePushProposal, 'proposalDigest' | 'artifactDigest' | 'branch'> {
  readonly git: GitRunner;
  readonly person: PersonGit;
  readonly originRoot: string;
  readonly baseCommit: string;
  /**
   * Where the delivered commit is kept in the person's repository. It must still name the commit
   * when the push begins.
   */
  readonly localRef: string;
  readonly beforePush: () => unknown;
}

/** The commit that a branch of a remote holds now. */
export async function remoteRefCommit(
  person: PersonGit,
  originRoot: string,
  remote: string,
  ref: string,
): Promise<string> {
  if (!REMOTE_RE.test(remote)) refuseDelivery('git_push_remote_denied', 'the remote is not a remote name');
  // Git matches the pattern against the end of ref names, so more than one line can come back.
  const args = ['ls-remote', '--refs', '--', remote, ref];
  const output = await person
    .run(args, { cwd: originRoot, timeoutMs: REMOTE_READ_TIMEOUT_MS })
    .catch(() => refuseDelivery('git_push_remote_unavailable', 'the remote branch could not be inspected'));
  const lines = Buffer.from(output).toString('utf8').split('\n');
  // The tab before the ref demands the whole name: `refs/heads/topic` does not match a line for
  // `refs/x/refs/heads/topic`.
  const line = lines.map((text) => text.trim()).find((text) => text.endsWith(`\t${ref}`));
  const commit = line?.split('\t')[0];
  return isFullObjectName(commit) ? commit : 'missing';
}

/**
 * All checks run before `beforePush`, from the local ones to the read of the remote, so a refusal
 * up to there has sent nothing.
 */
export async function pushLeaseCommit(input: LeasePushInput): Promise<string> {
  const { git, person, originRoot, baseCommit, localRef, refMode, commit, remote, remoteRef } = input;
  if (!isFullObjectName(commit)) refuseDelivery('git_push_proposal_invalid', 'the commit is not a full object name');
  if ((await resolveRef(git, originRoot, localRef)) !== commit) {
    refuseDelivery('git_push_commit_stale', 'the local delivery ref changed');
  }
  // The first parent has to be the reviewed base. A failing lookup gives an empty text, which
  // matches no commit and is refused as well.
  if ((await gitText(git, originRoot, 'rev-parse', `${commit}^1`).catch(() => '')) !== baseCommit) {
    refuseDelivery('git_push_base_stale', 'the delivery commit is not on the reviewed base');
  }
  // Only a name that Git lists as configured is accepted; an address in its place is turned down.
  const remotes = (await gitText(git, originRoot, 'remote').catch(() => '')).split('\n').map((line) => line.trim());
  if (!remotes.includes(remote)) refuseDelivery('git_push_remote_denied', 'the push remote is not configured');
  const held = await remoteRefCommit(person, originRoot, remote, remoteRef);
  const isUpdate = refMode === 'update-remote-branch';
  if (!isUpdate && held !== 'missing') refuseDelivery('git_push_ref_stale', 'the remote branch already exists');
  if (isUpdate && held === 'missing') refuseDelivery('git_push_ref_missing', 'the remote branch no longer exists');
  if (isUpdate && held !== input.expectedRemoteCommit) {
    refuseDelivery('git_push_ref_stale', 'the remote branch moved after review');
  }
  await input.beforePush();
  // Guards the time between the read above and the push. For an update the remote must still hold
  // the expected commit; an empty value after the colon means that the branch must not exist.
  const lease = `--force-with-lease=${remoteRef}:${isUpdate ? held : ''}`;
  // The person's settings may say to send tags along, which nobody has reviewed.
  const args = ['push', '--porcelain', '--no-follow-tags', lease, '--', remote, `${commit}:${remoteRef}`];
  // Only what the remote holds afterwards tells whether it worked.
  await person.run(args, { cwd: originRoot, timeoutMs: PUSH_TIMEOUT_MS }).catch(() => {});
  // A failed read counts like a missing branch: both end as uncertain, because the commit could
  // not be seen there.
  const now = await remoteRefCommit(person, originRoot, remote, remoteRef).catch(() => 'missing');
  if (now !== commit) refuseDelivery('git_push_uncertain', 'the push outcome is uncertain');
  // Git deletes the ref only if it still names this commit. A created branch is kept, and a failed
  // deletion does not undo the success of the push.
  if (isUpdate) await gitText(git, originRoot, 'update-ref', '-d', localRef, commit).catch(() => {});
  return commit;
}
