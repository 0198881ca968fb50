/** The host's data that waits for credit, and the order in which it goes. */
import type { BrokerResultJob } from '#contracts/plugin-api/workers/lanes/result-job.ts';
import type { CancelTimer } from '../../../lifecycle/clock.ts';
import type { PluginComputeFrame } from '../frames.ts';
import type { PluginWireMessage } from '../ports.ts';
import type { PluginSendCallbacks } from './contract.ts';

/** A stamped message, a result that is cut into parts as it goes, or a frame for the loader. */
export interface PluginSendItem extends PluginSendCallbacks {
  readonly message?: PluginWireMessage;
  readonly result?: BrokerResultJob;
  readonly frame?: PluginComputeFrame;
  readonly bytes?: number;
  /** The worker's call that it ends. */
  readonly terminal?: string | null;
  /** The broker call that it answers, wholly or in part. Answers to different calls may pass each other. */
  readonly response?: string | null;
  /** The host's call that it starts, with the room that its reply needs. */
  readonly request?: string | null;
  readonly responseBytes?: number;
  readonly deadlineAt?: number | null;
  /** Runs while it waits for a slot for its reply. */
  timer?: CancelTimer;
}

export type PluginSendProgress = 'waiting' | 'part' | 'complete';

/** For an item that has left the queue unposted. */
export function discardItem(item: PluginSendItem): void {
  item.timer?.();
  item.dispatched?.();
  item.discarded?.();
}

/**
 * Sends what it can. Nothing passes an item that is not a broker's answer, nor does such an item pass anything; the
 * answers at the head share the window part by part. Callbacks may change the queue.
 */
export function pumpPluginHostData(
  queue: PluginSendItem[],
  deliver: (item: PluginSendItem) => PluginSendProgress,
): void {
  let progressed = true;
  while (progressed && queue.length > 0) {
    const tried = new Set<string>();
    const rotated: string[] = [];
    let position = 0;
    progressed = false;
    for (const item of queue.slice(0, Math.max(1, independentRun(queue)))) {
      if (queue[position] !== item) position = queue.indexOf(item);
      if (position < 0) continue;
      const key = item.response ?? null;
      // Also a part that had to wait holds back the later parts of its answer.
      const progress = key !== null && tried.has(key) ? 'waiting' : deliver(item);
      if (key !== null) tried.add(key);
      if (progress !== 'complete') position += 1;
      if (progress === 'waiting') continue;
      progressed = true;
      if (key !== null) rotated.push(key);
      if (progress === 'part' || queue[position] !== item) continue;
      queue.splice(position, 1);
      item.dispatched?.();
      item.transferred?.();
    }
    rotateResponses(queue, rotated);
  }
}

/** Lets the answers that just sent a part yield to the others at the head of the queue. */
export function rotateResponses(queue: PluginSendItem[], keys: readonly string[]): void {
  if (keys.length === 0) return;
  const groups = new Map<unknown, PluginSendItem[]>(keys.map((key) => [key, []]));
  const staying: PluginSendItem[] = [];
  for (const item of queue.slice(0, independentRun(queue))) (groups.get(item.response) ?? staying).push(item);
  for (const [index, item] of [staying, ...groups.values()].flat().entries()) queue[index] = item;
}

function independentRun(queue: readonly PluginSendItem[]): number {
  const end = queue.findIndex(({ response }) => response == null);
  return end < 0 ? queue.length : end;
}
