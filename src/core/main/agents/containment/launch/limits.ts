/**
 * Joins the caller's deadline with fixed ceilings of 512 processes and 4 GiB (4294967296 bytes) of
 * memory in a frozen record.
 */
export const CONTAINED_PROCESSES = 512;
export const CONTAINED_MEMORY_BYTES = 4 * 1024 ** 3;

export interface ContainedResourceLimits {
  readonly deadlineMs: number;
  readonly maxProcesses: number;
  readonly maxMemoryBytes: number;
}

export function containedResourceLimits(deadlineMs: number): ContainedResourceLimits {
  return Object.freeze({ deadlineMs, maxProcesses: CONTAINED_PROCESSES, maxMemoryBytes: CONTAINED_MEMORY_BYTES });
}
