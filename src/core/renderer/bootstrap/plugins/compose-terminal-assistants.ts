/*
 * Connects the terminals to plugin advisors through one registry for the window. `syncDeclared`
 * remembers which plugins declare advisors and puts the registry in the terminals' slot; when the
 * registry demands advisors, those plugins are started through `deferred`, and each worker gets a
 * bridge to the same registry. `stopping` empties the slot.
 */
import { pluginTerminalAdvisors } from '#contracts/plugin-api/packages/contributions/terminal-advisors.ts';
import { systemClock } from '#core/shared/lifecycle/clock.ts';
import { selectRootForPath } from '#core/shared/platform/workspace-roots.ts';
import type { PluginHostFeature } from '../../plugin-host/feature.ts';
import type { PluginHost } from '../../plugin-host/host.ts';
import { WorkerTerminalAssistantBridge } from '../../plugin-host/terminals/assistant-bridge.ts';
import { PluginTerminalAssistants } from '../../plugin-host/terminals/assistant-registry.ts';
import type { WorkbenchServices } from '../features/contract.ts';
import type { PluginNeighbours } from './features.ts';

/** The plugins' terminal advisors as the terminals' assistants. */
export function composeTerminalAssistants(
  { hostApi, tabs, reportBackgroundError }: WorkbenchServices,
  { deferred }: PluginHost,
  { terminals }: PluginNeighbours,
): PluginHostFeature {
  let advisors: readonly string[] = [];
  const registry = new PluginTerminalAssistants({
    workspaceFolders: () => tabs.workspace.folders,
    // Only the state 'selected' counts as lying within the roots; any other result is a no.
    liesIn: (path, roots) => selectRootForPath(roots, path, hostApi.platform).state === 'selected',
    demandAdvisors() {
      // Once for a plan: one that ends again without offering help is not started by every prompt.
      const owners = advisors;
      // Emptied before the start begins, so a second demand during it passes an empty list. The
      // next `syncDeclared` fills it again.
      advisors = [];
      deferred
        .activateForEvent(owners)
        .catch((error: unknown) => reportBackgroundError('start terminal advisors', error));
    },
  });
  return {
    syncDeclared(entries) {
      advisors = entries.filter(({ manifest }) => manifest?.contributes?.terminalAdvisors).map(({ id }) => id);
      // An empty list leaves the slot as it is; only `stopping` clears it.
      if (advisors.length > 0) terminals.terminalAssistants.fill(registry);
    },
    worker(worker) {
      const { id: pluginId, generation, manifest, scope } = worker;
      const bridge = new WorkerTerminalAssistantBridge({
        pluginId,
        generation,
        registry,
        advisors: pluginTerminalAdvisors(manifest),
        clock: systemClock,
        post: (message) => worker.post(message),
      });
      // The scope owns the bridge, so it ends with this worker while the shared registry stays for
      // the others.
      return { ports: { terminalAssistant: scope.own(bridge) } };
    },
    stopping: () => terminals.terminalAssistants.fill(undefined),
  };
}
