/*
 * Builds one view host for each plugin worker and wires it to the worker, the side panels, the log
 * and the notifications. Messages to the plugin leave through the worker's post, and the view host
 * is handed on both as a port for later features and as part of the worker's runtime.
 */
import { systemClock } from '#core/shared/lifecycle/clock.ts';
import { workReporter } from '../../plugin-host/workers/work-reports.ts';
import type { PluginHostFeature } from '../../plugin-host/feature.ts';
import type { PluginHost } from '../../plugin-host/host.ts';
import { WorkerViewHost } from '../../plugin-host/views/host/worker-view-host.ts';
import { wireDeclaredPanelActivation } from '../../plugin-host/views/panels/declared-activation.ts';
import type { WorkbenchServices } from '../features/contract.ts';

/** A view host for every running plugin, and the start of a plugin whose panel is opened. Its facets join after it. */
export function composePluginViews({ join, docks }: WorkbenchServices, host: PluginHost): PluginHostFeature {
  const dock = docks.sidePanels;
  const frames = { schedule: (callback: () => void) => void requestAnimationFrame(callback) };
  join({ ports: { activatePanel: wireDeclaredPanelActivation(host) } });
  return {
    ports: {
      // Only the two side panels' active keys count: view "issues" of plugin "lint" is shown while
      // either side has the key "lint:issues".
      viewShown: (pluginId, viewId) =>
        [dock.activeKey('left'), dock.activeKey('right')].includes(`${pluginId}:${viewId}`),
    },
    worker(worker, { reports }) {
      const { id: pluginId, manifest, tier, installationTag, actions, refs, invocations, secretDrafts } = worker;
      const views = new WorkerViewHost({
        pluginId,
        manifest,
        tier,
        workspaceAccess: worker.workspaceAccess,
        installationTag,
        actions,
        refs,
        invocations,
        secretDrafts,
        frames,
        clock: systemClock,
        post: (message) => worker.post(message),
        // The runtime is looked up at each call because this view host is itself one of the parts
        // returned for it. While there is none, the call does nothing.
        retire: (type, requestId) => worker.runtime?.retire(type, requestId),
        holdsChanged: () => worker.runtime?.holdsChanged(),
        registerSidePanel: (panel) => dock.register(pluginId, panel, manifest.name),
        onViolation: (message) => reports.onLog('error', message),
        reportBlocked: (message) => host.internals.notify(message, true),
        onProviderWorkSucceeded: () => workReporter(host.internals.api, worker.principal)('provider', 'host'),
      });
      // The worker's scope owns the view host, so it is disposed of together with that scope.
      worker.scope.own(() => views.dispose());
      return { ports: { views }, runtime: { views } };
    },
  };
}
