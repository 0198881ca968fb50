/*
 * Opens a file with the actor's right to read and chooses the form of the answer by size. A small
 * file's text goes into the answer and its handle is closed here; a larger one is surveyed for its
 * form, and the open handle passes to `keep` under a new request id. An attempt that ends in
 * `ESTALE` starts over from the opening, so each attempt has its own handle.
 */
import { randomUUID } from 'node:crypto';
import { setTimeout as delay } from 'node:timers/promises';

import type { FileRead, FileReadOptions } from '#contracts/shared/files/file-records.ts';
import { MAX_TEXT_FILE_BYTES } from '#contracts/shared/files/limits.ts';

import type { FileAccess } from '../access/file-access.ts';
import { foundString, readDecodedFile, surveyFile } from '../codec/read-text.ts';
import { fileTooLargeError } from '../displayable-error.ts';
import { type PathFileActor, authorizeFor, controlOf } from '../effects/actor.ts';
import { assertStillAt } from '../effects/revisions.ts';
import { errorCode } from '../file-errors.ts';
import { closeQuietly, openAuthorizedReadFileExact } from '../reads/authorized-open.ts';
import { INLINE_READ_BYTES, READ_ATTEMPTS, READ_RETRY_MS } from './limits.ts';
import type { PreparedRead } from './file-stream.ts';

/**
 * Reads a text file for an editor. A small one is answered whole; a large one is looked through, stays open, and is
 * handed to `keep` until the window lets its pieces come.
 */
export async function readFileForWindow(...request: Parameters<typeof readOnce>): Promise<FileRead> {
  for (let attempt = 1; ; attempt += 1) {
    try {
      return await readOnce(...request);
    } catch (error) {
      // A program writes it just now.
      if (errorCode(error) !== 'ESTALE' || attempt === READ_ATTEMPTS) throw error;
      // The waits grow by attempt: 20, 40, 60 and 80 ms. The fifth failure is thrown without a
      // wait.
      await delay(READ_RETRY_MS * attempt);
    }
  }
}

async function readOnce(
  access: FileAccess,
  actor: PathFileActor,
  target: string,
  { encoding }: FileReadOptions,
  keep: (requestId: string, read: PreparedRead) => void,
): Promise<FileRead> {
  const authorize = authorizeFor(access, actor, 'read');
  const control = controlOf(actor);
  const { handle, path, stat } = await openAuthorizedReadFileExact(target, authorize);
  // Tells who must close the handle: this function until `keep` has returned, and whoever took it
  // from then on. If the survey or `keep` throws, the `finally` still closes it.
  let kept = false;
  try {
    const size = Number(stat.size);
    if (size > MAX_TEXT_FILE_BYTES) throw fileTooLargeError(MAX_TEXT_FILE_BYTES);
    const external = access.workspaceRootForPath(path) === null;
    // A file of exactly 524,288 bytes is still answered whole; one byte more makes it a stream.
    if (size <= INLINE_READ_BYTES) {
      const found = await readDecodedFile(handle, MAX_TEXT_FILE_BYTES, control, encoding);
      assertStillAt(path, stat, target, authorize);
      const content = await foundString(found, control);
      return { ...found.form, size, external, streamed: false, content };
    }
    const form = await surveyFile(handle, size, control, encoding);
    const requestId = randomUUID();
    keep(requestId, { path, handle, form, size, pluginId: actor.pluginId, assertCurrent: control.assertCurrent });
    kept = true;
    return { ...form, size, external, streamed: true, requestId };
  } finally {
    if (!kept) await closeQuietly(handle);
  }
}
