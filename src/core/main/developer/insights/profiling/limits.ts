/** A profiler prints its version at once; a .NET tool may have to start its runtime first. */
export const TOOL_PROBE_TIMEOUT_MS = 5000;
export const MAX_PROBE_TEXT_CHARS = 4096;
/** The manifest of a loader is a few kilobytes. */
export const MAX_LOADER_MANIFEST_BYTES = 256 * 1024;

/** System traces are far larger than what the viewer reads, and have viewers of their own. */
export const MAX_PROFILE_ARTIFACT_BYTES = 2 * 1024 * 1024 * 1024;
/** The person can stop a run at any time; this ends one that they forgot. */
export const PROFILE_RUN_TIMEOUT_MS = 30 * 60_000;
/** Nobody watches a run on a snapshot. */
export const SNAPSHOT_PROFILE_TIMEOUT_MS = 20_000;
/** Of what a tool says when it can't read a recording: its last lines. */
export const MAX_FAILURE_CHARS = 500;
/** Stopping a recording merges and writes it. */
export const RECORDER_TIMEOUTS_MS = { start: 10_000, stop: 30_000, cancel: 10_000 } as const;

/** Room for the presets of several targets, and time to read a command line before confirming it. */
export const MAX_PREPARED_PROFILE_PLANS = 64;
export const PREPARED_PROFILE_PLAN_TTL_MS = 10 * 60_000;

/** The system may wait on a dialog of its own for ever. The script's time ends first, so that its process is ended. */
export const PROFILE_ARTIFACT_ACTION_TIMEOUT_MS = 15_000;
export const WINDOWS_PROFILE_OPEN_TIMEOUT_MS = 10_000;

export const MAX_BASELINE_BYTES = 128 * 1024;
/** Several times what the largest profile that can be read takes. */
export const PROFILE_FACT_TIMEOUT_MS = 60_000;
export const PROFILE_FACT_HEAP_MEGABYTES = 2048;
/** Changes are hints for an assistant, not a whole history. */
export const GIT_CHANGE_LIMITS = {
  commits: 32,
  changes: 64,
  textChars: 4096,
  logBytes: 8 * 1024,
  patchBytes: 64 * 1024,
  timeoutMs: 3000,
} as const;
