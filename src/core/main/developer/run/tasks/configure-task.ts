/*
 * Appends one task to the text of a tasks file and publishes the result only if the file is still
 * what it was. The bytes read at the start are used twice: they are parsed and edited, and just
 * before the atomic write they are compared with the file as it then stands. The caller's
 * assertCurrent runs after the read, after the folder is made and again before publication; a
 * throw from it ends the work with the tasks file untouched.
 */
import { isUtf8 } from 'node:buffer';
import { mkdir } from 'node:fs/promises';
import path from 'node:path';
import { applyEdits, modify } from 'jsonc-parser';
import { MAX_TASKS_FILE_BYTES, TASKS_FILE_RELATIVE_PATH } from '#contracts/shared/developer/task-limits.ts';
import type { TaskDefinition, TaskEntry } from '#contracts/shared/developer/tasks.ts';
import { EMPTY_TASKS_FILE, parseTasksFile } from '#core/shared/developer/tasks/task-document.ts';
import { atomicWriteTextFile } from '../../../filesystem/durable/atomic-write.ts';
import { isNotFound } from '../../../filesystem/file-errors.ts';
import { readAuthorizedFileBounded } from '../../../filesystem/reads/authorized-read.ts';
import { readRegularFileBoundedSync } from '../../../filesystem/reads/bounded-read.ts';
import type { AuthorizeInProject } from '../project-file.ts';

/**
 * Adds a detected task to the project's tasks file, whose comments stay, and answers its path. A file that can't be
 * read, or that somebody changes meanwhile, is left as it is.
 */
export async function configureDetectedTask(
  root: string,
  entry: TaskEntry,
  authorizeRead: AuthorizeInProject,
  authorizeWrite: AuthorizeInProject,
  assertCurrent: () => void,
): Promise<string> {
  const file = path.join(root, TASKS_FILE_RELATIVE_PATH);
  // Null means that there is no file yet. The edit then starts from the empty document, and the
  // file must still be absent at publication.
  const before = await readAuthorizedFileBounded(file, authorizeRead, MAX_TASKS_FILE_BYTES).then(
    ({ bytes }) => bytes,
    noneIfMissing,
  );
  assertCurrent();
  const text = before?.toString('utf8') ?? EMPTY_TASKS_FILE;
  const document = parseTasksFile(text, process.platform);
  // Written back, the letters of another encoding would be lost.
  if (document.kind !== 'ok' || (before && !isUtf8(before))) throw new Error('task_configuration_invalid');
  // The label alone decides: a task that already has it is kept, even if it is defined
  // differently.
  if (document.tasks.some(({ label }) => label === entry.label)) return file;

  // One CRLF anywhere in the file is enough for the new lines to end that way too.
  const formattingOptions = { insertSpaces: true, tabSize: 2, eol: text.includes('\r\n') ? '\r\n' : '\n' };
  // Index -1 appends to the array. Only the edits are applied, so the rest of the text keeps its
  // form.
  const edited = applyEdits(text, modify(text, ['tasks', -1], writtenTask(entry.task), { formattingOptions }));
  // Counted in bytes, as the read limit is, because a larger file could not be read back.
  if (Buffer.byteLength(edited) > MAX_TASKS_FILE_BYTES) throw new Error('task_configuration_too_large');
  await mkdir(authorizeWrite(path.dirname(file)), { recursive: true });
  assertCurrent();
  await atomicWriteTextFile(file, edited, {
    authorize: authorizeWrite,
    beforePublish() {
      assertCurrent();
      const now = readNow(authorizeRead(file));
      // Two buffers are compared by content. If either side is null, only null on both sides
      // passes, so a file that appeared or vanished counts as changed.
      const isUnchanged = before && now ? now.equals(before) : before === now;
      if (!isUnchanged) throw new Error('task_configuration_stale');
    },
  });
  return file;
}

/**
 * Fields that are empty, null or false are left out. Of the command and the arguments only the
 * text is written, without its quoting.
 */
function writtenTask({
  label,
  kind,
  command,
  args,
  group,
  cwd,
  problemMatchers,
  isBackground,
}: TaskDefinition): object {
  return {
    label,
    type: kind,
    ...(command && { command: command.value }),
    args: args.map(({ value }) => value),
    ...(group !== null && { group }),
    ...(cwd !== null && { options: { cwd } }),
    ...(problemMatchers.length > 0 && { problemMatcher: problemMatchers }),
    ...(isBackground && { isBackground }),
  };
}

function readNow(file: string): Buffer | null {
  try {
    return readRegularFileBoundedSync(file, MAX_TASKS_FILE_BYTES);
  } catch (error) {
    return noneIfMissing(error);
  }
}

/**
 * Any error but a missing file goes on to the caller, so an unreadable file is never taken for an
 * empty one.
 */
function noneIfMissing(error: unknown): null {
  if (isNotFound(error)) return null;
  throw error;
}
