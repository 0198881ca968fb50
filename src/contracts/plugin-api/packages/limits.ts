/** The bounds of a package's files and of the lists that name them. */

export const MAX_ARTIFACT_PATH = 512;

/** One read of one file of a package; a sidecar's program is the largest. */
export const MAX_PLUGIN_FILE_READ = 64 * 1024 * 1024;

/** Declared, and so running at once: each is a thread of its own. */
export const MAX_PLUGIN_WORKER_ENTRIES = 8;

export const MAX_PLUGIN_ASSET_IDS = 256;

/** Paths in each list of "build". */
export const MAX_PLUGIN_BUILD_PATHS = 2048;

/** Paths in "readPaths", and in "writePaths". */
export const MAX_PLUGIN_HOME_PATHS = 64;

export const MAX_PLUGIN_PRIVATE_HTTP_TARGETS = 32;

export const PLUGIN_ASSET_TEXT_LIMITS = Object.freeze({
  /** One text asset or feature module. */
  maxBytes: 8 * 1024 * 1024,
  /** A page of such a text is a small answer even when every character takes three bytes. */
  pageChars: 128 * 1024,
});

/** A plugin's icons in the activity bars, and the views that it may have open. */
export const MAX_PLUGIN_VIEWS = 32;
