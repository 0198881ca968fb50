/** What the ends of the lanes say to each other and to their consumers. No plugin code writes or reads these. */
import { isBoolean, isErrorText, isIdentifier } from '../argument-primitives/primitives.ts';
import { having, oneOf, optional, wholeNumber } from '../argument-primitives/shapes.ts';
import {
  LIFECYCLE_CODES,
  PLUGIN_LANE_CANCEL_OUTCOMES,
  PLUGIN_LANE_CODES,
  PLUGIN_LANE_LIFECYCLE_OUTCOMES,
  PLUGIN_LANE_LIFECYCLE_STAGES,
  PLUGIN_LANE_LIMITS,
} from '../lanes/limits.ts';
import { fromHost, fromWorker, message } from './row.ts';

/** What became of a person's decision on a hunk. "deferred": it was not delivered, or not acted on yet. */
export const PLUGIN_INLINE_DIFF_OUTCOMES = Object.freeze([
  'applied',
  'discarded',
  'stale',
  'failed',
  'deferred',
] as const);
export const isPluginInlineDiffOutcome = oneOf(...PLUGIN_INLINE_DIFF_OUTCOMES);

const control = { lane: 'control' } as const;
const logical = { lane: null };

const requestId = isIdentifier;
const isRequest = message({ requestId });
const isHeartbeat = message({ seq: wholeNumber(1) });
const isCancelAck = message({ requestId, outcome: oneOf(...PLUGIN_LANE_CANCEL_OUTCOMES) });
const viewEventOutcome = { requestId, inlineDiffOutcome: optional(isPluginInlineDiffOutcome) };

const isLifecycleAck = having(
  message({
    requestId,
    stage: oneOf(...PLUGIN_LANE_LIFECYCLE_STAGES),
    outcome: oneOf(...PLUGIN_LANE_LIFECYCLE_OUTCOMES),
    code: optional(oneOf(...LIFECYCLE_CODES)),
  }),
  ({ outcome, code }) => (outcome === 'ok') === (code === undefined),
);

export const workerHousekeeping = {
  'lane-credit': fromWorker(message({ messages: wholeNumber(1, PLUGIN_LANE_LIMITS.dataMessages) })),
  'lane-fault': fromWorker(message({ code: oneOf(PLUGIN_LANE_CODES.brokerResultRefused) }), control),
  'broker-cancel': fromWorker(isRequest, control),
  'cancel-ack': fromWorker(isCancelAck, control),
  'heartbeat-ack': fromWorker(isHeartbeat, control),
  'view-event-ack': fromWorker(message({ ...viewEventOutcome, ok: isBoolean }), control),
  'lifecycle-ack': fromWorker(isLifecycleAck, control),
  'deactivate-progress': fromWorker(isRequest, control),
};

export const hostHousekeeping = {
  heartbeat: fromHost(isHeartbeat, control),
  'broker-cancel-ack': fromHost(isCancelAck, control),
  'lifecycle-fence': fromHost(isRequest, control),
  'lifecycle-deactivate': fromHost(
    message({ requestId, reasonCode: oneOf('deactivate'), deadlineMs: wholeNumber(1) }),
    control,
  ),
};

export const logicalMessages = {
  deactivate: fromHost(isRequest, logical),
  deactivated: fromWorker(isRequest, logical),
  'deactivation-failed': fromWorker(message({ requestId, error: isErrorText }), logical),
  // Without `ok` it is the lane's own word that the event never reached the worker.
  'view-event-result': fromWorker(message({ ...viewEventOutcome, ok: optional(isBoolean) }), logical),
};
