/** One read keeps a thread of the pool for well under a millisecond, and its digest the loop for less than that. */
export const READ_CHUNK_BYTES = 256 * 1024;

/** Most files end within the first read; later ones grow up to the full size. */
export const FIRST_READ_BYTES = 32 * 1024;
