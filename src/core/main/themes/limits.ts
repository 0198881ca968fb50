/** A theme names some eighty colours. */
export const MAX_THEME_BYTES = 1024 * 1024;

/** More themes than a list shows at a glance many times over. */
export const MAX_USER_THEMES = 256;

/** A theme may bring a licence and pictures. */
export const THEME_ARCHIVE_LIMITS = {
  maxCompressedBytes: 16 * 1024 * 1024,
  maxEntries: 512,
  maxUncompressedBytes: 32 * 1024 * 1024,
};

/** An editor saves a theme in several steps. */
export const WATCH_DEBOUNCE_MS = 300;
