/**
 * The pieces in which long texts travel: small enough that a request behind some of them hardly waits. With pieces twice
 * as large it waits twice as long, and a long text is a fifth quicker.
 */
export const PIECE_BYTES = 32 * 1024;

/** Pieces of one text that are on their way at once: enough to keep the socket busy, few enough to let others pass. */
export const PIECES_AHEAD = 4;

/** Pieces confirmed at once, since a receipt costs a page as much as a piece. Divides `PIECES_AHEAD`. */
export const PIECES_A_RECEIPT = 2;

/** Texts of a `bulk` channel longer than this many characters travel in pieces. */
export const LONG_TEXT_LENGTH = 64 * 1024;

/** The largest single message. Long texts never come near it; byte arrays and lists may. */
export const MESSAGE_BYTES = 512 * 1024 * 1024;

/** After so many frames or bytes a side tells what has arrived, so that the other need not keep it for a new socket. */
export const KEPT_FRAMES = 256;
export const KEPT_BYTES = 1024 * 1024;

/** What a port may have unconfirmed on its way: a message on another port then waits some milliseconds behind it. */
export const PORT_AHEAD_BYTES = 256 * 1024;
/** Confirmed at once. With a piece it must fit into `PORT_AHEAD_BYTES`, or both sides would wait. */
export const PORT_RECEIPT_BYTES = 96 * 1024;
/** No frame of a port is larger. */
export const PORT_FRAME_BYTES = 2 * PIECE_BYTES;
/** The largest message of a port: room for a raster or a document. */
export const PORT_MESSAGE_BYTES = 256 * 1024 * 1024;
/** The most values in one. A sparse list, or one that holds the same list over and over, is tiny until it is packed. */
export const PORT_MESSAGE_ITEMS = 4_000_000;
/** The most ports of one document: a window has a few for each plugin. */
export const MOST_PORTS = 4_096;
