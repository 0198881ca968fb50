/** What the person does to a plugin: switching it, deciding its permissions, removing it. */
import { sendEvent, type Call, type ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import { pluginManagerChannels } from '#contracts/shared/channels/plugins/plugins.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { Page, Shell, ShellWindow } from '#contracts/shared/shell/index.ts';
import type { PluginManager } from '../../plugin-host/manager/plugin-manager.ts';

/**
 * `windowOf` may give null when the host has no window at all, so each use has to cope with that.
 */
export interface AdministrationPorts {
  readonly plugins: PluginManager;
  /** The page's window, or else any of the host's. */
  readonly windowOf: (page: Page) => ShellWindow | null;
}

export function registerPluginPermissionIpc(
  channels: ChannelRegistrar,
  { plugins, windowOf }: AdministrationPorts,
): void {
  channels.handle(pluginManagerChannels.pluginsPermissions, (_call, id) => plugins.permissions.facts(id));
  // The window is added behind the decision's own arguments, so the manager has one to ask its
  // questions in.
  channels.handle(pluginManagerChannels.pluginsPermissionDecide, async ({ page }, ...decision) => {
    const outcome = await plugins.permissions.decide(...decision, windowOf(page));
    // Other pages hear of the change for these two outcomes alone. `unsaved` is among them, so it
    // is announced like a saved decision.
    if (outcome === 'saved' || outcome === 'unsaved') plugins.announceChange();
    return outcome;
  });
  channels.handle(pluginManagerChannels.pluginsSetEnabled, (_call, id, enabled) => plugins.setEnabled(id, enabled));
}

/**
 * Plugins call these channels themselves, so each handler first resolves the principal to an id.
 * The manager's channels above take the id as it is given.
 */
export function registerAgentTaskConsentIpc(
  channels: ChannelRegistrar,
  { plugins, windowOf }: AdministrationPorts,
  resolvePluginPrincipal: (page: Page, principal: PluginPrincipal) => string,
  pages: () => Iterable<Page>,
): void {
  const { pluginAgentTaskConsent, pluginAgentTaskAccessReview, pluginAgentTaskShareReview } = pluginManagerChannels;
  channels.handle(pluginAgentTaskConsent, ({ page }, principal) =>
    plugins.agentTaskConsent(resolvePluginPrincipal(page, principal)),
  );
  channels.handle(pluginAgentTaskAccessReview, async ({ page }, principal) => {
    const id = resolvePluginPrincipal(page, principal);
    const review = await plugins.reviewAgentTaskAccess(id, windowOf(page));
    // Null when the review changed nothing or the plugin has no known installation; in both cases
    // nobody is told.
    const installationId = review.changed ? plugins.consent.knownInstallation(id) : null;
    if (installationId !== null) {
      // Goes to each page and not just the one that asked, since the plugin may be running in
      // other windows too. The event names the installation, not the plugin id.
      for (const each of pages()) sendEvent(each, pluginManagerChannels.onAgentTaskConsentChanged, { installationId });
    }
    return review;
  });
  channels.handle(pluginAgentTaskShareReview, ({ page }, principal, request) =>
    plugins.reviewAgentTaskShare(resolvePluginPrincipal(page, principal), request, windowOf(page)),
  );
}

/**
 * Adds to the administration ports what removal needs: a save dialog, and the means to withdraw
 * the plugin's resources and read paths.
 */
export interface UninstallPorts extends AdministrationPorts {
  readonly shell: Pick<Shell, 'saveDialog'>;
  readonly revokePluginResources: (page: Page, pluginId: string, reason: string) => unknown;
  readonly applyPluginReadPaths: () => void;
}

export function registerPluginUninstallIpc(channels: ChannelRegistrar, ports: UninstallPorts): void {
  /** Null when the person chose none. */
  async function exportFile(call: Call, title: MessageKey, defaultName: string): Promise<string | null> {
    const window = ports.windowOf(call.page);
    const filters = [{ name: 'JSON', extensions: ['json'] }];
    // Without a window no dialog can be shown, and the null then counts as a person who chose no
    // file.
    const file = window && (await ports.shell.saveDialog({ title: t(title), defaultName, filters }, window));
    // The dialog may stay open for long, so the call is checked again before its answer is used.
    call.assertCurrent();
    return file;
  }

  // Both files are chosen before anything is removed, so closing either dialog leaves the plugin
  // as it was. An answer of false means that it was not uninstalled.
  channels.handle(pluginManagerChannels.pluginsUninstall, async (call, id, secrets, buffers) => {
    const secretFile =
      secrets === 'export'
        ? await exportFile(call, 'dialogs.removePluginExportSecrets', `${id}-secrets.json`)
        : undefined;
    // Null is a closed dialog and stops the removal; undefined means that no export was asked for
    // and lets it go on.
    if (secretFile === null) return false;
    const bufferFile =
      buffers === 'export'
        ? await exportFile(call, 'dialogs.removePluginExportBuffers', `${id}-recovery.json`)
        : undefined;
    if (bufferFile === null) return false;
    // The file for the buffers goes before the one for the secrets, the reverse of the order in
    // which they were asked for.
    if (!(await ports.plugins.uninstall(id, secrets, buffers, bufferFile, secretFile))) return false;
    // Resources are revoked and read paths applied only after a removal that succeeded, so a
    // refused one takes nothing from a running plugin.
    ports.revokePluginResources(call.page, id, 'uninstall');
    ports.applyPluginReadPaths();
    return true;
  });
}
