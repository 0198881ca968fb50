import type { PluginContainerCode } from '#contracts/plugin-api/workers/container.ts';
import type { PluginLaneGrants } from '#contracts/plugin-api/workers/lanes/grants.ts';
import { PLUGIN_LANE_CODES } from '#contracts/plugin-api/workers/lanes/limits.ts';
import type { PluginLaneIdentity } from '#contracts/plugin-api/workers/lanes/result-job.ts';
import type { Clock } from '../../../lifecycle/clock.ts';
import type { PluginLoaderOwnFrame } from '../frames.ts';
import type { PluginLivenessCode } from '../liveness.ts';
import type { PluginLanePorts, PluginWireMessage } from '../ports.ts';

/** Stands for one data message of the worker until its credit has gone back. */
export interface PluginDataReceipt {
  consumed: boolean;
}

/** What a data message was charged, so that the next hop needn't measure it again. */
export interface PluginWireFacts extends PluginLaneIdentity {
  readonly bytes: number;
  readonly transfers: number;
}

export interface PluginHostLaneEnds extends PluginLaneIdentity, PluginLanePorts {
  readonly grants: PluginLaneGrants;
  /** The system's unless given. */
  readonly clock?: Clock | undefined;
  /** The lanes don't close themselves: that is part of ending the session. */
  fail(code: PluginContainerCode, message: string): void;
  /**
   * A message of the worker, still to be checked, or one that the lanes make in its place. Only its data comes with
   * the other arguments; the answer `false` then keeps the receipt open until `consumeProjectedData`.
   */
  deliver(
    message: PluginWireMessage,
    physical?: boolean,
    receipt?: PluginDataReceipt,
    wire?: PluginWireFacts,
  ): boolean | void;
  /** Sees each control message of the worker first, and the acknowledgements of cancels that never left. */
  controlMessage?(message: PluginWireMessage): void;
  loaderFrame(frame: PluginLoaderOwnFrame): void;
  /** Called with every heartbeat's tick. */
  reconcile?(): void;
  liveness?(code: PluginLivenessCode, deadlineAt: number | null): void;
}

/** None of these runs when `send` throws. */
export interface PluginSendCallbacks {
  /** It has left the queue, posted or not. Not called when the lanes close. */
  readonly dispatched?: (() => void) | undefined;
  /** It has been posted. */
  readonly transferred?: (() => void) | undefined;
  /** It will never be posted: cancelled, retired, expired, too large, or the lanes closed. */
  readonly discarded?: (() => void) | undefined;
}

/** A message that the lanes have no room for. They stay open. */
export class PluginLaneExhaustedError extends Error {
  override readonly name = 'PluginLaneExhaustedError';
  readonly code = PLUGIN_LANE_CODES.queueExhausted;

  constructor(reason: string) {
    super(`${PLUGIN_LANE_CODES.queueExhausted}: ${reason}`);
  }
}
