/** The bounds and names of visuals: pages of a plugin's package that draw in an isolated session. */

const MIB = 1024 * 1024;

export const PLUGIN_VISUAL_LIMITS = Object.freeze({
  /** Declared by one plugin. */
  visuals: 16,
  /** Of one visual. Each is a process. */
  maxInstances: 8,
  /** Entries of one contract. */
  resourceSlots: 16,
  events: 64,
  renderOperations: 16,
  slotMediaTypes: 8,
  /** These three bound a model, an event and the input of a render. The root is at depth 0. */
  modelDepth: 32,
  modelNodes: 100_000,
  modelBytes: MIB,
  labelLength: 512,
  maxRevision: 2 ** 48,
  resourceBytes: 32 * MIB,
  renderBytes: 32 * MIB,
  renderPixels: 32 * MIB,
  renderDeadlineMs: 30_000,
  /** One piece of a render on its way into a resource. */
  chunkBytes: 256 * 1024,
});

export const RASTER_MEDIA_TYPES: readonly string[] = Object.freeze(['image/png', 'image/jpeg', 'image/webp']);
export const PLUGIN_VISUAL_RENDER_MEDIA_TYPES: readonly string[] = Object.freeze([
  ...RASTER_MEDIA_TYPES,
  'image/svg+xml',
  'application/pdf',
]);

export const PLUGIN_VISUAL_LATENCY_CLASSES = Object.freeze(['continuous', 'menu', 'commit'] as const);
export type PluginVisualLatencyClass = (typeof PLUGIN_VISUAL_LATENCY_CLASSES)[number];

/** What only the page's bridge may write. A message of the page that has one at its top level is forged. */
export const PLUGIN_VISUAL_BRIDGE_FIELDS: readonly string[] = Object.freeze([
  'nonce',
  'sessionId',
  'generation',
  'viewId',
  'viewKey',
  'marker',
]);
