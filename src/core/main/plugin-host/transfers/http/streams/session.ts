/*
 * Maps the stream ids that a plugin worker picks to private ids and abort controllers, and posts
 * the streams' news back to the worker. A start request takes a slot and launches run in the
 * background, which feeds news through tell until the start port settles. The slot map is the
 * shared state: a stream counts as alive while its own slot object is still stored under its id,
 * so cancelling, ending and disposing all work by removing the slot.
 */
import type { HttpStreamNews } from '#contracts/plugin-api/http/answers.ts';
import { MAX_PLUGIN_HTTP_STREAMS } from '#contracts/plugin-api/http/limits.ts';
import type { HttpRequestOptions } from '#contracts/plugin-api/workers/argument-primitives/http.ts';
import { BROKER_CALL_CODES } from '#contracts/plugin-api/workers/broker-results.ts';
import { PLUGIN_WORKER_PROTOCOL_VERSION } from '#contracts/plugin-api/workers/limits.ts';
import type { PluginWireMessage } from '#core/shared/plugin-api/lanes/ports.ts';
import { GENERATION_FENCED } from '../../../../filesystem/access/workspace-frame.ts';
import { binderOf, type PluginMethodBinder } from '../../../resources/broker/binder.ts';
import type { HttpCallControl } from '../requests/flight.ts';

export interface MainHttpStreamPorts {
  readonly generation: string;
  /** Throws once the plugin's generation is no longer current. */
  assertCurrent(): void;
  /** Settles when the stream has ended. */
  start(
    privateId: string,
    request: HttpRequestOptions,
    tell: (news: HttpStreamNews) => unknown,
    control: HttpCallControl,
  ): Promise<void>;
  cancel(privateId: string): Promise<void>;
  /** Its answer holds back the next piece. */
  post(message: PluginWireMessage): unknown;
  reportFailure(error: unknown): void;
}

interface Slot {
  readonly privateId: string;
  readonly controller: AbortController;
}

export interface MainHttpStreamSession {
  readonly active: number;
  readonly bind: PluginMethodBinder;
  dispose(): void;
}

/** The streams of one plugin generation, by the ids that its worker chose. */
export function createMainPluginHttpStreamSession(ports: MainHttpStreamPorts): MainHttpStreamSession {
  const slots = new Map<string, Slot>();
  let closed = false;

  function assertCurrent(): void {
    if (closed) throw new Error(GENERATION_FENCED);
    ports.assertCurrent();
  }

  function tell(streamId: string, slot: Slot, { kind, ...members }: HttpStreamNews): unknown {
    // Comparing the slot object, not just the id, drops late news of a cancelled stream even when
    // the worker has since opened a new one under the same id.
    if (closed || slots.get(streamId) !== slot) return undefined;
    try {
      assertCurrent();
    } catch {
      return undefined;
    }
    // Frees the id before posting, so a worker may reuse it as soon as it learns of the end, and
    // further news of this stream is dropped.
    if (kind === 'error' || kind === 'done') slots.delete(streamId);
    return ports.post({
      protocol: PLUGIN_WORKER_PROTOCOL_VERSION,
      type: 'http-stream',
      streamId,
      event: kind,
      ...members,
    });
  }

  async function run(streamId: string, slot: Slot, request: HttpRequestOptions): Promise<void> {
    const control = { signal: slot.controller.signal, assertCurrent };
    try {
      await ports.start(slot.privateId, request, (news) => tell(streamId, slot, news), control);
    } catch (error) {
      // A cancelled stream has lost its slot already, so the rejection that follows its abort is
      // neither reported nor told.
      if (slots.get(streamId) !== slot) return;
      ports.reportFailure(error);
      tell(streamId, slot, { kind: 'error', error: 'plugin_http_stream_failed' });
    } finally {
      // Covers a start that settles without a final done or error, which would otherwise keep
      // counting towards the limit.
      if (slots.get(streamId) === slot) slots.delete(streamId);
    }
  }

  function cancel(streamId: string): void {
    const slot = slots.get(streamId);
    if (!slot) return;
    slots.delete(streamId);
    slot.controller.abort(new Error(BROKER_CALL_CODES.cancelled));
    Promise.try(() => ports.cancel(slot.privateId)).catch((error) => ports.reportFailure(error));
  }

  return {
    get active() {
      return slots.size;
    },
    bind: binderOf({
      'http.streamStart'(_actor, [streamId, request]) {
        assertCurrent();
        if (slots.has(streamId)) throw new Error(`Stream ${streamId} is already open`);
        if (slots.size >= MAX_PLUGIN_HTTP_STREAMS) {
          throw new Error(`Too many HTTP streams are open at once (limit ${MAX_PLUGIN_HTTP_STREAMS})`);
        }
        // With generation g1 and stream s, the private id is g1:s, so the same worker id in
        // another generation does not collide.
        const slot = { privateId: `${ports.generation}:${streamId}`, controller: new AbortController() };
        slots.set(streamId, slot);
        void run(streamId, slot, request);
      },
      'http.streamCancel'(_actor, [streamId]) {
        assertCurrent();
        cancel(streamId);
      },
    }),
    dispose() {
      if (closed) return;
      closed = true;
      // Goes without assertCurrent, since closed would now make it throw.
      for (const streamId of slots.keys()) cancel(streamId);
    },
  };
}
