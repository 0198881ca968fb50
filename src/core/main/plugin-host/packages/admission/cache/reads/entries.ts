/** What the cache asks of an examined entry. On Windows the native launcher judges who can reach it. */
import type { BigIntStats } from 'node:fs';

import type { FileIdentity } from '../contract.ts';

export function identityOf({ dev, ino }: FileIdentity): FileIdentity {
  return { dev, ino };
}

/**
 * Inode numbers are unique only within one device, so both halves must match. A file rewritten in
 * place keeps its identity, so this alone says nothing about content.
 */
export function isSameIdentity(left: FileIdentity, right: FileIdentity): boolean {
  return left.dev === right.dev && left.ino === right.ino;
}

/**
 * Where the platform has no `geteuid`, as on Windows, owner and mode are not examined and the
 * answer is true. Elsewhere one forbidden bit is enough to fail: under 0o077n, permissions 0o600
 * leave 0 and pass, while 0o640 leave 0o040.
 */
function isOwnWithout(status: BigIntStats, forbiddenBits: bigint): boolean {
  const userId = process.geteuid?.();
  return userId === undefined || (status.uid === BigInt(userId) && (status.mode & forbiddenBits) === 0n);
}

export function isPrivateDirectory(status: BigIntStats): boolean {
  return status.isDirectory() && isOwnWithout(status, 0o077n);
}

/** Private, and not even its owner may add or remove an entry. */
export function isSealedDirectory(status: BigIntStats): boolean {
  // 0o277n is 0o077n plus the owner's write bit 0o200, so 0o500 passes and 0o700 does not.
  return status.isDirectory() && isOwnWithout(status, 0o277n);
}

/**
 * With a second hard link, the same bytes could be changed through a name outside the tree.
 */
export function isSingleFile(status: BigIntStats): boolean {
  return status.isFile() && status.nlink === 1n;
}

export function isPrivateFile(status: BigIntStats): boolean {
  return isSingleFile(status) && isOwnWithout(status, 0o077n);
}

/** Changes whenever the entry is replaced, renamed or written. */
export function packageArtifactFingerprint(status: BigIntStats): string {
  return [status.dev, status.ino, status.size, status.mtimeNs, status.ctimeNs, status.nlink, status.mode].join(':');
}

export function packageSourceFingerprint(target: string, status: BigIntStats): string {
  // The path comes last because it may itself hold colons; the fields before it are plain numbers.
  return `${packageArtifactFingerprint(status)}:${target}`;
}

export function beforeReadIdentityDiagnostic(
  named: BigIntStats,
  opened: BigIntStats,
  cached: boolean,
  archive: boolean,
): string {
  // `JSON.stringify` throws on a bigint, hence the strings.
  const described = ({ dev, ino, size }: BigIntStats) => ({ dev: `${dev}`, ino: `${ino}`, size: `${size}` });
  return JSON.stringify({
    checkpoint: 'descriptor-before-read',
    cached,
    archive,
    openedRegular: opened.isFile(),
    devMatches: named.dev === opened.dev,
    inoMatches: named.ino === opened.ino,
    sizeMatches: named.size === opened.size,
    named: described(named),
    opened: described(opened),
  });
}

export function afterWalkIdentityDiagnostic(
  before: BigIntStats,
  after: BigIntStats,
  cached: boolean,
  archive: boolean,
): string {
  const described = (status: BigIntStats) => ({ dev: `${status.dev}`, ino: `${status.ino}`, type: typeOf(status) });
  // `heldPrivateMatches` is worked out for uncached trees too, where the walk does not demand a
  // sealed directory, so read it together with `cached`.
  return JSON.stringify({
    checkpoint: 'directory-after-walk',
    cached,
    archive,
    devMatches: before.dev === after.dev,
    inoMatches: before.ino === after.ino,
    heldPrivateMatches: isSealedDirectory(after),
    before: described(before),
    after: described(after),
  });
}

function typeOf(status: BigIntStats): string {
  if (status.isDirectory()) return 'directory';
  if (status.isFile()) return 'file';
  return status.isSymbolicLink() ? 'symbolic-link' : 'other';
}
