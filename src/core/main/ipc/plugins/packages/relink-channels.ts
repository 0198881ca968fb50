/*
 * Lets a plugin point one of its declared tools at a program that the person picks, ask for the
 * link's status and remove it. Each request first turns the principal into a plugin and its
 * installation, then works on the shared `relinks`. Expected refusals come back as a result with a
 * code, while other errors fail the call.
 */
import type { ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import { pluginToolRelinkChannels, type ToolRelinkResult } from '#contracts/shared/channels/plugins/relinks.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { IpcPluginPrincipals } from '../../../plugin-host/principals/principals.ts';
import { type PluginToolRelinks, ToolRelinkError } from '../../../plugin-host/relinks/tool-relinks.ts';

export interface ToolRelinkIpcPorts extends Pick<IpcPluginPrincipals, 'resolvePluginPrincipal' | 'assertCapability'> {
  readonly relinks: PluginToolRelinks;
  installationOf(pluginId: string): string;
  /** Nothing when the person cancels. */
  pickFile(page: Page, title: string): Promise<string | undefined>;
}

/**
 * Awaiting inside the `try` matters: returned without it, a rejected promise would get past the
 * catch and its code would be lost.
 */
async function resultOf<Value>(work: () => Value | Promise<Value>): Promise<ToolRelinkResult<Value>> {
  try {
    return { ok: true, value: await work() };
  } catch (error) {
    if (error instanceof ToolRelinkError) return { ok: false, code: error.code };
    throw error;
  }
}

export function registerToolRelinkIpc(channels: ChannelRegistrar, ports: ToolRelinkIpcPorts): void {
  const { relinks } = ports;
  // Called outside `resultOf` by all three handlers, so a refused principal fails the call and is
  // not answered with a code.
  function ownerOf(page: Page, principal: PluginPrincipal): [pluginId: string, installationId: string] {
    const pluginId = ports.resolvePluginPrincipal(page, principal);
    return [pluginId, ports.installationOf(pluginId)];
  }

  channels.handle(pluginToolRelinkChannels.pluginToolRelink, ({ page }, principal, tool) => {
    const [pluginId, installationId] = ownerOf(page, principal);
    // The picked program runs with arguments of the plugin's choosing.
    const assertMayRun = (): void => void ports.assertCapability(page, principal, 'exec');
    return resultOf(async () => {
      // Comes before the dialog, so a tool that can't be relinked is answered without troubling
      // the person.
      relinks.relinkable(pluginId, tool);
      // Asked before the dialog, so a plugin without the right can't make one appear.
      assertMayRun();
      const picked = await ports.pickFile(page, t('dialogs.relinkTool', { tool }));
      // Thrown inside `resultOf`, so cancelling reaches the plugin as `{ ok: false, code:
      // 'tool_relink_cancelled' }`.
      if (picked === undefined) throw new ToolRelinkError('tool_relink_cancelled');
      // The check is handed on because the dialog may stay open for long and the right may be
      // withdrawn meanwhile. `relink` can then ask again before it runs the program.
      const { version } = await relinks.relink(pluginId, installationId, tool, picked, assertMayRun);
      return { bound: true, version };
    });
  });
  // Needs a valid principal but not the `exec` capability, and the same holds for unlinking below.
  channels.handle(pluginToolRelinkChannels.pluginToolRelinkStatus, ({ page }, principal, tool) => {
    const owner = ownerOf(page, principal);
    return resultOf(() => relinks.status(...owner, tool));
  });
  channels.handle(pluginToolRelinkChannels.pluginToolUnlink, ({ page }, principal, tool) => {
    const owner = ownerOf(page, principal);
    return resultOf(() => ({ unlinked: relinks.unlink(...owner, tool) }));
  });
}
