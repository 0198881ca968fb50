/** A plugin's private directory as it lies on the disk. No link is followed out of it. */
import { createHash } from 'node:crypto';
import { lstatSync, readdirSync, type Dirent, type Stats } from 'node:fs';
import path from 'node:path';
import {
  PLUGIN_STORAGE_TX_LIMITS as LIMITS,
  pluginStorageTxError,
  pluginStorageTxTextBytes,
  type PluginStorageEntry,
} from '#contracts/plugin-api/storage/transactions.ts';
import { isTemporaryName } from '../../../filesystem/durable/temporary-file.ts';
import { errorCode } from '../../../filesystem/file-errors.ts';
import { readRegularFileBoundedSync } from '../../../filesystem/reads/bounded-read.ts';
import { isInsideFsPath, isSameFsPath } from '../../../platform/paths/comparable-path.ts';
import { realPathOrParent, rootRealPathOrParent } from '../../../platform/paths/real-path.ts';
import { PluginStorageArgumentError, type FileOperation } from './contract.ts';

/**
 * The state of a namespace at one moment. assertPublishable starts its sums from the two counts.
 */
export interface NamespaceTally {
  readonly entries: number;
  readonly bytes: number;
  /** Changes whenever a file is written, also with the same text. */
  readonly digest: string;
}

export function digestOf(text: string): string {
  return createHash('sha256').update(text).digest('hex');
}

/**
 * ENOTDIR counts as absent too: it is what a look at `a/b` gives when `a` is a file. Other errors,
 * such as a denied permission, are rethrown so that an unreadable place is not mistaken for an
 * empty one.
 */
function orAbsent<Value>(look: () => Value): Value | undefined {
  try {
    return look();
  } catch (error) {
    if (errorCode(error) === 'ENOENT' || errorCode(error) === 'ENOTDIR') return undefined;
    throw error;
  }
}

/**
 * Describes a link itself and not its target, so a dangling link still counts as present.
 */
export function statusOf(target: string): Stats | undefined {
  return orAbsent(() => lstatSync(target));
}

/**
 * Compares real paths, so a link on the way that leads elsewhere is noticed. The root itself is
 * refused as well. The candidate comes back as it was given, not resolved.
 */
export function assertInside(root: string, candidate: string): string {
  const [realRoot, real] = [rootRealPathOrParent(root), realPathOrParent(candidate)];
  if (isInsideFsPath(real, realRoot) && !isSameFsPath(real, realRoot)) return candidate;
  throw new PluginStorageArgumentError('a storage path leaves the private namespace');
}

/** The place of a storage path. */
export function within(root: string, storagePath: string): string {
  // The sweep of abandoned writes would take such a file.
  if (storagePath.split('/').some(isTemporaryName)) throw new PluginStorageArgumentError('not a storage path');
  // The join folds `..` away before the check: `a/../../x` becomes a sibling of the root, which
  // assertInside refuses.
  return assertInside(root, path.join(root, ...storagePath.split('/')));
}

function tooManyEntries(): Error {
  const text = `the private namespace holds more than ${LIMITS.maxNamespaceEntries} entries`;
  return pluginStorageTxError('storage_quota_exceeded', text);
}

/**
 * Directories, links and other kinds each count as one entry, but only regular files add bytes,
 * and links are not entered. A root that does not exist yet tallies as zero entries and zero
 * bytes.
 */
export function tallyNamespace(root: string): NamespaceTally {
  const lines: string[] = [];
  let bytes = 0;
  const walk = (prefix: string, names: string[]): void => {
    // Sorted because the order of a directory listing is not guaranteed, and the digest must not
    // depend on it.
    for (const name of names.sort()) {
      // Tested before the entry is added, so a namespace exactly at the ceiling passes and the
      // walk stops at the first entry beyond it.
      if (lines.length === LIMITS.maxNamespaceEntries) throw tooManyEntries();
      const place = `${root}/${prefix}${name}`;
      // The nanosecond times exist only on the bigint form of the status. The size is therefore a
      // bigint too and is converted before it is summed.
      const status = lstatSync(place, { bigint: true });
      const kind = status.isFile() ? 'f' : status.isDirectory() ? 'd' : status.isSymbolicLink() ? 'l' : 'o';
      lines.push(`${prefix}${name}\t${kind}\t${status.size}\t${status.mtimeNs}\t${status.ctimeNs}\t${status.ino}`);
      if (kind === 'f') bytes += Number(status.size);
      if (kind === 'd') walk(`${prefix}${name}/`, readdirSync(place));
    }
  };
  walk('', orAbsent(() => readdirSync(root)) ?? []);
  return { entries: lines.length, bytes, digest: digestOf(lines.join('\n')) };
}

export function readNamespaceFile(root: string, storagePath: string): string | null {
  const target = within(root, storagePath);
  const status = statusOf(target);
  if (!status) return null;
  // Since the status does not follow links, a link as the last segment is refused here too, even
  // one that points to a file inside the namespace.
  if (!status.isFile()) throw new PluginStorageArgumentError('a storage path names a directory, not a file');
  return readRegularFileBoundedSync(target, LIMITS.maxFileBytes).toString('utf8');
}

/** The empty path is the namespace itself. */
export function listNamespace(root: string, directory: string): Map<string, PluginStorageEntry['kind']> {
  // The root can't go through `within`, because assertInside refuses the root itself.
  const place = directory === '' ? root : within(root, directory);
  // A missing directory lists as empty. Links and other special entries are left out below,
  // although tallyNamespace counts them.
  const entries: Dirent[] = orAbsent(() => readdirSync(place, { withFileTypes: true })) ?? [];
  return new Map(
    entries
      .filter((entry) => (entry.isFile() || entry.isDirectory()) && !isTemporaryName(entry.name))
      .map((entry) => [entry.name, entry.isFile() ? 'file' : 'directory']),
  );
}

/**
 * From the outermost inwards: `a/b/c.txt` gives `a` and `a/b`, and `c.txt` gives nothing.
 */
function ancestorsOf(storagePath: string): string[] {
  const segments = storagePath.split('/');
  return segments.slice(1).map((_, index) => segments.slice(0, index + 1).join('/'));
}

/**
 * Null means that nothing is there, which differs from the 0 of an empty file: only the former
 * makes a write add an entry.
 */
function fileSize(target: string): number | null {
  const status = statusOf(target);
  if (!status || status.isFile()) return status?.size ?? null;
  throw new PluginStorageArgumentError('a staged path names something other than a file in the private namespace');
}

function throughNoDirectory(): Error {
  return new PluginStorageArgumentError('a staged path runs through something that is not a directory');
}

/**
 * The set is shared by all operations of one commit, so writing `a/x` and `a/y` charges a new
 * directory `a` once.
 */
function missingAncestors(root: string, storagePath: string, counted: Set<string>): number {
  const before = counted.size;
  for (const ancestor of ancestorsOf(storagePath)) {
    if (counted.has(ancestor)) continue;
    const status = statusOf(path.join(root, ancestor));
    if (!status) counted.add(ancestor);
    else if (!status.isDirectory()) throw throughNoDirectory();
  }
  return counted.size - before;
}

/** Refuses what would pass a ceiling, and what would fail after the commit point and at every replay. */
export function assertPublishable(root: string, tally: NamespaceTally, ops: readonly FileOperation[]): void {
  // Some file systems take "A" for "a", and a composed letter for its parts.
  const folded = (storagePath: string): string => storagePath.normalize().toLowerCase();
  const written = ops.filter(({ text }) => text !== null).map((operation) => folded(operation.path));
  const files = new Set(written);
  // Catches a conflict inside the commit itself, which the disk can't show yet: writing both `a`
  // and `a/b` would need `a` as a file and as a directory.
  if (written.flatMap(ancestorsOf).some((ancestor) => files.has(ancestor))) throw throughNoDirectory();

  const counted = new Set<string>();
  let { entries, bytes } = tally;
  for (const { path: storagePath, text } of ops) {
    const size = fileSize(within(root, storagePath));
    // Replacing 10 bytes with 4 changes the bytes by -6 and leaves the entries alone. A new `d/x`
    // without an existing `d` adds two entries. Removing a file that is absent changes neither.
    bytes += pluginStorageTxTextBytes(text ?? '') - (size ?? 0);
    if (text === null) entries -= size === null ? 0 : 1;
    else entries += (size === null ? 1 : 0) + missingAncestors(root, storagePath, counted);
  }
  // Needs no exception like the one for bytes, since tallyNamespace already throws for a namespace
  // above this ceiling.
  if (entries > LIMITS.maxNamespaceEntries) throw tooManyEntries();
  // A plugin that is over the ceiling must still be able to make room.
  if (bytes > LIMITS.maxNamespaceBytes && bytes > tally.bytes) {
    throw pluginStorageTxError('storage_quota_exceeded', 'the private namespace would hold more bytes than it may');
  }
}
