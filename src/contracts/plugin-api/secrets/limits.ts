import { PLUGIN_HTTP_SCOPE_LIMITS } from '../http/limits.ts';

const KIB = 1024;
const MIB = 1024 * KIB;

/** What plugins may make the host and the window keep for them out of their own sight. Sizes are UTF-8 bytes. */
export const PLUGIN_SENSITIVE_REF_LIMITS = Object.freeze({
  secret: Object.freeze({ recordIdBytes: 128 }),
  sensitiveText: Object.freeze({
    textBytes: 64 * KIB,
    refsPerGeneration: 4096,
    bytesPerGeneration: 8 * MIB,
    refsPerApplication: 16_384,
    bytesPerApplication: 32 * MIB,
    projectionsPerNode: 1024,
  }),
  captured: Object.freeze({
    perCall: 4,
    declarationsPerScope: PLUGIN_HTTP_SCOPE_LIMITS.responseCaptures,
    leafBytes: PLUGIN_HTTP_SCOPE_LIMITS.captureBytes,
    refsPerInstallation: 32,
    bytesPerInstallation: 256 * KIB,
    refsPerApplication: 256,
    bytesPerApplication: 2 * MIB,
    /** Time to store a token or use it in the next request, and no more. */
    lifetimeMs: 5 * 60_000,
  }),
  httpTransfer: Object.freeze({
    /** The byte cap of a download that becomes a resource. */
    minBytes: 1,
    maxBytes: 256 * MIB,
    perGeneration: 16,
    perApplication: 64,
    httpSlotsPerGeneration: 32,
    httpSlotsPerApplication: 128,
    claimMs: 10 * 60_000,
  }),
});

/** Half of what the secrets store takes: the host adds the plugin's namespace. */
export const MAX_PLUGIN_SECRET_KEY_LENGTH = 256;
export const MAX_ENVIRONMENT_SECRETS = 16;

/** Slots of one binding map, and elements of one item or member list. */
export const PLUGIN_SECRET_BINDING_SLOTS_MAX = PLUGIN_HTTP_SCOPE_LIMITS.requestSecretSlots;
export const PLUGIN_SECRET_BINDING_ITEMS_MAX = PLUGIN_HTTP_SCOPE_LIMITS.placementItems;
export const PLUGIN_SECRET_BINDING_ITEM_INDEX_MAX = 1023;
