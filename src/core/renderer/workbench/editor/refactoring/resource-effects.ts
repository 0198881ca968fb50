import { t } from '#contracts/shared/i18n/translation.ts';
import type { DiskFile, FileMutation, ResourceEffect, WorkspaceReviewWriter } from './contract.ts';
import { missingFoldersOf } from './made-folders.ts';

/** Creates or renames one file and tells the workbench. The answer takes it back. */
export async function mutateFile(
  writer: WorkspaceReviewWriter,
  request: FileMutation,
  source: DiskFile | null,
  target: DiskFile | null,
): Promise<ResourceEffect> {
  // What is taken back is written from its text: other bytes would come back damaged.
  const replaced = request.kind === 'rename' ? target : source;
  if (replaced?.lossy) throw new Error(t('refactorPreview.refusedBinary'));
  const madeFolders = replaced ? [] : await missingFoldersOf(writer, request.newPath ?? request.path);
  await writer.mutateFileResource(request);
  writer.fileResourceApplied(request);
  return { kind: 'resource', request, source, target, after: await leftBy(writer, request, source), madeFolders };
}

/** A created file that can't be read is taken for changed, and no undo touches it. */
async function leftBy(
  writer: WorkspaceReviewWriter,
  { kind, path }: FileMutation,
  source: DiskFile | null,
): Promise<DiskFile | null> {
  return kind === 'rename' ? source : writer.readFileSnapshot(path).catch(() => null);
}

/** Takes back one operation. Rejects when the files are not as it left them. */
export async function reverseResourceEffect(
  writer: WorkspaceReviewWriter,
  { request, source, target, after }: ResourceEffect,
): Promise<void> {
  const { kind, path, newPath } = request;
  const run = async (mutation: FileMutation): Promise<void> => {
    await writer.mutateFileResource(mutation);
    writer.fileResourceApplied(mutation);
  };
  if (kind === 'rename' && newPath !== undefined && after) {
    // What the rename replaced lies on disk again before anything moves: its text must not depend on this window.
    const replaced = target && { file: target, path: `${newPath}.${crypto.randomUUID().slice(0, 8)}.restored` };
    if (replaced) await writer.mutateFileResource(creation(replaced.path, replaced.file, null));
    // Text that was saved since goes along.
    const expectedRevision = (await writer.readFileSnapshot(newPath))?.revision ?? after.revision;
    await run({ kind, path: newPath, newPath: path, expectedRevision, expectedTargetRevision: null });
    if (!replaced) return;
    await writer.mutateFileResource({
      kind,
      path: replaced.path,
      newPath,
      expectedRevision: replaced.file.revision,
      expectedTargetRevision: null,
    });
  } else if (source) {
    await run(creation(path, source, after));
  } else if (after) {
    await run({ kind: 'delete', path, expectedRevision: after.revision });
  }
}

/** Writes a file as it was, in place of what stands there now. */
function creation(path: string, { content, encoding }: DiskFile, present: DiskFile | null): FileMutation {
  const replacing = present ? { overwrite: true, expectedRevision: present.revision } : { expectedRevision: null };
  return { kind: 'create', path, content, encoding, ...replacing };
}
