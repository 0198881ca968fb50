/** What Git says of a project's files, and the digests by which a later look finds a changed project. */
import { hash } from 'node:crypto';
import { existsSync, lstatSync, readFileSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import path from 'node:path';
import { canonicalJson } from '#contracts/plugin-api/contracts/canonical-json.ts';
import { isLiteralPattern, matchesAnyPattern } from '#contracts/shared/ai-tasks/changes/patterns.ts';
import { type AgentChangePolicy, changePermission } from '#contracts/shared/ai-tasks/changes/policy.ts';
import { isTemporaryName } from '../../../filesystem/durable/temporary-file.ts';
import { isNotFound } from '../../../filesystem/file-errors.ts';
import { nulRecords, trimmedText } from './git-text.ts';
import { HEAD_COMMIT, headIsNotBase, type OriginForm } from './origin-form.ts';
import { refuseSnapshot } from './snapshot-errors.ts';
import type { SnapshotGit, SnapshotGitRunOptions } from '../../../platform/process/tools/snapshot-git.ts';

export interface OriginListing {
  readonly head: string;
  /** Digest of what is staged. */
  readonly staged: string;
  /** Paths of the index with their modes, without those left out of the working tree. */
  readonly tracked: ReadonlyMap<string, string>;
  readonly skipped: ReadonlySet<string>;
  /** Also repositories within this one, whose paths end with "/". */
  readonly untracked: ReadonlySet<string>;
  readonly deleted: ReadonlySet<string>;
  /** Digest of all that the listing says. */
  readonly raw: string;
}

/** They exist while a merge, a rebase or the like waits for its end. */
const OPERATION_FILES = [
  'MERGE_HEAD',
  'CHERRY_PICK_HEAD',
  'REVERT_HEAD',
  'BISECT_LOG',
  'rebase-merge',
  'rebase-apply',
  'sequencer',
];
/** Beyond it a file is no list that somebody wrote. */
const MAX_EXCLUDES_BYTES = 1024 * 1024;
const LISTED = ['--stage', '-t', '--deleted', '--others', '--exclude-standard', '--full-name'];

const sha256 = (text: string | Uint8Array): string => hash('sha256', text, 'hex');

/**
 * The runner for one project: a file with ignored names that its own settings give goes before the person's. Those may
 * stand in an included file, and name one in the person's real home.
 */
export async function withOwnExcludes(git: SnapshotGit, root: string): Promise<SnapshotGit> {
  const args = ['config', '--includes', '--path', '--get', 'core.excludesFile'];
  const own = await git.run(args, { cwd: root, env: { HOME: homedir() } }).then(trimmedText, () => '');
  return own === '' ? git : Object.freeze({ ...git, excludesFile: path.resolve(root, own) });
}

/** The commit that a project stands at; empty where there is none yet. */
export async function headOf(git: SnapshotGit, root: string): Promise<string> {
  return await git.run(['rev-parse', ...HEAD_COMMIT], { cwd: root }).then(trimmedText, () => '');
}

/** As of the HEAD that the form tells. `listedAnew` tells whether all of it still stands. */
export async function listOrigin(
  git: SnapshotGit,
  root: string,
  form: OriginForm,
  base: string,
): Promise<OriginListing> {
  const call = callIn(git, root);
  const { head } = form;
  if (head !== base) await headIsNotBase(git, root, form, base);
  assertNoOperation(form);
  const [listing, delta] = await Promise.allSettled([
    git.run(['ls-files', '-z', ...LISTED], call),
    // Without the dashes a file named HEAD makes the name ambiguous.
    git.run(['diff', '--cached', '--no-renames', '--name-status', '-z', 'HEAD', '--'], call),
  ]);
  if (listing.status === 'rejected') throw listing.reason;
  if (delta.status === 'rejected') throw delta.reason;
  return Object.freeze({ ...readListing(head, nulRecords(listing.value, true)), staged: sha256(delta.value) });
}

/** The digest `raw` of a listing as it would be now. With the same HEAD and index the same is staged. */
export async function listedAnew(git: SnapshotGit, root: string, form: OriginForm): Promise<string> {
  assertNoOperation(form);
  const listing = await git.run(['ls-files', '-z', ...LISTED], callIn(git, root));
  return readListing(await headOf(git, root), nulRecords(listing, true)).raw;
}

function assertNoOperation({ gitDir }: OriginForm): void {
  for (const name of OPERATION_FILES) {
    if (existsSync(path.join(gitDir, name))) {
      refuseSnapshot('operation-in-progress', `the repository is in the middle of an operation (${name})`);
    }
  }
}

function callIn({ excludesFile }: SnapshotGit, root: string): SnapshotGitRunOptions {
  return { cwd: root, config: excludesFile === null ? {} : { 'core.excludesFile': excludesFile } };
}

function readListing(head: string, records: readonly string[]): Omit<OriginListing, 'staged'> {
  const tracked = new Map<string, string>();
  const skipped = new Set<string>();
  const untracked = new Set<string>();
  const deleted = new Set<string>();
  const rows: string[] = [];
  for (const record of records) {
    if (record.startsWith('? ')) {
      // A save under way is no change of its own.
      if (!isTemporaryName(path.posix.basename(record))) untracked.add(record.slice(2));
      continue;
    }
    const tab = record.indexOf('\t');
    const name = record.slice(tab + 1);
    const [tag, mode = '', , stage] = record.slice(0, tab).split(' ');
    if (stage !== '0') refuseSnapshot('unmerged-index', 'the index holds an unmerged entry');
    if (tag === 'R') {
      deleted.add(name);
      continue;
    }
    rows.push(`${record}\0`);
    if (tag === 'S') skipped.add(name);
    else tracked.set(name, mode);
  }
  const raw = sha256([head, ...rows, [...untracked].join('\0'), [...deleted].join('\0')].join(''));
  return { head, tracked, skipped, untracked, deleted, raw };
}

/** All that the attempt may read or write must lie in the working tree, where Git sees it. */
export function assertScopeMaterialized(
  root: string,
  { skipped, tracked, untracked }: OriginListing,
  readScope: readonly string[],
  policy: AgentChangePolicy | null,
): void {
  for (const name of skipped) {
    if (matchesAnyPattern(readScope, name) || (policy && changePermission(policy, name))) {
      refuseSnapshot('sparse-unmaterialized', 'an admitted entry is not materialized in the working tree');
    }
  }
  for (const pattern of readScope) {
    if (!isLiteralPattern(pattern) || tracked.has(pattern) || untracked.has(pattern)) continue;
    if (isIgnoredFile(path.join(root, ...pattern.split('/')))) {
      refuseSnapshot('ignored-in-scope', 'the read scope names an entry Git ignores; pass it as a sealed resource');
    }
  }
}

function isIgnoredFile(file: string): boolean {
  const status = lstatSync(file, { throwIfNoEntry: false });
  return status !== undefined && !status.isDirectory();
}

export function ignorePolicyDigest({ excludesFile }: SnapshotGit, gitDir: string): string {
  const policy = {
    infoExclude: digestOfFile(infoExclude(gitDir)),
    excludesFile: excludesFile === null ? null : { digest: digestOfFile(excludesFile) },
  };
  return `sha256:${sha256(canonicalJson(policy))}`;
}

function digestOfFile(file: string): string | null {
  const text = readExcludes(file);
  return text === null ? null : sha256(text);
}

/** A repository's own list of ignored names, which all its working trees share. */
function infoExclude(gitDir: string): string {
  const common = readExcludes(path.join(gitDir, 'commondir'))?.toString('utf8').trim() ?? '';
  return path.join(path.resolve(gitDir, common), 'info', 'exclude');
}

/** Null for a file that is absent, unreadable or no list of names. */
function readExcludes(file: string): Buffer | null {
  try {
    const status = statSync(file);
    return status.isFile() && status.size <= MAX_EXCLUDES_BYTES ? readFileSync(file) : null;
  } catch {
    return null;
  }
}

/** What a repository ignores beside its `.gitignore` files, as the text of one such file. Its own names come last. */
export function excludesText({ excludesFile }: SnapshotGit, gitDir: string): string {
  const lists = [excludesFile === null ? null : readExcludes(excludesFile), readExcludes(infoExclude(gitDir))];
  return lists.map((list) => (list === null ? '' : `${list.toString('utf8')}\n`)).join('');
}

/** The absolute path of a file whose folders are all real ones. */
export function originFileWithoutLinkedParents(root: string, name: string): string {
  const components = name.split('/');
  let parent = root;
  for (const component of components.slice(0, -1)) {
    parent = path.join(parent, component);
    const status = linkStatus(parent);
    if (!status) refuseSnapshot('capture-race', 'a parent disappeared during capture');
    if (status.isSymbolicLink()) refuseSnapshot('outward-link', 'a source parent is a symbolic link');
    if (!status.isDirectory()) refuseSnapshot('special-entry', 'a source parent is not a directory');
  }
  return path.join(parent, components.at(-1)!);
}

function linkStatus(place: string): ReturnType<typeof lstatSync> {
  try {
    return lstatSync(place, { throwIfNoEntry: false });
  } catch (error) {
    // A file stands where a folder was.
    if (isNotFound(error)) return undefined;
    throw error;
  }
}
