/** Format version of a resource scope diagnostics snapshot, raised when its fields change. */
export const RESOURCE_SCOPE_DIAGNOSTICS_VERSION = 1;

/** Scopes listed in one snapshot: enough for a busy window, small enough for a support bundle. */
export const RESOURCE_SCOPE_DIAGNOSTICS_MAX_SCOPES = 256;

/** Longest time a cooperative task holds its thread: well under one frame at 60 Hz. */
export const SLICE_BUDGET_MS = 6;
