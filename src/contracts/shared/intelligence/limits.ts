/** The bounds of the semantic index. */
export const IDE_INTELLIGENCE_LIMITS = Object.freeze({
  /** The longest vector, with room above those of the models in use. */
  dimensions: 8192,
  /** The most that a project may allow its index to take on disk. */
  maximumIndexBytes: 4 * 1024 * 1024 * 1024,
});
