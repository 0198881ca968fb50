import { randomUUID } from 'node:crypto';

import type { FileRead, FileReadOptions } from '#contracts/shared/files/file-records.ts';
import { MAX_TEXT_FILE_BYTES } from '#contracts/shared/files/limits.ts';
import { t } from '#contracts/shared/i18n/translation.ts';

import type { FileAccess } from '../access/file-access.ts';
import { foundString, readDecodedFile, surveyFile } from '../codec/read-text.ts';
import { type PathFileActor, authorizeFor, controlOf } from '../effects/actor.ts';
import { assertStillAt } from '../effects/revisions.ts';
import { fileError } from '../file-errors.ts';
import { closeQuietly, openAuthorizedReadFileExact } from '../reads/authorized-open.ts';
import { INLINE_READ_BYTES } from './limits.ts';
import type { PreparedRead } from './file-stream.ts';

/**
 * Reads a text file for an editor. A small one is answered whole; a large one is looked through, stays open, and is
 * handed to `keep` until the window lets its pieces come.
 */
export async function readFileForWindow(
  access: FileAccess,
  actor: PathFileActor,
  target: string,
  { encoding }: FileReadOptions,
  keep: (requestId: string, read: PreparedRead) => void,
): Promise<FileRead> {
  const authorize = authorizeFor(access, actor, 'read');
  const control = controlOf(actor);
  const { handle, path, stat } = await openAuthorizedReadFileExact(target, authorize);
  let kept = false;
  try {
    const size = Number(stat.size);
    if (size > MAX_TEXT_FILE_BYTES) {
      throw fileError('EFBIG', t('ipcErrors.fileTooLarge', { max: MAX_TEXT_FILE_BYTES / 1024 ** 2 }));
    }
    const external = access.workspaceRootForPath(path) === null;
    if (size <= INLINE_READ_BYTES) {
      const found = await readDecodedFile(handle, MAX_TEXT_FILE_BYTES, control, encoding);
      assertStillAt(path, stat, target, authorize);
      const content = await foundString(found, control);
      return { ...found.form, size, external, streamed: false, content };
    }
    const form = await surveyFile(handle, MAX_TEXT_FILE_BYTES, control, encoding);
    assertStillAt(path, stat, target, authorize);
    const requestId = randomUUID();
    keep(requestId, { path, handle, form, pluginId: actor.pluginId, assertCurrent: control.assertCurrent });
    kept = true;
    return { ...form, size, external, streamed: true, requestId };
  } finally {
    if (!kept) await closeQuietly(handle);
  }
}
