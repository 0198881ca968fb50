/** An adapter that has just been started listens within a few tenths of a second, and every pause delays the stop. */
export const CONNECT_RETRY_MS = 10;
/** Far more than all requests of a session together: an adapter that leaves this much unread has hung. */
export const MAX_QUEUED_BYTES = 8 * 1024 * 1024;

export interface DebugTimeouts {
  /** From an adapter's start until it takes a connection. */
  readonly connectMs: number;
  readonly requestMs: number;
  /** The longest wait for "initialized", which some adapters send only when they have built the program. */
  readonly initializedMs: number;
  /** "launch" and "attach" are answered last of the whole handshake. */
  readonly launchMs: number;
  /** "terminate" and "disconnect". */
  readonly farewellMs: number;
}

/** Whoever else listens on the port of a process to attach to says nothing, and is no reason to wait. */
export const INSPECTOR_ANSWER_MS = 2000;

export const REQUEST_TIMEOUT_MS = 60_000;
export const DEBUG_TIMEOUTS: DebugTimeouts = {
  connectMs: 20_000,
  requestMs: 20_000,
  initializedMs: REQUEST_TIMEOUT_MS,
  launchMs: 180_000,
  farewellMs: 3000,
};

/** A test runner has a process for each core, and each may have workers. */
export const MAX_CHILD_CONNECTIONS = 256;

/** What one answer passes on of a runaway recursion, a huge collection or a huge value. */
export const MAX_STACK_FRAMES = 500;
export const MAX_LISTED_ITEMS = 5000;
export const MAX_LISTED_TEXT_CHARS = 4096;

export const FEATURE_RESULT_LIMITS = { values: 10_000, depth: 12, keyChars: 256 } as const;
export const CAPABILITY_LIMITS = { nameChars: 256, descriptionChars: 4096, triggers: 32, triggerChars: 8 } as const;

/** A window starts its sessions one by one; the rest is room for starts that it gave up. */
export const MAX_PENDING_DEBUG_START_ADMISSIONS = 16;
/** Assistant tasks that look for a cause at the same time. */
export const MAX_TEMPORARY_DEBUG_OWNERS = 16;
export const MAX_TEMPORARY_DEBUG_FILES = 64;

export const PROCESS_LIST_LIMITS = { timeoutMs: 5000, outputBytes: 256 * 1024, entries: 500, nameChars: 256 } as const;

/** What the profile viewer opens. */
export const MAX_LIVE_PROFILE_BYTES = 32 * 1024 * 1024;
export const PROFILE_READ_ATTEMPTS = 10;
export const PROFILE_READ_PAUSE_MS = 25;
/** How soon a program says where it can be held at its end. */
export const HOLD_PROGRAM_MS = 1000;
/** How long a program that would end waits for its live profile to be finished. */
export const LAST_PROFILE_MS = 5000;

export const RECORDING_PROBE_TIMEOUT_MS = 3000;
export const RECORDING_DEADLINE_MS = 120_000;
/** Of one program that Node itself kept from running. */
export const MAX_RECORDING_STARTS = 3;
/** After which a program that has not stopped at its start is released once more. */
export const RELEASE_AGAIN_MS = 2000;
/** A program that still runs after this is cut off, so that its steps so far are not lost to the deadline. */
export const RECORDING_RUN_MS = 60_000;
/** All steps travel to the window in one answer. */
export const MAX_RECORDED_STEPS_BYTES = 8 * 1024 * 1024;
export const TRACE_CHECK_MS = 250;
export const MAX_RECORDING_TOOL_BYTES = 64 * 1024 * 1024;
export const RECORDING_DIRECTORY_LIMITS = { depth: 8, entries: 8192 } as const;
