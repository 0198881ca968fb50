import { PLUGIN_DOCUMENT_BUFFER_LIMITS } from '#contracts/plugin-api/views/documents/limits.ts';

/**
 * The session's tabs without their texts (200 long paths take 100 KB), and the plugins' unsaved texts: one project's
 * share of their budget fits although JSON spells a control character in six bytes. A larger file is damaged.
 */
export const MAX_SESSION_BYTES = 16 * 1024 * 1024 + 2 * PLUGIN_DOCUMENT_BUFFER_LIMITS.recoveryBytesPerApplication;

/** An id and a digest. */
export const MAX_UNINSTALL_MARKER_BYTES = 1024;

/** More files than anybody picks one by one. */
export const MAX_PICKED_FILES = 1000;

/** The small documents beside the session hold a path and a few figures. */
export const MAX_META_BYTES = 1024 * 1024;

/** A draft that no session names any more is kept this long, in case the session itself was lost. */
export const ORPHANED_DRAFT_MS = 30 * 24 * 60 * 60 * 1000;

/** `git config` answers in milliseconds; on a hung network folder the project must open all the same. */
export const REPOSITORY_LOOKUP_MS = 3_000;
