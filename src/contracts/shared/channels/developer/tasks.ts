import { type IdeRuntimeOrigin, isIdeRuntimeOrigin } from '#contracts/plugin-api/evidence/runtime-source.ts';
import { MAX_RUN_PATH_CHARS } from '../../developer/run-limits.ts';
import {
  MAX_TASK_COMMAND_CHARS,
  MAX_TASK_INPUT_TEXT_CHARS,
  MAX_TASK_INPUTS,
  MAX_TASK_LABEL_CHARS,
  TASK_INPUT_ID,
} from '../../developer/task-limits.ts';
import type { TaskCatalog, TaskPrepareAnswer, TaskPrepareRequest } from '../../developer/tasks.ts';
import { request } from '../channel.ts';
import { type Check, having, nullable, record, recordOf, text } from '../checks.ts';
import { runToken, workspaceRoot as root } from './run.ts';
import { contentRevision as digest } from '../file-arguments.ts';

/** A command line that an assistant proposed and the person chose to run. */
export interface AssistantCommandPrepareRequest {
  readonly root: string;
  readonly label: string;
  readonly command: string;
  /** Inside the root: absolute, or relative to it. */
  readonly cwd: string;
  /** Empty for the project's shell. */
  readonly shell: string;
  readonly origin: IdeRuntimeOrigin;
}

const label = text({ max: MAX_TASK_LABEL_CHARS });
const path = text({ max: MAX_RUN_PATH_CHARS });
const origin: Check<IdeRuntimeOrigin> = (value, field) =>
  isIdeRuntimeOrigin(value) ? null : `${field} must be the origin of some evidence`;

export const taskPrepareRequest: Check<TaskPrepareRequest> = record({
  root,
  label,
  digest,
  file: nullable(path),
  inputs: having(
    recordOf(text({ max: MAX_TASK_INPUT_TEXT_CHARS }), { maxKeys: MAX_TASK_INPUTS, maxKeyLength: 128 }),
    (inputs) => Object.keys(inputs).every((id) => TASK_INPUT_ID.test(id)),
    'must be named by the ids of inputs',
  ),
});

export const assistantCommandPrepareRequest: Check<AssistantCommandPrepareRequest> = having(
  record({ root, label, command: text({ max: MAX_TASK_COMMAND_CHARS }), cwd: path, shell: path, origin }),
  (proposed) => proposed.origin.projectId === proposed.root,
  'must come from its own project',
);

/** A project's tasks. Before a shell runs one, the host itself asks the person. */
export const devTasksChannels = {
  devTasksCatalog: request<(root: string) => TaskCatalog>('dev-tasks:catalog', [root]),
  devTasksPrepare: request<(request: TaskPrepareRequest) => TaskPrepareAnswer>('dev-tasks:prepare', [
    taskPrepareRequest,
  ]),
  devTasksPrepareAssistantCommand: request<(request: AssistantCommandPrepareRequest) => TaskPrepareAnswer>(
    'dev-tasks:prepare-assistant-command',
    [assistantCommandPrepareRequest],
  ),
  devTasksDiscard: request<(runToken: string) => void>('dev-tasks:discard', [runToken], { binding: 'window' }),
  /** Answers the file that defines a task; a detected one is copied there first. Rejects with a "task_" code. */
  devTasksConfigure: request<(root: string, label: string, digest: string) => string>('dev-tasks:configure', [
    root,
    label,
    digest,
  ]),
};
