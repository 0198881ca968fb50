/**
 * What an agent changed in its private copy. The copy is the agent's own, its repository too, so nothing there is
 * believed: the tree is walked without following links, and every file compared with the manifest.
 */
import type { BigIntStats, Dirent } from 'node:fs';
import { mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { type AgentChangeSet, MAX_AGENT_CHANGES } from '#contracts/shared/ai-tasks/changes/change-set.ts';
import { type AgentChangePolicy, policyIssue, renamePermission } from '#contracts/shared/ai-tasks/changes/policy.ts';
import type { RejectedChange, RejectionReason } from '#contracts/shared/ai-tasks/changes/rejected-change.ts';
import { portablePathIssue } from '#contracts/shared/files/portable-path.ts';
import { isTemporaryName } from '../../../filesystem/durable/temporary-file.ts';
import { errorCode } from '../../../filesystem/file-errors.ts';
import { BlobBatch } from './blob-store.ts';
import { excludesFileOf } from './capture.ts';
import { type ChangedFile, changedFile, changeSetOf, composeChanges } from './changes.ts';
import type { GenerationLayout, ManifestEntry, WorkspaceSnapshot } from './contract.ts';
import { nulRecords } from './git-text.ts';
import { MAX_REJECTED_ITEMS, MAX_SCANNED_ENTRIES, SNAPSHOT_LIMITS } from './limits.ts';
import { digestOf, isExecutable, readRegularNoFollow, statusOf } from './regular-file.ts';
import { checkSnapshotCancellation } from './snapshot-errors.ts';
import { type SnapshotGit, SnapshotGitError } from '../../../platform/process/tools/snapshot-git.ts';
import { SnapshotIo } from './snapshot-io.ts';

/**
 * A scan gives the whole set or refuses it as a whole; there is no set without the rejected
 * entries.
 */
export type ChangeScan =
  | { readonly ok: true; readonly changeSet: AgentChangeSet }
  | {
      readonly ok: false;
      readonly code: 'workspace_change_unsupported' | 'workspace_path_outside_policy' | 'workspace_change_limit';
      readonly detail: string;
      /** The first of them. */
      readonly items: readonly RejectedChange[];
      /**
       * How many were rejected in all, which can be more than the items kept. It is 0 when a limit
       * was passed.
       */
      readonly count: number;
    };

export interface ChangeScanInput {
  readonly snapshot: WorkspaceSnapshot;
  readonly attemptId: string;
  /** Null allows nothing. */
  readonly changePolicy: AgentChangePolicy | null;
  readonly git: SnapshotGit;
  /**
   * Decides whether the executable bits of a file mean anything; the running platform unless
   * given.
   */
  readonly platform?: NodeJS.Platform;
  readonly signal?: AbortSignal;
}

interface FoundEntry {
  /**
   * Relative to the workspace, with forward slashes on every platform, as in the manifest.
   */
  readonly path: string;
  /** Undefined for what couldn't be looked at. */
  readonly status: BigIntStats | undefined;
}

/** Nothing else may write in the copy meanwhile. The bytes of changed files are kept in the generation. */
export async function scanChangeSet(input: ChangeScanInput): Promise<ChangeScan> {
  const { snapshot, changePolicy, attemptId, signal } = input;
  const before = new Map(snapshot.manifest.entries.map((entry) => [entry.path, entry]));
  const found = await walk(snapshot.layout.workspace, signal);
  if (!found) return refuseLimit(`more than ${MAX_SCANNED_ENTRIES} entries`);
  const known = found.filter(({ path: name }) => before.has(name));
  const fresh = found.filter(({ path: name, status }) => !before.has(name) && !status?.isDirectory());
  const rejected = new Rejections();
  for (const { path: name, status } of fresh) {
    // Git would wait for a writer of a list of ignored names that is a named pipe.
    const isList = path.posix.basename(name) === '.gitignore';
    if (isList && !status?.isFile()) rejected.add(name, status?.isSymbolicLink() ? 'link' : 'special-entry');
    // Captured files below a folder that can't be read are not known to be gone.
    const isClosed = !status && snapshot.manifest.entries.some((entry) => entry.path.startsWith(`${name}/`));
    // With `lib` closed and `lib/a.ts` captured, the file would otherwise be told as deleted. A
    // closed folder without captured files goes on, and is refused later unless it is ignored.
    if (isClosed) rejected.add(name, 'unreadable');
  }
  for (const { path: name, status } of known) {
    if (status?.isDirectory()) continue;
    if (!status?.isFile()) rejected.add(name, status?.isSymbolicLink() ? 'link' : 'special-entry');
  }
  // Must come before Git is started: by now each `.gitignore` that is a pipe or a link has been
  // refused, the new ones in the first loop and the captured ones in the second.
  if (rejected.count > 0) return rejected.unsupported();

  const ignored = await ignoredPaths(input, fresh);
  const added = fresh.filter(({ path: name }) => !ignored.has(name));
  // Checked before a new file is opened, so a flood of them costs no reading.
  if (added.length > MAX_AGENT_CHANGES) return refuseLimit(`more than ${MAX_AGENT_CHANGES} new files`);
  const files = [...known.filter(({ status }) => status?.isFile()), ...added];
  const changed = await readChanges(input, before, files, rejected);
  if (changed === 'limit') return refuseLimit(`changed files of more than ${SNAPSHOT_LIMITS.totalBytes} bytes`);
  if (rejected.count > 0) return rejected.unsupported();

  const present = new Set(files.map(({ path: name }) => name));
  // A captured file counts as removed too when a folder now stands in its place, since the walk
  // doesn't list folders that it can read.
  const removed = [...before.keys()].filter((name) => !present.has(name));
  // Renames are paired only afterwards, so each counts as two here: one changed path and one
  // removed.
  if (changed.length + removed.length > MAX_AGENT_CHANGES) return refuseLimit(`more than ${MAX_AGENT_CHANGES} changes`);
  // Without this permission a move stays a create and a delete, and the policy judges each by
  // itself.
  const mayRename = (from: string, to: string): boolean =>
    changePolicy !== null && renamePermission(changePolicy, from, to) !== null;
  const entries = composeChanges(before, changed, removed, mayRename);
  for (const entry of entries) {
    // Without a policy each entry is outside it. A copy without any change still passes, as there
    // is no entry to reject.
    const issue = changePolicy === null ? 'outside-policy' : policyIssue(changePolicy, entry);
    if (issue !== null) rejected.add(entry.path, issue);
  }
  return rejected.count > 0
    ? rejected.outsidePolicy()
    : { ok: true, changeSet: changeSetOf(snapshot, attemptId, entries) };
}

/**
 * Gathers what is refused, so that one scan can tell of several problems. The count goes on after
 * the list is full, which keeps the list small however many there are.
 */
class Rejections {
  readonly #items: RejectedChange[] = [];
  count = 0;

  add(name: string, reason: RejectionReason): void {
    this.count += 1;
    if (this.#items.length < MAX_REJECTED_ITEMS) this.#items.push(Object.freeze({ path: name, reason }));
  }

  unsupported(): ChangeScan {
    return this.#refusal('workspace_change_unsupported', 'can not be taken over');
  }

  outsidePolicy(): ChangeScan {
    return this.#refusal('workspace_path_outside_policy', 'outside the admitted policy');
  }

  /**
   * Needs at least one rejection, since the detail names the first; the callers look at the count
   * before.
   */
  #refusal(code: 'workspace_change_unsupported' | 'workspace_path_outside_policy', what: string): ChangeScan {
    // Files are read several at a time and so are rejected in varying order. Sorting a copy by
    // path gives a steady order and leaves the private list unfrozen.
    const items = Object.freeze(this.#items.toSorted((left, right) => (left.path < right.path ? -1 : 1)));
    const { path: name, reason } = items[0]!;
    return {
      ok: false,
      code,
      detail: `${this.count} change(s) ${what}: ${name} (${reason})`,
      items,
      count: this.count,
    };
  }
}

/**
 * No single path is to blame for a passed limit, hence no items.
 */
function refuseLimit(what: string): ChangeScan {
  return {
    ok: false,
    code: 'workspace_change_limit',
    detail: `the changes pass a limit: ${what}`,
    items: [],
    count: 0,
  };
}

/** All entries below the root but the private repository; null when there are too many. */
async function walk(root: string, signal: AbortSignal | undefined): Promise<FoundEntry[] | null> {
  const found: FoundEntry[] = [];
  // Only `each` is used here, which needs no bytes.
  const io = new SnapshotIo(0, signal);
  // Goes down level by level. Folders carry a closing slash and the root is the empty string: the
  // first round finds `src` and notes `src/`, the second joins it with `a.ts` to `src/a.ts`.
  for (let level = ['']; level.length > 0;) {
    const below: string[] = [];
    await io.each(level, async (folder) => {
      const entries = await entriesOf(path.join(root, folder));
      // Cuts the closing slash, so `src/` is told as `src`.
      if (!entries) found.push({ path: folder.slice(0, -1), status: undefined });
      for (const { name } of entries ?? []) {
        const place = `${folder}${name}`;
        // In any case of letters, since `.GIT` is the same folder on a file system that ignores
        // case.
        const isRepository = name.toLowerCase() === '.git';
        // A write of ours that a crash cut short is no file of the agent's.
        if ((isRepository && folder === '') || isTemporaryName(name)) continue;
        // Leaves this folder only. The others stop at the same check, since they share the list,
        // and the check after the round turns it into null.
        if (found.length > MAX_SCANNED_ENTRIES) return;
        // The status of a link is its own, so a link to a folder is listed and not entered.
        const status = statusOf(path.join(root, place));
        if (status?.isDirectory() && !isRepository) below.push(`${place}/`);
        // A repository within the copy counts as one entry, which has no portable name.
        else found.push({ path: place, status: isRepository ? undefined : status });
      }
    });
    if (found.length > MAX_SCANNED_ENTRIES) return null;
    level = below;
  }
  return found;
}

async function entriesOf(folder: string): Promise<Dirent[] | null> {
  try {
    return await readdir(folder, { withFileTypes: true });
  } catch (error) {
    // Only a folder without permission is told as closed. Any other failure ends the scan, since a
    // part of the tree would be missing unnoticed.
    if (errorCode(error) === 'EACCES') return null;
    throw error;
  }
}

/**
 * Which new entries the project ignores, by the `.gitignore` files as the agent left them and by what the project
 * ignored otherwise. Git gets an empty repository for it, since it would run what the agent's says.
 */
async function ignoredPaths(
  { snapshot, git, signal }: ChangeScanInput,
  entries: readonly FoundEntry[],
): Promise<ReadonlySet<string>> {
  if (entries.length === 0) return new Set();
  const { layout } = snapshot;
  const gitDir = path.join(layout.root, 'scan.git');
  // A scan that crashed may have left its repository here, with other rules in it.
  await rm(gitDir, { recursive: true, force: true });
  try {
    // Git takes a folder for a repository only with `objects`, `refs` and a `HEAD`. The branch
    // that `HEAD` names needn't exist.
    for (const folder of ['objects', 'refs', 'info']) await mkdir(path.join(gitDir, folder), { recursive: true });
    await writeFile(path.join(gitDir, 'HEAD'), 'ref: refs/heads/scan\n');
    await writeFile(path.join(gitDir, 'info', 'exclude'), await excludesOf(layout));
    // Names go in and come out ended by NUL, so one with a line break stays whole. `--no-index`
    // judges by the rules alone and not by what is tracked.
    const output = await git.run(['check-ignore', '--no-index', '-z', '--stdin'], {
      cwd: layout.workspace,
      env: { GIT_DIR: gitDir, GIT_WORK_TREE: layout.workspace },
      // A name that begins with a colon would be a pattern.
      input: entries.map((entry) => `./${entry.path}\0`).join(''),
      ...(signal && { signal }),
    });
    // Git repeats the names as they were given: `./x.tmp` becomes `x.tmp` again, which matches the
    // found path.
    return new Set(nulRecords(output, true).map((name) => name.slice(2)));
  } catch (error) {
    // The status when none is ignored.
    if (error instanceof SnapshotGitError && error.exitCode === 1) return new Set();
    throw error;
  } finally {
    await rm(gitDir, { recursive: true, force: true });
  }
}

async function excludesOf(layout: GenerationLayout): Promise<string> {
  try {
    return await readFile(excludesFileOf(layout), 'utf8');
  } catch (error) {
    // Without such a file there is nothing more to ignore.
    if (errorCode(error) === 'ENOENT') return '';
    throw error;
  }
}

/**
 * Compares the files with the manifest by their digests and stores the bytes of those that differ.
 * A file that can't be taken over is noted in `rejected` and the others go on; an unexpected
 * failure is thrown.
 */
async function readChanges(
  { snapshot, platform = process.platform, signal }: ChangeScanInput,
  before: ReadonlyMap<string, ManifestEntry>,
  files: readonly FoundEntry[],
  rejected: Rejections,
): Promise<ChangedFile[] | 'limit'> {
  const { workspace, staged } = snapshot.layout;
  const blobs = new BlobBatch(staged, signal);
  const io = new SnapshotIo(SNAPSHOT_LIMITS.fileBytes, signal);
  const changed: ChangedFile[] = [];
  // Shared by the files read at the same time. Nothing is awaited between adding to it and
  // comparing it, so none of them sees a stale sum.
  let stagedBytes = 0;
  await io.each(files, async ({ path: name, status }) => {
    const old = before.get(name);
    // Captured names are not judged again, and those that are no regular file any more were
    // refused before. For new ones this also makes sure that there is a status to take the size
    // from.
    const issue = old ? null : entryIssue(name, status);
    if (issue !== null) return rejected.add(name, issue);
    const size = Number(status!.size);
    // Must come before the reservation, which throws for more bytes than its ceiling.
    if (size > SNAPSHOT_LIMITS.fileBytes) return rejected.add(name, 'too-large');
    // The bytes stay reserved until they are stored. All files under way together hold at most as
    // much as one file of the largest size.
    await io.withBytes(size, async () => {
      // With the size seen by the walk, so a file that grew or shrank since then is told as
      // changed.
      const read = await readFileOf(path.join(workspace, name), size, signal);
      if (typeof read === 'string') return rejected.add(name, read);
      const { bytes, stat } = read;
      // Windows has no such bits in the mode. The captured value is kept there, and a new file is
      // not executable.
      const executable = platform === 'win32' ? (old?.executable ?? false) : isExecutable(stat);
      const digest = await digestOf(bytes);
      // Comes before the look at hard links, so a captured file that has several names passes as
      // long as it is unchanged.
      if (old?.digest === digest && old.executable === executable) return;
      // Its bytes may be those of a file that the agent has no right to.
      if (stat.nlink !== 1n) return rejected.add(name, 'hard-link');
      stagedBytes += size;
      // Past the total nothing more is listed or stored; the result is `limit` whatever the list
      // holds.
      if (stagedBytes > SNAPSHOT_LIMITS.totalBytes) return;
      // Listed before it is stored, but the list isn't returned if storing fails, since that
      // failure ends `each`.
      changed.push(changedFile({ path: name, digest, size, executable }, bytes));
      await blobs.store(digest, bytes);
    });
  });
  checkSnapshotCancellation(signal);
  return stagedBytes > SNAPSHOT_LIMITS.totalBytes ? 'limit' : changed;
}

function entryIssue(name: string, status: BigIntStats | undefined): RejectionReason | null {
  // The name comes first, so a nested repository, which has no status, is told as `name` and not
  // as `unreadable`. Node puts U+FFFD where bytes of a name are no valid UTF-8, and such a name no
  // longer leads to its file.
  if (portablePathIssue(name) !== null || name.includes('\uFFFD')) return 'name';
  if (!status) return 'unreadable';
  if (status.isSymbolicLink()) return 'link';
  return status.isFile() ? null : 'special-entry';
}

async function readFileOf(file: string, size: number, signal: AbortSignal | undefined) {
  try {
    const read = await readRegularNoFollow(file, SNAPSHOT_LIMITS.fileBytes, size, signal);
    if (typeof read !== 'string') return read;
    return read === 'not-regular' ? 'special-entry' : 'changed';
  } catch (error) {
    // Asked first, or a cancelled read could be told as an unreadable file.
    checkSnapshotCancellation(signal);
    // Without a code it is no failure of the file system, so it isn't blamed on the file.
    if (errorCode(error) === undefined) throw error;
    // The walk saw the file, so one that is missing now has changed.
    return errorCode(error) === 'ENOENT' ? 'changed' : 'unreadable';
  }
}
