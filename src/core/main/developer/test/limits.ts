/** A batch runs its files a few at a time; this also bounds the live snapshots. */
export const MAX_PREPARED_TESTS = 32;
/** A start may first have to fetch a debug adapter, but redeems its token before that. */
export const PREPARED_TEST_TTL_MS = 5 * 60_000;
/** A process that was told to stop is forced well within this. */
export const TEST_EXIT_WAIT_MS = 10_000;
export const IDE_TEST_TIMEOUT_MS = 120_000;
export const MAX_IDE_TEST_RECEIPTS = 128;

// People write these files by hand.
export const MAX_TEST_PACKAGE_MANIFEST_BYTES = 1024 * 1024;
export const MAX_GO_MODULE_BYTES = 1024 * 1024;
export const MAX_TEST_DOCUMENT_BYTES = 512 * 1024;
export const MAX_GO_TEST_NAMES_PER_FILE = 512;

// Discovery ends also in a home folder.
export const MAX_DISCOVERY_ENTRIES = 200_000;
export const MAX_DISCOVERED_TEST_FILES = 10_000;

// A first start on a cold disk.
export const GO_TEST_PROBE_TIMEOUT_MS = 20_000;
export const PYTEST_PROBE_TIMEOUT_MS = 20_000;

/** Some thousand failures with their stacks. */
export const DEFAULT_REPORT_BYTES = 16 * 1024 * 1024;
export const PLAYWRIGHT_REPORT_BYTES = 2 * 1024 * 1024;
/** Every prepared test of two windows may wait for the one parser. */
export const TEST_REPORT_PARSER_LIMITS = { requests: 64, deadlineMs: 60_000, inputs: 4096 } as const;
export const XML_CAPTURE_LIMITS = { trx: { depth: 3, entries: 512 }, junit: { depth: 8, entries: 4096 } } as const;
export const MAX_REPORT_XML_DEPTH = 64;
/** A rubbish report ends its thread, not the host. */
export const PARSER_HEAP_MEGABYTES = 1024;

// Artifacts wait on disk until the window ends; a preview goes to it whole.
export const MAX_KEPT_ARTIFACTS = 256;
export const MAX_KEPT_ARTIFACT_BYTES = 512 * 1024 * 1024;
export const MAX_ARTIFACT_BYTES = 128 * 1024 * 1024;
export const MAX_ARTIFACT_PREVIEW_BYTES = 8 * 1024 * 1024;

export const MAX_COVERAGE_REPORT_BYTES = 32 * 1024 * 1024;
/** A line of a Go profile can name any number of lines. */
export const MAX_COVERAGE_LINE_VISITS = 20_000_000;
export const COVERAGE_IMPORT_DEADLINE_MS = 60_000;
export const COVERAGE_FILES_AT_ONCE = 16;
