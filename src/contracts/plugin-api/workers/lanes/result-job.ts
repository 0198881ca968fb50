import {
  BROKER_RESULT_ENCODING_LIMITS,
  BROKER_TERMINAL_BYTES,
  type PluginBrokerResultFrame,
} from '../broker-results.ts';
import { PLUGIN_WORKER_PROTOCOL_VERSION as protocol } from '../limits.ts';
import { decodeBrokerResult, encodeBrokerResultMeasured } from '../result-encoding.ts';
import { measurePluginContainerWire } from './measure.ts';

const { chunkBytes } = BROKER_RESULT_ENCODING_LIMITS;
const encoder = new TextEncoder();
const chunkRoom = new Uint8Array(chunkBytes);

/** The session that every message on a lane is stamped with. */
export interface PluginLaneIdentity {
  readonly sessionId: string;
  readonly generation: string;
}

export interface BrokerResultPart {
  readonly message: PluginBrokerResultFrame & PluginLaneIdentity;
  /** What the lane charges for it. */
  readonly bytes: number;
  /** It ends the call, and fits the room reserved for that. */
  readonly terminal: boolean;
}

/**
 * The value of one successful broker call on its way to the worker: whole when that fits the call's reserved room,
 * else as chunks followed by a completion. It holds the encoded text only, so later changes to the value don't show.
 */
export class BrokerResultJob {
  readonly requestId: string;
  /** The encoded size, which counts against the lane's result buffer; it stays after `dispose`. */
  readonly bytes: number;
  /** What is still to be sent; null once the terminal has gone. */
  #rest: string | null;
  #chunks = 0;
  #prepared: BrokerResultPart | null = null;

  /** Throws as `encodeBrokerResultMeasured` does. */
  constructor(requestId: string, value: unknown) {
    const { encoded, bytes } = encodeBrokerResultMeasured(value);
    this.requestId = requestId;
    this.bytes = bytes;
    this.#rest = encoded;
  }

  /** The next part: the same one until `advance`, so that a part waiting for credit is cut and measured once. */
  prepare(identity: PluginLaneIdentity): BrokerResultPart {
    if (this.#rest === null) throw new Error(`The result of broker call ${this.requestId} has no further part`);
    this.#prepared ??= this.#whole(this.#rest, identity) ?? part(this.#piece(this.#rest), identity);
    return this.#prepared;
  }

  /** The prepared part has been sent. */
  advance(): void {
    const sent = this.#prepared?.message;
    if (!sent || this.#rest === null) return;
    if (sent.type !== 'broker-result-chunk') return this.dispose();
    this.#rest = this.#rest.slice(sent.text.length);
    this.#chunks += 1;
    this.#prepared = null;
  }

  dispose(): void {
    this.#rest = null;
    this.#prepared = null;
  }

  #whole(encoded: string, identity: PluginLaneIdentity): BrokerResultPart | null {
    if (this.#chunks > 0 || this.bytes > BROKER_TERMINAL_BYTES) return null;
    const { requestId } = this;
    const whole = part(
      { protocol, type: 'broker-result', requestId, ok: true, value: decodeBrokerResult(encoded) },
      identity,
    );
    return whole.bytes <= BROKER_TERMINAL_BYTES ? whole : null;
  }

  #piece(rest: string): PluginBrokerResultFrame {
    const { requestId, bytes } = this;
    if (rest === '') return { protocol, type: 'broker-result-complete', requestId, chunks: this.#chunks, bytes };
    // Half a pair at the end of the slice would take three bytes where at most one is left, so it is never read.
    const { read } = encoder.encodeInto(rest.slice(0, chunkBytes), chunkRoom);
    const text = rest.slice(0, read);
    return { protocol, type: 'broker-result-chunk', requestId, index: this.#chunks, text, final: read === rest.length };
  }
}

function part(frame: PluginBrokerResultFrame, { sessionId, generation }: PluginLaneIdentity): BrokerResultPart {
  const message = { ...frame, sessionId, generation };
  return { message, bytes: measurePluginContainerWire(message).bytes, terminal: frame.type !== 'broker-result-chunk' };
}
