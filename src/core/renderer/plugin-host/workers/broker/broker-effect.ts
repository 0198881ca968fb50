/** Keeps a call cancellable all the way to whatever carries it out. */
import { ownRow } from '#contracts/plugin-api/contracts/own.ts';
import { membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { PluginWorkerPorts } from '../request.ts';
import type { BrokerEffect } from './contract.ts';

/** The argument that carries the id by which a call can be cancelled. */
const REQUEST_ID_POSITION: Readonly<Record<string, number>> = {
  'http.request': 1,
  'http.requestResources': 2,
  'native.run': 4,
  'exec.run': 4,
  'git.run': 2,
  'agents.invoke': 3,
};
const SERVICE_OPTIONS_POSITION = 4;

export interface BrokerEffectPorts {
  cancel(method: string, id: string): unknown;
  reportError(error: unknown): void;
}

/** The members of the host API that cancel. A host without one runs no such work. */
export interface BrokerCancelApi {
  readonly platform: string;
  readonly httpRequestCancel?: (requestId: string, principal: PluginPrincipal) => unknown;
  readonly nativeCancel?: (runId: string, principal: PluginPrincipal) => unknown;
}

export function createBrokerEffectPorts(
  api: BrokerCancelApi,
  principal: PluginPrincipal,
  pluginId: string,
  host: Pick<PluginWorkerPorts, 'processes' | 'repository' | 'agents' | 'services'>,
): BrokerEffectPorts {
  const routes: Readonly<Record<string, (id: string) => unknown>> = {
    'http.request': (id) => api.httpRequestCancel?.(id, principal),
    'http.requestResources': (id) => api.httpRequestCancel?.(id, principal),
    'native.run': (id) => api.nativeCancel?.(`${pluginId}-native-${id}`, principal),
    'exec.run': (id) => host.processes?.cancel(id),
    'git.run': (id) => host.repository?.cancel(id),
    'agents.invoke': (id) => host.agents?.cancel(id),
    'services.call': (id) => host.services?.cancel(id),
  };
  // A cancel that fails has mostly met work that ended first, and its call has failed already.
  return { cancel: (method, id) => ownRow(routes, method)?.(id), reportError: () => undefined };
}

/** Fixes a request id in the arguments, and cancels exactly that id on an abort until `dispose`. */
export function bindBrokerEffect(
  effect: BrokerEffect | undefined,
  method: string,
  args: readonly unknown[],
  ports: BrokerEffectPorts,
): { readonly args: readonly unknown[]; dispose(): void } {
  if (!effect) return { args, dispose: () => undefined };
  const { signal, requestId } = effect;
  signal.throwIfAborted();
  const bound = [...args];
  const idOr = (given: unknown): string => (typeof given === 'string' ? given : `broker-${requestId}`);
  const position = ownRow(REQUEST_ID_POSITION, method);
  let id: string | undefined;
  if (position !== undefined) {
    id = idOr(bound[position]);
    bound[position] = id;
  } else if (method === 'services.call') {
    const options = membersOf(bound[SERVICE_OPTIONS_POSITION]);
    id = idOr(options['callId']);
    bound[SERVICE_OPTIONS_POSITION] = { ...options, callId: id, cancellable: true };
  }
  const cancel = (): void => {
    if (id !== undefined) Promise.try(() => ports.cancel(method, id)).catch((error) => ports.reportError(error));
  };
  signal.addEventListener('abort', cancel, { once: true });
  if (signal.aborted) cancel();
  return { args: bound, dispose: () => signal.removeEventListener('abort', cancel) };
}
