/** What the two ends of a session's lanes post to each other. */
import {
  hasOnlyDataMembers,
  hasOnlyKeys,
  isRecord,
  isWholeNumber,
} from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { either, oneOf, shape, type Tested } from '#contracts/plugin-api/workers/argument-primitives/shapes.ts';
import {
  isPluginContainerCode,
  isPluginContainerComputeName as name,
  isPluginContainerErrorText as error,
  isPluginContainerId,
} from '#contracts/plugin-api/workers/container.ts';
import { pluginLaneOf } from '#contracts/plugin-api/workers/lanes/calls.ts';
import { isPluginLaneGrant } from '#contracts/plugin-api/workers/lanes/grants.ts';
import { PLUGIN_LANE_LIMITS } from '#contracts/plugin-api/workers/lanes/limits.ts';
import { measurePluginContainerWire } from '#contracts/plugin-api/workers/lanes/measure.ts';
import { PLUGIN_WORKER_PROTOCOL_VERSION as protocol } from '#contracts/plugin-api/workers/limits.ts';
import type { PluginLane, PluginLaneSide } from '#contracts/plugin-api/workers/messages/row.ts';
import type { PluginWireMessage } from './ports.ts';

/**
 * The first frame on each lane. Only the host's bind of the data lane carries a `grant`.
 */
export interface PluginLaneBindFrame {
  readonly frame: 'lane-bind';
  readonly lane: PluginLane;
  readonly sessionId: string;
  readonly grant?: number;
}

export interface PluginLaneWireFrame {
  readonly frame: 'wire';
  readonly message: PluginWireMessage;
}

/**
 * Credit may ride along with control messages, which saves a frame of its own on the data lane.
 */
export interface PluginLaneControlBatch {
  readonly frame: 'control-batch';
  readonly messages: readonly PluginWireMessage[];
  readonly credit?: number;
}

/**
 * Zero is no credit: a frame that gives nothing back is refused, and so is one that gives back
 * more than `dataMessages` at once.
 */
export function isCredit(value: unknown): value is number {
  return isWholeNumber(value, 1, PLUGIN_LANE_LIMITS.dataMessages);
}

const isCreditFrame = shape({ frame: oneOf('credit'), messages: isCredit });
const isComputeOrder = shape({ frame: oneOf('compute-start', 'compute-stop'), name });
const isTerminate = shape({ frame: oneOf('terminate') });
const isFault = shape({ frame: oneOf('fault'), code: isPluginContainerCode, error });
const isLoaderReport = either(
  shape({ frame: oneOf('compute-ready'), name }),
  shape({ frame: oneOf('compute-failed', 'compute-gone'), name, error }),
  shape({ frame: oneOf('worker-error'), error }),
);

type SharedFrame = PluginLaneBindFrame | PluginLaneWireFrame | PluginLaneControlBatch | Tested<typeof isCreditFrame>;
export type PluginComputeFrame = Tested<typeof isComputeOrder>;
/** What a loader says for itself, and not for its worker. */
export type PluginLoaderOwnFrame = Tested<typeof isLoaderReport> | Tested<typeof isFault>;
export type PluginContainerHostFrame = SharedFrame | PluginComputeFrame | Tested<typeof isTerminate>;
export type PluginContainerLoaderFrame = SharedFrame | PluginLoaderOwnFrame;

/**
 * What a loader may receive on this lane. Credit and compute orders belong to the data lane,
 * batches and `terminate` to the control lane; the same frame on the other lane is invalid.
 */
export function isPluginContainerHostFrame(lane: PluginLane, value: unknown): value is PluginContainerHostFrame {
  if (isLaneWire(value, lane, 'host') || isLaneBind(value, lane, lane === 'data')) return true;
  if (lane === 'data') return isCreditFrame(value) || isComputeOrder(value);
  return isPluginLaneControlBatch(value, 'host') || isTerminate(value);
}

/**
 * The opposite direction. A loader's bind is checked without a grant on both lanes, since the host
 * alone grants. Its compute reports travel with the data and its faults with the control messages.
 */
export function isPluginContainerLoaderFrame(lane: PluginLane, value: unknown): value is PluginContainerLoaderFrame {
  if (isLaneWire(value, lane, 'worker') || isLaneBind(value, lane, false)) return true;
  if (lane === 'data') return isCreditFrame(value) || isLoaderReport(value);
  return isPluginLaneControlBatch(value, 'worker') || isFault(value);
}

export function isLaneBind(value: unknown, lane: PluginLane, grant: boolean): boolean {
  return (
    isFrame(value, 'lane-bind', grant ? ['frame', 'lane', 'sessionId', 'grant'] : ['frame', 'lane', 'sessionId']) &&
    value['lane'] === lane &&
    isPluginContainerId(value['sessionId']) &&
    (!grant || isPluginLaneGrant(value['grant']))
  );
}

/**
 * Looks only at the message's type and lane. Its session and its contents are left to whoever
 * unwraps it.
 */
export function isLaneWire(value: unknown, lane: PluginLane, side: PluginLaneSide): boolean {
  return isFrame(value, 'wire', ['frame', 'message']) && travelsOn(lane, side, value['message']);
}

/**
 * Checks from cheap to costly: the form of the record, then the number of messages, then the
 * measured size, and last the lane of each message. One bad message refuses the whole batch.
 */
export function isPluginLaneControlBatch(value: unknown, side: PluginLaneSide): boolean {
  if (!isRecord(value) || !hasOnlyDataMembers(value)) return false;
  if (!isFrame(value, 'control-batch', ['frame', 'credit', 'messages'])) return false;
  const { credit, messages } = value;
  if (!Array.isArray(messages) || messages.length > PLUGIN_LANE_LIMITS.controlFrames) return false;
  // A batch with credit may have no messages, and one without credit needs at least one. The test
  // asks for the key and not the value, so `credit: undefined` is refused and doesn't pass as
  // absent.
  if (Object.hasOwn(value, 'credit') ? !isCredit(credit) : messages.length === 0) return false;
  return (
    controlBatchBytes(isCredit(credit) ? credit : 0, messages) <= PLUGIN_LANE_LIMITS.controlFrameBytes &&
    Array.from(messages).every((message) => travelsOn('control', side, message))
  );
}

/** What a batch counts against the ceiling of a control frame; infinite for one that can't travel. */
export function controlBatchBytes(credit: number, messages: readonly unknown[]): number {
  // Measures a message of type `control-batch` with the protocol version, and not the frame as
  // posted. Credit of 0 is left out and so costs nothing. Both the sender's batching and the
  // receiver's check use this measure, so they agree on what fits.
  return plainWireBytes({ protocol, type: 'control-batch', ...(credit > 0 && { credit }), messages }) ?? Infinity;
}

/** The size of a value that can be measured and carries nothing to transfer, else null. */
export function plainWireBytes(value: unknown): number | null {
  // Null is not the same as 0 bytes: callers turn it into infinity, so that such a value never
  // fits a batch.
  const { ok, bytes, transfer } = measurePluginContainerWire(value);
  return ok && transfer.length === 0 ? bytes : null;
}

function isFrame(value: unknown, kind: string, keys: readonly string[]): value is Readonly<Record<string, unknown>> {
  return isRecord(value) && value['frame'] === kind && hasOnlyKeys(value, keys);
}

/**
 * The type and the sending side fix the lane, so a known message on the wrong lane fails just as
 * an unknown one does.
 */
function travelsOn(lane: PluginLane, side: PluginLaneSide, message: unknown): boolean {
  return isRecord(message) && pluginLaneOf(side, message['type']) === lane;
}
