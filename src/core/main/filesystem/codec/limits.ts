/** The first bytes of a file, by which its encoding is guessed. */
export const ENCODING_SAMPLE_BYTES = 4096;

/**
 * Texts are decoded and encoded in pieces of this size. Strings much longer than that are ten times as dear, since they
 * leave the runtime's fast memory.
 */
export const TEXT_PIECE_BYTES = 64 * 1024;

/** More than this share of zero bytes makes a text one of 16-bit characters. */
export const WIDE_ZERO_SHARE = 0.2;
