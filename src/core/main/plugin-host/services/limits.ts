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

/** Of a descriptor in a product package, which is parsed anew at every call. */
export const PRODUCT_HOST_SOURCE_PARSE_LIMITS = Object.freeze({
  maxBytes: 256 * 1024,
  maxDepth: 32,
  maxTokens: 65_536,
  maxValues: 32_768,
});

export const HOST_CODEC_DEADLINE_MS = 5000;

/** Below the size of one read, so that a credential lies in a single buffer, which can be overwritten. */
export const MAX_CREDENTIAL_FILE_BYTES = 128 * 1024;

/** Of a usage probe, by program or by request. */
export const USAGE_LIMITS = Object.freeze({ timeoutMs: 15_000, captureBytes: 4 * 1024 * 1024, argv: 16 });
