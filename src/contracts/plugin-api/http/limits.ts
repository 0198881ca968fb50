const SECOND_MS = 1000;
const MINUTE_MS = 60 * SECOND_MS;

export const PLUGIN_HTTP_SCOPE_LIMITS = Object.freeze({
  scopes: 16,
  /** These three count within one scope. */
  fixedOrigins: 32,
  requestSecretSlots: 16,
  responseCaptures: 8,
  /** The slots and the bindings to which one captured secret may go, each. */
  captureTargets: 16,
  /** A captured secret is a token. */
  captureBytes: 16 * 1024,
  packageRequestSecretSlots: 64,
  packageResponseCaptures: 32,
  pointerBytes: 1024,
  pointerDepth: 16,
  placementItems: 64,
  largeDownloadIdleMinMs: SECOND_MS,
  largeDownloadIdleMaxMs: 5 * MINUTE_MS,
  largeDownloadTotalMinMs: SECOND_MS,
  largeDownloadTotalMaxMs: 6 * 60 * MINUTE_MS,
});

/** Of the body, as UTF-8. It stands in the host's memory while it is sent. */
export const MAX_HTTP_REQUEST_BODY_BYTES = 8 * 1024 * 1024;

/** Every part is held in memory as base64 until the request has left. */
export const PLUGIN_HTTP_RESOURCE_PARTS_LIMITS = Object.freeze({ maxParts: 8 });

export const PLUGIN_HTTP_METHODS = Object.freeze(['GET', 'HEAD', 'POST', 'PUT', 'PATCH', 'DELETE', 'OPTIONS'] as const);

/** Headers that servers take for credentials, and so neither echo nor log. */
export const PLUGIN_HTTP_SECRET_HEADERS = Object.freeze([
  'authorization',
  'api-key',
  'private-token',
  'x-api-key',
  'x-auth-token',
  'x-goog-api-key',
  'x-vault-token',
] as const);

/** Open at once in one plugin generation, in the window as in the host. */
export const MAX_PLUGIN_HTTP_STREAMS = 16;
