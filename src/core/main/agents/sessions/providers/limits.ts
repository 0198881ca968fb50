/** Characters of a growing text that wait for what follows, since they may be the beginning of a secret. */
export const REDACTION_WINDOW_TAIL = 256;

/** Pieces of one message are joined for so long: each stored event costs several flushed writes. */
export const TEXT_JOIN_MS = 100;

/** Of one event, in UTF-16 units. Each may take six bytes, and a longer text would soon be more than an event may have. */
export const MAX_TEXT_PIECE = 32 * 1024;

/** More than any secret: a longer word of a message goes out before it has ended. */
export const MAX_HELD_TEXT = 16 * 1024;

/** A tool's input that streams in is shown again each time it has grown by so much, and at least doubled. */
export const TOOL_INPUT_SNAPSHOT_BYTES = 8192;

export const MAX_TURN_IMAGES = 16;

/** Levels below an error's own members in which a failed login is looked for. */
export const AUTH_SEARCH_DEPTH = 8;
