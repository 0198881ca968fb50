/** Of more changes in a row it is said only that much changed: the window looks afresh then. */
export const MAX_LISTED_CHANGES = 500;

/** The system tells of one change of branches in several batches, which follow each other this closely. */
export const BURST_PAUSE_MS = 500;

/** Programs write a file in several steps; they count as one change. */
export const DOCUMENT_SETTLE_MS = 50;

/** A window follows a file only once it shows it, which takes some seconds for a large one. */
export const DOCUMENT_OPENING_MS = 10_000;

/** A change is told at the latest after this time, also while the file is still being written. */
export const DOCUMENT_UNSEEN_MS = 1000;

/**
 * Every change has the window read the whole file again, 100 MB in about two seconds. A log that grows all the time must
 * not keep it busy.
 */
export const REREAD_BYTES_PER_MS = 10_000;

/** Copying a tree or changing branches makes many folders, which are followed together. */
export const FOLDER_RENEWAL_MS = 1000;

/** It waits for a pause in the changes, but no longer than this. */
export const FOLDER_RENEWAL_WAIT_MS = 4000;

/** Following a folder anew takes at most this small a part of the time, however often folders come. */
export const FOLDER_RENEWAL_FACTOR = 10;

/** A folder that is replaced by another one is gone for a moment. */
export const FOLDER_SETTLE_MS = 100;

/** Other editors save by removing a file and creating it again. */
export const DOCUMENT_ABSENCE_MS = 200;

/** How often a document's folder that is gone, after a change of branches perhaps, is looked for again. */
export const LOST_FOLDER_RETRY_MS = 2000;

/** Trees of thousands of files that programs write for themselves. */
export const UNWATCHED_BELOW_FOLDERS = ['**/.git/objects/**', '**/node_modules/*/**'];
