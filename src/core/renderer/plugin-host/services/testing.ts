/** A window that carries its plugins' services, with workers in memory. */
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import { createTestClock } from '#core/shared/lifecycle/testing.ts';
import { PluginServiceSelectionJournal } from '#core/shared/plugin-api/services/selection-journal.ts';
import type { RoadPlugin, RoadPluginOptions } from '#core/shared/plugin-api/services/testing/road-cases.ts';
import {
  createTestRefs,
  declaredServices,
  providedVersion,
  RoadWorker,
} from '#core/shared/plugin-api/services/testing/road-worker.ts';
import { createLegacyWorkerServiceBridge } from '../workers/bridges/services/legacy-bridge.ts';
import { createPluginWorkerBroker } from '../workers/broker/broker.ts';
import type { PluginBrokerHost } from '../workers/broker/broker-host.ts';
import type { PluginWorkerTransport } from '../workers/runtime/contract.ts';
import { PluginWorkerRuntime } from '../workers/runtime/worker-runtime.ts';
import { createPluginServiceUiOwners } from './host-services.ts';
import type { PluginServiceRegistry } from './registry.ts';

/**
 * Puts one registry and one facade between all plugins that `run` starts, so a service provided by
 * one can be called by another. Each plugin gets its own bridge, runtime and broker, while the
 * clock, the refs and the list of failures are shared for the checks at the end.
 */
export function createWindowRoad() {
  const clock = createTestClock();
  const refs = createTestRefs();
  const failures: unknown[] = [];
  const manifests = new Map<string, PluginManifest>();
  const running = new Set<RoadPlugin>();
  const { registry, facade } = createPluginServiceUiOwners(false, () => true, {
    clock,
    selections: new PluginServiceSelectionJournal(),
    diagnostics: {
      // Both kinds of report end up in `failures`, where a case can see what would otherwise only
      // be logged.
      recordRendererFailure: ({ error }) => void failures.push(error),
      recordRendererBoundary: (_owner, { envelope }) => void failures.push(envelope),
    },
    manifestOf: (pluginId) => manifests.get(pluginId),
    startProviders: async () => undefined,
  }) as {
    registry: PluginServiceRegistry;
    facade: NonNullable<ReturnType<typeof createPluginServiceUiOwners>['facade']>;
  };

  // Starts a plugin and resolves once it is activated and its services are committed, so the
  // caller can use them at once.
  async function run(options: RoadPluginOptions): Promise<RoadPlugin> {
    const { id, provides = [], product = false } = options;
    const { manifest, wires } = declaredServices(options);
    const tier = product ? 'product' : 'standard';
    // The number of running plugins is part of the principal: `notes` started first is `notes 0`,
    // and a second plugin beside it ends in 1.
    const principal = `${id} ${running.size}` as PluginPrincipal;
    const heard: object[] = [];
    manifests.set(id, manifest);

    // Speaks as the worker. Messages sent before the runtime has set `onmessage` are dropped.
    const send = (message: object): void => transport.onmessage?.({ data: { protocol: 3, ...message } });
    const worker = new RoadWorker(options, send);
    const transport: PluginWorkerTransport = {
      postMessage(message) {
        // Copies as a real worker's channel does: later changes by the sender are not seen, and a
        // value that cannot be cloned throws.
        const copy = structuredClone(message) as { type: string; eventId?: string };
        heard.push(copy);
        // Answers in a microtask, so that the runtime has returned from `postMessage` before the
        // reply reaches it.
        if (copy.type === 'init') queueMicrotask(() => send({ type: 'activated' }));
        // Service events are acknowledged here on the worker's behalf, so the cases need not do
        // it.
        if (copy.eventId) queueMicrotask(() => send({ type: 'service-event-ack', eventId: copy.eventId }));
        worker.receive(copy);
      },
      terminate: () => worker.end(),
      onmessage: null,
      onmessageerror: null,
      onerror: null,
      onfault: null,
    };
    // Needs the runtime, which in turn needs the options of this bridge. The last argument is
    // therefore a function that looks the runtime up later, and gives null once it has stopped.
    const bridge = createLegacyWorkerServiceBridge(
      false,
      {
        pluginId: id,
        manifest,
        principal,
        tier,
        wires,
        refs: refs.port,
        clock,
        onError: (error) => failures.push(error),
      },
      facade,
      () => (runtime.state === 'stopped' ? null : runtime),
    );
    const runtime: PluginWorkerRuntime = new PluginWorkerRuntime({
      plugin: { id, version: '1.0.0' },
      source: '',
      declaredCommands: [],
      clock,
      // Hands out the transport above in place of a real worker, which is why `source` has nothing
      // to run.
      openWorker: () => transport,
      registerCommand: () => ({ dispose: () => undefined }),
      ...(bridge && bridge.runtimeOptions),
    });
    // Only the members given here exist behind the cast. `assertCallable` accepts any call, so the
    // limits of a scope are not tested on this road.
    const host = { services: bridge ?? undefined, scopes: { assertCallable: () => undefined }, internals: { api: {} } };
    const broker = createPluginWorkerBroker({
      manifest,
      principal,
      tier,
      host: host as unknown as PluginBrokerHost,
      workspaceAccess: 'undeclared',
      onSettingChanged: () => undefined,
    });
    let calls = 0;
    const plugin: RoadPlugin = {
      principal,
      heard,
      send,
      // Calls through the broker as the worker would, numbering the requests from 1 for each
      // plugin. The bridge is told of the value once the broker has returned it.
      async call(method, args, signal = new AbortController().signal) {
        const value = await broker.call(method, args, undefined, { requestId: `${++calls}`, signal });
        bridge?.delivered(value);
        return value;
      },
      // Leaves `running` first, then stops the runtime and takes the plugin out of the registry,
      // both as provider and as owner. The bridge's disposal is not awaited, so a test has to let
      // it settle before it counts what is held.
      end() {
        running.delete(plugin);
        runtime.finish();
        void bridge?.dispose();
        registry.dropProvider(id);
        registry.dropOwner(id);
      },
    };
    running.add(plugin);
    // Not awaited yet: the services must be provided while the activation is still under way, and
    // are committed only after it has succeeded.
    const activating = runtime.activate();
    bridge?.start();
    for (const { asset, operations } of provides) {
      const args = [asset.normalized.name, providedVersion(asset), Object.keys(operations), []];
      await plugin.call('services.provide', args);
    }
    await activating;
    bridge?.provided.commit();
    return plugin;
  }

  return {
    run,
    refs,
    clock,
    failures,
    dispose(): void {
      // `end` removes the plugin from the set during the loop, which a Set allows.
      for (const plugin of running) plugin.end();
      registry.clear();
    },
  };
}
