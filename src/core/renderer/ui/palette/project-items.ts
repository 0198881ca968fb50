import { CooperativeTask, runSteps } from '#core/shared/lifecycle/cooperative-task.ts';
import type { QuickPickItem } from '../quick-pick/contract.ts';
import { STEPS_PER_SLICE } from '../quick-pick/limits.ts';

/** Runs steps that build a list, and ends as aborted when the signal fires. */
export async function buildInSteps<Result>(
  steps: Generator<unknown, Result, void>,
  signal: AbortSignal,
): Promise<Result> {
  signal.throwIfAborted();
  const task = new CooperativeTask(STEPS_PER_SLICE, MessageChannel);
  const close = (): void => task.close();
  signal.addEventListener('abort', close);
  try {
    const result = await runSteps(steps, task, () => !signal.aborted);
    signal.throwIfAborted();
    return result as Result;
  } finally {
    signal.removeEventListener('abort', close);
  }
}

/** An item for each value, behind the given ones. */
export function projectPaletteItems<Value>(
  values: readonly Value[],
  project: (value: Value, index: number) => QuickPickItem,
  signal: AbortSignal,
  before: readonly QuickPickItem[] = [],
): Promise<readonly QuickPickItem[]> {
  function* steps(): Generator<void, readonly QuickPickItem[], void> {
    const items = [...before];
    for (const [index, value] of values.entries()) {
      items.push(project(value, index));
      yield;
    }
    return items;
  }
  return buildInSteps(steps(), signal);
}

/** A line that says something and can't be chosen. */
export function notice(id: string, label: string, detail?: string): QuickPickItem {
  return { id, label, detail, disabled: true, pinned: true };
}
