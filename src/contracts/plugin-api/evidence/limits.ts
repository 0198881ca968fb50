/** What an assistant is handed of a run, a stop or a report: enough to reason about, and small beside its context. */
export const IDE_RUNTIME_LIMITS = Object.freeze({
  documents: 64,
  /** The JSON text of a whole source, in UTF-8 bytes. */
  sourceBytes: 256 * 1024,
  /** Values of one data tree. */
  items: 4096,
  /** The root is at depth 0. */
  depth: 8,
  stringCharacters: 16 * 1024,
  arrayItems: 512,
  objectItems: 512,
});

/** A project is named by its path. */
export const MAX_RUNTIME_IDENTIFIER_LENGTH = 4096;
export const MAX_RUNTIME_ORIGIN_BYTES = 16 * 1024;
export const MAX_REDACTION_KINDS = 32;
export const MAX_REDACTION_KIND_LENGTH = 64;
