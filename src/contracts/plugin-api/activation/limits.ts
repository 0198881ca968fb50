/** Room for an event for each command, panel and service that a manifest can declare. */
export const MAX_PLUGIN_ACTIVATION_EVENTS = 512;

export const PLUGIN_ACTIVATION_GRAPH_LIMITS = Object.freeze({
  /** Plugins in one catalogue, and so in one plan. */
  manifests: 256,
});

export const PLUGIN_ACTIVATION_DEADLINES = Object.freeze({
  /** Until a worker says that it is ready; a container's process alone may take 15 s on a busy machine. */
  readyMs: 20_000,
  /** For one whole activation, the first publication of a large package included. */
  activateMs: 60_000,
  /** For one demand, with the providers that must start first. */
  planMs: 120_000,
});
