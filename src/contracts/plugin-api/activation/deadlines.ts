/** The ceilings of one plugin's start. A caller's own deadline may narrow them. */
export const PLUGIN_ACTIVATION_DEADLINES = Object.freeze({
  /** Covers the start of a container on a busy machine, which alone may take 15 seconds. */
  activateMs: 30_000,
  readyMs: 15_000,
});
