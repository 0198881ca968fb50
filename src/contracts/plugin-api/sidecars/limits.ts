export const PLUGIN_SIDECAR_LIMITS = Object.freeze({
  /** Of one manifest. */
  sidecars: 16,
  /** Of one sidecar. */
  operations: 64,
  readCalls: 256,
  /** One line of a framed sidecar's output, which the host parses in one go. */
  frameBytes: 1024 * 1024,
  /** So many unexpected exits within the window, and the sidecar is not started again. */
  restartBurst: 5,
  restartWindowMs: 60_000,
});

export const PLUGIN_SIDECAR_CALL_LIMITS = Object.freeze({
  slots: 16,
  subpathLength: 256,
  recoverySecrets: 8,
  liveSinks: 256,
});

/** A resource's content travels inside the request, which has room for a key or a certificate but not for data. */
export const PLUGIN_SIDECAR_RESOURCE_SLOT_MAX_BYTES = 256 * 1024;

export const PLUGIN_SIDECAR_CLASSIFICATION_LIMITS = Object.freeze({
  positions: 128,
  pointerLength: 256,
  sensitivePerOperation: 8,
});

/** Bounds of a declared transfer. The times are also those of one that declares none. */
export const PLUGIN_SIDECAR_DECLARED_TRANSFER_LIMITS = Object.freeze({
  maxBytes: 1024 ** 4,
  idleTimeoutMs: 5 * 60_000,
  totalTimeoutMs: 24 * 60 * 60_000,
});
