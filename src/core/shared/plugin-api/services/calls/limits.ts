export const PLUGIN_SERVICE_EVENT_LIMITS = Object.freeze({
  /** Posted to one consumer and not acknowledged. */
  inFlight: 16,
  /** Waiting for one consumer, or from one provider. What comes on top is dropped. */
  queued: 512,
  /** Of their arguments together, as JSON: two events at their largest. */
  bytes: 16 * 1024 * 1024,
});

/** What one installation's keyed calls in one project are remembered by. */
export const SERVICE_IDEMPOTENCY_LIMITS = Object.freeze({
  /** Beyond them the oldest key is forgotten. */
  keys: 4096,
  /** Beyond them the oldest answers are, but not their keys: those calls are still not made again. */
  answerBytes: 8 * 1024 * 1024,
});

/** Functions of other plugins that one worker holds, each for a subscription. */
export const MAX_HOST_CALLBACKS = 1024;
