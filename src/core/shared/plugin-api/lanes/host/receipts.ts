import { PLUGIN_LANE_LIMITS } from '#contracts/plugin-api/workers/lanes/limits.ts';
import type { PluginWireMessage } from '../ports.ts';
import { createViewReceiptWindow } from '../window.ts';
import type { PluginDataReceipt } from './contract.ts';

const EXHAUSTED = 'physical plugin data receipts are exhausted';

/** Returns the credit for the worker's data in the order of arrival, whatever the order in which it is consumed. */
export class PluginHostDataReceipts {
  readonly #credit: (count: number) => void;
  readonly #fail: (message: string) => void;
  readonly #queue: PluginDataReceipt[] = [];
  readonly #projected = new Set<PluginDataReceipt>();
  #closed = false;

  constructor(credit: (count: number) => void, fail: (message: string) => void = raise) {
    this.#credit = credit;
    this.#fail = fail;
  }

  begin(): PluginDataReceipt {
    if (this.#isExhausted()) raise(EXHAUSTED);
    const receipt = { consumed: false };
    this.#queue.push(receipt);
    this.#projected.add(receipt);
    return receipt;
  }

  /** `deliver` answers whether the consumer keeps the receipt. Answers whether the message has been consumed. */
  dispatch(deliver: (receipt: PluginDataReceipt) => boolean): boolean {
    if (this.#isExhausted()) {
      this.#fail(EXHAUSTED);
      return false;
    }
    const receipt = this.begin();
    let deferred = false;
    try {
      deferred = deliver(receipt);
    } finally {
      if (!deferred) this.complete(receipt);
    }
    return !deferred;
  }

  complete(receipt: PluginDataReceipt): void {
    this.#consume([receipt]);
  }

  /** The oldest that the consumer kept, unless it names them. */
  consumeProjected(messages: number, exact?: readonly PluginDataReceipt[]): void {
    if (this.#closed || (messages === 0 && !exact?.length)) return;
    const receipts = exact ?? [...this.#projected].slice(0, Math.max(0, messages));
    const areKept = receipts.every((receipt) => this.#projected.has(receipt));
    if (areKept && receipts.length === messages && new Set(receipts).size === messages) this.#consume(receipts);
    else this.#fail('workbench credited unprojected physical data');
  }

  close(): void {
    this.#closed = true;
    this.#queue.length = 0;
    this.#projected.clear();
  }

  #isExhausted(): boolean {
    return this.#closed || this.#queue.length >= PLUGIN_LANE_LIMITS.dataMessages;
  }

  #consume(receipts: readonly PluginDataReceipt[]): void {
    for (const receipt of receipts) {
      receipt.consumed = true;
      this.#projected.delete(receipt);
    }
    let count = 0;
    while (this.#queue[count]?.consumed) count += 1;
    if (count === 0) return;
    this.#queue.splice(0, count);
    this.#credit(count);
  }
}

/** Keeps the view events that wait for their acknowledgement within what the loader admits. */
export class PluginHostViewReceipts {
  readonly #window = createViewReceiptWindow();

  admits({ type, requestId }: PluginWireMessage): boolean {
    return type !== 'view-event' || (this.#window.fitsReserve(0) && !this.#window.hasReserve(String(requestId)));
  }

  markSent({ type, requestId }: PluginWireMessage): void {
    if (type === 'view-event') this.#window.reserve(String(requestId), 0);
  }

  /** Whether the event was outstanding. */
  ack(requestId: string): boolean {
    return this.#window.release(requestId);
  }

  clear(): void {
    this.#window.clear();
  }
}

function raise(message: string): never {
  throw new Error(message);
}
