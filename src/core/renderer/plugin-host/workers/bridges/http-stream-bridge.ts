/*
 * Opens HTTP streams for a worker and posts their events back under the worker's stream id. The
 * map holds the open streams by id, for the duplicate check, the limit and `cancel`; the set is
 * shared with the HTTP facade and is what disposal walks. An end frees the id before its message
 * is posted, so the worker can use it again at once.
 */
import { MAX_PLUGIN_HTTP_STREAMS } from '#contracts/plugin-api/http/limits.ts';
import type { HttpRequestOptions } from '#contracts/plugin-api/workers/argument-primitives/http.ts';
import type { Subscription } from '#core/shared/lifecycle/scoped-event-emitter.ts';
import { refusing } from '../../api/facades/contract.ts';
import { createHttpFacade, type HttpFacade } from '../../api/facades/http.ts';
import { PLUGIN_NOT_RUNNING } from '../worker-link.ts';
import type { WorkerBridgeOptions } from './process-bridge.ts';

/** The streamed requests of one plugin generation, by the ids that its worker chose. */
export class WorkerHttpStreamBridge {
  readonly #post: WorkerBridgeOptions['post'];
  readonly #streams = new Map<string, Subscription>();
  readonly #subscriptions = new Set<Subscription>();
  readonly #http: HttpFacade;
  #disposed = false;

  constructor({ api, pluginId, principal, post }: WorkerBridgeOptions) {
    this.#post = post;
    const refuse = refusing('HTTP streams serve product-trusted packages only');
    this.#http = createHttpFacade(api, pluginId, principal, true, refuse, this.#subscriptions);
  }

  capacityHolds(): readonly string[] {
    // One entry stands for any number of open streams.
    return this.#streams.size + this.#subscriptions.size > 0 ? ['subscription'] : [];
  }

  /**
   * Throws for a disposed bridge, an id in use or a full map. Failures of the request itself come
   * later, as an `error` event.
   */
  start(streamId: string, request: HttpRequestOptions): void {
    if (this.#disposed) throw new Error(PLUGIN_NOT_RUNNING);
    if (this.#streams.has(streamId)) throw new Error(`Stream ${streamId} is already open`);
    if (this.#streams.size >= MAX_PLUGIN_HTTP_STREAMS) {
      throw new Error(`Too many HTTP streams are open at once (limit ${MAX_PLUGIN_HTTP_STREAMS})`);
    }
    // A stream may end inside the `stream` call, before its subscription is returned. Without this
    // flag the ended stream would be entered and hold its id and place.
    let hasEnded = false;
    const tell = (event: object): void => {
      if (!this.#disposed) this.#post({ type: 'http-stream', streamId, ...event });
    };
    const end = (event: object): void => {
      hasEnded = true;
      this.#streams.delete(streamId);
      tell(event);
    };
    const subscription = this.#http.stream(request, {
      onOpen: (status, ok) => tell({ event: 'open', status, ok }),
      onChunk: (text) => tell({ event: 'chunk', text }),
      onError: (error) => end({ event: 'error', error }),
      onDone: (status) => end({ event: 'done', status }),
    });
    if (!hasEnded) this.#streams.set(streamId, subscription);
  }

  cancel(streamId: string): void {
    // An unknown or ended id is ignored.
    this.#streams.get(streamId)?.dispose();
    this.#streams.delete(streamId);
  }

  dispose(): void {
    // Set before the subscriptions are disposed, so that nothing they still tell is posted.
    this.#disposed = true;
    this.#streams.clear();
    for (const subscription of this.#subscriptions) subscription.dispose();
  }
}
