/** The bounds of what crosses between a plugin's worker and its hosts. Lengths count UTF-16 units. */

export const PLUGIN_WORKER_PROTOCOL_VERSION = 3;

export const PLUGIN_WORKER_LIMITS = Object.freeze({
  /** The root is at depth 0. Far below what the shell's wire carries, also when a result's encoding trebles it. */
  valueDepth: 64,
  /** The body of a sidecar call. */
  stringLength: 16 * 1024 * 1024,
  /** All texts and record keys of one value together. */
  valueTextLength: 32 * 1024 * 1024,
  arrayLength: 10_000,
  objectKeys: 10_000,
  /** All list elements and record keys of one value together: 10,000 edits of an editor take 90,000. */
  valueItems: 200_000,
  /** An identifier, and a record key. */
  idLength: 256,
  errorLength: 2000,
});

/** Keys that would reach an object's ancestry in code that copies records by assignment. */
export const WIRE_FORBIDDEN_KEYS: ReadonlySet<string> = new Set(['__proto__', 'constructor', 'prototype']);

/** The longest path that the platforms give. */
export const PLUGIN_WORKER_PATH_LENGTH = 4096;

export const PLUGIN_WORKER_FS_LIMITS = Object.freeze({
  /** Paths of one batch read, as many as the host's own batch read takes. */
  batchPaths: 5000,
  /** File-name suffixes in the filter of one directory listing. */
  extensions: 64,
  /** The base64 text of a file at the host's binary ceiling of 96 MiB. */
  base64Length: (96 * 1024 * 1024 * 4) / 3 + 4,
});

export const PLUGIN_WORKER_EDITOR_LIMITS = Object.freeze({
  /** A longer document is cut for a plugin that follows it, and marked so. */
  documentLength: 2 * 1024 * 1024,
  pasteFiles: 8,
  pasteBytes: 8 * 1024 * 1024,
  pasteTypes: 16,
  gutters: 4,
  /** Keys that one gutter listens to. */
  keys: 16,
});

export const PLUGIN_WORKER_PICK_LIMITS = Object.freeze({
  /** One text shown in a dialog, a menu or a bar. */
  textLength: 1024,
  options: 2000,
});

/** A prompt's first value, and the details of a confirmation: as long as the answer that a dialog may give. */
export const PLUGIN_WORKER_PROMPT_LIMITS = Object.freeze({ valueLength: 16 * 1024 });

/** Paths in one file-change event. More changes than that are reported as a bulk change. */
export const MAX_FS_CHANGED_PATHS = 1000;
