const KIB = 1024;

/** The file names a port and a token. */
export const DISCOVERY_MAX_BYTES = 16 * KIB;
/** The ports that a service may announce when no contract narrows them. */
export const PORT_FROM = 1024;
export const PORT_TO = 65_535;
/** Below what a plugin's worker may be sent. */
export const RESPONSE_MAX_BYTES = 4 * KIB * KIB;
export const MAX_PROSE_CHARS = 4096;

/** Each is a request that may change something, and that nobody else may take for finished. */
export const HOST_SERVICE_EFFECT_FLIGHT_LIMITS = Object.freeze({ application: 16, installation: 4 });
