/** Longest code text that becomes markup: its markup must still fit a text file of 256 MiB. */
export const MARKUP_SOURCE_UNITS = 16_777_216;

/** Longest markup of a code text: 256 MiB in memory. */
export const MARKUP_UNITS = 134_217_728;

/** Longest language or file name that a worker accepts. */
export const MAX_NAME_UNITS = 4_096;

/** Largest file that a found line's preview shows. */
export const FIND_PREVIEW_SOURCE_UNITS = 4_194_304;

/** Largest file that a found line's preview colours: about 0.1 s of parsing. */
export const FIND_HIGHLIGHT_UNITS = 524_288;

/** Cut of an error's text in a worker's reply. */
export const MAX_ERROR_UNITS = 4_096;

/** Longest piece of the reading ahead in an editor: a key that comes meanwhile waits no longer. */
export const PARSE_SLICE_MS = 12;

/** On a machine that is never idle, the reading ahead goes on after this time all the same. */
export const PARSE_IDLE_TIMEOUT_MS = 100;
