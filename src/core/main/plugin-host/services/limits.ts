import { PLUGIN_REF_POLICY } from '#contracts/plugin-api/contracts/ref-policy.ts';

/** Host services start programs and hold sockets, so few run at once, and fewer that nobody waits for or that write. */
export const HOST_SERVICE_CALL_FLIGHT_LIMITS = Object.freeze({
  application: 16,
  installation: 4,
  backgroundApplication: 4,
  backgroundInstallation: 2,
  effectApplication: 4,
  effectInstallation: 1,
  queuedApplication: 128,
  queuedInstallation: 32,
});

/** Background calls on a machine of each runtime profile: a small one keeps its room for what a person waits for. */
export const HOST_SERVICE_BACKGROUND_CEILINGS = Object.freeze({
  compact: { serviceApplicationBackground: 2, serviceBackground: 1 },
  balanced: { serviceApplicationBackground: 4, serviceBackground: 2 },
  large: { serviceApplicationBackground: 4, serviceBackground: 2 },
});

/** Of a descriptor in a product package, which is parsed anew at every call. */
export const PRODUCT_HOST_SOURCE_PARSE_LIMITS = Object.freeze({
  maxBytes: 256 * 1024,
  maxDepth: 32,
  maxTokens: 65_536,
  maxValues: 32_768,
});

/** With the start of a process on a busy machine. */
export const HOST_CODEC_DEADLINE_MS = 15_000;

/** Below the size of one read, so that a credential lies in a single buffer, which can be overwritten. */
export const MAX_CREDENTIAL_FILE_BYTES = 128 * 1024;

/** Of a usage probe, by program or by request. */
export const USAGE_LIMITS = Object.freeze({ timeoutMs: 15_000, captureBytes: 4 * 1024 * 1024, argv: 16 });

export interface HostServiceEffectLimits {
  readonly recordsPerApplication: number;
  readonly bytesPerApplication: number;
  readonly recordsPerInstallation: number;
  readonly bytesPerInstallation: number;
  /** Of a record with its answer. Of a longer answer only its status is kept, and that it was longer. */
  readonly bytesPerRecord: number;
  readonly retentionMs: number;
}

/** The journal is written whole, in the host's own loop, three times for each effect. */
export const HOST_SERVICE_EFFECT_LIMITS: HostServiceEffectLimits = Object.freeze({
  recordsPerApplication: 512,
  bytesPerApplication: 1024 * 1024,
  recordsPerInstallation: 128,
  bytesPerInstallation: 256 * 1024,
  bytesPerRecord: 16 * 1024,
  /** As long as a plugin may retry and still get the first answer, unless newer effects need the room. */
  retentionMs: 7 * 24 * 60 * 60 * 1000,
});

/** Room for the results of effects that began while the journal still had place. */
export const MAX_HOST_SERVICE_EFFECTS_BYTES = 16 * 1024 * 1024;

/** Of documents that plugins of one window hand each other. */
export const DOCUMENT_CHILD_CAPACITY = PLUGIN_REF_POLICY.DocumentRef.capacity.application ?? 0;
