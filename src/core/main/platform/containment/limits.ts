const MIB = 1024 * 1024;

export const CONTAINED_PROCESSES = 512;
export const CONTAINED_MEMORY_BYTES = 4 * 1024 * MIB;

export interface ContainedResourceLimits {
  readonly deadlineMs: number;
  readonly maxProcesses: number;
  readonly maxMemoryBytes: number;
}

export function containedResourceLimits(deadlineMs: number): ContainedResourceLimits {
  return Object.freeze({ deadlineMs, maxProcesses: CONTAINED_PROCESSES, maxMemoryBytes: CONTAINED_MEMORY_BYTES });
}

/** How a running sandbox is watched. */
export const CONTAINED_MONITOR = Object.freeze({
  /** The first look comes soon, as many programs live only for a moment. */
  firstAuditMs: 100,
  auditIntervalMs: 2000,
  /** From the end of the first process to the end of all others, which the system then ends by itself. */
  joinMs: 10_000,
  joinCheckMs: 50,
  /** What the program printed last may still be on its way. */
  drainMs: 1000,
});
export type ContainedMonitor = Readonly<Record<keyof typeof CONTAINED_MONITOR, number>>;

export interface ContainedQuota {
  /** From the end of one look to the next. */
  readonly intervalMs: number;
  /** Entries that may appear in the folders that the program writes to. */
  readonly newEntries: number;
  readonly growthBytes: number;
  /** What stays free on the volume. */
  readonly freeBytesReserve: number;
}

/** Room for the dependencies and the build of a large project. */
export const CONTAINED_QUOTA: ContainedQuota = Object.freeze({
  intervalMs: 5000,
  newEntries: 250_000,
  growthBytes: 4096 * MIB,
  freeBytesReserve: 512 * MIB,
});

/** One call over the model channel, with all that an agent has read so far. */
export const MAX_CHANNEL_FRAME_BYTES = 16 * MIB;
export const MAX_CHANNEL_DEPTH = 64;
/** Calls under way. */
export const MAX_CHANNEL_CALLS = 16;
