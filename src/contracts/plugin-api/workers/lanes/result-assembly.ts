import {
  BROKER_RESULT_ENCODING_LIMITS,
  isPluginBrokerResult,
  isPluginBrokerResultChunk,
  isPluginBrokerResultComplete,
  type PluginBrokerResult,
  type PluginBrokerResultChunk,
  type PluginBrokerResultComplete,
} from '../broker-results.ts';
import { decodeBrokerResult } from '../result-encoding.ts';
import { pluginLaneUtf8Bytes } from './measure.ts';

/** "refused": the host broke the protocol, which the worker reports with a "lane-fault". */
export type BrokerResultProgress =
  | { readonly status: 'pending' | 'refused' }
  | { readonly status: 'result'; readonly result: PluginBrokerResult };

const PENDING = Object.freeze({ status: 'pending' });
const REFUSED = Object.freeze({ status: 'refused' });

interface Joining {
  readonly texts: string[];
  bytes: number;
  final: boolean;
}

/**
 * Joins, on the plugin's side, what `BrokerResultJob` cut. Chunks of several results may come in turn.
 * Give it only frames of calls that still wait: chunks of a cancelled call may arrive after the cancel's
 * acknowledgement, which takes the other lane.
 */
export class BrokerResultAssembly {
  readonly #joining = new Map<string, Joining>();
  #bytes = 0;

  /** Takes any of the three result frames, without the lane's `sessionId` and `generation`. */
  accept(frame: unknown): BrokerResultProgress {
    if (isPluginBrokerResultChunk(frame)) return this.#add(frame);
    if (isPluginBrokerResultComplete(frame)) return this.#complete(frame);
    if (!isPluginBrokerResult(frame)) return REFUSED;
    // A failure may take the place of a result that has begun to arrive; a second value may not.
    return this.#take(frame.requestId) && frame.ok ? REFUSED : { status: 'result', result: frame };
  }

  /** Forgets what has come for a call that no longer waits. */
  drop(requestId: string): void {
    this.#take(requestId);
  }

  clear(): void {
    this.#joining.clear();
    this.#bytes = 0;
  }

  #add({ requestId, index, text, final }: PluginBrokerResultChunk): BrokerResultProgress {
    const joining = this.#joining.get(requestId) ?? { texts: [], bytes: 0, final: false };
    const bytes = pluginLaneUtf8Bytes(text);
    const fits =
      joining.bytes + bytes <= BROKER_RESULT_ENCODING_LIMITS.bytes &&
      this.#bytes + bytes <= BROKER_RESULT_ENCODING_LIMITS.bufferedBytes;
    if (joining.final || index !== joining.texts.length || !fits) {
      this.drop(requestId);
      return REFUSED;
    }
    joining.texts.push(text);
    joining.bytes += bytes;
    joining.final = final;
    this.#bytes += bytes;
    this.#joining.set(requestId, joining);
    return PENDING;
  }

  #complete({ protocol, requestId, chunks, bytes }: PluginBrokerResultComplete): BrokerResultProgress {
    const joining = this.#take(requestId);
    if (!joining?.final || joining.texts.length !== chunks || joining.bytes !== bytes) return REFUSED;
    try {
      const value = decodeBrokerResult(joining.texts.join(''));
      return { status: 'result', result: { protocol, type: 'broker-result', requestId, ok: true, value } };
    } catch {
      return REFUSED;
    }
  }

  #take(requestId: string): Joining | undefined {
    const joining = this.#joining.get(requestId);
    this.#joining.delete(requestId);
    this.#bytes -= joining?.bytes ?? 0;
    return joining;
  }
}
