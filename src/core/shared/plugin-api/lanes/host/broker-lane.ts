/*
 * Takes the results of broker calls into the send queue, posts them part by part as the window
 * toward the worker allows, and removes them when the worker cancels. The queue and the window
 * come from outside and are changed in place. A byte count limits how much may wait: it grows when
 * a result is queued and shrinks when its last part is posted or it is cancelled.
 */
import { BROKER_RESULT_ENCODING_LIMITS } from '#contracts/plugin-api/workers/broker-results.ts';
import type { PluginLaneCancelOutcome } from '#contracts/plugin-api/workers/lanes/limits.ts';
import { BrokerResultJob, type PluginLaneIdentity } from '#contracts/plugin-api/workers/lanes/result-job.ts';
import { BrokerCancelState } from '../broker-cancel-state.ts';
import type { PluginLaneWindow } from '../window.ts';
import { PluginLaneExhaustedError, type PluginHostLaneEnds, type PluginSendCallbacks } from './contract.ts';
import { discardItem, type PluginSendItem, type PluginSendProgress } from './send-queue.ts';

/** The worker's broker calls at the host's end: their slots, their results on the way out, their cancels. */
export class PluginHostBrokerLane {
  readonly #queue: PluginSendItem[];
  readonly #window: PluginLaneWindow;
  readonly #ends: PluginHostLaneEnds;
  readonly #cancellation: BrokerCancelState;
  #resultBytes = 0;

  constructor(queue: PluginSendItem[], window: PluginLaneWindow, ends: PluginHostLaneEnds) {
    this.#queue = queue;
    this.#window = window;
    this.#ends = ends;
    this.#cancellation = new BrokerCancelState(window);
  }

  admit(requestId: string, bytes: number): boolean {
    return this.#cancellation.admit(requestId, bytes);
  }

  isCancelled(requestId: string): boolean {
    return this.#cancellation.isCancelled(requestId);
  }

  /** Throws for what is no worker value, and when too much waits already. */
  enqueue(requestId: string, value: unknown, callbacks: PluginSendCallbacks = {}): void {
    // The job comes first because its size is known only from it. A refused job must be disposed
    // here, as it never reaches the queue where `cancel` or `clear` would find it.
    const result = new BrokerResultJob(requestId, value);
    if (this.#resultBytes + result.bytes > BROKER_RESULT_ENCODING_LIMITS.bufferedBytes) {
      result.dispose();
      throw new PluginLaneExhaustedError('the broker result buffer is full');
    }
    this.#resultBytes += result.bytes;
    // `response` is what `cancel` looks for.
    this.#queue.push({ ...callbacks, result, terminal: requestId, response: requestId });
  }

  deliver(result: BrokerResultJob): PluginSendProgress {
    const progress = deliverBrokerResultPart(result, this.#window, this.#ends, (frame) =>
      this.#ends.data.postMessage(frame),
    );
    // A result counts in full until its last part is out. One of 300 bytes with 200 posted still
    // takes 300 from the buffer.
    if (progress === 'complete') this.#resultBytes -= result.bytes;
    return progress;
  }

  cancel(requestId: string): PluginLaneCancelOutcome {
    const outcome = this.#cancellation.cancel(requestId);
    // The result is already on its way in full, so the queue holds nothing to take back.
    if (outcome === 'settled') return outcome;
    const removed: PluginSendItem[] = [];
    // Runs backward, because a splice moves only the items behind it, which have been seen. The
    // items are let go after the loop, when the queue is no longer being walked.
    for (let index = this.#queue.length - 1; index >= 0; index -= 1) {
      if (this.#queue[index]?.response === requestId) removed.push(...this.#queue.splice(index, 1));
    }
    for (const item of removed) {
      this.#resultBytes -= item.result?.bytes ?? 0;
      item.result?.dispose();
      discardItem(item);
    }
    return outcome;
  }

  /**
   * Disposes the jobs but leaves the items in the queue, which the owner of the array has to
   * empty.
   */
  clear(): void {
    for (const { result } of this.#queue) result?.dispose();
    this.#resultBytes = 0;
    this.#cancellation.clear();
  }
}

export function deliverBrokerResultPart(
  result: BrokerResultJob,
  window: PluginLaneWindow,
  identity: PluginLaneIdentity,
  post: (frame: object) => void,
): PluginSendProgress {
  const { message, bytes, terminal } = result.prepare(identity);
  // Without room nothing is posted and the job doesn't advance, so the part is still due on the
  // next try. Only the last part names the request in its charge.
  if (!window.charge(bytes, terminal ? result.requestId : null)) return 'waiting';
  post({ frame: 'wire', message });
  result.advance();
  return terminal ? 'complete' : 'part';
}
