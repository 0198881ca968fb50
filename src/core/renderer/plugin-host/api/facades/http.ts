/*
 * Streams HTTP responses from the host to a plugin's callbacks. The listener is attached first,
 * then the subscription is put in `tracked`, and only then does the host start the request.
 * Membership in `tracked` is what marks a stream as live: completion, failure and disposal all go
 * through `end`, and whichever comes first silences the others.
 */
import type { HttpRequestOptions } from '#contracts/plugin-api/workers/argument-primitives/http.ts';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { Subscription } from '#core/shared/lifecycle/scoped-event-emitter.ts';
import { pluginErrorText } from '#core/shared/plugin-api/workers/error-text.ts';
import { endQuietly, type Refuse } from './contract.ts';

export type HttpStreamApi = Pick<HostApi, 'netStreamStart' | 'netStreamCancel' | 'onNetStream'>;

/** A stream that is not cancelled ends with exactly one of the last two. */
export interface HttpStreamCallbacks {
  onOpen(status: number, ok: boolean): void;
  onChunk(text: string): void;
  onError(error: string): void;
  onDone(status: number): void;
}

export interface HttpFacade {
  /** Disposing the answer cancels the stream. */
  stream(request: HttpRequestOptions, callbacks: HttpStreamCallbacks): Subscription;
}

export function createHttpFacade(
  api: HttpStreamApi,
  pluginId: string,
  principal: PluginPrincipal,
  trusted: boolean,
  refuse: Refuse,
  tracked: Set<Subscription>,
): HttpFacade {
  return {
    stream(request, callbacks) {
      if (!trusted) refuse();
      const id = `${pluginId}-stream-${crypto.randomUUID()}`;
      const unsubscribe = api.onNetStream((event) => {
        // The channel carries the events of other streams too, so each listener picks out its own
        // by id.
        if (event.id !== id) return;
        if (event.kind === 'open') callbacks.onOpen(event.status, event.ok);
        else if (event.kind === 'chunk') callbacks.onChunk(event.text);
        else if (event.kind === 'error') fail(event.error);
        else if (end()) callbacks.onDone(event.status);
      });
      const subscription = {
        dispose() {
          // Disposal calls no callback, and after the stream has ended it doesn't trouble the
          // host.
          if (end()) void endQuietly(() => api.netStreamCancel(id, principal));
        },
      };
      function end(): boolean {
        // `delete` answers true only the first time. Whoever owns `tracked` must dispose its
        // entries, not just remove them, or the listener stays attached.
        if (!tracked.delete(subscription)) return false;
        unsubscribe();
        return true;
      }
      function fail(error: string): void {
        if (end()) callbacks.onError(error);
      }
      tracked.add(subscription);
      // `Promise.try` turns a synchronous throw into a rejection, so a failed start reaches
      // `onError` after the caller has the subscription.
      Promise.try(() => api.netStreamStart(id, request, principal)).catch((error) => fail(pluginErrorText(error)));
      return subscription;
    },
  };
}
