/*
 * Carries out one create, rename or delete of a file on condition that the content at its path
 * still has the revision the caller expects. The deadline is checked first, then the kind picks a
 * handler, which hashes what stands at the path and decides from the flags whether to stop
 * quietly, throw or go on. Rename and delete end in synchronous checks directly before the
 * file-system call, while create hands its conditions to effects.writeText.
 */
import { renameSync, unlinkSync } from 'node:fs';

import type { FileResourceMutation } from '#contracts/shared/channels/file-arguments.ts';
import type { FileEncoding } from '#contracts/shared/files/encodings.ts';
import { t } from '#contracts/shared/i18n/translation.ts';

import type { FileAccess } from '../access/file-access.ts';
import { checkDeadline } from '../codec/write-text.ts';
import { changedFileError, fileError } from '../file-errors.ts';
import { type PathFileActor, authorizeEntryFor, controlOf } from './actor.ts';
import { type PathFileEffects, renameToFreePath } from './path-file-effects.ts';
import { type RevisionProof, assertStillAt, readFileContentRevision } from './revisions.ts';

type Mutation = FileResourceMutation<FileEncoding>;

/**
 * Creates, renames or deletes one file, provided that everything stands as the window last saw it. Nothing but the
 * expected files is ever replaced or removed.
 */
export async function mutateFileResource(
  effects: PathFileEffects,
  access: FileAccess,
  actor: PathFileActor,
  mutation: Mutation,
): Promise<void> {
  checkDeadline(mutation.publishBefore);
  switch (mutation.kind) {
    case 'create':
      return create(effects, access, actor, mutation);
    case 'rename':
      return rename(effects, access, actor, mutation);
    case 'delete':
      return remove(access, actor, mutation);
  }
}

async function create(
  effects: PathFileEffects,
  access: FileAccess,
  actor: PathFileActor,
  mutation: Mutation,
): Promise<void> {
  const { path, expectedRevision, overwrite, ignoreIfExists, content = '', encoding, eol, publishBefore } = mutation;
  const found = await expect(access, actor, path, expectedRevision, ignoreIfExists === true);
  if (found !== null && overwrite !== true) {
    if (ignoreIfExists === true) return;
    throw existsError(path);
  }
  if (found === null) await effects.createFolderOf(actor, path);
  // A free path is written with noClobber. Otherwise the revision just read goes along as the
  // condition, so the overwrite is tied to the content found above.
  await effects.writeText(actor, path, content, {
    encoding,
    eol,
    publishBefore,
    ...(found === null ? { noClobber: true } : { expectedRevision: found.revision }),
  });
}

async function rename(
  effects: PathFileEffects,
  access: FileAccess,
  actor: PathFileActor,
  mutation: Mutation,
): Promise<void> {
  const { path, newPath = path, expectedRevision, expectedTargetRevision = null } = mutation;
  const { overwrite, ignoreIfExists, publishBefore } = mutation;
  const source = await expect(access, actor, path, expectedRevision, false);
  // Where letter case doesn't count, the file itself stands at its new path already.
  const isCaseChange = expectedTargetRevision === null && path.toLowerCase() === newPath.toLowerCase();
  // Going from Notes.md to notes.md with no expected target, a lookup of the new path could find
  // the source itself and fail with EEXIST. So target stays null and the move takes the free-path
  // branch.
  const target = isCaseChange
    ? null
    : await expect(access, actor, newPath, expectedTargetRevision, ignoreIfExists === true);
  // No file expected and none found passes expect as null, but a rename still needs a source.
  if (source === null) throw changedFileError(path);
  if (target !== null && overwrite !== true) {
    if (ignoreIfExists === true) return;
    throw existsError(newPath);
  }
  if (target === null) await effects.createFolderOf(actor, newPath);
  const authorize = authorizeEntryFor(access, actor);
  const from = authorize(path);
  const to = authorize(newPath);
  // Nothing is awaited from here to the rename, so no other work of this process comes between
  // checks and move. Hashing and creating folders took time, hence the second look at the
  // deadline.
  checkDeadline(publishBefore);
  assertStillAt(source.path, source.stat, path, authorize);
  if (target === null) {
    renameToFreePath(from, to, newPath);
  } else {
    assertStillAt(target.path, target.stat, newPath, authorize);
    renameSync(from, to);
  }
}

async function remove(access: FileAccess, actor: PathFileActor, mutation: Mutation): Promise<void> {
  const { path, expectedRevision, ignoreIfNotExists, publishBefore } = mutation;
  const authorize = authorizeEntryFor(access, actor);
  // Read without expect, because a missing file may be fine even when a revision was expected.
  // Other content is ESTALE whatever ignoreIfNotExists says.
  const found = await readFileContentRevision(path, authorize, controlOf(actor));
  if (found === null && ignoreIfNotExists === true) return;
  if (found === null || found.revision !== expectedRevision) throw changedFileError(path);
  checkDeadline(publishBefore);
  assertStillAt(found.path, found.stat, path, authorize);
  unlinkSync(found.path);
}

/** What stands at a path, which must be the expected content or, for null, nothing. */
async function expect(
  access: FileAccess,
  actor: PathFileActor,
  path: string,
  expectedRevision: string | null,
  anythingWillDo: boolean,
): Promise<RevisionProof | null> {
  const found = await readFileContentRevision(path, authorizeEntryFor(access, actor), controlOf(actor));
  if (found === null && expectedRevision === null) return null;
  // With anythingWillDo a file of any content passes, and the proof carries its actual revision,
  // not the expected one.
  if (found !== null && (found.revision === expectedRevision || anythingWillDo)) return found;
  // ESTALE when a revision was expected but the file is gone or differs; EEXIST when nothing was
  // expected but a file stands there.
  throw found === null || expectedRevision !== null ? changedFileError(path) : existsError(path);
}

function existsError(path: string): Error {
  return fileError('EEXIST', t('ipcErrors.fileExists', { path }));
}
