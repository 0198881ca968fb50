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

/** Part of a line that a grammar reads in one go, when it reads line by line. */
export const GRAMMAR_LINE_UNITS = 5_000;

/** Part of a string or a name that any other grammar reads in one go. */
export const GRAMMAR_WORD_UNITS = 100_000;

/** New text after which such a grammar makes a tree of what it has read. */
export const GRAMMAR_PART_UNITS = 300_000;

/** Rules of a grammar inside each other, such as brackets; what is nested deeper is read as if it were closed. */
export const GRAMMAR_DEPTH = 1_000;

/** Beginning of a Markdown text that gets colours: some of its blocks, such as code, are read in one go. */
export const MARKDOWN_UNITS = 1_000_000;

/** Text of a Markdown paragraph or table that is read in one go: some milliseconds. */
export const MARKDOWN_PARAGRAPH_UNITS = 20_000;

/** Text in which the marks of emphasis, links and code seek their partners: each may seek through all of it. */
export const MARKDOWN_INLINE_UNITS = 5_000;

/** Quotations and lists inside each other. */
export const MARKDOWN_DEPTH = 100;

/** Blank lines in a row that are passed in one go. */
export const MARKDOWN_BLANK_LINES = 100;
