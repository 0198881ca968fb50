/** A description names a few files. */
export const MAX_DESCRIPTION_BYTES = 1024 * 1024;
/** Far above any installer; a feed can't fill the disk. */
export const MAX_INSTALLER_BYTES = 4 * 1024 ** 3;
/** A slow line is waited for as long as anything comes. */
export const SILENCE_TIMEOUT_MS = 30_000;
/** Download services send on once or twice. */
export const MAX_REDIRECTS = 5;
/** A younger download may be that of another running application, or of an installer at work. */
export const KEPT_DOWNLOAD_MS = 24 * 60 * 60 * 1000;
