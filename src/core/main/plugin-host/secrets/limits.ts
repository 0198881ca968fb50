import { PLUGIN_SENSITIVE_REF_LIMITS } from '#contracts/plugin-api/secrets/limits.ts';
import { PLUGIN_SECRET_SLOT_LIMITS } from '#contracts/plugin-api/secrets/slots.ts';

/** Time to try a new credential against its server. */
export const PLUGIN_SECRET_REVERT_MS = 60_000;
export const MAX_REVERTS_PER_PLUGIN = 8;

/** No slot holds more. */
export const PLUGIN_SECRET_IMPORT_MAX_BYTES = PLUGIN_SECRET_SLOT_LIMITS.maxBytes;
/** Every value of the machine and of one project can have its ref. */
export const MAX_SECRET_REFS_PER_PLUGIN = 2 * PLUGIN_SECRET_SLOT_LIMITS.coordinatesPerInstallation;

export const HTTP_SLOTS_PER_GENERATION = PLUGIN_SENSITIVE_REF_LIMITS.httpTransfer.httpSlotsPerGeneration;
export const HTTP_SLOTS_PER_APPLICATION = PLUGIN_SENSITIVE_REF_LIMITS.httpTransfer.httpSlotsPerApplication;
/** One for each request in flight, and as many again for transfers and notebook servers. */
export const MAX_SECRET_LEASES_PER_PLUGIN = 2 * HTTP_SLOTS_PER_GENERATION;

export const PLUGIN_PRIVATE_FILE_LIMITS = Object.freeze({
  /** A key with its chain of certificates fits many times. */
  bytes: 1024 * 1024,
  liveFiles: 64,
  journalRows: 1024,
  nameLength: 64,
});
