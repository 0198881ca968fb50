/*
 * Reads the declared inputs of a tasks file and links them to the tasks that refer to them. A
 * declaration that can't be used is dropped, so a reference to it later looks like one to an
 * unknown input. The ids come from the tasks' `inputIds`, which must be filled in before the
 * functions here are called.
 */
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import {
  MAX_TASK_INPUT_OPTIONS,
  MAX_TASK_INPUT_TEXT_CHARS,
  TASK_INPUT_ID,
} from '#contracts/shared/developer/task-limits.ts';
import type { TaskDefinition, TaskEntry, TaskInput } from '#contracts/shared/developer/tasks.ts';
import { isTextWithin, type RawRecord } from './task-fields.ts';
import { WarningList } from './warning-list.ts';

const isInputText = (value: unknown): value is string => isTextWithin(value, MAX_TASK_INPUT_TEXT_CHARS);

/** Null for a declaration that can't be used; the tasks that name it warn. */
export function inputOf(raw: unknown): TaskInput | null {
  if (!isPlainRecord(raw)) return null;
  const { id, type, description, default: preset, password } = raw;
  // Other types get an empty list, so null can mean a pick list that is unusable.
  const options = type === 'pickString' ? optionsOf(raw['options']) : [];
  if (typeof id !== 'string' || !TASK_INPUT_ID.test(id) || options === null) return null;
  // Any other type is kept as `command`, so that `withInputWarnings` can tell an unsupported input
  // from an unknown one.
  return {
    id,
    type: type === 'promptString' || type === 'pickString' ? type : 'command',
    description: isInputText(description) ? description : '',
    default: isInputText(preset) ? preset : null,
    password: password === true,
    options,
  };
}

function optionsOf(raw: unknown): TaskInput['options'] | null {
  if (!Array.isArray(raw) || raw.length === 0 || raw.length > MAX_TASK_INPUT_OPTIONS) return null;
  const options = raw.flatMap((item: unknown) => {
    const { value, label = value }: RawRecord = isPlainRecord(item) ? item : { value: item };
    return isInputText(value) && isInputText(label) ? [{ label, value }] : [];
  });
  // One unusable option rejects the whole list.
  return options.length === raw.length ? options : null;
}

export function withInputWarnings(task: TaskDefinition, inputs: readonly TaskInput[]): TaskDefinition {
  if (task.inputIds.length === 0) return task;
  // Starts from the warnings that the task already has, which the result would otherwise lose.
  const warnings = new WarningList(task.warnings);
  for (const id of task.inputIds) {
    const input = inputs.find((each) => each.id === id);
    if (!input) warnings.add('unknown-input', id);
    else if (input.type === 'command') warnings.add('unsupported-input-type', id);
  }
  return { ...task, warnings: warnings.items };
}

/** The inputs that a task and all it depends on need, each once and its own first. */
export function taskInputIds(entry: TaskEntry, entries: readonly TaskEntry[]): string[] {
  const visited = new Set<string>();
  const idsOf = (each: TaskEntry | undefined): string[] => {
    // Marking a task before its dependencies are followed ends the recursion in a circle.
    if (!each || visited.has(each.label)) return [];
    visited.add(each.label);
    const { inputIds, dependsOn } = each.task;
    return [...inputIds, ...dependsOn.flatMap((label) => idsOf(entries.find((other) => other.label === label)))];
  };
  // Different tasks can refer to the same input, so repeats are removed once more.
  return [...new Set(idsOf(entry))];
}
