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
  documentLength: 256 * 1024,
  /** The text of a code viewer, which travels once and not with every key. */
  viewerLength: 2 * 1024 * 1024,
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

/** Entries of one menu, its separators among them. */
export const PLUGIN_WORKER_MENU_LIMITS = Object.freeze({ items: 64 });

export const PLUGIN_WORKER_DECORATION_LIMITS = Object.freeze({
  /** The text of a label or a gutter marker, and its tooltip. */
  text: 1024,
  dataKeys: 8,
  dataLength: 1024,
});

export const PLUGIN_WORKER_PROCESS_LIMITS = Object.freeze({
  /** A program's path, or a line for a terminal's shell. */
  commandLength: 32 * 1024,
  arguments: 4096,
  /** The longest single argument that Linux passes on. */
  argumentLength: 128 * 1024,
  environmentEntries: 128,
  environmentNameLength: 256,
  environmentValueLength: 32 * 1024,
  stdinLength: 8 * 1024 * 1024,
  /** Of a run to its end. What takes longer is started as a process. */
  timeoutMs: 15 * 60_000,
});

export const PLUGIN_WORKER_PDF_LIMITS = Object.freeze({
  /** Open at once in one plugin. */
  documents: 8,
  /** One window of text items, links or outline entries. */
  chunkItems: 1000,
  chunkCharacters: 128 * 1024,
  scale: 32,
  ratio: 8,
  /** A side of the largest canvas that the browser always gives. */
  dimension: 8192,
});

/** One band of a drawn page, on its way from the decoder. */
export const DECODER_PDF_TILE_BYTES = 4 * 1024 * 1024;

/** Each side, and all pixels, of a view node drawn as an image. */
export const PLUGIN_VIEW_RASTER_LIMITS = Object.freeze({ rasterSize: 8192, rasterPixels: 16 * 1024 * 1024 });

/** Sizes are UTF-8 bytes. */
export const PLUGIN_TEXT_STREAM_LIMITS = Object.freeze({
  /** The largest page. */
  chunkBytes: 64 * 1024,
  logRingBytes: 8 * 1024 * 1024,
  /** With more unread, the producer of a "data" stream waits. */
  dataPendingBytes: 1024 * 1024,
  minCapBytes: 1024,
  maxCapBytes: 64 * 1024 * 1024,
  /** Streams, line readers and cursors together. */
  perInstallation: 32,
  perApplication: 256,
});
