import type { TaskCatalog, TaskInput } from '#contracts/shared/developer/tasks.ts';
import { taskInputIds } from '#core/shared/developer/tasks/task-inputs.ts';

export interface TaskInputQuestions {
  /** Null when the person cancels. */
  readonly ask: (input: TaskInput) => Promise<string | null>;
  /** Tells of an input that can't be asked for. */
  readonly unsupported: (id: string) => void;
}

/** The values for a task and all it depends on, each asked for once; null when the run must not start. */
export async function collectTaskInputs(
  { entries, inputs }: TaskCatalog,
  label: string,
  current: () => boolean,
  { ask, unsupported }: TaskInputQuestions,
  supplied: Readonly<Record<string, string>> = {},
): Promise<Record<string, string> | null> {
  const entry = entries.find((each) => each.label === label);
  if (!entry) return null;
  const values = new Map(Object.entries(supplied));
  for (const id of taskInputIds(entry, entries)) {
    if (values.has(id)) continue;
    const input = inputs.find((each) => each.id === id);
    if (!input || input.type === 'command') {
      unsupported(id);
      return null;
    }
    const value = await ask(input);
    if (value === null || !current()) return null;
    values.set(id, value);
  }
  return current() ? Object.fromEntries(values) : null;
}
