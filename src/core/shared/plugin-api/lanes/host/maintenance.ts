/*
 * Keeps a host's lane in order between messages: it returns credit soon after traffic and on a
 * regular timer, and uses the same timer to send heartbeats. One heartbeat is outstanding at a
 * time, and its acknowledgement clears the way for the next. When it stays unanswered too long,
 * the liveness tracker decides whether to report suspicion or to end the worker, taking into
 * account the deadline of the host's calls in flight. After closing, neither the timer nor a
 * microtask already queued does further work.
 */
import { PLUGIN_CONTAINER_CODES } from '#contracts/plugin-api/workers/container.ts';
import { PLUGIN_LANE_LIMITS } from '#contracts/plugin-api/workers/lanes/limits.ts';
import type { PluginLaneIdentity } from '#contracts/plugin-api/workers/lanes/result-job.ts';
import { PLUGIN_WORKER_PROTOCOL_VERSION as protocol } from '#contracts/plugin-api/workers/limits.ts';
import { systemClock, type CancelTimer, type Clock } from '../../../lifecycle/clock.ts';
import type { PluginLaneControlBatches } from '../control-batches.ts';
import { stampPluginLaneEnvelope } from '../envelope.ts';
import { PLUGIN_HEARTBEAT_DEADLINE_MS, PLUGIN_HEARTBEAT_INTERVAL_MS } from '../limits.ts';
import { PLUGIN_LIVENESS_CODES, PluginLiveness, type PluginLivenessCode } from '../liveness.ts';
import type { PluginHostLaneEnds } from './contract.ts';

/**
 * The optional members may be absent without effect on the heartbeat. With no `deadlineAt`, a miss
 * is judged as if no call were in flight.
 */
export interface PluginLaneMaintenancePorts {
  readonly clock: Clock;
  flushCredit(): void;
  reconcile?(): void;
  heartbeat(seq: number): void;
  /** The latest deadline of the host's calls in flight. */
  deadlineAt?(): number | null;
  liveness?(code: PluginLivenessCode, deadlineAt: number | null): void;
  missedHeartbeat(code: PluginLivenessCode): void;
}

/** Asks an activated worker for a sign of life, and ends one that doesn't recover. */
export class PluginHostLaneMaintenance {
  readonly #ports: PluginLaneMaintenancePorts;
  readonly #liveness = new PluginLiveness();
  #timer: CancelTimer | null = null;
  #scheduled = false;
  #closed = false;
  #sequence = 0;
  #pending: { readonly seq: number; readonly at: number } | null = null;

  constructor(ports: PluginLaneMaintenancePorts) {
    this.#ports = ports;
  }

  get unresponsive(): boolean {
    return this.#liveness.unresponsive;
  }

  start(): void {
    if (this.#closed) return;
    const options = { background: true, aligned: true };
    // A second start keeps the running timer, so heartbeats are not doubled.
    this.#timer ??= this.#ports.clock.every(PLUGIN_HEARTBEAT_INTERVAL_MS, () => this.#tick(), options);
  }

  /** The traffic of one turn shares one drain. */
  changed(): void {
    if (this.#scheduled || this.#closed) return;
    this.#scheduled = true;
    queueMicrotask(() => {
      // Reset before the drain, so that a change made during it queues another drain instead of
      // being lost. The closed check is repeated because the lane may close before the microtask
      // runs.
      this.#scheduled = false;
      if (!this.#closed) this.#drain();
    });
  }

  acknowledge(seq: unknown): void {
    // Matches the outstanding number alone. If 3 is pending, an ack for 2 or a repeated ack for 3
    // after the first changes nothing.
    if (!this.#pending || this.#pending.seq !== seq) return;
    this.#pending = null;
    if (this.#liveness.recovered()) this.#report(PLUGIN_LIVENESS_CODES.recovered, null);
  }

  close(): void {
    this.#closed = true;
    this.#timer?.();
    this.#pending = null;
  }

  #drain(): void {
    this.#ports.flushCredit();
    this.#ports.reconcile?.();
  }

  #tick(): void {
    try {
      this.#drain();
    } finally {
      // Runs even when the drain throws, so a failing flush can't stop the watch over the worker.
      // The drain may itself close the lane, and then no heartbeat follows.
      if (!this.#closed) this.#beat(this.#ports.clock.now());
    }
  }

  #beat(now: number): void {
    // While an answer is due, no new heartbeat goes out and `at` keeps the time of the first, so
    // the silence is measured from there and not from the last tick.
    if (!this.#pending) {
      this.#sequence += 1;
      this.#pending = { seq: this.#sequence, at: now };
      return this.#ports.heartbeat(this.#sequence);
    }
    if (now - this.#pending.at < PLUGIN_HEARTBEAT_DEADLINE_MS) return;
    const miss = this.#liveness.missed(now, this.#operationDeadline(), PLUGIN_HEARTBEAT_DEADLINE_MS);
    if (miss.suspected) this.#report(PLUGIN_LIVENESS_CODES.unresponsive, miss.deadlineAt);
    if (!miss.termination) return;
    this.#report(miss.termination, miss.deadlineAt);
    // Closed before the failure is passed on, so no later tick can report or end the same worker
    // again.
    this.close();
    this.#ports.missedHeartbeat(miss.termination);
  }

  #operationDeadline(): number | null {
    try {
      return this.#ports.deadlineAt?.() ?? null;
    } catch {
      // A deadline that can't be read counts as none, so the error doesn't keep the missed
      // heartbeat from being judged.
      return null;
    }
  }

  #report(code: PluginLivenessCode, deadlineAt: number | null): void {
    try {
      this.#ports.liveness?.(code, deadlineAt);
    } catch {
      // A report that fails must not spare a worker that hangs.
    }
  }
}

export function createPluginHostLaneMaintenance(
  ends: PluginHostLaneEnds,
  batches: PluginLaneControlBatches,
  flushCredit: () => void,
  deadlineAt: () => number | null,
): PluginHostLaneMaintenance {
  return new PluginHostLaneMaintenance({
    clock: ends.clock ?? systemClock,
    flushCredit,
    deadlineAt,
    // The handlers are looked up on `ends` at each call, so one that is set later is still found.
    // The clock, by contrast, is chosen once.
    reconcile: () => ends.reconcile?.(),
    liveness: (code, at) => ends.liveness?.(code, at),
    heartbeat: (seq) => batches.control(stampPluginLaneEnvelope({ protocol, type: 'heartbeat', seq }, ends), true),
    missedHeartbeat: (code) =>
      ends.fail(
        PLUGIN_CONTAINER_CODES.unavailable,
        `${code}: the plugin Worker did not recover its control-lane heartbeat`,
      ),
  });
}

/** A fence and then the order itself, which leave together and overtake all data. */
export function sendPluginHostDeactivation(
  identity: PluginLaneIdentity,
  batches: PluginLaneControlBatches,
  requestId: string,
): void {
  const order = { reasonCode: 'deactivate', deadlineMs: PLUGIN_LANE_LIMITS.deactivateDeadlineMs };
  // The fence has to be handed over first. Both messages carry the same request id, and their acks
  // are told apart by stage.
  batches.control(stampPluginLaneEnvelope({ protocol, type: 'lifecycle-fence', requestId }, identity));
  batches.control(
    stampPluginLaneEnvelope({ protocol, type: 'lifecycle-deactivate', requestId, ...order }, identity),
    true,
  );
}
