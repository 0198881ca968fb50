/*
 * Keeps a task's warnings as a bounded list without repeats. Warnings held from before and new
 * ones pass through the same check.
 */
import { MAX_TASK_WARNING_FIELD_CHARS, MAX_TASK_WARNINGS } from '#contracts/shared/developer/task-limits.ts';
import type { TaskWarning, TaskWarningCode } from '#contracts/shared/developer/tasks.ts';

/** The warnings of one task: each once, and not too many. */
export class WarningList {
  readonly items: TaskWarning[] = [];

  constructor(held: readonly TaskWarning[] = []) {
    for (const { code, field } of held) this.add(code, field);
  }

  add(code: TaskWarningCode, path: string | null): void {
    // The cut comes before the comparison, so two paths that differ only beyond the limit count as
    // one.
    const field = path?.slice(0, MAX_TASK_WARNING_FIELD_CHARS) ?? null;
    const isHeld = this.items.some((held) => held.code === code && held.field === field);
    if (!isHeld && this.items.length < MAX_TASK_WARNINGS) this.items.push({ code, field });
  }
}
