import { readFileSync } from 'node:fs';
import path from 'node:path';
import { manifestProperty } from '#contracts/plugin-api/packages/manifest-reading.ts';
import { PluginDevelopmentHost } from '../../../plugin-host/development/development-host.ts';
import { createPluginInspectionFrontend } from '../../../plugin-host/development/inspection.ts';
import type { PluginDevelopmentSession } from '../../../plugin-host/development/session-selection.ts';
import type { PluginInstallation } from '../../../plugin-host/manager/installation.ts';
import type { HostFeature } from '../../feature.ts';
import type { PluginContainers } from '../compose-containers.ts';
import type { PluginHostServices } from '../feature.ts';

/** The instance of an author's session. It starts to follow the session once `whenComposed` has answered. */
export function composeDevelopment(
  host: PluginHostServices,
  session: PluginDevelopmentSession,
  { hooks, watchdog }: PluginContainers,
  whenComposed: () => Promise<PluginInstallation['installer']>,
): HostFeature {
  const { manager, registry, contexts } = host;
  const { pluginId, inspect } = session.initial;
  let development: PluginDevelopmentHost | undefined;
  const isCurrent = (): boolean => !development?.closed;
  const report = (error: unknown): void =>
    host.reportFailure({
      ownerId: 'main:plugin-development',
      operationId: 'plugin.development.reload',
      code: 'plugin_dev_refused',
      message: 'The linked development package was refused',
      error,
    });

  manager.usePorts({ developmentSession: (id) => (id === pluginId ? isCurrent : null) });
  hooks.development = {
    inspectionAllowed: (id) => inspect && id === pluginId && isCurrent(),
    createInspection(page, _session, isRunning) {
      const inspection = createPluginInspectionFrontend(page, () => isRunning() && isCurrent(), report);
      if (inspection) development?.ownInspection(inspection);
      return inspection;
    },
  };

  /** A plugin is switched for a project: that of the first window, while there is one. */
  function inProject<Answer>(work: () => Answer): Answer {
    const page = registry.list()[0]?.page;
    return page ? contexts.run(page, work) : work();
  }

  /** Where the package was last switched on. */
  let project: string | null = null;
  let isQuitting = false;
  async function disable(id: string): Promise<void> {
    if (!isQuitting) return inProject(() => manager.setEnabled(id, false));
    // At a quit the manager has let go of its packages, and the windows may be gone: only the stored switch is left.
    contexts.outside(() => {
      host.settings.setActiveWorkspace(project);
      host.settings.setPluginEnabled(id, false);
    });
  }

  function startPluginDevelopmentApplication(installer: PluginInstallation['installer']): void {
    development = new PluginDevelopmentHost(session, {
      packages: manager,
      link: ({ builtOutput }, digest, check) =>
        inProject(async () => {
          // The installer would put a package of another id beside this one, and nothing would switch it off.
          const checkCopy = (copy: string): void => {
            check(copy);
            const manifest: unknown = JSON.parse(readFileSync(path.join(copy, 'plugin.json'), 'utf8'));
            if (manifestProperty(manifest, 'id') !== pluginId) throw new Error('plugin_dev_plugin_id_refused');
          };
          if (manager.configPackageDigest(pluginId) !== digest) {
            await installer.installFolder(() => registry.list()[0] ?? null, builtOutput, checkCopy);
          }
          project = host.settings.activeWorkspace;
          await manager.setEnabled(pluginId, true);
          host.runtimePorts.applyPluginReadPaths();
        }),
      disable,
      bindOwnerCheck: (check) => watchdog.onSample(check),
      ended: () => host.shell.quit(),
      report,
    });
    development.start();
  }
  contexts.outside(() => void whenComposed().then(startPluginDevelopmentApplication).catch(report));
  return {
    shutdown: {
      pluginDevelopment() {
        isQuitting = true;
        return development?.dispose();
      },
    },
  };
}
