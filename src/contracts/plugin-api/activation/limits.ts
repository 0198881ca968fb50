/** Room for an event for each command, panel and service that a manifest can declare. */
export const MAX_PLUGIN_ACTIVATION_EVENTS = 512;

export const PLUGIN_ACTIVATION_GRAPH_LIMITS = Object.freeze({
  /** Plugins in one catalogue, and so in one plan. */
  manifests: 256,
});
