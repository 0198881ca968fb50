/** Pieces of a large text checked in one turn: 256 KiB, a small part of a millisecond. */
export const TEXT_PIECES_PER_SLICE = 8;
