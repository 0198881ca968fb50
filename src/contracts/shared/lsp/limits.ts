/** A longer text takes no part in language services: servers choke on it, and it travels in one message. */
export const LSP_DOCUMENT_MAX_CHARS = 4 * 1024 * 1024;
export const MAX_LANGUAGE_ID_CHARS = 128;
export const MAX_LSP_WORKSPACE_FOLDERS = 64;
export const MAX_SYMBOL_QUERY_CHARS = 1024;
export const MAX_WORKSPACE_SYMBOLS = 10_000;

/** Some servers send every name in scope and leave the filtering to us, so a small cap hides names for good. */
export const MAX_COMPLETION_ITEMS = 20_000;

// Each of these lists becomes decorations of one editor; nobody reads more of them.
export const MAX_DOCUMENT_COLORS = 2000;
export const MAX_DOCUMENT_LINKS = 5000;
export const MAX_FOLDING_RANGES = 20_000;
export const MAX_CODE_LENSES = 2000;
export const MAX_LINKED_EDITING_RANGES = 64;
export const MAX_COLOR_PRESENTATIONS = 16;
export const MAX_ADDITIONAL_COLOR_EDITS = 16;
/** Formatting after one key touches the lines around it. */
export const MAX_TEXT_EDITS = 5000;

// Texts that are shown on one line, or are names.
export const MAX_COLOR_LABEL_CHARS = 256;
export const MAX_LINK_TARGET_CHARS = 8192;
export const MAX_LINK_TOOLTIP_CHARS = 1024;
export const MAX_WORD_PATTERN_CHARS = 1024;
export const MAX_TRIGGER_CHARACTER_CHARS = 4;
export const MAX_CODE_LENS_TITLE_CHARS = 512;
export const MAX_CODE_LENS_COMMAND_CHARS = 256;
export const MAX_HIERARCHY_NAME_CHARS = 1024;
export const MAX_HIERARCHY_URI_CHARS = 8192;
export const MAX_HIERARCHY_DETAIL_CHARS = 2048;
export const MAX_HIERARCHY_TAGS = 8;

// Values that only their server understands: the window keeps them and sends them back.
export const MAX_CODE_LENS_ARGUMENTS = 32;
export const MAX_CODE_LENS_PAYLOAD_CHARS = 256 * 1024;
export const MAX_HIERARCHY_DATA_CHARS = 64 * 1024;

/** One position for each cursor. */
export const MAX_SELECTION_POSITIONS = 1000;
export const MAX_SELECTION_DEPTH = 256;
/** What one drag in the tree moves. */
export const MAX_FILE_OPERATION_ENTRIES = 1000;

/** Server ids, package ids and admission ids in progress records. */
export const MAX_PROGRESS_ID_CHARS = 256;
export const MAX_PROGRESS_DETAIL_CHARS = 2048;
