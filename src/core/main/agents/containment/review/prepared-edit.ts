/*
 * Turns a change set into one frozen edit that carries the full text of both sides of each file.
 * Entries are read one after another, the baseline image before the staged one, and all reads add
 * to a single running total of bytes. The first entry that can't be shown as text ends the whole
 * edit with an error, so a partial edit is never returned.
 */
import type { AgentChangeSet, AgentFileImage } from '#contracts/shared/ai-tasks/changes/change-set.ts';
import { IDE_PREPARED_EDIT_BYTES, IDE_PREPARED_EDIT_FILES } from '#contracts/shared/ai-tasks/changes/limits.ts';
import {
  IDE_PREPARED_EDIT_FORMAT,
  type IdePreparedEdit,
  isIdePreparedEdit,
} from '#contracts/shared/ai-tasks/changes/prepared-edit.ts';
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import type { WorkspaceSnapshot } from '../snapshot/contract.ts';
import { type ImageSide, readImageText } from './snapshot-images.ts';

const tooLarge = (): Error => new Error('workspace_preview_too_large');
const unsupported = (): Error => new Error('workspace_preview_unsupported');

/** A change of texts alone as the edit that a window's editor shows. Its failures' messages are codes. */
export async function prepareTextEdit(
  snapshot: Pick<WorkspaceSnapshot, 'layout'>,
  changeSet: Pick<AgentChangeSet, 'digest' | 'entries'>,
): Promise<IdePreparedEdit> {
  // The count is checked first, so an oversized set costs no reads.
  if (changeSet.entries.length > IDE_PREPARED_EDIT_FILES) throw tooLarge();
  let total = 0;
  // A side without an image, such as the old side of a created file, becomes null and adds nothing
  // to the total.
  const textOf = async (side: ImageSide, image: AgentFileImage | null): Promise<string | null> => {
    if (!image) return null;
    // The recorded size is added before the read, so an image that would pass the ceiling is not
    // loaded.
    total += image.size;
    if (image.executable || total > IDE_PREPARED_EDIT_BYTES) throw unsupported();
    const text = await readImageText(snapshot, side, image);
    // The recorded size is in bytes, so the text is measured as UTF-8 and not by its string
    // length.
    if (text === null || utf8Length(text) !== image.size) throw unsupported();
    return text;
  };
  const files = [];
  for (const { kind, path, from, content, before, after, modeChanged } of changeSet.entries) {
    if (modeChanged || content === 'opaque') throw unsupported();
    files.push(
      Object.freeze({
        path,
        kind,
        from: from ?? null,
        before: await textOf('baseline', before),
        after: await textOf('staged', after),
        beforeDigest: before?.digest ?? null,
        afterDigest: after?.digest ?? null,
      }),
    );
  }
  const edit = { schema: IDE_PREPARED_EDIT_FORMAT, artifactDigest: changeSet.digest, files: Object.freeze(files) };
  // The finished edit must also pass the contract's own check before it is handed out.
  if (!isIdePreparedEdit(edit)) throw tooLarge();
  return Object.freeze(edit);
}
