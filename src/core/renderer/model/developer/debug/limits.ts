import { MAX_DEBUG_CONSOLE_CHARS } from '#contracts/shared/debug/limits.ts';

/** Events of a start that has not answered yet; the oldest go first. */
export const MAX_PENDING_START_EVENTS = 2000;
/** More sessions than any compound has, with a few beside it. */
export const MAX_DEBUG_SLOTS = 32;
/**
 * What one session's console keeps: all of it stands in the page. What a program prints at once is kept in parts of so
 * many lines, and an unfinished line goes on up to so many characters.
 */
export const CONSOLE_LIMITS = {
  lines: 3000,
  chars: MAX_DEBUG_CONSOLE_CHARS,
  linesAtOnce: 50,
  unfinishedChars: 4000,
} as const;
/** They are evaluated one after another at every stop. */
export const MAX_WATCH_EXPRESSIONS = 100;
export const MAX_LAUNCH_NAME_CHARS = 64;

/** What is read of a stop for the values beside the code; `remembered` are those that tell of a change. */
export const INLINE_VALUE_LIMITS = { scopes: 8, variables: 200, chars: 120, remembered: 1600 } as const;
/** What an assistant is told of a stop. */
export const STOP_CONTEXT_LIMITS = { frames: 50, scopes: 8, variables: 128 } as const;
export const DEBUG_REPORT_LIMITS = { bytes: 128 * 1024, depth: 8, items: 256 } as const;

/** The instructions that are listed on either side of the current one. */
export const DISASSEMBLY_CONTEXT = 32;

export const DEBUG_HOVER_MAX_EXPRESSION_CHARS = 256;
export const DEBUG_HOVER_MAX_RESULT_CHARS = 2000;
/** Later the pointer has moved on. */
export const DEBUG_HOVER_TIMEOUT_MS = 1500;
