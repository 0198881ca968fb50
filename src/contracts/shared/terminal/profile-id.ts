const TERMINAL_PROFILE_ID = /^[a-z0-9][a-z0-9._-]{0,99}$/i;

/** The id by which settings, windows and plugins name a terminal profile. */
export function isTerminalProfileId(value: unknown): value is string {
  return typeof value === 'string' && TERMINAL_PROFILE_ID.test(value);
}
