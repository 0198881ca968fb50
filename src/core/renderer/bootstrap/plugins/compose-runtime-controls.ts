/*
 * Answers requests that come through the host API about plugin sessions: UI projections, provider
 * activation, tunnels, document revisions and subscription sources. A request that carries a
 * session goes through `current`, which finds a worker only if session and generation still match.
 * Two maps hold state for each worker record: `worker` sets the tunnel delegations at once, and
 * `projection` fills the other on first use.
 */
import { systemClock as clock } from '#core/shared/lifecycle/clock.ts';
import type { PluginServiceDocumentReceiver } from '#contracts/plugin-api/services/ref-delegation.ts';
import type { PluginHostFeature, PluginWorkerRecord } from '../../plugin-host/feature.ts';
import type { PluginHost } from '../../plugin-host/host.ts';
import {
  activatePluginHostServiceProviders,
  type PluginServiceUi,
} from '../../plugin-host/services/provider-activation.ts';
import {
  bindPluginHostServiceControl,
  pluginServiceControlFailure,
} from '../../plugin-host/services/runtime-controls.ts';
import { bindPluginHostSubscriptions } from '../../plugin-host/services/subscription-sources.ts';
import { TunnelDelegations } from '../../plugin-host/workers/bridges/services/tunnel-delegations.ts';
import { capturePluginWorkerUiProjection } from '../../plugin-host/workers/ui-projection.ts';
import type { WorkbenchServices } from '../features/contract.ts';

/** What the host asks of this window for the services and the subscriptions that it runs. */
export function composeRuntimeControls(
  { hostApi, diagnostics }: WorkbenchServices,
  host: PluginHost,
): PluginHostFeature {
  const { contributions, deferred, internals, lifecycle, runtimes } = host;
  const { recordRendererFailure } = diagnostics;
  // Keyed by record rather than plugin id, so a restarted plugin starts without the old
  // projection, and an entry does not keep a dropped record alive.
  const projections = new WeakMap<PluginWorkerRecord, PluginServiceUi>();
  const delegations = new WeakMap<PluginWorkerRecord, TunnelDelegations>();

  function current({ pluginId, sessionId, generation }: PluginServiceDocumentReceiver): PluginWorkerRecord | undefined {
    const worker = runtimes.workers.get(pluginId);
    const session = worker?.control.identity();
    // A request for generation 3 finds nothing when the worker is at generation 4, even with the
    // same plugin id. For an unknown plugin `session` is undefined and the first comparison
    // already fails.
    return session?.sessionId === sessionId && session.generation === generation ? worker : undefined;
  }

  function projection(session: PluginServiceDocumentReceiver): PluginServiceUi | undefined {
    const worker = current(session);
    // Nothing is remembered in this case, so a later request can still succeed once the runtime
    // exists.
    if (!worker?.runtime) return undefined;
    const known = projections.get(worker);
    if (known) return known;
    const made = capturePluginWorkerUiProjection(
      worker.runtime,
      worker.control,
      { ...worker, ...worker.ports },
      worker.phase,
    );
    // Later requests for this record get this same object, made with the phase that the worker had
    // at the first request.
    projections.set(worker, made);
    return made;
  }

  const sources = bindPluginHostSubscriptions({
    api: hostApi,
    current,
    subscribe: (pluginId, kind, callback) => contributions.subscribeTo(pluginId, kind, callback),
    theme: () => internals.themeType(),
    folders: () => internals.currentFolders(),
    reportFailure: (error) =>
      recordRendererFailure({
        ownerId: 'renderer:plugin-host',
        operationId: 'subscriptions.source',
        code: 'plugin_subscription_failed',
        message: 'A plugin subscription source failed',
        error,
      }),
  });
  const control = bindPluginHostServiceControl(hostApi, {
    clock,
    projection,
    activate: (ui, providerIds, deadlineAt, assertCurrent) =>
      activatePluginHostServiceProviders(lifecycle, deferred, ui, providerIds, deadlineAt, assertCurrent, clock),
    openTunnel(session, invocationId, proof) {
      const worker = current(session);
      // The caller gets a function to call in every case: a stale session, a worker without
      // delegations and an `openService` that returns nothing all give one that does nothing.
      return (worker && delegations.get(worker)?.openService(invocationId, proof)) ?? (() => undefined);
    },
    // The answer comes from the tab port made in `composeEditor`; a stale session gives undefined.
    documentRevision: (session, path) => current(session)?.ports.tabs?.documentRevision(path),
    reportFailure: (error) => recordRendererFailure(pluginServiceControlFailure(error)),
  });

  return {
    worker(worker) {
      const delegatedTunnels = new TunnelDelegations();
      // The map and the worker's port share one object, so `openTunnel` sees what the worker has
      // delegated through its port.
      delegations.set(worker, delegatedTunnels);
      return { ports: { delegatedTunnels } };
    },
    dispose() {
      control.dispose();
      sources.dispose();
    },
  };
}
