const KIB = 1024;
const MIB = 1024 * KIB;

export const PLUGIN_DOCUMENT_SCHEMA_VERSION = 1;

/** Records of one stored session, open and retained together. */
export const MAX_PLUGIN_RECOVERY_RECORDS = 8192;
/** One bound for slots and recovery records: a language that could be declared but not stored would lose text. */
export const MAX_PLUGIN_DOCUMENT_LANGUAGE_LENGTH = 128;
export const MAX_PLUGIN_DOCUMENT_NAME_LENGTH = 256;

const RECOVERY_BYTES_PER_SESSION = 32 * MIB;

/** Budgets count the `maxBytes` that a slot reserves, not the text it holds: typing is never refused by a quota. */
export const PLUGIN_DOCUMENT_BUFFER_LIMITS = Object.freeze({
  languages: 32,
  /** So that the byte budget of a session never admits more buffers than the session may store. */
  minSlotBytes: RECOVERY_BYTES_PER_SESSION / MAX_PLUGIN_RECOVERY_RECORDS,
  maxSlotBytes: 4 * MIB,
  slotsPerTemplate: 8,
  buffersPerInstallation: 128,
  liveBytesPerInstallation: 64 * MIB,
  liveBytesPerApplication: 256 * MIB,
  recoveryBytesPerSession: RECOVERY_BYTES_PER_SESSION,
  recoveryBytesPerApplication: 128 * MIB,
  /** These four bound the text of one message from or to a plugin. */
  initializeTextBytes: MIB,
  readWholeBytes: MIB,
  readRangeBytes: 256 * KIB,
  replacementBytes: MIB,
  editsPerBatch: 1024,
  maxRevision: 2 ** 48,
});
