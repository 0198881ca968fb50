/*
 * Joins a worker's service bridge to the window's services facade on one side and to the worker's
 * runtime on the other. Calls to the facade pass through a thin adapter, nearly unchanged. The
 * runtime is asked for through `current` at each use and not kept, so the bridge can outlive one
 * runtime and go on with the next. While there is none, a posted message is dropped, but a call to
 * the provider fails.
 */
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { PluginServicesFacade } from '../../../services/contract.ts';
import type { PluginWorkerRuntime } from '../../runtime/worker-runtime.ts';
import type { BridgeServicesFacade, WorkerProviderPort, WorkerServiceBridgeOptions } from './contract.ts';
import { WorkerServiceBridge } from './worker-service-bridge.ts';

type Runtime = Pick<PluginWorkerRuntime, 'invokeService' | 'invokeServiceCallback' | 'postHostMessage'>;

/**
 * For a worker with services in a window that carries them itself. Null where the host process does, and for a plugin
 * that neither requires nor provides any.
 */
export function createLegacyWorkerServiceBridge(
  native: boolean,
  options: Omit<WorkerServiceBridgeOptions, 'facade' | 'provider' | 'post'>,
  facade: PluginServicesFacade,
  current: () => Runtime | null | undefined,
): WorkerServiceBridge | null {
  const { requires = [], provides = [] } = options.manifest.services ?? {};
  // Checked before anything is built, so a null result leaves no adapter behind.
  if (native || requires.length + provides.length === 0) return null;
  return new WorkerServiceBridge({
    ...options,
    facade: bridgeFacade(facade),
    provider: providerPort(current),
    // The spread comes last, so a message that brings its own `protocol` keeps it, and 3 is the
    // default for the others.
    post: (message) => current()?.postHostMessage({ protocol: 3, ...message }),
  });
}

function bridgeFacade(facade: PluginServicesFacade): BridgeServicesFacade {
  return {
    getService: (...asked) => facade.getService(...asked),
    serviceStatus: (...asked) => facade.serviceStatus(...asked),
    beginServiceCall: (call) => facade.beginServiceCall(call),
    // The facade has one more parameter before the options, which the bridge leaves undefined.
    watchService: (pluginId, key, callback, version, options) =>
      facade.watchService(pluginId, key, callback, version, undefined, options),
    ensureService: (...asked) => facade.ensureServiceProviderFor(...asked),
    provideService: (...given) => facade.provideService(...given),
    provideServices: (...given) => facade.provideServices(...given),
    watchServiceEvents: (...asked) => facade.watchServiceEvents(...asked),
    publishServiceEvent: (...given) => facade.publishServiceEvent(...given),
  };
}

function providerPort(current: () => Runtime | null | undefined): WorkerProviderPort {
  const running = (): Runtime => {
    const runtime = current();
    if (!runtime) throw new Error('Plugin worker is not active');
    return runtime;
  };
  return {
    // `async` turns the throw of `running` into a rejection. `adoptHandle` isn't async and throws
    // directly.
    invoke: async (...call) => running().invokeService(...call),
    callback: async (...call) => running().invokeServiceCallback(...call),
    adoptHandle({ handle, revision }: PluginRef) {
      running().postHostMessage({ protocol: 3, type: 'service-handle-adopt', ref: { handle, revision } });
    },
  };
}
