/** The bounds of what plugins bring to the Markdown preview. */

export const PLUGIN_MARKDOWN_AST_LIMITS = Object.freeze({
  nodes: 10_000,
  /** The root is level 1. */
  depth: 32,
  /** The longest text of one node. */
  textLength: 65_536,
  /** The largest source that a rule is offered. */
  sourceBytes: 1_048_576,
  batchBytes: 512 * 1024,
  /** Batches that one matched subset is cut into. */
  batches: 8,
  /** The patches of one group of operations together. */
  aggregateBytes: 1_048_576,
});

export const PLUGIN_MARKDOWN_RULE_LIMITS = Object.freeze({
  perPackage: 32,
  /** Rules that are live on one revision of a preview. */
  perRevision: 16,
  priority: Object.freeze({ min: 0, max: 1000 }),
});

export const PLUGIN_MARKDOWN_REQUIREMENT_LIMITS = Object.freeze({
  perPackage: PLUGIN_MARKDOWN_RULE_LIMITS.perPackage,
  perRevision: PLUGIN_MARKDOWN_RULE_LIMITS.perRevision,
  conditionValues: PLUGIN_MARKDOWN_RULE_LIMITS.perPackage,
});

export const PLUGIN_MARKDOWN_BINDING_LIMITS = Object.freeze({ perWorkspace: PLUGIN_MARKDOWN_RULE_LIMITS.perPackage });

/** A hover preview is a glance: small, quick, and gone when the pointer leaves. */
export const PLUGIN_MARKDOWN_PREVIEW_LIMITS = Object.freeze({
  depth: 16,
  nodes: 1024,
  bytes: 64 * 1024,
  images: 4,
  /** Links of one group of patches that may carry a preview key. */
  annotations: 512,
  dwellMs: 350,
  pinMs: 30_000,
  timeoutMs: 2000,
  perApplication: 4,
});

/** Images that a rule generates. */
export const PLUGIN_MARKDOWN_STAGING_LIMITS = Object.freeze({
  bytes: 4 * 1024 * 1024,
  resources: 32,
  handleLength: 128,
});

export const MAX_PLUGIN_MARKDOWN_FENCES = 16;
export const MAX_PLUGIN_MARKDOWN_TRIGGERS = 16;

/** The batches of one rule over one source share one clock. */
export const PLUGIN_MARKDOWN_BATCH_LIMITS = Object.freeze({ concurrency: 2, groupMs: 10_000 });

/** How long drawings wait for a chosen rule whose plugin has yet to start. */
export const PLUGIN_MARKDOWN_COLD_LIMITS = Object.freeze({
  totalMs: 120_000,
  transformMs: PLUGIN_MARKDOWN_BATCH_LIMITS.groupMs,
});

/** The document that includes the others counts in all three. */
export const PLUGIN_MARKDOWN_TRANSCLUSION_LIMITS = Object.freeze({
  depth: 8,
  inclusions: PLUGIN_MARKDOWN_RULE_LIMITS.perPackage,
  bytes: 4 * 1024 * 1024,
});
