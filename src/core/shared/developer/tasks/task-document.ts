/*
 * Turns the text of a tasks file into task definitions, declared inputs and faults for one
 * platform. The shape of the whole file decides between `invalid` and `ok`; then the file-wide
 * options and presentation are worked out, and the entries are read over them. Layers are merged
 * before validation, so the checks see the merged values. A refused field leaves a fallback, a
 * warning and `isInvalid` on its task, while an unusable or repeated label drops the entry and
 * leaves a fault. Inputs are read before tasks because the tasks' references are checked against
 * them.
 */
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { isBoundedName } from '#contracts/shared/developer/launch-rules.ts';
import { MAX_RUN_PATH_CHARS } from '#contracts/shared/developer/run-limits.ts';
import {
  MAX_TASK_COMMAND_CHARS,
  MAX_TASK_INPUTS,
  MAX_TASK_LABEL_CHARS,
  MAX_TASKS_PER_FILE,
  TASKS_FILE_VERSION,
} from '#contracts/shared/developer/task-limits.ts';
import type { TaskDefinition, TaskFileFault, TaskInput, TaskPresentation } from '#contracts/shared/developer/tasks.ts';
import { parseJsonWithComments } from '#contracts/shared/json/comments.ts';
import type { PlatformId } from '../../platform/workspace-path.ts';
import {
  argsOf,
  commandValueOf,
  dependsOnOf,
  envOf,
  groupOf,
  INVALID,
  overlaid,
  presentationOf,
  problemMatchersOf,
  type RawRecord,
  type Read,
  refuse,
  shellOf,
  textOf,
  warnOfOtherMembers,
  withPlatformOverride,
} from './task-fields.ts';
import { inputOf, withInputWarnings } from './task-inputs.ts';
import { referencedInputIds } from './task-variables.ts';
import { WarningList } from './warning-list.ts';

export type TaskDocument =
  | { readonly kind: 'invalid'; readonly reason: TaskFileFault }
  | {
      readonly kind: 'ok';
      readonly tasks: readonly TaskDefinition[];
      readonly inputs: readonly TaskInput[];
      /** Why some of its tasks are not listed. */
      readonly faults: readonly TaskFileFault[];
    };

/**
 * Carries the version that `parseTasksFile` demands, so it parses to `ok` with no tasks and no
 * faults.
 */
export const EMPTY_TASKS_FILE = `{\n  "version": "${TASKS_FILE_VERSION}",\n  "tasks": []\n}\n`;

const BASE_PRESENTATION: TaskPresentation = { reveal: 'always', focus: false, clear: false };
/**
 * `script` and `path` take effect only through `withNpmCommand`. The platform names stay in the
 * merged record after their override is applied, so without them here each use would be warned of
 * as unknown.
 */
const HONOURED_KEYS = [
  'label',
  'type',
  'command',
  'args',
  'script',
  'path',
  'options',
  'windows',
  'osx',
  'linux',
  'group',
  'presentation',
  'isBackground',
  'problemMatcher',
  'dependsOn',
  'dependsOrder',
];
const TASK_KEYS = { honoured: HONOURED_KEYS, known: ['detail', 'icon', 'hide', 'runOptions', 'promptOnClose'] };

/** Reads a tasks file as it stands for one platform. Runs nothing, and never throws. */
export function parseTasksFile(text: string, platform: PlatformId): TaskDocument {
  let parsed: unknown;
  try {
    parsed = parseJsonWithComments(text);
  } catch {
    return { kind: 'invalid', reason: 'malformed-json' };
  }
  if (!isPlainRecord(parsed)) return { kind: 'invalid', reason: 'schema' };
  // Defaults stand in for absent members only: a file without `version` passes, but `"tasks":
  // null` fails the array check below.
  const { version = TASKS_FILE_VERSION, tasks: listed = [], inputs: declared = [] } = parsed;
  if (version !== TASKS_FILE_VERSION) return { kind: 'invalid', reason: 'unsupported-version' };
  if (!Array.isArray(listed) || !Array.isArray(declared)) return { kind: 'invalid', reason: 'schema' };

  // The limit is applied before unusable declarations are dropped, so those count towards it.
  const inputs = declared.slice(0, MAX_TASK_INPUTS).flatMap((each) => inputOf(each) ?? []);
  // A document has no warnings of its own, so these lists are not kept. Only options and
  // presentation are taken from the merged record, so a platform section at this level can't add
  // tasks.
  const { options, presentation } = withPlatformOverride(parsed, platformMember(platform), new WarningList());
  const shared = { options, presentation: presentationOf(presentation, BASE_PRESENTATION, new WarningList()) };
  const faults = new Set<TaskFileFault>(listed.length > MAX_TASKS_PER_FILE ? ['too-many-tasks'] : []);
  const tasks = new Map<string, TaskDefinition>();
  for (const raw of listed.slice(0, MAX_TASKS_PER_FILE)) {
    const task = isPlainRecord(raw) ? readTask(raw, platform, shared) : null;
    // The first task of a label wins, and the map keeps the order of the file.
    if (!task) faults.add('unlabelled-task');
    else if (tasks.has(task.label)) faults.add('duplicate-label');
    else tasks.set(task.label, withInputWarnings(task, inputs));
  }
  return { kind: 'ok', tasks: [...tasks.values()], inputs, faults: [...faults] };
}

/** One task as a file writes it, over what that file says for all; null when it has no label. */
export function readTask(
  written: RawRecord,
  platform: PlatformId,
  shared: { readonly options?: unknown; readonly presentation: TaskPresentation } = { presentation: BASE_PRESENTATION },
): TaskDefinition | null {
  const warnings = new WarningList();
  const own = withPlatformOverride(written, platformMember(platform), warnings);
  // The platform's override is already in, so it can change `script` or `path`. What the task
  // writes lies over the npm values, and those lie over the file-wide options: `path` beats a
  // shared `cwd` but yields to the task's own.
  const raw = overlaid({ options: shared.options }, withNpmCommand(own));
  const { label, type = 'process', options = {}, isBackground = false, dependsOrder = 'parallel' } = raw;
  if (!isBoundedName(label, MAX_TASK_LABEL_CHARS)) return null;

  let isInvalid = false;
  // The flag is never reset, so one refusal marks the task while the remaining fields are still
  // read and can warn.
  const or = <T>(read: Read<T>, fallback: T): T => {
    isInvalid ||= read === INVALID;
    return read === INVALID ? fallback : read;
  };
  const kind = or(textOf(type, 'type', MAX_TASK_LABEL_CHARS, warnings), '');
  // Called for its effect alone: the task is marked invalid, but a kind such as `gulp` stays as
  // written.
  if (!['shell', 'process', 'npm'].includes(kind)) or(refuse(warnings, 'type'), null);
  const command = or(commandValueOf(raw['command'], 'command', MAX_TASK_COMMAND_CHARS, warnings), null);
  const args = or(argsOf(raw['args'], warnings), []);
  const given = or<RawRecord>(isPlainRecord(options) ? options : refuse(warnings, 'options'), {});
  // An absent folder is null; a refused one becomes an empty string on a task marked invalid.
  const cwd =
    given['cwd'] === undefined ? null : or(textOf(given['cwd'], 'options.cwd', MAX_RUN_PATH_CHARS, warnings), '');
  const env = or(envOf(given['env'], warnings), {});
  const shell = or(shellOf(given['shell'], warnings), null);
  const dependsOn = or(dependsOnOf(raw['dependsOn'], warnings), []);
  // A task that only gathers others needs no command, so `dependsOn` must be read first. The check
  // is skipped once something was refused, so that an overlong command isn't reported as missing
  // too.
  if (!isInvalid && !command && dependsOn.length === 0) or(refuse(warnings, 'command'), null);
  // This and a wrong `dependsOrder` only warn; the task stays valid with the fallback.
  if (typeof isBackground !== 'boolean') warnings.add('invalid-field', 'isBackground');
  if (dependsOrder !== 'parallel' && dependsOrder !== 'sequence') warnings.add('invalid-field', 'dependsOrder');
  const texts = [command?.value ?? '', ...args.map(({ value }) => value), cwd ?? '', ...Object.values(env)];
  const task: Omit<TaskDefinition, 'warnings' | 'isInvalid'> = {
    label,
    kind,
    command,
    args,
    cwd,
    env,
    shell,
    ...groupOf(raw['group'], warnings),
    presentation: presentationOf(raw['presentation'], shared.presentation, warnings),
    isBackground: isBackground === true,
    problemMatchers: problemMatchersOf(raw['problemMatcher'], warnings),
    dependsOn,
    dependsOrder: dependsOrder === 'sequence' ? 'sequence' : 'parallel',
    inputIds: [...new Set(texts.flatMap(referencedInputIds))],
  };
  warnOfOtherMembers(raw, '', TASK_KEYS, warnings);
  // These are the merged options, so an unknown file-wide member is warned of on the tasks that
  // inherit it.
  warnOfOtherMembers(given, 'options.', { honoured: ['cwd', 'env', 'shell'] }, warnings);
  return { ...task, warnings: warnings.items, isInvalid };
}

function platformMember(platform: PlatformId): string {
  return platform === 'win32' ? 'windows' : platform === 'darwin' ? 'osx' : 'linux';
}

/** A task of the type "npm" names a script, and perhaps its package's folder, in place of a command. */
function withNpmCommand(raw: RawRecord): RawRecord {
  // Without a text as `script` nothing is filled in, and the task then needs a label of its own.
  const { type, script, path } = raw;
  if (type !== 'npm' || typeof script !== 'string') return raw;
  const place = path === undefined ? {} : { options: { cwd: path } };
  return overlaid({ label: `npm: ${script}`, command: 'npm', args: ['run', script], ...place }, raw);
}
