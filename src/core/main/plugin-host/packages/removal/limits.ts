import { MAX_SECRETS_FILE_BYTES } from '../../../settings/secrets/limits.ts';
import { MAX_SESSION_BYTES } from '../../../workspace/store/limits.ts';

export const PLUGIN_UNINSTALL_RETENTION_LIMITS = Object.freeze({
  /** All that removed plugins left behind, together. */
  quotaBytes: 2 * 1024 ** 3,
});

/** A measurement holds the host: this many entries take about a second. */
export const MEASURE_ENTRIES = 200_000;

/** Far more projects than anyone opens. */
export const MAX_WORKSPACE_ENTRIES = 4096;

export const MAX_SECRET_IMAGE_ENTRIES = 10_000;
export const MAX_SECRET_IMAGE_BYTES = MAX_SECRETS_FILE_BYTES;

/** The application's recovery budget, spent on the smallest slots. */
export const MAX_BUFFER_IMAGE_ENTRIES = 32_768;
export const MAX_BUFFER_IMAGE_BYTES = MAX_SESSION_BYTES;

export const ACL_TIMEOUT_MS = 5000;
export const ACL_OUTPUT_BYTES = 4096;
