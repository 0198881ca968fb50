import { type BigIntStats, lstatSync } from 'node:fs';

import type { FileEncoding } from '#contracts/shared/files/encodings.ts';
import { MAX_TEXT_FILE_BYTES } from '#contracts/shared/files/limits.ts';

import { isSameFsPath } from '../../platform/paths/comparable-path.ts';
import { type FoundText, readDecodedFile } from '../codec/read-text.ts';
import type { PublicationChecks } from '../durable/publication.ts';
import { changedFileError, errorCode } from '../file-errors.ts';
import { type OpenedFile, openAuthorizedReadFileExact } from '../reads/authorized-open.ts';
import { hashFileHandleBounded } from '../reads/bounded-read.ts';
import { isUnchangedFile, statusOfOpen } from '../reads/file-status.ts';
import { type Authorize, type ReadControl, checkControl } from '../reads/read-control.ts';

/** That a path held exactly these bytes, with the status by which a later change shows. */
export interface RevisionProof {
  readonly path: string;
  readonly stat: BigIntStats;
  /** The SHA-256 of the file's bytes as stored. */
  readonly revision: string;
}

/** The content revision of a file, or null where there is no file. */
export async function readFileContentRevision(
  requestedPath: string,
  authorize: Authorize,
  control: ReadControl,
): Promise<RevisionProof | null> {
  const read = await readUnchanged(requestedPath, authorize, control, ({ handle }) =>
    hashFileHandleBounded(handle, MAX_TEXT_FILE_BYTES, control),
  );
  return read === null ? null : { path: read.path, stat: read.stat, revision: read.value };
}

/** A whole text with its revision, or null where there is no file. */
export async function readFileTextSnapshot(
  requestedPath: string,
  authorize: Authorize,
  control: ReadControl,
  encoding?: FileEncoding,
): Promise<FoundText | null> {
  const read = await readUnchanged(requestedPath, authorize, control, ({ handle }) =>
    readDecodedFile(handle, MAX_TEXT_FILE_BYTES, control, encoding),
  );
  return read?.value ?? null;
}

/**
 * The last checks of a write that must replace one exact content. Their end and the rename run in one turn, so no other
 * work of this process comes between them. A missing file fails them too.
 */
export function conditionedTextPublication(
  requestedPath: string,
  expectedRevision: string,
  authorize: Authorize,
  control: ReadControl,
): Required<Pick<PublicationChecks, 'verifyPublish' | 'beforePublish'>> {
  let proof: RevisionProof | null = null;
  return {
    async verifyPublish() {
      proof = null;
      const found = await readFileContentRevision(requestedPath, authorize, control);
      if (found?.revision !== expectedRevision) throw changedFileError(requestedPath);
      proof = found;
    },
    beforePublish() {
      checkControl(control);
      if (proof === null) throw changedFileError(requestedPath);
      assertStillAt(proof.path, proof.stat, requestedPath, authorize);
    },
  };
}

/** Throws unless the file with this status still stands unchanged at its authorised path. */
export function assertStillAt(path: string, stat: BigIntStats, requestedPath: string, authorize: Authorize): void {
  if (!isSameFsPath(authorize(path), path) || !isUnchangedFile(stat, statusNow(path))) {
    throw changedFileError(requestedPath);
  }
}

async function readUnchanged<Value>(
  requestedPath: string,
  authorize: Authorize,
  control: ReadControl,
  read: (opened: OpenedFile<BigIntStats>) => Promise<Value>,
): Promise<{ path: string; stat: BigIntStats; value: Value } | null> {
  checkControl(control);
  let opened: OpenedFile<BigIntStats>;
  try {
    opened = await openAuthorizedReadFileExact(requestedPath, authorize);
  } catch (error) {
    checkControl(control);
    if (isMissingFile(error)) return null;
    throw error;
  }
  await using handle = opened.handle;
  checkControl(control);
  const value = await read(opened);
  const stat = statusOfOpen(handle);
  checkControl(control);
  if (!isUnchangedFile(opened.stat, stat)) throw changedFileError(requestedPath);
  assertStillAt(opened.path, stat, requestedPath, authorize);
  return { path: opened.path, stat, value };
}

/** There is nothing, or no regular file, at the path. */
function isMissingFile(error: unknown): boolean {
  return ['ENOENT', 'ENOTDIR', 'EISDIR'].includes(errorCode(error) ?? '');
}

function statusNow(path: string): BigIntStats {
  try {
    return lstatSync(path, { bigint: true });
  } catch (error) {
    throw changedFileError(path, error);
  }
}
