/** Files of a lease's workspace. No access follows a link, since the agent may have made it. */
import { randomBytes } from 'node:crypto';
import { type BigIntStats, lstatSync, realpathSync } from 'node:fs';
import { mkdir, open, rename, rm } from 'node:fs/promises';
import path from 'node:path';
import { portablePathIssue } from '#contracts/shared/files/portable-path.ts';
import { PERMISSION_BITS } from '../../filesystem/durable/limits.ts';
import { isNotFound } from '../../filesystem/file-errors.ts';
import { isInsideFsPath } from '../../platform/paths/comparable-path.ts';
import { digestOf, readRegularNoFollow, type RegularFileOutcome } from '../containment/snapshot/regular-file.ts';
import { SNAPSHOT_LIMITS } from '../containment/snapshot/limits.ts';
import { LeaseRefusal } from './answers.ts';

/** Why a file of a lease can't be read or written. The answer about the lease has the same code and detail. */
export class LeaseFileError extends LeaseRefusal {}

/**
 * Returns `never`, so that after a call the compiler treats the refused case as excluded.
 */
function refuse(code: string, detail: string): never {
  throw new LeaseFileError({ code, detail });
}

/**
 * Without an `expectedDigest` the present content isn't looked at. That differs from null, which
 * demands that there is no file.
 */
export interface LeaseFileWriteOptions {
  readonly maxBytes: number;
  /** The digest that the file must have now; null where there may be none. */
  readonly expectedDigest?: string | null;
  /** Where the new content waits; by default beside the file. */
  readonly stagingDir?: string | null;
  /** Of a new file. An existing one keeps its permissions. */
  readonly executable?: boolean;
  /** Called once, before the first change of the tree. */
  readonly beforePublish?: () => unknown;
}

export interface LeaseFileWrite {
  readonly created: boolean;
  readonly digest: string;
}

function leaseSegments(relativePath: string): readonly string[] {
  const issue = portablePathIssue(relativePath);
  return issue === null ? relativePath.split('/') : refuse('workspace_path_invalid', issue);
}

/**
 * Looks at the entry itself and not at what a link points to. Missing is null; any other failure
 * is thrown, so an unreadable place is not taken for a free one.
 */
function statusOf(place: string): BigIntStats | null {
  try {
    return lstatSync(place, { bigint: true });
  } catch (error) {
    if (isNotFound(error)) return null;
    throw error;
  }
}

/** The directory that holds the last segment, once no link leads there. */
export async function parentNoFollow(
  root: string,
  segments: readonly string[],
  create: boolean,
  beforeMutation?: () => unknown,
): Promise<string> {
  let parent = root;
  // The last segment is left out, as the callers check the target themselves. For `a/b/c.ts` the
  // loop looks at `a` and then `a/b`; for `c.ts` it does nothing and the parent is the root.
  for (const segment of segments.slice(0, -1)) {
    parent = path.join(parent, segment);
    const status = statusOf(parent);
    if (status?.isSymbolicLink()) refuse('workspace_path_escapes_lease', 'a parent component is a link');
    if (status && !status.isDirectory()) refuse('workspace_path_invalid', 'a parent component is not a directory');
    if (status) continue;
    if (!create) refuse('workspace_file_missing', 'a parent directory does not exist');
    // Runs before each directory that is made. writeLeaseFile hands in a function that passes on
    // just the first call.
    await beforeMutation?.();
    await mkdir(parent, { mode: 0o755 });
  }
  // The loop looked at one component at a time, and one may have been swapped for a link since.
  // Both sides are resolved, because the root itself may lie behind a link.
  if (!isInsideFsPath(realpathSync(parent), realpathSync(root))) {
    refuse('workspace_path_escapes_lease', 'the parent left the lease');
  }
  return parent;
}

export async function readLeaseFile(root: string, relativePath: string, maxBytes: number): Promise<Buffer> {
  const segments = leaseSegments(relativePath);
  const parent = await parentNoFollow(root, segments, false);
  let read: RegularFileOutcome;
  try {
    // A reading either throws, gives one of three words for its refusal, or gives bytes with their
    // status. Each is turned into a code of its own below.
    read = await readRegularNoFollow(path.join(parent, segments.at(-1)!), maxBytes);
  } catch (error) {
    if (isNotFound(error)) refuse('workspace_file_missing', 'no such file in the lease');
    throw error;
  }
  if (read === 'too-large') refuse('workspace_file_too_large', `the file exceeds ${maxBytes} bytes`);
  if (read === 'not-regular') {
    refuse('workspace_path_escapes_lease', 'the target is a link or not a regular file');
  }
  if (read === 'changed') refuse('workspace_file_changed', 'the file changed while it was read');
  // A second hard link shares its content with a name that may lie outside the lease, which no
  // check of the path can show.
  if (read.stat.nlink !== 1n) refuse('workspace_path_escapes_lease', 'the target has more than one link');
  return read.bytes;
}

/** The SHA-256 of what a file holds now; null where there is none. */
export async function currentLeaseDigest(file: string): Promise<string | null> {
  try {
    const read = await readRegularNoFollow(file, SNAPSHOT_LIMITS.fileBytes);
    // A file that can't be read gives a text that equals no digest and isn't null. A comparison
    // with an expected value therefore fails, instead of taking the file for a missing one.
    return typeof read === 'string' ? `not readable: ${read}` : await digestOf(read.bytes);
  } catch (error) {
    if (isNotFound(error)) return null;
    throw error;
  }
}

/** Replaces a file whole, or leaves it as it was. */
export async function writeLeaseFile(
  root: string,
  relativePath: string,
  bytes: Uint8Array,
  options: LeaseFileWriteOptions,
): Promise<LeaseFileWrite> {
  const { maxBytes, expectedDigest, stagingDir = null } = options;
  if (bytes.length > maxBytes) refuse('workspace_file_too_large', `the write exceeds ${maxBytes} bytes`);
  const segments = leaseSegments(relativePath);
  let isAnnounced = false;
  // The flag is set before the await, so the caller's function runs once even though new parent
  // directories and the rename both announce themselves.
  const beforePublish = async (): Promise<void> => {
    if (isAnnounced) return;
    isAnnounced = true;
    await options.beforePublish?.();
  };
  // An expected digest means that the file must exist already, so its parents are not made. With
  // null or no expectation, missing ones are created.
  const parent = await parentForWrite(root, segments, typeof expectedDigest === 'string', beforePublish);
  const target = path.join(parent, segments.at(-1)!);
  const existing = statusOf(target);
  if (existing && (!existing.isFile() || existing.nlink !== 1n)) {
    refuse('workspace_path_escapes_lease', 'the target is a link, a hardlink or not a regular file');
  }
  const checkPreimage = async (): Promise<void> => {
    if (expectedDigest !== undefined && (await currentLeaseDigest(target)) !== expectedDigest) refusePreimage();
  };
  // Checked before any content is staged, so a conflict costs no writing.
  await checkPreimage();
  // The file is renamed from here, and a rename can't cross file systems: a `stagingDir` must be
  // on the same one as the target.
  const temporary = path.join(stagingDir ?? parent, `.vorn-lease-${randomBytes(8).toString('hex')}.tmp`);
  const freshMode = options.executable ? 0o755 : 0o644;
  const mode = existing ? Number(existing.mode) & PERMISSION_BITS : freshMode;
  // `wx` fails if the name exists, link or not, instead of writing through it. The content stays
  // private to the user until the chmod, which also sets the mode regardless of the umask.
  const handle = await open(temporary, 'wx', 0o600);
  try {
    try {
      await handle.writeFile(bytes);
      await handle.chmod(mode);
      // Flushed before the rename, or a crash could leave the final name on content that never
      // reached the disk.
      await handle.sync();
    } finally {
      await handle.close();
    }
    // Checked again because the file may have changed while the content was staged. The
    // announcement then comes before the rename, so the caller can note its intent first.
    await checkPreimage();
    await beforePublish();
    await rename(temporary, target);
  } catch (error) {
    await rm(temporary, { force: true });
    throw error;
  }
  return { created: existing === null, digest: await digestOf(bytes) };
}

/**
 * When content was expected, a missing parent means that the file is gone as well. That is
 * reported as a conflict with the review, not as a missing file.
 */
async function parentForWrite(
  root: string,
  segments: readonly string[],
  hasPreimage: boolean,
  beforeMutation: () => Promise<void>,
): Promise<string> {
  try {
    return await parentNoFollow(root, segments, !hasPreimage, beforeMutation);
  } catch (error) {
    if (error instanceof LeaseFileError && error.code === 'workspace_file_missing') refusePreimage();
    throw error;
  }
}

function refusePreimage(): never {
  return refuse('workspace_apply_conflict', 'the file is not the reviewed preimage');
}

/**
 * A refusal is a value here and not an exception, unlike in the file functions above, so callers
 * can pass its code and detail on as their answer.
 */
export type LeaseDirectory =
  | { readonly ok: true; readonly cwd: string }
  | { readonly ok: false; readonly code: string; readonly detail: string };

/** A working directory below a workspace; the workspace itself when none is named. */
export function leaseDirectory(root: string, relativeCwd?: unknown): LeaseDirectory {
  if (relativeCwd === undefined) return { ok: true, cwd: root };
  const escapes = (detail: string): LeaseDirectory => ({ ok: false, code: 'workspace_path_escapes_lease', detail });
  // Anything but a string becomes one empty name, which is refused. Empty names also rule out
  // `/src`, `src/` and `a//b`, and the lower-casing rules out `.GIT`.
  const components = typeof relativeCwd === 'string' ? relativeCwd.split('/') : [''];
  const isAllowed = (name: string): boolean => !['', '.', '..', '.git'].includes(name.toLowerCase());
  if (!components.every(isAllowed)) return escapes('the working directory is not inside the lease');
  let cwd = root;
  for (const component of components) {
    cwd = path.join(cwd, component);
    // Each component is looked at without following it, so a link to a directory is refused like a
    // missing one.
    if (!statusOf(cwd)?.isDirectory()) return escapes('the working directory is not a directory of the lease');
  }
  return { ok: true, cwd };
}
