/*
 * Connects the window-facing channels for other tools' configuration targets to the plugin
 * manager. Each handler first resolves the calling page and the principal it sent to a plugin
 * identity, and the manager sees that identity instead of the raw principal. The manager's answer
 * goes back to the page as it is. Calls that may have to ask the person something also carry the
 * questions service or a presenter built on it. Nothing is kept between calls, so the feature
 * returns no hooks.
 */
import { pluginConfigTargetChannels } from '#contracts/shared/channels/plugins/config.ts';
import { createWindowQuestionConfigAutomationPresenter } from '../../plugin-host/config/publication/window-presenters.ts';
import type { HostFeature } from '../feature.ts';
import type { PluginHostServices } from './feature.ts';

/** What a plugin asks about other tools' configuration. The manager knows which of them may. */
export function composeConfigTargets(host: PluginHostServices): HostFeature {
  const { channels, manager, questions } = host;
  const { resolvePluginPrincipal } = host.plugins;
  const automation = createWindowQuestionConfigAutomationPresenter(questions);
  const rows = pluginConfigTargetChannels;
  channels.handle(rows.pluginConfigTargetInspect, ({ page }, principal, localIds) =>
    manager.inspectConfigTargets(resolvePluginPrincipal(page, principal), localIds),
  );
  channels.handle(rows.pluginConfigTargetGetMutation, ({ page }, principal, idempotencyKey) =>
    manager.getConfigTargetMutation(resolvePluginPrincipal(page, principal), idempotencyKey),
  );
  channels.handle(rows.pluginConfigTargetApplyMany, ({ page }, principal, requests, options) =>
    manager.applyConfigTargets(resolvePluginPrincipal(page, principal), requests, options),
  );
  channels.handle(rows.pluginConfigTargetInspectAutomations, ({ page }, principal, localIds) =>
    manager.inspectConfigAutomations(resolvePluginPrincipal(page, principal), localIds),
  );
  channels.handle(rows.pluginConfigTargetConfigureAutomation, ({ page }, principal, localId) =>
    manager.configureConfigAutomation(resolvePluginPrincipal(page, principal), localId, automation),
  );
  channels.handle(rows.pluginConfigTargetOpenRecovery, ({ page }, principal) =>
    manager.openConfigTargetRecovery(resolvePluginPrincipal(page, principal), questions),
  );
  // Opening needs an owner as well as the plugin. The window owner id is looked up per call
  // because this one handler serves requests from different pages.
  channels.handle(rows.pluginConfigTargetOpen, ({ page }, principal, localId) => {
    const owner = { page, ownerId: host.windowOwnerId(page) };
    return manager.openProtectedConfigTarget(resolvePluginPrincipal(page, principal), localId, owner, questions);
  });
  return {};
}
