import { PLUGIN_SENSITIVE_REF_LIMITS } from '#contracts/plugin-api/secrets/limits.ts';

const KIB = 1024;
const MIB = 1024 * KIB;
const SECOND_MS = 1000;
const MINUTE_MS = 60 * SECOND_MS;

/** In the person's data: the unfinished files of all downloads. */
export const HTTP_TRANSFER_JOURNAL_FILENAME = 'plugin-http-transfers.json';

/** Of an answer that a plugin gets as one text. */
export const MAX_HTTP_BODY = 8 * MIB;

export const PLUGIN_HTTP_DEADLINES = Object.freeze({
  unlessGivenMs: 20 * SECOND_MS,
  requestMs: MINUTE_MS,
  /** An agent may think for long. */
  managedRuntimeMs: 60 * MINUTE_MS,
  /** Of a stream, as long as it goes on answering. */
  streamMs: 60 * MINUTE_MS,
  /** A stream that was refused has only the reason left to tell. */
  refusedStreamMs: MINUTE_MS,
});

/** One piece of a stream's text. The smallest lane of a session carries many of them. */
export const HTTP_STREAM_PIECE_LENGTH = 32 * KIB;

/** What a plugin is told of an answer's headers. */
export const REPORTED_HEADER_LIMITS = Object.freeze({
  entries: 64,
  nameLength: 128,
  valueLength: 8192,
  totalLength: 64 * KIB,
  cookies: 32,
  cookieNameLength: 128,
  cookieAttributeLength: 256,
});

/** Deeper JSON is nobody's login answer. */
export const CAPTURED_JSON_DEPTH = 64;

const { claimMs, perGeneration, perApplication } = PLUGIN_SENSITIVE_REF_LIMITS.httpTransfer;
export interface PluginHttpTransferLimits {
  readonly perGeneration: number;
  readonly perApplication: number;
  /** The life of a download that nobody starts, and of a result that nobody claims. */
  readonly claimMs: number;
  /** How long the outcome of a download can be read. */
  readonly recoveryMs: number;
}
export const PLUGIN_HTTP_TRANSFER_LIMITS: PluginHttpTransferLimits = Object.freeze({
  perGeneration,
  perApplication,
  claimMs,
  recoveryMs: 10 * MINUTE_MS,
});

/** Less than the deadline of the call that waits. */
export const HTTP_TRANSFER_WATCH_MS = 60 * SECOND_MS;

export const HTTP_TRANSFER_DEFAULTS = Object.freeze({ idleTimeoutMs: 60 * SECOND_MS, totalTimeoutMs: 60 * MINUTE_MS });
/** A watcher hears of progress this often, not of every packet. */
export const HTTP_TRANSFER_PROGRESS_MS = 250;

export const MAX_ORIGIN_GRANTS_BYTES = 4 * MIB;
/** Of one plugin, scope and project. */
export const MAX_ORIGIN_GRANTS_PER_SCOPE = 256;
export const MAX_TRANSFER_JOURNAL_BYTES = 256 * MIB;
