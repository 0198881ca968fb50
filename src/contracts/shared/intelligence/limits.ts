/** The bounds of the semantic index. */
export const IDE_INTELLIGENCE_LIMITS = Object.freeze({
  /** The longest vector, with room above those of the models in use. */
  dimensions: 8192,
  /** The most that a project may allow its index to take on disk. It is read as one text, and those end at 512 MiB. */
  maximumIndexBytes: 400 * 1024 * 1024,
  files: 10_000,
  /** Longer files are mostly generated. */
  symbolsPerFile: 200,
  queryCharacters: 2000,
  /** How many of the closest symbols a search looks at. Each may cost a question to a language server. */
  results: 20,
  fileBytes: 1024 * 1024,
});

/** Older changes tell nothing of what moves in a project now. */
export const CHURN_DAYS = 90;
