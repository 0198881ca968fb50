/** What a provider package may ask for in its assets. The product's own providers need exactly these. */
export const TUNNEL_PROVIDER_LIMITS = Object.freeze({
  readinessChars: 8192,
  catalogItems: 256,
  queryTimeoutMs: 15_000,
  /** A saved connection has a few dozen fields, and lists of records in them. */
  projectionDepth: 4,
  projectionFields: 64,
});

export const TUNNEL_FILE_LIMITS = Object.freeze({
  /** A file of saved connections: 256 of them with 4 KiB each. */
  catalogBytes: 1024 * 1024,
  /** The largest key that a secret slot takes. */
  identityBytes: 48 * 1024,
});
/** How often a provider may ask its tool before it has to name the target. */
export const MAX_TUNNEL_QUERIES = 4;
/** Of a tool's output that a provider gets to see. */
export const MAX_TUNNEL_QUERY_OUTPUT = 256 * 1024;

/** A tunnel is one process and one open port. A consumer rarely has more than a handful of connections. */
export const TUNNEL_CAPACITY = Object.freeze({
  installation: 16,
  application: 64,
  /** Each of these may have a question open. */
  pendingInstallation: 4,
  pendingApplication: 16,
  /** Those that were never closed, above all with an unknown end. */
  terminalInstallation: 64,
  terminalApplication: 256,
});

/** From the request, the person's answer included, to the route. A server that is off takes TCP about as long. */
export const START_DEADLINE_MS = 120_000;
/** How long a plugin can still ask what became of a tunnel that it hasn't closed. */
export const TERMINAL_TUNNEL_MS = 5 * 60_000;

export const TUNNEL_WATCH = Object.freeze({ perTunnel: 16, timeoutMs: 30_000 });

export const TUNNEL_SOCKET_TIMINGS = Object.freeze({
  /** `lsof` takes 50 ms, on a machine with many open files a second. */
  ownershipTimeoutMs: 5000,
  stopGraceMs: 2000,
  killGraceMs: 2000,
  /** To this computer, so an answer comes at once or never. */
  connectTimeoutMs: 1000,
  probeIntervalMs: 25,
});
