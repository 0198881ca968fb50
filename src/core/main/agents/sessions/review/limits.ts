const MIB = 1024 * 1024;

export const REVIEW_LIMITS = Object.freeze({
  /** A larger file is reviewed as one piece, as is one with more separate changes. */
  hunkFileBytes: MIB,
  hunksPerFile: 1000,
  /** Of one turn: its ledger is written whole at every change. */
  hunksPerTurn: 1000,
  /** UTF-16 units that one page shows of each text. A file that its own editor reviews fits. */
  pageChars: MIB,
});
