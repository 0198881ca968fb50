/*
 * Binds the plugin call names for plain HTTP to the host's ports. Each handler takes the call's
 * arguments apart by position and passes the calling actor on as the last argument, so that the
 * ports know for whom they act.
 */
import type { HttpRequestResult } from '#contracts/plugin-api/http/answers.ts';
import type { PluginHttpResourcePart } from '#contracts/plugin-api/http/resource-parts.ts';
import type { HttpRequestOptions } from '#contracts/plugin-api/workers/argument-primitives/http.ts';
import { binderOf, type PluginMethodBinder } from '../../resources/broker/binder.ts';
import type { PluginCallActor } from '../../runtime/broker/contract.ts';

export interface MainPluginHttpPorts {
  request(
    options: HttpRequestOptions,
    requestId: string | undefined,
    actor: PluginCallActor,
  ): Promise<HttpRequestResult>;
  /**
   * The request id may be undefined here and in `request`, whereas `cancel` needs one.
   */
  requestResources(
    options: HttpRequestOptions,
    parts: readonly PluginHttpResourcePart[],
    requestId: string | undefined,
    actor: PluginCallActor,
  ): Promise<HttpRequestResult>;
  cancel(requestId: string): unknown;
}

/** Plain requests of a plugin whose session the host serves. */
export function bindMainPluginHttp(ports: MainPluginHttpPorts): PluginMethodBinder {
  return binderOf({
    'http.request': (actor, [options, requestId]) => ports.request(options, requestId, actor),
    'http.requestResources': (actor, [options, parts, requestId]) =>
      ports.requestResources(options, parts, requestId, actor),
    async 'http.cancel'(_actor, [requestId]) {
      // Awaited so that a failing cancel rejects the plugin's call, while whatever the port
      // answers is dropped.
      await ports.cancel(requestId);
    },
  });
}
