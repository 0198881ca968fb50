/** A pause in typing. Problems follow this much later; completion and hover don't wait for it. */
export const CHANGE_DEBOUNCE_MS = 200;

/** Two editors of one file replace each other's requests: after a wait that grows, each gets its turn. */
export const CANCELLED_REQUEST_RETRIES = 3;
export const CANCELLED_REQUEST_WAIT_MS = 150;

/** Documentation is read in a tooltip; more than this is no documentation. */
export const LSP_MARKUP_LIMITS = { maximumParts: 32, maximumBytes: 256 * 1024 } as const;

/** What one page of a hover shows of the findings at a place. */
export const HOVER_PAGE_ENTRIES = 20;
export const HOVER_PAGE_CHARS = 8192;

/** The grammar's own completions wait this long for the server's, so that no name is listed twice. */
export const SERVER_COMPLETION_WAIT_MS = 250;
/** Grammars, snippets and plugins together bring fewer sources of completion to one place. */
export const MAX_OTHER_COMPLETION_SOURCES = 8;

/** The cursor rests this long before the servers are asked what could be done there. */
export const LIGHTBULB_DELAY_MS = 350;

/** A move waits no longer for the servers to name the imports that it breaks. */
export const FILE_MOVE_EDIT_WAIT_MS = 10_000;

/** A save waits no longer for its formatter. */
export const FORMAT_ON_SAVE_WAIT_MS = 2000;

/** An edit that a server was long busy with is still carried over so many pauses in typing. */
export const MAX_SENT_TEXTS = 200;
