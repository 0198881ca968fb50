/**
 * The file steps of a profile run. The profiled program runs in the same folders, so each step is authorized anew and
 * refuses a directory that has become a link, or another directory, since the step before.
 */
import { lstat, mkdir, unlink } from 'node:fs/promises';
import path from 'node:path';
import { PROFILE_VIEW_LIMITS } from '#core/shared/developer/insights/limits.ts';
import { isNotFound } from '../../../../filesystem/file-errors.ts';
import { readAuthorizedFileBounded } from '../../../../filesystem/reads/authorized-read.ts';
import { isSameObject, type PublicReadStat, publicReadStat } from '../../../../filesystem/reads/file-status.ts';
import { isInsideFsPath, isSameFsPath } from '../../../../platform/paths/comparable-path.ts';
import type { ProfileArtifact, ProfileRunOwnerPorts } from '../contract.ts';

export interface ProfileArtifactIdentity {
  readonly relativePath: string;
  readonly absolutePath: string;
  readonly device: number;
  readonly inode: number;
  readonly size: number;
  readonly mtime: number;
}

/** Answers the absolute entry each time it is called, or throws. */
type Reauthorize = () => string;

function staleEntry(): Error {
  return new Error('Profile artifact entry changed while it was used');
}

function assertSameEntry(reauthorize: Reauthorize, entry: string): void {
  if (!isSameFsPath(reauthorize(), entry)) throw staleEntry();
}

function ignoreAbsence(error: unknown): null {
  if (isNotFound(error)) return null;
  throw error;
}

/** Of the entry itself, not of what a link leads to; null where there is none. */
export function entryStatus(entry: string): Promise<PublicReadStat | null> {
  return lstat(entry, { bigint: true }).then(publicReadStat, ignoreAbsence);
}

/** The entry at exactly that place below the root: no link on the way, even one that stays inside. */
export function authorizeArtifactEntry(
  ports: Pick<ProfileRunOwnerPorts, 'authorize' | 'authorizeEntry'>,
  root: string,
  relativePath: string,
): string {
  const canonicalRoot = ports.authorize(root);
  const lexical = path.resolve(canonicalRoot, relativePath);
  const entry = ports.authorizeEntry(lexical);
  if (!isInsideFsPath(entry, canonicalRoot) || !isSameFsPath(entry, lexical)) {
    throw new Error('Profile artifact entry is outside its exact workspace path');
  }
  return entry;
}

export async function ensureArtifactParent(reauthorize: Reauthorize): Promise<void> {
  const entry = reauthorize();
  await mkdir(path.dirname(entry), { recursive: true });
  assertSameEntry(reauthorize, entry);
  const parent = await lstat(path.dirname(entry));
  assertSameEntry(reauthorize, entry);
  if (!parent.isDirectory()) throw staleEntry();
}

/** An entry that is not there counts as removed. */
export async function unlinkAuthorizedEntry(reauthorize: Reauthorize): Promise<void> {
  const entry = reauthorize();
  const parentStatus = () => lstat(path.dirname(entry), { bigint: true });
  const before = await parentStatus().catch(ignoreAbsence);
  assertSameEntry(reauthorize, entry);
  if (before) {
    const after = await parentStatus();
    assertSameEntry(reauthorize, entry);
    if (!before.isDirectory() || !after.isDirectory() || !isSameObject(before, after)) throw staleEntry();
  }
  await unlink(entry).catch(ignoreAbsence);
}

export async function readProfileArtifact(
  current: ProfileArtifactIdentity,
  authorize: Reauthorize,
  isCurrent: () => boolean,
): Promise<ProfileArtifact> {
  const assertCurrent = (): void => {
    if (!isCurrent()) throw new Error('Profile artifact is stale');
  };
  const { absolutePath, device, inode, size, mtime } = current;
  const { stat, bytes } = await readAuthorizedFileBounded(absolutePath, authorize, PROFILE_VIEW_LIMITS.bytes, {
    assertCurrent,
  });
  assertCurrent();
  if (stat.dev !== device || stat.ino !== inode || stat.size !== size || stat.mtimeMs !== mtime) {
    throw new Error('Profile artifact changed');
  }
  return { path: current.relativePath, bytes };
}
