/*
 * Moves folders and sends entries to the trash, and reverses both. Each operation answers an
 * effect that holds what its reversal needs: the two paths of a move, or the trash id of a
 * removal. The workbench is told after the disk operation has succeeded, so a rejected one
 * announces nothing.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import type { MoveEffect, RemovalEffect, ResourceOperation, WorkspaceReviewWriter } from './contract.ts';
import { missingFoldersOf } from './made-folders.ts';

/** Moves a folder with everything in it. Answers nothing where the edit is content with what stands there. */
export async function moveFolder(
  writer: WorkspaceReviewWriter,
  { path, newPath = path, ignoreIfExists }: ResourceOperation,
): Promise<MoveEffect | null> {
  // Where case doesn't count, Docs and docs are one entry: the target would be found to exist, and
  // the rename refused because of the folder itself.
  const isCaseChange = writer.comparablePath(path) === writer.comparablePath(newPath);
  if (!isCaseChange && (await writer.entryAt(newPath)) !== null) {
    if (ignoreIfExists) return null;
    throw new Error(t('refactorPreview.refusedExists'));
  }
  // Asked before the move, while the folders it needs are still missing.
  const madeFolders = await missingFoldersOf(writer, newPath);
  await move(writer, path, newPath);
  return { kind: 'move', path, newPath, madeFolders };
}

/** Moves a file or folder to the trash. */
export async function removeEntry(
  writer: WorkspaceReviewWriter,
  { path, recursive }: ResourceOperation,
): Promise<RemovalEffect> {
  const id = await writer.removeEntry(path, recursive);
  writer.fileResourceApplied({ kind: 'delete', path });
  return { kind: 'removal', path, id };
}

export async function reverseWholeEntry(
  writer: WorkspaceReviewWriter,
  effect: MoveEffect | RemovalEffect,
): Promise<void> {
  if (effect.kind === 'move') return move(writer, effect.newPath, effect.path);
  await writer.restoreEntry(effect.id);
  writer.fileResourceApplied({ kind: 'create', path: effect.path });
}

async function move(writer: WorkspaceReviewWriter, path: string, newPath: string): Promise<void> {
  await writer.rename(path, newPath);
  writer.fileResourceApplied({ kind: 'rename', path, newPath });
}
