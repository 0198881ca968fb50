const KIB = 1024;
const MIB = 1024 * KIB;
const MINUTE_MS = 60_000;

/** Hashing one takes about a millisecond of the host's loop. */
export const SPOOL_CHUNK_BYTES = MIB;

/** Beside the ceilings of an installation and of the application, which are the spool's own rules. */
export const PLUGIN_RESOURCE_WINDOW_LIMITS = Object.freeze({ records: 1024, bytes: 2048 * MIB });

/** A longer text is read through a cursor. */
export const MAX_PLUGIN_RESOURCE_READ_TEXT_BYTES = 8 * MIB;

/** One piece of a cursor. With the escapes of ordinary text it fits the frame that ends a broker call. */
export const PLUGIN_TEXT_STREAM_CHUNK_BYTES = 28 * KIB;

/** The cursors of all plugins in one window. */
export const MAX_PLUGIN_TEXT_STREAMS_PER_OWNER = 128;

/** One answer of a text stream's read. */
export const PLUGIN_TEXT_STREAM_READ_BYTES = 256 * KIB;

/** Of one installation. The largest append takes 3 MiB. */
export const PLUGIN_TRANSFER_BUFFER_LIMITS = Object.freeze({ bytes: 32 * MIB, waiting: 1024 });

/** Of one plugin in one window. */
export const MAX_PLUGIN_TRANSFER_ROOTS = 32;
export const MAX_PLUGIN_PRODUCT_ROOTS = 64;

export const PLUGIN_TARGET_LIMITS = Object.freeze({
  picked: { perInstallationWindow: 128, application: 1024, lifetimeMs: 8 * 60 * MINUTE_MS },
  save: { perInstallationWindow: 32, application: 256, lifetimeMs: 60 * MINUTE_MS },
  location: { perInstallationWindow: 128, application: 1024, unadoptedMs: 10 * MINUTE_MS },
});
