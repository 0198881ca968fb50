/** A few for each plugin that offers any. */
export const MAX_EXTENSION_POINTS = 256;

/** A payload comes from a manifest, and is no deeper than one. */
export const PAYLOAD_WALK = Object.freeze({ depth: 64, nodes: 16_384, keys: 256 });
