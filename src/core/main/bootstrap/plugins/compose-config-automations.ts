/*
 * Handles a plugin's request to configure the automation of one of its targets. The manager
 * decides on it, and the presenter puts the question to the person through the window's questions.
 */
import type { PluginConfigAutomationConfigureResult } from '#contracts/plugin-api/configuration/automation.ts';
import { pluginConfigAutomationChannels } from '#contracts/shared/channels/plugin-config.ts';
import { createWindowQuestionConfigAutomationPresenter } from '../../plugin-host/config/publication/window-presenters.ts';
import type { HostFeature } from '../feature.ts';
import type { PluginHostServices } from './feature.ts';

export function composeConfigAutomations({ channels, manager, plugins, questions }: PluginHostServices): HostFeature {
  const presenter = createWindowQuestionConfigAutomationPresenter(questions);
  channels.handle(
    pluginConfigAutomationChannels.pluginConfigTargetConfigureAutomation,
    async ({ page }, principal, localId) => {
      // The plugin is derived from the calling page and its principal; the request itself names
      // just the target by its local id.
      const pluginId = plugins.resolvePluginPrincipal(page, principal);
      const result = await manager.configureConfigAutomation(pluginId, localId, presenter);
      return result as PluginConfigAutomationConfigureResult;
    },
  );
  return {};
}
