const MIB = 1024 * 1024;

export const REVIEW_LIMITS = Object.freeze({
  /** A larger file is reviewed as one piece, as is one with more separate changes. */
  hunkFileBytes: MIB,
  hunksPerFile: 1000,
  /** Of one turn: its ledger is written whole at every change. */
  hunksPerTurn: 1000,
  /** With changes, of one task. Its transcript and attachments need the rest of the content that a task may name. */
  turnsPerTask: 896,
  /** Of all reviews of a ledger, in about as many characters. Sessions need the rest of it. */
  ledgerChars: 8 * MIB,
  /** UTF-16 units that one page shows of each text. A file that its own editor reviews fits. */
  pageChars: MIB,
});
