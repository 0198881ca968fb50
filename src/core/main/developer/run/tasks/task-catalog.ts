/*
 * Gathers a project's tasks from two tasks files and then from its manifests. All of them pass
 * through `add`, where the first task with a label wins, so the order of reading is the order of
 * precedence. A missing file is passed over, and a broken one leaves a warning while the others
 * are still read.
 */
import path from 'node:path';
import {
  MAX_TASKS_FILE_BYTES,
  OWN_TASKS_FILE_RELATIVE_PATH,
  TASKS_FILE_RELATIVE_PATH,
} from '#contracts/shared/developer/task-limits.ts';
import type {
  TaskCatalog,
  TaskDefinition,
  TaskEntry,
  TaskInput,
  TaskSource,
} from '#contracts/shared/developer/tasks.ts';
import { parseTasksFile, readTask } from '#core/shared/developer/tasks/task-document.ts';
import { type AuthorizeInProject, digestOf, readProjectFile } from '../project-file.ts';
import { LanguageRunProjectFs } from '../targets/project-fs.ts';
import { detectTasks } from './detected-tasks.ts';

const TASK_FILES = [
  ['tasks.json', TASKS_FILE_RELATIVE_PATH],
  ['vorn', OWN_TASKS_FILE_RELATIVE_PATH],
] as const;

/** The tasks that a project's files define, then those that its manifests suggest under other labels. Runs nothing. */
export async function readTaskCatalog(
  root: string,
  authorizeRead: AuthorizeInProject,
  platform: NodeJS.Platform,
): Promise<TaskCatalog> {
  const entries = new Map<string, TaskEntry>();
  const inputs: TaskInput[] = [];
  const warnings: TaskCatalog['warnings'][number][] = [];
  const add = (source: TaskSource, sourceFile: string, task: TaskDefinition): void => {
    const { label } = task;
    if (entries.has(label)) return;
    // The digest covers the file as well as the definition, so a caller with an older digest can
    // tell that the task behind a label has changed.
    entries.set(label, { label, digest: digestOf(JSON.stringify([sourceFile, task])), source, sourceFile, task });
  };
  for (const [source, file] of TASK_FILES) {
    const read = await readProjectFile(path.join(root, file), authorizeRead, MAX_TASKS_FILE_BYTES);
    if (read.kind === 'absent') continue;
    const document = read.kind === 'ok' ? parseTasksFile(read.text, platform) : read;
    // A document that parses can still have faults; its readable tasks are kept beside the
    // warnings.
    const faults = document.kind === 'ok' ? document.faults : [document.reason];
    warnings.push(...faults.map((reason) => ({ file, reason })));
    if (document.kind !== 'ok') continue;
    for (const task of document.tasks) add(source, file, task);
    inputs.push(...document.inputs);
  }
  for (const { source, file, written } of detectTasks(new LanguageRunProjectFs(root, authorizeRead))) {
    // A detected task runs without a shell unless its record names another type, which would win
    // because it is spread last.
    const task = readTask({ type: 'process', ...written }, platform);
    if (task) add(source, file, task);
  }
  return { root, entries: [...entries.values()], inputs, warnings };
}
