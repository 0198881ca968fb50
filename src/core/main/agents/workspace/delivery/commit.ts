/** Writes a reviewed change as one commit. The person's files, index and other refs are never touched. */
import { hash } from 'node:crypto';
import { mkdtemp, rm } from 'node:fs/promises';
import path from 'node:path';
import type { AgentChange, AgentChangeSet } from '#contracts/shared/ai-tasks/changes/change-set.ts';
import type { LeaseCommitProposal } from '#contracts/shared/ai-tasks/leases.ts';
import { readBlob } from '../../containment/snapshot/blob-store.ts';
import type { WorkspaceSnapshot } from '../../containment/snapshot/contract.ts';
import { SNAPSHOT_LIMITS } from '../../containment/snapshot/limits.ts';
import { digestOf } from '../../containment/snapshot/regular-file.ts';
import type { SnapshotGit } from '../../../platform/process/tools/snapshot-git.ts';
import { SnapshotIo } from '../../containment/snapshot/snapshot-io.ts';
import { gitText, isFullObjectName, refuseDelivery, resolveRef } from './git-answers.ts';
import type { PersonGit } from './person-git.ts';

type RefMode = LeaseCommitProposal['refMode'];

/** A branch that is only to move at its remote gets no local one: the commit waits under a ref of its own. */
export function leaseDeliveryRef(refMode: RefMode, branch: string, taskId: string): string {
  if (refMode === 'create-branch') return `refs/heads/${branch}`;
  return `refs/vorn/deliveries/${hash('sha256', `${taskId}\0${branch}`, 'hex').slice(0, 40)}`;
}

export interface LeaseCommitInput {
  readonly git: SnapshotGit;
  readonly person: PersonGit;
  readonly originRoot: string;
  readonly baseCommit: string;
  readonly snapshot: Pick<WorkspaceSnapshot, 'layout'>;
  readonly changeSet: Pick<AgentChangeSet, 'entries'>;
  /** Private to this commit. */
  readonly indexFile: string;
  readonly branch: string;
  readonly refMode: RefMode;
  readonly message: string;
  readonly ref: string;
  readonly beforeMutation: () => unknown;
  /** Hears of the commit while no ref leads to it. */
  readonly beforeRef: (commit: string) => Promise<void>;
}

export async function personIdentity(
  person: PersonGit,
  originRoot: string,
): Promise<{ readonly name: string; readonly email: string }> {
  const read = (key: string): Promise<string> => gitText(person, originRoot, 'config', '--get', key).catch(() => '');
  const [name, email] = await Promise.all([read('user.name'), read('user.email')]);
  if (name === '' || email === '') {
    refuseDelivery('git_identity_unavailable', 'Git has no user.name/user.email for this repository');
  }
  return { name, email };
}

/**
 * Refuses a change that was not made of what the base commit holds. Answers the paths whose files Git keeps in another
 * form than the project has them, such as with other line ends.
 */
export async function assertOnBase(
  git: SnapshotGit,
  person: PersonGit,
  originRoot: string,
  baseCommit: string,
  { entries }: Pick<AgentChangeSet, 'entries'>,
): Promise<ReadonlySet<string>> {
  const options = { cwd: originRoot, maxBytes: SNAPSHOT_LIMITS.fileBytes * 2 };
  const converted = new Set<string>();
  const digestOfBlob = async (runner: PersonGit, ...args: readonly string[]): Promise<string | null> => {
    const bytes = await runner.run(['cat-file', ...args], options).catch(() => null);
    return bytes && (await digestOf(bytes));
  };
  const expected = entries.flatMap(({ kind, path: name, from, before }): [string, string | null][] => {
    const digest = before?.digest ?? null;
    return kind === 'rename'
      ? [
          [from!, digest],
          [name, null],
        ]
      : [[name, digest]];
  });
  await new SnapshotIo(0).each(expected, async ([name, digest]) => {
    const committed = `${baseCommit}:${name}`;
    if ((await digestOfBlob(git, 'blob', committed)) === digest) return;
    if (digest !== null && (await digestOfBlob(person, '--filters', committed)) === digest) converted.add(name);
    else {
      refuseDelivery('workspace_delivery_base_dirty', `${name} differs from the base commit under the reviewed change`);
    }
  });
  return converted;
}

export async function commitLeaseChangeSet(input: LeaseCommitInput): Promise<string> {
  const { git, person, originRoot, baseCommit, changeSet, indexFile, branch, refMode, ref, message } = input;
  const { name, email } = await personIdentity(person, originRoot);
  if ((await gitText(git, originRoot, 'check-ref-format', '--branch', branch).catch(() => null)) !== branch) {
    refuseDelivery('git_commit_failed', `${branch} is not the name of a branch`);
  }
  if (refMode === 'create-branch' && (await resolveRef(git, originRoot, ref)) !== null) {
    refuseDelivery('git_commit_failed', `the branch ${branch} already exists`);
  }
  const converted = await assertOnBase(git, person, originRoot, baseCommit, changeSet);
  await input.beforeMutation();
  const identity = {
    GIT_AUTHOR_NAME: name,
    GIT_AUTHOR_EMAIL: email,
    GIT_COMMITTER_NAME: name,
    GIT_COMMITTER_EMAIL: email,
  };
  const run = async (args: readonly string[], stdin?: string): Promise<string> => {
    const env = { GIT_INDEX_FILE: indexFile, ...identity };
    const output = await git.run(args, { cwd: originRoot, env, ...(stdin !== undefined && { input: stdin }) });
    return Buffer.from(output).toString('utf8').trim();
  };
  const storeRaw: Store = (_entry, file) => gitText(git, originRoot, 'hash-object', '-w', '--no-filters', '--', file);
  let attributesTree: string | null = null;
  await removeIndex(indexFile);
  try {
    await run(['read-tree', baseCommit]);
    // The attributes of the new tree say in which form Git keeps its files.
    await run(['update-index', '-z', '--index-info'], await indexInfo(input, isAttributes, storeRaw));
    if (changeSet.entries.some((entry) => isAttributes(entry.path))) {
      attributesTree = await mkdtemp(`${indexFile}-`);
      const lists = await run(['ls-files', '-z', '--', '.gitattributes', '*/.gitattributes']);
      await run(['checkout-index', '-z', '--stdin', `--prefix=${attributesTree}/`], lists);
    }
    const names = changeSet.entries.flatMap(({ path: name, after }) => (after ? `${name}\0` : []));
    const attributes = await run(['check-attr', '--cached', '-z', '--stdin', 'filter'], names.join(''));
    const filtered = new Set(attributes.matchAll(FILTERED).map(([, name]) => name!));
    const store = (entry: AgentChange, file: string): Promise<string> => {
      const { kind, path: name, from } = entry;
      // A new file is kept in the form that the attributes say, as if the person had added it.
      const isConverted = kind === 'create' || filtered.has(name) || converted.has(from ?? name);
      return isConverted ? storeConverted(input, name, file, attributesTree) : storeRaw(entry, file);
    };
    await run(['update-index', '-z', '--index-info'], await indexInfo(input, (name) => !isAttributes(name), store));
    const tree = await run(['write-tree']);
    const text = message.endsWith('\n') ? message : `${message}\n`;
    const commit = await run(['commit-tree', tree, '-p', baseCommit, '-F', '-'], text);
    if (!isFullObjectName(commit)) refuseDelivery('git_commit_failed', 'git named no commit');
    await input.beforeRef(commit);
    // With an empty old value the ref must not exist: a branch of the person's never moves.
    await run(['update-ref', ref, commit, ...(refMode === 'create-branch' ? [''] : [])]);
    return commit;
  } finally {
    if (attributesTree !== null) await rm(attributesTree, { recursive: true, force: true });
    await removeIndex(indexFile);
  }
}

/** A killed git leaves its lock. Nobody else uses this index. */
async function removeIndex(indexFile: string): Promise<void> {
  for (const file of [indexFile, `${indexFile}.lock`]) await rm(file, { force: true });
}

type Store = (entry: AgentChange, file: string) => Promise<string>;

const isAttributes = (name: string): boolean => path.posix.basename(name) === '.gitattributes';
/** Of an answer to "check-attr -z": those paths that have a filter. */
const FILTERED = /([^\0]+)\0filter\0(?!(?:unspecified|unset|set)\0)[^\0]+\0/g;

/** Removals come first, so that a file can make room for a directory of its name. */
async function indexInfo(input: LeaseCommitInput, isMeant: (name: string) => boolean, store: Store): Promise<string> {
  const { changeSet, baseCommit } = input;
  const noObject = '0'.repeat(baseCommit.length);
  const removed = changeSet.entries
    .flatMap(({ kind, path: name, from }) => (kind === 'delete' ? [name] : kind === 'rename' ? [from!] : []))
    .filter(isMeant);
  const written = changeSet.entries.filter(({ path: name, after }) => after !== null && isMeant(name));
  const rows: string[] = [];
  await new SnapshotIo(0).each(written, async (entry, index) => {
    const mode = entry.after!.executable ? '100755' : '100644';
    const file = await imageFileOf(input, entry);
    rows[index] = `${mode} ${await store(entry, file)}\t${entry.path}\0`;
  });
  return [...removed.map((name) => `0 ${noObject}\t${name}\0`), ...rows].join('');
}

async function imageFileOf({ snapshot: { layout } }: LeaseCommitInput, { after }: AgentChange): Promise<string> {
  const { digest } = after!;
  const isStaged = await readBlob(layout.staged, digest).then(
    () => true,
    () => false,
  );
  if (!isStaged) await readBlob(layout.baseline, digest);
  return path.join(isStaged ? layout.staged : layout.baseline, digest);
}

/** As Git would add the file to the project, or to a tree that has nothing but the attributes of the commit. */
async function storeConverted(
  { git, person, originRoot }: LeaseCommitInput,
  name: string,
  file: string,
  attributesTree: string | null,
): Promise<string> {
  const args = ['hash-object', '-w', `--path=${name}`, '--', file];
  if (attributesTree === null) return await gitText(person, originRoot, ...args);
  const gitDir = await gitText(git, originRoot, 'rev-parse', '--absolute-git-dir');
  const env = { GIT_DIR: gitDir, GIT_WORK_TREE: attributesTree };
  return Buffer.from(await person.run(args, { cwd: attributesTree, env }))
    .toString('utf8')
    .trim();
}
