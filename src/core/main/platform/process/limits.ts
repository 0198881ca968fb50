import { MIN_SECRET_MATCH_BYTES } from '#contracts/shared/boundary/secret-forms.ts';

/** Output kept of each stream of a run. Whatever prints more is not meant to be read as one answer. */
export const PROCESS_EXEC_MAX_BUFFER_BYTES = 32 * 1024 * 1024;

/** Time that a stopped program gets to end by itself. */
export const FORCE_KILL_AFTER_MS = 750;

/** Time after which a stopped program that still runs is given up and remembered as a survivor. */
export const EMERGENCY_AFTER_MS = 2000;

/** First time after which a run looks again whether its process group is gone; later it waits longer. */
export const GROUP_CHECK_MS = 25;

/**
 * How often an ended program's group is looked at. Its id may be given to another program once the
 * group is empty, so the gap must be shorter than the system needs to come round to it again.
 */
export const GROUP_WATCH_MS = 250;

/** Longest wait for the Windows task-kill tool, which can hang on a tree that keeps growing. */
export const WINDOWS_TREE_KILL_TIMEOUT_MS = 5000;

/** Programs that run for longer are written down, so that the next start can end them if this one is killed. */
export const RECORDED_AFTER_MS = 250;

/** What a killed application left running gets this long to end in its own way. */
export const ABANDONED_PROGRAM_GRACE_MS = 1000;

/** Longest wait, at shutdown, for the last termination requests of surviving processes. */
export const SURVIVOR_TERMINATION_WAIT_MS = 2000;

/** Looks at the survivors after that, and the time between two of them. */
export const SURVIVOR_CHECKS = 5;
export const SURVIVOR_CHECK_MS = 50;

/** The registry answers in milliseconds; a console tool must not hold the host for longer. */
export const CODE_PAGE_TIMEOUT_MS = 5000;

/** Checking the signature of a large executable reads all of it. */
export const CODESIGN_TIMEOUT_MS = 10_000;

/** Secrets given to one plugin process, and their sizes. */
export const PLUGIN_SECRET_SINK_LIMITS = {
  secrets: 64,
  secretBytes: 64 * 1024,
  minMatchBytes: MIN_SECRET_MATCH_BYTES,
} as const;

/** Output that the execution thread sends ahead of the host reading it, for each stream. */
export const OUTPUT_AHEAD_BYTES = 1024 * 1024;

/** A login shell with a version manager or two takes a second or three to start. */
export const ANSWER_TIMEOUT_MS = 10_000;

/** Characters of a login shell's answer: several times what the system lets an environment hold. */
export const MAX_ANSWER_CHARS = 512 * 1024;

/** A person who has just installed a tool looks again after some seconds. */
export const TOOL_CACHE_MS = 5000;

/** After a program's exit its pipes hold little; they stay open for longer only when a descendant has them. */
export const PIPE_DRAIN_MS = 2000;

/** Turns of the loop in which that time passes, so that a blocked process still reads what there is. */
export const PIPE_DRAIN_LOOKS = 4;

/**
 * A tool that can't tell its version in this time is not admitted. One that unpacks itself when it first runs takes
 * seven seconds here, and several times that on a slow disk or a busy machine.
 */
export const TOOL_VERSION_TIMEOUT_MS = 60_000;

/** Longest wait for the system's list of processes, where a program has to be asked for it. */
export const PROCESS_TABLE_TIMEOUT_MS = 2000;
