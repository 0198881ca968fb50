/** One read keeps a thread of the pool for well under a millisecond, and its digest the loop for less than that. */
export const READ_CHUNK_BYTES = 256 * 1024;
