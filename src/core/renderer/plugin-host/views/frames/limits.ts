export const PLUGIN_VIEW_FRAME_LIMITS = Object.freeze({
  /** Room for two drawings of the largest sensible view. A plugin that is further ahead doesn't wait for the window. */
  maxPendingOpsPerView: 400_000,
  /** A guard beside `frameMs`, for a clock that stands still. */
  opsPerFrame: 32_768,
  opsPerSlice: 256,
  /** Leaves the frame time for layout and input. */
  frameMs: 10,
  hiddenOpsPerTick: 4096,
  hiddenTickMs: 250,
  /** A covered window may get no frames and still count as visible. */
  stalledFrameMs: 200,
});
export type PluginViewFrameLimits = Readonly<Record<keyof typeof PLUGIN_VIEW_FRAME_LIMITS, number>>;

/** Every so many slices one goes to the view that has waited longest in the background. */
export const FOREGROUND_SLICES = 4;
