/*
 * Runs a plugin development session inside the application. It first registers with the manager
 * and the container hooks, so both can recognise the plugin under development, and creates the
 * development host only after the rest has been composed. From then on the host links builds,
 * switches the plugin on or off and checks its owner with the watchdog's samples. Inspection and
 * the manager's session check share one test of whether the session is still open.
 */
import { PluginDevelopmentHost } from '../../plugin-host/development/development-host.ts';
import { createPluginInspectionFrontend } from '../../plugin-host/development/inspection.ts';
import type { PluginDevelopmentSession } from '../../plugin-host/development/session-selection.ts';
import type { HostFeature } from '../feature.ts';
import type { PluginContainers } from './compose-containers.ts';
import type { PluginHostServices } from './feature.ts';

/** The instance of an author's session. It starts to follow the session once `whenComposed` has answered. */
export function composeDevelopment(
  host: PluginHostServices,
  session: PluginDevelopmentSession,
  { hooks, watchdog }: PluginContainers,
  whenComposed: () => Promise<unknown>,
): HostFeature {
  const { manager, registry, contexts } = host;
  const { pluginId, inspect } = session.initial;
  let development: PluginDevelopmentHost | undefined;
  // Also true before the development host exists, because `undefined?.closed` is undefined. The
  // session thus counts as current from composition until the host closes.
  const isCurrent = (): boolean => !development?.closed;
  const report = (error: unknown): void =>
    host.reportFailure({
      ownerId: 'main:plugin-development',
      operationId: 'plugin.development.reload',
      code: 'plugin_dev_refused',
      message: 'The linked development package was refused',
      error,
    });

  // Hands out the function, not its present result, so the manager can ask again later and notice
  // that the session has closed. Other plugin ids get null.
  manager.usePorts({ developmentSession: (id) => (id === pluginId ? isCurrent : null) });
  hooks.development = {
    inspectionAllowed: (id) => inspect && id === pluginId && isCurrent(),
    createInspection(page, _session, isRunning) {
      // An inspection needs both its container to be running and the session to be current, and
      // the test is made again whenever it is asked.
      const inspection = createPluginInspectionFrontend(page, () => isRunning() && isCurrent(), report);
      if (inspection) development?.ownInspection(inspection);
      return inspection;
    },
  };

  /** A plugin is switched for a project: that of the first window, while there is one. */
  function inProject<Answer>(work: () => Answer): Answer {
    // With no window open, the work runs in whatever context the caller has.
    const page = registry.list()[0]?.page;
    return page ? contexts.run(page, work) : work();
  }

  function startPluginDevelopmentApplication(): void {
    development = new PluginDevelopmentHost(session, {
      packages: manager,
      link: ({ builtOutput }, digest, check) =>
        inProject(async () => {
          // If the package already has the wanted digest, installation is skipped and the plugin
          // is just enabled.
          if (manager.configPackageDigest(pluginId) !== digest) {
            await install(builtOutput, check);
          }
          await manager.setEnabled(pluginId, true);
        }),
      disable: (id) => inProject(() => manager.setEnabled(id, false)),
      bindOwnerCheck: (check) => watchdog.onSample(check),
      // The end of the session ends the application too, as this instance exists for it.
      ended: () => host.shell.quit(),
      report,
    });
    development.start();
  }
  const install = (_folder: string, _check: (copy: string) => void) =>
    Promise.reject(new Error('plugin_installer_unavailable'));
  // Started outside any project context, since the session is not bound to one request. A failed
  // composition and a failed start both end up in `report`.
  contexts.outside(() => void whenComposed().then(startPluginDevelopmentApplication).catch(report));
  // The host may not exist yet if shutdown comes before composition has finished, hence the
  // optional call.
  return { shutdown: { pluginDevelopment: () => development?.dispose() } };
}
