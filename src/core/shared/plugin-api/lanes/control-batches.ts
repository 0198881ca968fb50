/*
 * Collects credit and control messages until the end of the current turn, then posts the credit on
 * the data port and the messages on the control port. Both ways in flush first when the addition
 * would pass a limit, then add and schedule one microtask. The size of what waits is tracked along
 * the way, so a flush needn't measure again. After closing, nothing more is posted.
 */
import { PLUGIN_LANE_LIMITS } from '#contracts/plugin-api/workers/lanes/limits.ts';
import { controlBatchBytes, isCredit, plainWireBytes } from './frames.ts';
import type { PluginLanePort } from './ports.ts';

const { controlFrames, controlFrameBytes, dataMessages } = PLUGIN_LANE_LIMITS;
const EMPTY_BATCH_BYTES = controlBatchBytes(0, []);
const CREDIT_BYTES = controlBatchBytes(1, []) - EMPTY_BATCH_BYTES;

type Outlet = Pick<PluginLanePort, 'postMessage'>;

/** Gathers the credit and the control messages of one turn into one frame each. */
export class PluginLaneControlBatches {
  readonly #data: Outlet;
  readonly #control: Outlet;
  #credit = 0;
  #messages: object[] = [];
  #messageBytes = 0;
  #scheduled = false;
  #closed = false;

  constructor(data: Outlet, control: Outlet) {
    this.#data = data;
    this.#control = control;
  }

  credit(messages: number): void {
    if (!isCredit(messages)) throw new Error('Invalid plugin lane credit batch');
    if (this.#closed) return;
    // Flushing before adding keeps the sum within `dataMessages`, the most that `isCredit` accepts
    // in one frame.
    if (this.#credit + messages > dataMessages || !fits(messages, this.#messageBytes)) this.flush();
    this.#credit += messages;
    this.#schedule();
  }

  /** `message` is stamped already. */
  control(message: object, immediate = false): void {
    if (this.#closed) return;
    const bytes = plainWireBytes(message) ?? Infinity;
    if (this.#messages.length >= controlFrames || !fits(this.#credit, this.#messageBytes + bytes)) this.flush();
    // Too large for a batch even alone, or not measurable as plain data. The flush above has
    // already sent what waited, so the order holds.
    if (!fits(0, bytes)) return this.#control.postMessage({ frame: 'wire', message });
    this.#messages.push(message);
    this.#messageBytes += bytes;
    if (immediate) this.flush();
    else this.#schedule();
  }

  flush(): void {
    if (this.#closed) return;
    const [credit, messages] = [this.#credit, this.#messages];
    if (credit === 0 && messages.length === 0) return;
    // Emptied before posting, so that a call made while posting starts a new batch and sends
    // nothing twice.
    this.#credit = 0;
    this.#messages = [];
    this.#messageBytes = 0;
    if (credit > 0) this.#data.postMessage({ frame: 'credit', messages: credit });
    if (messages.length === 1) this.#control.postMessage({ frame: 'wire', message: messages[0] });
    else if (messages.length > 1) this.#control.postMessage({ frame: 'control-batch', messages });
  }

  close(): void {
    this.#closed = true;
    this.#messages = [];
  }

  #schedule(): void {
    if (this.#scheduled) return;
    this.#scheduled = true;
    // An early flush doesn't cancel this microtask. It then sends what has come since, or finds
    // nothing and returns.
    queueMicrotask(() => {
      this.#scheduled = false;
      this.flush();
    });
  }
}

function fits(credit: number, messageBytes: number): boolean {
  return EMPTY_BATCH_BYTES + (credit > 0 ? CREDIT_BYTES : 0) + messageBytes <= controlFrameBytes;
}
