/** Of one contract file, which any package may bring and which the host reads while it lists packages. */
export const SERVICE_WIRE_LIMITS = Object.freeze({
  bytes: 256 * 1024,
  /** Nesting of a schema as JSON text; a member of an object or a union costs two levels. */
  depth: 32,
  /** In all schemas together. */
  nodes: 4096,
  /** Of a value. It leaves room for the message around it below the depth that may cross to a worker. */
  valueHeight: 12,
  operations: 128,
  events: 32,
  errors: 64,
  handleKinds: 16,
  properties: 256,
  enumValues: 256,
  arrayItems: 100_000,
  /** The ceiling of a request, an answer or an event. */
  valueBytes: 8 * 1024 * 1024,
  /** The highest capacity that a leg may declare for a kind of ref. */
  refs: 1024,
  handleLifetimeMs: 24 * 60 * 60 * 1000,
});

/** The code is the message, so that callers can report it unchanged. */
export function refuseWire(code: `service_wire_${string}`): never {
  throw new TypeError(code);
}
