/** What one refactoring may hold. Host, window and agents go by the same table. */
export const IDE_REFACTORING_LIMITS = Object.freeze({
  graphNodes: 500,
  graphEdges: 2000,
  /** Over all files of one edit. */
  edits: 4096,
  files: 256,
  /** As many as an agent's call may select. */
  steps: 64,
  /** Twice this fits into one answer to an agent. */
  bytes: 4 * 1024 * 1024,
});

export const IDE_TEXT_LENGTH = 16 * 1024;
export const IDE_ID_LENGTH = 1024;
