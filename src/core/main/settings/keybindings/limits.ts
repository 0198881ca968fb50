/** Largest keymap file, alone or in an archive. Those of people who changed every key have some 100 KiB. */
export const MAX_KEYMAP_BYTES = 4 * 1024 * 1024;
/** Most rules of one keymap. */
export const MAX_KEYMAP_ITEMS = 10_000;

export const KEYMAP_ARCHIVE_LIMITS = {
  maxCompressedBytes: 64 * 1024 * 1024,
  maxEntries: 10_000,
  maxUncompressedBytes: 256 * 1024 * 1024,
} as const;

/** Profiles of an editor, or installed products with their versions. */
export const MAX_PROFILE_FOLDERS = 100;
export const MAX_LISTED_KEYMAPS = 100;

/** Keymaps are flat; nothing deeper than this is one. */
export const MAX_XML_DEPTH = 32;
