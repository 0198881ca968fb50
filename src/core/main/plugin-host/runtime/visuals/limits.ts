import { PLUGIN_VISUAL_LIMITS } from '#contracts/plugin-api/views/visuals/limits.ts';

/** Each session is a process. */
export const VISUAL_SESSION_LIMITS = Object.freeze({
  maxInstances: PLUGIN_VISUAL_LIMITS.maxInstances,
  sessionsPerWindow: 12,
  sessionsPerApp: 32,
  modelBytes: PLUGIN_VISUAL_LIMITS.modelBytes,
  continuousEventsPerSecond: 60,
  /** More than a person's hands make, with the keys' repeat. */
  commitEventsPerSecond: 40,
  commitQueue: 64,
});

export const RATE_DRAIN_MS = 100;
export const MAX_USED_MARKERS = 128;
/** On a busy machine the browser alone takes ten seconds for a new process. A visual that failed stays failed. */
export const VISUAL_LOAD_TIMEOUT_MS = 30_000;
/** A page that has drawn no model for so long is looping, and its process is given back. */
export const PRESENTATION_TIMEOUT_MS = 20_000;
/** Each render is a process too, and holds its output in the host's memory. */
export const RENDERS_PER_PLUGIN = 2;
export const RENDERS_PER_APP = 4;
