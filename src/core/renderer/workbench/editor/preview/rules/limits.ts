import { PLUGIN_MARKDOWN_AST_LIMITS } from '#contracts/plugin-api/views/markdown/limits.ts';

/** No rule is offered a longer source, and no embed is looked for in one. */
export const MARKDOWN_STRUCTURE_SOURCE_LIMIT = PLUGIN_MARKDOWN_AST_LIMITS.sourceBytes;
/** All the rules of eight packages. */
export const MARKDOWN_STRUCTURE_SELECTORS = 256;
export const MARKDOWN_STRUCTURE_REGIONS = PLUGIN_MARKDOWN_AST_LIMITS.nodes;
/** The largest request takes about 40 MiB. */
export const MARKDOWN_STRUCTURE_BUDGET = 128 * 1024 * 1024;
export const MARKDOWN_STRUCTURE_JOBS = 4;
export const MARKDOWN_STRUCTURE_TIMEOUT_MS = 20_000;
export const MAX_SELECTOR_VALUE_UNITS = 64;

/** Neighbouring hits are joined into runs that fill a small part of a batch. */
export const MARKDOWN_REGION_LIMITS = Object.freeze({ ...PLUGIN_MARKDOWN_AST_LIMITS, runBytes: 64 * 1024 });

export const MARKDOWN_LOCAL_IMAGE_LIMITS = Object.freeze({
  concurrency: 4,
  maxBytes: 16 * 1024 * 1024,
  maxPixels: 32 * 1024 * 1024,
  maxDimension: 16_384,
});

/** Time for the pointer to get from an editor's span into its popup. */
export const PREVIEW_CLOSE_DELAY_MS = 250;
export const PREVIEW_GAP_PX = 6;
