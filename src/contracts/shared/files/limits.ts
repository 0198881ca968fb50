/** The largest text file read or written, in bytes, and the longest decoded text, in UTF-16 units. */
export const MAX_TEXT_FILE_BYTES = 256 * 1024 * 1024;

/** The largest binary file read or written whole. */
export const MAX_BINARY_FILE_BYTES = 96 * 1024 * 1024;

/** A portable path fits every system's path limit together with a long root. */
export const MAX_PORTABLE_PATH_BYTES = 1024;

/** The longest entry name that ext4, APFS and NTFS all take. */
export const MAX_PORTABLE_COMPONENT_BYTES = 255;

/** Deeper trees come only from a mistake or an attack. */
export const MAX_PORTABLE_COMPONENTS = 64;

/** Folders that one window follows. Each may hold a whole project. */
export const MAX_WATCHED_FOLDERS = 64;

/** Open documents that one window follows; far more than a person opens. */
export const MAX_WATCHED_DOCUMENTS = 2000;
