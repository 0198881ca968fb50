/** One look at all that an attempt may read of a project. It refuses whatever changes under it. */
import { hash } from 'node:crypto';
import { lstatSync } from 'node:fs';
import { readlink } from 'node:fs/promises';
import path from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { canonicalJson } from '#contracts/plugin-api/contracts/canonical-json.ts';
import { matchesAnyPattern } from '#contracts/shared/ai-tasks/changes/patterns.ts';
import { portablePathIssue } from '#contracts/shared/files/portable-path.ts';
import { isNotFound } from '../../../filesystem/file-errors.ts';
import type { CaptureLimits, CaptureOptions, ManifestEntry, SnapshotManifest } from './contract.ts';
import { snapshotGitWithSignal } from './git-text.ts';
import { SNAPSHOT_BACKEND_CATALOGUE } from './limits.ts';
import { assertBaseObjectsPresent, type OriginForm, originForm } from './origin-form.ts';
import {
  assertScopeMaterialized,
  excludesText,
  ignorePolicyDigest,
  listedAnew,
  listOrigin,
  type OriginListing,
  originFileWithoutLinkedParents,
  withOwnExcludes,
} from './origin-listing.ts';
import type { SnapshotGit } from '../../../platform/process/tools/snapshot-git.ts';
import {
  digestOf,
  fileIdentity,
  isExecutable,
  readRegularNoFollow,
  type RegularFileOutcome,
  statusOf,
} from './regular-file.ts';
import { checkSnapshotCancellation, refuseSnapshot } from './snapshot-errors.ts';
import { SnapshotIo } from './snapshot-io.ts';

export interface CapturedFile extends ManifestEntry {
  /** Their memory is free for any use once the file is kept. */
  readonly bytes: Buffer;
  /** Device and inode, with a colon between. */
  readonly inode: string;
}

export interface CapturePass {
  readonly manifest: SnapshotManifest;
  /** What the project ignores beside its `.gitignore` files. */
  readonly excludes: string;
}

/**
 * Git's modes for plain files and programs. A submodule has another one and so isn't admitted.
 */
const REGULAR_MODES = new Set(['100644', '100755']);
const LINK_MODE = '120000';
/** Looks at files that keep the loop for about a millisecond. */
const LOOKS_PER_TURN = 100;

interface AdmittedFile {
  readonly path: string;
  /** Its absolute path. */
  readonly file: string;
  /**
   * From the survey, before the content is read. `capturePass` asks `withBytes` for this much.
   */
  readonly size: number;
  readonly link?: true;
}

export interface OriginSurvey {
  /**
   * Has the signal and the project's own excludes built in. The second listing must use it too, or
   * the two could differ without any change in the project.
   */
  readonly git: SnapshotGit;
  readonly form: OriginForm;
  readonly listing: OriginListing;
  readonly files: readonly AdmittedFile[];
  /** Of all files together. */
  readonly bytes: number;
  /**
   * Paths and identities of names in scope that can't be admitted, as one text, so that a change
   * to such a file still shows in the manifest.
   */
  readonly unnamed: string;
}

/** The admitted files without their content, once the project and their sizes allow a capture. */
export async function surveyOrigin(options: CaptureOptions, limits: CaptureLimits): Promise<OriginSurvey> {
  const { originRoot: root, baseCommit, readScope, changePolicy, hasLinks = false, signal } = options;
  const plainGit = snapshotGitWithSignal(options.git, signal);
  const [form, git] = await Promise.all([originForm(plainGit, root), withOwnExcludes(plainGit, root)]);
  const listing = await listOrigin(git, root, form, baseCommit);
  assertScopeMaterialized(root, listing, readScope, changePolicy);
  await assertBaseObjectsPresent(git, root, baseCommit, readScope);
  const files: AdmittedFile[] = [];
  let bytes = 0;
  const { admitted, unnamed: others } = admittedPaths(listing, readScope, hasLinks);
  await forEachPiece(admitted, signal, (name) => {
    const file = originFileWithoutLinkedParents(root, name);
    // A link is seen as itself here, and a file that vanished since the listing gives undefined
    // rather than an error.
    const status = lstatSync(file, { throwIfNoEntry: false });
    if (!status) refuseRace('a file disappeared during capture');
    // A link, or something that is no file at all, never reaches an agent.
    const isLink = hasLinks && status.isSymbolicLink();
    // The listing may name something that is a folder or a pipe by now, or an untracked link. It
    // is left out without an error.
    if (!status.isFile() && !isLink) return;
    const { size } = status;
    bytes += size;
    // The limits are checked as the sums grow and before any content is read. Reaching one is
    // allowed: with `entries` at 3, the third file passes and the fourth is refused.
    if (size > limits.fileBytes) refuseLimit(`a file of more than ${limits.fileBytes} bytes, ${name}`);
    if (bytes > limits.totalBytes) refuseLimit(`more than ${limits.totalBytes} bytes`);
    files.push({ path: name, file, size, ...(isLink && { link: true }) });
    if (files.length > limits.entries) refuseLimit(`more than ${limits.entries} files`);
  });
  const unnamed = others.map((name) => identityOf(path.join(root, name))).join('');
  return { git, form, listing, files, bytes, unnamed };
}

/** Reads every admitted file and hands it to `keep`, a few at a time. */
export async function capturePass(
  options: CaptureOptions,
  limits: CaptureLimits,
  keep: (file: CapturedFile) => unknown = () => {},
): Promise<CapturePass> {
  const { originRoot: root, signal } = options;
  const { git, form, listing, files, unnamed } = await surveyOrigin(options, limits);
  // Taken before the first read and compared after the last, so a change to the ignore rules in
  // between is noticed.
  const ignorePolicy = ignorePolicyDigest(git, form.gitDir);
  const io = new SnapshotIo(limits.fileBytes, signal);
  const entries: ManifestEntry[] = [];
  const identities: (readonly [string, string])[] = [];
  await io.each(files, ({ path: name, file, size, link }) =>
    io.withBytes(size, async () => {
      // A text instead of bytes means that the file is no longer what the survey saw, and ends the
      // capture below.
      const reading = link ? readLink(file) : readRegularNoFollow(file, limits.fileBytes, size, signal);
      const read = await reading.catch((error: unknown) => {
        if (isNotFound(error)) refuseRace('a file disappeared during capture');
        throw error;
      });
      if (typeof read === 'string') return refuseRace('a file changed during capture');
      const { bytes, stat, identity } = read;
      const digest = await digestOf(bytes);
      const executable = !link && isExecutableEntry(listing, name, stat);
      const entry = Object.freeze({ path: name, digest, size: bytes.length, executable, ...(link && { link }) });
      entries.push(entry);
      identities.push([file, identity]);
      // Awaited within `withBytes`, so the file doesn't count as done while `keep` still works
      // with its bytes.
      await keep({ ...entry, bytes, inode: `${stat.dev}:${stat.ino}` });
    }),
  );
  // Together the files are those of one moment.
  await forEachPiece(identities, signal, ([file, identity]) => {
    const status = lstatSync(file, { throwIfNoEntry: false, bigint: true });
    if (!status || fileIdentity(status) !== identity) refuseRace('a file changed during capture');
  });
  // The look above covers only admitted files. Names that came or went show up in the listing
  // instead, which must equal the survey's text exactly.
  if ((await listedAnew(git, root, form)) !== listing.raw) refuseRace('the origin changed during capture');
  if (ignorePolicyDigest(git, form.gitDir) !== ignorePolicy) refuseRace('the ignored names changed during capture');
  // Files finish in any order, but `readScopeDigest` and the comparison in `buildBaseline` depend
  // on this one. Comparing with `<` keeps it the same in each locale.
  entries.sort((left, right) => (left.path < right.path ? -1 : 1));
  // `unnamed` is added afterwards, so neither of the two digests in the manifest covers it.
  const manifest = Object.freeze({ ...manifestOf(form, listing, ignorePolicy, entries), unnamed });
  return { manifest, excludes: excludesText(git, form.gitDir) };
}

/**
 * The content of a link is its target, kept as raw bytes because a target needn't be UTF-8. The
 * link itself is not followed.
 */
async function readLink(file: string): Promise<RegularFileOutcome> {
  const stat = lstatSync(file, { bigint: true });
  if (!stat.isSymbolicLink()) return 'changed';
  // The identity is from before the target is read, so a link replaced in between is found by the
  // second look in `capturePass`.
  return { bytes: await readlink(file, 'buffer'), identity: fileIdentity(stat), stat };
}

/** Calls for each value, and lets the host do other things in between. */
async function forEachPiece<Value>(
  values: readonly Value[],
  signal: AbortSignal | undefined,
  visit: (value: Value) => void,
): Promise<void> {
  for (const [index, value] of values.entries()) {
    visit(value);
    // 250 values make two pauses, after the 100th and the 200th. Only in a pause can a
    // cancellation arrive, so the signal is checked right after it.
    if ((index + 1) % LOOKS_PER_TURN !== 0) continue;
    await nextTurn();
    checkSnapshotCancellation(signal);
  }
}

/**
 * The return type `never` tells the compiler that a status is there after `if (!status)
 * refuseRace(...)`.
 */
function refuseRace(message: string): never {
  refuseSnapshot('capture-race', message);
}

function refuseLimit(what: string): never {
  refuseSnapshot('limit-exceeded', `the admitted files pass a limit of the snapshot: ${what}`);
}

/** Submodules and repositories within the project stay out, and so do files with names that not every system can have. */
function admittedPaths(listing: OriginListing, readScope: readonly string[], hasLinks: boolean) {
  const names = [...listing.untracked];
  for (const [name, mode] of listing.tracked) {
    const isAdmitted = REGULAR_MODES.has(mode) || (hasLinks && mode === LINK_MODE);
    // A tracked file that is deleted on disk is still in the index. Admitted, it would look like
    // one that disappeared during capture.
    if (isAdmitted && !listing.deleted.has(name)) names.push(name);
  }
  const admitted: string[] = [];
  const unnamed: string[] = [];
  for (const name of names) {
    // Git lists an untracked repository within the project as one name with a slash at its end,
    // such as `vendor/lib/`. It goes into neither list.
    if (!matchesAnyPattern(readScope, name) || name.endsWith('/')) continue;
    (portablePathIssue(name) === null && !isDamaged(name) ? admitted : unnamed).push(name);
  }
  return { admitted, unnamed };
}

function identityOf(file: string): string {
  const status = statusOf(file);
  // A file that can't be found keeps its name with an empty identity, so its coming or going
  // changes the text.
  return `${file}\0${status ? fileIdentity(status) : ''}\0`;
}

/** A name that is no UTF-8, of which the listing could tell only a part. */
function isDamaged(name: string): boolean {
  // Decoding puts this character in place of bytes that it can't read. A name that really contains
  // it is treated the same way.
  return name.includes('\uFFFD');
}

/** Windows keeps no execute permission: there the index knows. */
function isExecutableEntry({ tracked }: OriginListing, name: string, stat: { readonly mode: bigint }): boolean {
  // An untracked file has no mode in the index, so on Windows it never counts as executable.
  return process.platform === 'win32' ? tracked.get(name) === '100755' : isExecutable(stat);
}

function manifestOf(
  form: OriginForm,
  listing: OriginListing,
  ignorePolicy: string,
  entries: readonly ManifestEntry[],
): SnapshotManifest {
  const repositoryState = Object.freeze({
    head: listing.head,
    listing: listing.raw,
    staged: listing.staged,
    ignorePolicy,
    shallow: form.shallow,
    promisor: form.promisor,
  });
  // Joins the entries in the order given, so they must be sorted before, or equal files would get
  // different digests.
  const admitted = hash('sha256', entries.map(entryText).join(''), 'hex');
  return Object.freeze({
    entries: Object.freeze(entries),
    repositoryState,
    repositoryStateDigest: `sha256:${hash('sha256', canonicalJson(repositoryState), 'hex')}`,
    readScopeDigest: `sha256:${admitted}`,
    backendCatalogue: SNAPSHOT_BACKEND_CATALOGUE,
  });
}

function entryText({ path, digest, executable, link }: ManifestEntry): string {
  // An executable `bin/run` becomes its digest, ` x `, the path and a zero byte. No path can
  // contain that byte, so two entries can't run into each other. The size is left out, as the
  // digest already settles the content.
  return `${digest} ${link ? 'l' : executable ? 'x' : '-'} ${path}\0`;
}
