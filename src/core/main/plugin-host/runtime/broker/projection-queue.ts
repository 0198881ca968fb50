import { pluginLaneRequestKey } from '#contracts/plugin-api/workers/lanes/calls.ts';
import type { PluginDataReceipt } from '#core/shared/plugin-api/lanes/host/contract.ts';
import type { PluginLanePort, PluginLanePortEvent, PluginWireMessage } from '#core/shared/plugin-api/lanes/ports.ts';
import type { PluginLaneWindow } from '#core/shared/plugin-api/lanes/window.ts';

/** What a loader's lane end takes for a worker's port. Both directions are delivered at once. */
export class ProjectionWorkerPort implements PluginLanePort {
  onmessage: ((event: PluginLanePortEvent) => void) | null = null;
  onmessageerror: ((event: never) => void) | null = null;
  readonly postMessage: (message: unknown) => void;

  constructor(receive: (message: unknown) => void) {
    this.postMessage = receive;
  }

  emit(data: unknown): void {
    this.onmessage?.({ data, ports: [] });
  }

  close(): void {
    this.onmessage = null;
    this.onmessageerror = null;
  }
}

export interface PluginProjectionEntry {
  readonly envelope: PluginWireMessage;
  readonly bytes: number;
  /** The window's call that it ends. */
  readonly terminal: string | null;
  /** Absent for a message that the lanes made in the worker's place. */
  readonly receipt: PluginDataReceipt | undefined;
}

export interface PluginProjectionQueuePorts {
  readonly sender: PluginLaneWindow;
  /** What the container may have in flight toward the host, and so the most that can wait here. */
  readonly upstreamGrantBytes: number;
  admits(envelope: PluginWireMessage): boolean;
  send(entry: PluginProjectionEntry): void;
  fail(reason: string): void;
}

/** The worker's data on its way to the window, in order: waiting for credit or a slot, then for the window's credit. */
export class PluginProjectionDataQueue {
  readonly #ports: PluginProjectionQueuePorts;
  #waiting: PluginProjectionEntry[] = [];
  #sent: PluginProjectionEntry[] = [];
  #closed = false;

  constructor(ports: PluginProjectionQueuePorts) {
    this.#ports = ports;
  }

  /** Answers whether the entry is held for the window. */
  enqueue(entry: PluginProjectionEntry): boolean {
    if (this.#closed) return false;
    const charged = [...this.#waiting, entry].reduce((sum, { receipt, bytes }) => sum + (receipt ? bytes : 0), 0);
    if (charged > this.#ports.upstreamGrantBytes) {
      this.#ports.fail('workbench projection holds more than its container may send');
      return false;
    }
    this.#waiting.push(entry);
    this.resume();
    return true;
  }

  resume(): void {
    const ports = this.#ports;
    for (let [entry] = this.#waiting; entry; [entry] = this.#waiting) {
      if (!ports.admits(entry.envelope) || !ports.sender.charge(entry.bytes, entry.terminal)) return;
      this.#waiting.shift();
      this.#sent.push(entry);
      ports.send(entry);
    }
  }

  /** The entries that the window's credit is for. */
  settle(count: number): readonly PluginProjectionEntry[] {
    return this.#ports.sender.settle(count) ? this.#sent.splice(0, count) : [];
  }

  /** Takes back a call of the worker. Null when it has gone to the window. */
  cancelRequest(requestId: string): readonly PluginProjectionEntry[] | null {
    const removed = this.#remove(({ envelope }) => pluginLaneRequestKey('worker', envelope) === requestId);
    return removed.length > 0 ? removed : null;
  }

  /** Takes back the reply to a call of the window. */
  cancelTerminal(requestId: string): readonly PluginProjectionEntry[] {
    return this.#remove(({ terminal }) => terminal === requestId);
  }

  close(): void {
    this.#closed = true;
    this.#waiting = [];
    this.#sent = [];
  }

  #remove(isMeant: (entry: PluginProjectionEntry) => boolean): PluginProjectionEntry[] {
    const removed = this.#waiting.filter(isMeant);
    this.#waiting = this.#waiting.filter((entry) => !isMeant(entry));
    return removed;
  }
}
