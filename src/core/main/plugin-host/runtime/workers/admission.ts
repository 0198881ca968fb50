import { isByteArray } from '#contracts/plugin-api/media/image-headers.ts';
import {
  MAX_PLUGIN_UTILITY_TASK_BYTES,
  validOptions,
  type UtilityTask,
} from '#contracts/plugin-api/utility/protocol.ts';
import { passes } from '#core/shared/lifecycle/passes.ts';

/** Why a pool does not take this task; null when it does. */
export function utilityTaskFault(task: UtilityTask, operations: readonly string[]): string | null {
  const { operation, bytes, deadlineMs, options } = task;
  if (!operations.includes(operation)) return `Unknown utility operation: ${operation}`;
  if (!isByteArray(bytes)) return 'A utility task carries bytes';
  if (bytes.length > MAX_PLUGIN_UTILITY_TASK_BYTES)
    return `A utility task is bounded at ${MAX_PLUGIN_UTILITY_TASK_BYTES} bytes`;
  if (deadlineMs !== undefined && !(Number.isFinite(deadlineMs) && deadlineMs > 0)) {
    return 'A utility deadline is a positive number of milliseconds';
  }
  return options === undefined || validOptions(options) ? null : 'Task options are a small flat record of scalars';
}

/** Of a captured program or its launch. The pool's own script has neither, and is always current. */
export function isCurrent(subject: { assertCurrent(): void } | undefined): boolean {
  return passes(() => subject?.assertCurrent());
}
