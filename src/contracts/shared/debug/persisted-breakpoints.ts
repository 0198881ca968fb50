/** The breakpoints in a stored session. The window and the host read them by the same rule. */
import { flag, list, oneOf, optional, record, text, wholeNumber, type Check } from '../channels/checks.ts';
import {
  MAX_BREAKPOINT_TEXT_CHARS,
  MAX_DEBUG_PATH_CHARS,
  MAX_PERSISTED_BREAKPOINT_FILES,
  MAX_PERSISTED_BREAKPOINTS_PER_FILE,
} from './limits.ts';
import type { DebugBreakpointRequest } from './records.ts';

/**
 * The check accepts this number alone, so raising it makes parsePersistedBreakpoints answer null
 * for a document stored under the old one.
 */
export const PERSISTED_BREAKPOINTS_VERSION = 1;

export interface PersistedBreakpoint extends DebugBreakpointRequest {
  readonly enabled: boolean;
}

export interface PersistedBreakpoints {
  readonly version: typeof PERSISTED_BREAKPOINTS_VERSION;
  readonly files: readonly { readonly filePath: string; readonly breakpoints: readonly PersistedBreakpoint[] }[];
}

/**
 * No minimum is set, so an empty condition passes as well as an absent one.
 */
const breakpointText = optional(text({ max: MAX_BREAKPOINT_TEXT_CHARS }));

export const persistedBreakpointEntry: Check<PersistedBreakpoint> = record({
  line: wholeNumber({ min: 1 }),
  enabled: flag,
  condition: breakpointText,
  hitCondition: breakpointText,
  logMessage: breakpointText,
});

const document: Check<PersistedBreakpoints> = record({
  version: oneOf(PERSISTED_BREAKPOINTS_VERSION),
  files: list(
    record({
      filePath: text({ min: 1, max: MAX_DEBUG_PATH_CHARS }),
      breakpoints: list(persistedBreakpointEntry, MAX_PERSISTED_BREAKPOINTS_PER_FILE),
    }),
    MAX_PERSISTED_BREAKPOINT_FILES,
  ),
});

/** A fresh copy of the whole document, or null: it is never taken in part. */
export function parsePersistedBreakpoints(value: unknown): PersistedBreakpoints | null {
  // A check answers null when it finds nothing wrong and a message otherwise; the message is
  // dropped here.
  if (document(value, 'breakpoints') !== null) return null;
  // The cast holds only because the check has just passed. Entries are flat, so a spread is enough
  // to detach each one from the caller's value.
  return {
    version: PERSISTED_BREAKPOINTS_VERSION,
    files: (value as PersistedBreakpoints).files.map(({ filePath, breakpoints }) => ({
      filePath,
      breakpoints: breakpoints.map((entry) => ({ ...entry })),
    })),
  };
}
