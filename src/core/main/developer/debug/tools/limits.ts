/** Longer than any real search path. */
export const MAX_LOOKUP_PATH_ENTRIES = 256;
/** More than any platform lists. */
export const MAX_BROWSER_CANDIDATES = 16;
/** A version stands in the first lines. */
export const MAX_PROBE_OUTPUT_CHARS = 4096;
/** Importing debugpy takes seconds on a cold or busy machine. */
export const TOOL_PROBE_TIMEOUT_MS = 10_000;
/** What has just been staged is also compiled, or scanned for viruses, at its first start. */
export const STAGE_PROBE_TIMEOUT_MS = 15_000;
/** Every package of the standard library is compiled too, since the cache starts empty. */
export const DELVE_BUILD_TIMEOUT_MS = 10 * 60_000;
/** An archive wraps its module in a folder or two. */
export const MAX_MODULE_SEARCH_DIRECTORIES = 64;
