/** Whether a folder is an ordinary, complete repository at the commit that an attempt was admitted for. */
import { realpath } from 'node:fs/promises';
import { matchesAnyPattern } from '#contracts/shared/ai-tasks/changes/patterns.ts';
import { isCommitId, nulRecords, trimmedText } from './git-text.ts';
import { refuseSnapshot } from './snapshot-errors.ts';
import type { SnapshotGit } from '../../../platform/process/tools/snapshot-git.ts';

export interface OriginForm {
  readonly gitDir: string;
  readonly shallow: boolean;
  /** Some objects may be at a remote only. */
  readonly promisor: boolean;
  readonly sparse: false;
  /** The commit that it stands at. */
  readonly head: string;
}

export const HEAD_COMMIT = ['--verify', '--quiet', 'HEAD^{commit}'];
/** Objects that are not here are never fetched. */
const NO_LAZY_FETCH = { GIT_NO_LAZY_FETCH: '1' };
const FORM_SETTINGS = String.raw`^(core\.sparsecheckout|extensions\.partialclone|remote\..*\.promisor)$`;

/** As Git reads a setting. A key without a value is on. */
function isGitTrue(value: string | undefined): boolean {
  if (value === undefined) return true;
  return /^(?:true|yes|on)$/i.test(value) || (/^[+-]?\d+[kmg]?$/i.test(value) && Number.parseInt(value, 10) !== 0);
}

export async function originForm(git: SnapshotGit, root: string): Promise<OriginForm> {
  const shapeArgs = ['--is-bare-repository', '--is-shallow-repository', '--show-toplevel', '--absolute-git-dir'];
  const [shape, settings] = await Promise.allSettled([
    git.run(['rev-parse', ...shapeArgs, ...HEAD_COMMIT], { cwd: root }),
    git.run(['config', '-z', '--get-regexp', FORM_SETTINGS], { cwd: root }),
  ]);
  // It also fails before the first commit.
  const told =
    shape.status === 'fulfilled'
      ? shape.value
      : await git.run(['rev-parse', ...shapeArgs], { cwd: root }).catch(() => null);
  if (told === null) return await refuseRoot(git, root);
  const [bare, shallow, topLevel, gitDir = '', head = ''] = trimmedText(told).split('\n');
  if (bare === 'true') refuseBare();
  if (!topLevel || (await realpath(topLevel)) !== (await realpath(root))) {
    refuseSnapshot('not-top-level', 'the root is not the repository top level');
  }
  let promisor = false;
  // Git also fails where no key matches.
  for (const record of settings.status === 'fulfilled' ? nulRecords(settings.value) : []) {
    const end = record.indexOf('\n');
    const key = end < 0 ? record : record.slice(0, end);
    const isOn = isGitTrue(end < 0 ? undefined : record.slice(end + 1));
    if (key === 'core.sparsecheckout' && isOn) {
      refuseSnapshot('sparse-unmaterialized', 'a sparse checkout is not materialized in full');
    }
    promisor ||= key === 'extensions.partialclone' || (key.endsWith('.promisor') && isOn);
  }
  if (!isCommitId(head)) refuseSnapshot('unborn-head', 'the repository has no commit (unborn HEAD)');
  return Object.freeze({ gitDir, shallow: shallow === 'true', promisor, sparse: false, head });
}

async function refuseRoot(git: SnapshotGit, root: string): Promise<never> {
  const answer = await git.run(['rev-parse', '--is-bare-repository'], { cwd: root }).then(trimmedText, () => '');
  if (answer === 'true') refuseBare();
  return refuseSnapshot('not-a-repository', 'the root is not a Git repository');
}

function refuseBare(): never {
  refuseSnapshot('bare-repository', 'a bare repository has no workspace to snapshot');
}

/** Always refuses, with the reason why HEAD is not the base commit. */
export async function headIsNotBase(git: SnapshotGit, root: string, form: OriginForm, base: string): Promise<never> {
  const isPresent = await git.run(['cat-file', '-e', `${base}^{commit}`], { cwd: root, env: NO_LAZY_FETCH }).then(
    () => true,
    () => false,
  );
  if (isPresent) refuseSnapshot('historical-base', 'the origin HEAD is not the base commit this attempt pinned');
  if (form.shallow) refuseSnapshot('shallow-object-missing', 'the base commit is beyond the shallow boundary');
  if (form.promisor) refuseSnapshot('promisor-object-missing', 'the base commit is a promisor object');
  return refuseSnapshot('base-missing', 'the repository does not have the base commit this attempt pinned');
}

/** Every admitted file of the base commit must be readable without asking a remote. */
export async function assertBaseObjectsPresent(
  git: SnapshotGit,
  root: string,
  base: string,
  readScope: readonly string[],
): Promise<void> {
  const tree = await git
    .run(['ls-tree', '-r', '-l', '-z', '--full-tree', base], { cwd: root, env: NO_LAZY_FETCH })
    .catch(() => refuseSnapshot('promisor-object-missing', 'a tree of the base commit is not local'));
  for (const record of nulRecords(tree, true)) {
    const tab = record.indexOf('\t');
    // In place of the size of an object that is not there.
    const isMissing = record.slice(0, tab).endsWith(' BAD');
    if (isMissing && matchesAnyPattern(readScope, record.slice(tab + 1))) {
      refuseSnapshot('promisor-object-missing', 'an object of the base tree is not local and is never fetched');
    }
  }
}
