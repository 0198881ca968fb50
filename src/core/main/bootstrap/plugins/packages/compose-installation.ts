/*
 * Creates the plugin installation, answers the channels for zip and folder installs, and connects
 * updates to the manager. The channels are registered before the check for available packages, so
 * a page gets an answer from them either way. The ports, the watch on other changes and the
 * shutdown step follow only when packages are available. Both return paths carry the installation
 * itself, on which later steps set further ports.
 */
import { sendEvent } from '#contracts/shared/channels/host.ts';
import { pluginInstallChannels } from '#contracts/shared/channels/plugins/plugins.ts';
import { pluginHealthChannels } from '#contracts/shared/channels/plugins/updates.ts';
import { resolveLocalizedText } from '#contracts/shared/i18n/localized-text.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import { attachPluginUpdateIpc } from '../../../ipc/plugins/packages/update-participants.ts';
import { createPluginInstallation, type PluginInstallation } from '../../../plugin-host/manager/installation.ts';
import { errorCode } from '../../../filesystem/file-errors.ts';
import { PLUGIN_PERMISSIONS_DECLINED } from '../../../plugin-host/permissions/install-review.ts';
import type { AskingWindow } from '../../../plugin-host/packages/installation/installer.ts';
import type { HostFeature } from '../../feature.ts';
import type { PluginHostServices } from '../feature.ts';

/** Installs, updates and their recovery. Removal and migration build on what it answers. */
export function composeInstallation(host: PluginHostServices): HostFeature & PluginInstallation {
  const { manager, quiesce, channels, registry, shell, instances } = host;
  // Compared by exact text and never emptied: the same notice ten times is reported once, while
  // one that differs by a single character counts as new.
  const told = new Set<string>();
  const report = (message: string): void => {
    // A journal that refuses changes does so at every listing.
    if (told.has(message)) return;
    told.add(message);
    host.reportFailure({
      ownerId: 'main:plugins',
      operationId: 'plugin.install',
      code: 'plugin_install_notice',
      message,
      error: new Error(message),
    });
  };
  const installation = createPluginInstallation(manager, {
    shell,
    instances,
    report,
    // Goes to each listed window. An empty display name falls back to the plugin id.
    returned({ id, name, version }) {
      const said = { name: resolveLocalizedText(name) || id, version };
      for (const { page } of registry.list()) sendEvent(page, pluginHealthChannels.onPluginUpdateReturned, said);
    },
  });
  const { installs, graph, installer } = installation;

  // Null means that the user declined the permissions; any other failure is passed on to the page
  // as an error.
  async function install<Answer>(page: Page, run: (window: AskingWindow) => Promise<Answer>): Promise<Answer | null> {
    manager.discovery.assertAvailable();
    // The window is looked up when the installer asks and not now. If the page's window is gone by
    // then, the first listed one takes its place, or null if there is none.
    const answer = await run(() => registry.windowFor(page) ?? registry.list()[0] ?? null).catch((error: unknown) => {
      if (errorCode(error) === PLUGIN_PERMISSIONS_DECLINED) return null;
      throw error;
    });
    // Also reached after a declined install, since that became null above, but not after other
    // errors.
    host.runtimePorts.applyPluginReadPaths();
    return answer;
  }
  const { pluginsInstallZip, pluginsInstallFolder } = pluginInstallChannels;
  channels.handle(pluginsInstallZip, ({ page }) => install(page, (window) => installer.installZip(window)));
  channels.handle(pluginsInstallFolder, ({ page }) => install(page, (window) => installer.installFolder(window)));
  if (!manager.packagesAvailable) return { ...installation, provides: {} };

  manager.usePorts({
    installs: {
      // A getter, because a plain property would keep the number from the time of wiring while
      // installs move on.
      get generation() {
        return installs.generation;
      },
      exclusive: (operation) => installs.exclusive(operation),
      // Plugins are listed and run although nothing can be changed.
      recover: () => installs.recover().catch((error: unknown) => report(String(error))),
    },
    updateGraph: graph,
  });
  const watching = installs.watchOthers();
  const onDispatchedEffect = attachPluginUpdateIpc(manager, {
    presenceFor: (pluginId) => quiesce.presenceFor(pluginId),
    hasRuntimeOwners: () => quiesce.hasRuntimeOwners(),
  });
  return {
    ...installation,
    provides: { onDispatchedEffect, applicationReleaseGate: () => graph.releaseGate() },
    shutdown: {
      // The watch ends before the installs it belongs to are disposed of.
      pluginPublication() {
        watching.dispose();
        installs.dispose();
      },
    },
  };
}
