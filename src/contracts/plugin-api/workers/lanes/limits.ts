const KIB = 1024;
const MIB = 1024 * KIB;

/** Grants are ceilings on what may be in flight, not memory that is taken. */
export const PLUGIN_LANE_LIMITS = Object.freeze({
  /** The largest grant of one direction: it carries the longest text of a worker value in any script. */
  dataBytes: 64 * MIB,
  minimumGrantBytes: 512 * KIB,
  /** The pool that grants are cut from when no runtime profile names another. */
  applicationBytes: 4096 * MIB,
  /** The largest count in one credit, and the most unconsumed data messages that a host end holds. */
  dataMessages: 256,
  /** Open invocations of one session. */
  queuedMessages: 1024,
  /** Terminals reserved in one direction, and so the most broker calls in flight. */
  reserveSlots: 64,
  /** Ended or cancelled calls that an end remembers, since a cancel may overtake its call. */
  tombstones: 512,
  controlFrameBytes: 16 * KIB,
  /** The meter's two buckets hold a cancel for every call in flight several times over. */
  controlFrames: 512,
  controlBytes: 512 * KIB,
  controlFramesPerSecond: 256,
  controlBytesPerSecond: 256 * KIB,
  deactivateDeadlineMs: 10_000,
});

export const PLUGIN_LANE_CODES = Object.freeze({
  queueExhausted: 'plugin_lane_queue_exhausted',
  /** The only fault that a worker may report. */
  brokerResultRefused: 'plugin_lane_broker_result_refused',
} as const);

/** The key of the answer to "init", which has no request id. It is no identifier, so no request can have it. */
export const PLUGIN_LANE_INIT_KEY = '#init';

/** "settled": the call's answer was on its way already, and stands. */
export const PLUGIN_LANE_CANCEL_OUTCOMES = Object.freeze(['cancelled', 'settled'] as const);
export type PluginLaneCancelOutcome = (typeof PLUGIN_LANE_CANCEL_OUTCOMES)[number];

export const PLUGIN_LANE_LIFECYCLE_STAGES = Object.freeze(['fence', 'deactivate'] as const);
export const PLUGIN_LANE_LIFECYCLE_OUTCOMES = Object.freeze(['ok', 'failed', 'timeout'] as const);
/** Why a stage did not end "ok". */
export const LIFECYCLE_CODES = Object.freeze([
  'plugin_fence_failed',
  'plugin_deactivate_failed',
  'plugin_deactivate_timeout',
] as const);
