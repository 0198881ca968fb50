const MINUTE_MS = 60_000;
const MIB = 1024 * 1024;

/** A server without documents keeps its loaded project for this long. */
export const DEFAULT_IDLE_TIMEOUT_MS = 30 * MINUTE_MS;
/** Without it a server that can't start would be tried with every key. */
export const START_RETRY_DELAY_MS = 10_000;
/** Some servers load the whole project before they answer "initialize". */
export const INITIALIZE_TIMEOUT_MS = 2 * MINUTE_MS;
/** Once one server of a file has it, the others are waited for only this long; they still get it later. */
export const SLOW_SERVER_GRACE_MS = 2000;

/** A person reads the review of a workspace edit, and may be called away from it. */
export const APPLY_EDIT_TIMEOUT_MS = 30 * MINUTE_MS;
/** A command answers only after the edit that it asked for was reviewed. */
export const COMMAND_TIMEOUT_MS = APPLY_EDIT_TIMEOUT_MS + MINUTE_MS;
/** A file is not moved until its servers have answered or this has passed. */
export const FILE_OPERATION_TIMEOUT_MS = 5000;

/** The texts of a document that a server's edit may still be for, and what their changes took away in all. */
export const MAX_EARLIER_TEXTS = 1000;
export const MAX_EARLIER_UNITS = 8 * MIB;

/** Locations, symbols or hints of one answer. Lists of edits are never cut. */
export const MAX_RESULT_ENTRIES = 50_000;
/** Nobody reads further in one file; the rest shows once these are mended. */
export const MAX_DIAGNOSTICS_PER_FILE = 10_000;
/** The lists of one server that wait to be published. A server that sends more floods, and is ended. */
export const MAX_PENDING_DIAGNOSTIC_BYTES = 128 * MIB;
export const MAX_PENDING_DIAGNOSTIC_LISTS = 50_000;
export const DIAGNOSTICS_PER_SLICE = 128;
/** A server that gives a pull up because it is busy is asked again so often. */
export const MAX_PULL_ATTEMPTS = 3;
export const MAX_MORE_TRIGGER_CHARACTERS = 64;

/** Each filter of a server is tried on each renamed file. */
export const MAX_FILTERS = 64;
export const MAX_GLOB_CHARS = 1024;
/** What one review can still show. */
export const MAX_FILE_OPERATION_EDIT_FILES = 1000;
export const MAX_FILE_OPERATION_TEXT_EDITS = 20_000;

/** A server hears of changes on disk once they pause, and while they go on at least this often. */
export const WATCHED_FILES_QUIET_MS = 200;
export const WATCHED_FILES_WAIT_MS = 2000;
/** What a server that has registered nothing yet may still ask for. */
export const MAX_UNCLAIMED_CHANGES = 20_000;
/** The system keeps some 16,000 events for a program, of which one changed file makes several. */
export const FLOOD_OF_CHANGES = 1000;
export const MAX_WATCHED_PATTERNS = 1000;
export const MAX_OUTSIDE_WATCHES = 64;

/** These files are read on the host's loop. */
export const MAX_PACKAGE_JSON_BYTES = MIB;
export const ESLINT_SERVER_PACKAGE_JSON_LIMIT = 256 * 1024;
export const MAX_ESLINT_LOG_CHARS = 8192;
export const RUFF_PROBE_TIMEOUT_MS = 5000;
export const MAX_RUFF_VERSION_CHARS = 256;

/** The largest public schemas take a few MiB. A file's diagnostics wait for its schema, so the time is short. */
export const SCHEMA_CONTENT_LIMITS = { maxBytes: 8 * MIB, timeoutMs: 10_000 };
export const MAX_YAML_ASSOCIATIONS = 2000;

/** Tokens of one document, children included: some 20,000 paragraphs. */
export const MAX_MARKDOWN_TOKENS = 100_000;
/** A file travels as a list of numbers, four characters for each byte. */
export const MAX_MARKDOWN_FILE_BYTES = 2 * MIB;
export const MAX_MARKDOWN_FILES = 5000;
export const MAX_MARKDOWN_DIRECTORY_ENTRIES = 10_000;
/** One for each linked file of the open documents. */
export const MAX_MARKDOWN_WATCHERS = 4096;
export const MARKDOWN_PARSER_LIMITS = { maxOldGenerationSizeMb: 512 };

/** Rope analyses the whole module, which takes seconds for a large one. */
export const PYTHON_EXTRACTION_TIMEOUT_MS = 30_000;
export const PYTHON_EXTRACTION_INPUT_CHARS = 3 * 1024 * 1024;

/** A catalogue row only chooses a program's mode; what it works on comes through its protocol. */
export const LSP_STDIO_ARGV_LIMIT = 32;
export const ADAPTER_STDIO_ARGV_LIMIT = 32;

/** A cold server reads a project for many seconds before it finds anything. */
export const LENT_FINDINGS_TIMEOUT_MS = 60_000;
export const LENT_FINDINGS_QUIET_MS = 1_000;
/** Longer than a warm server needs for one file. */
export const LENT_FINDINGS_UNCHANGED_MS = 8_000;
