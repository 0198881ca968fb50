/*
 * Wires the health of plugin updates to IPC and to the plugin manager. Windows read the standings,
 * decide on an update and report work that succeeded, while a watch on the update journal has the
 * manager announce a change when the standings differ. A rollback passes `mayReturn` before the
 * decision is recorded.
 */
import { pluginHealthChannels } from '#contracts/shared/channels/plugins/updates.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import { errorCode, fileError } from '../../../filesystem/file-errors.ts';
import type { PluginInstallation } from '../../../plugin-host/manager/installation.ts';
import { PLUGIN_PERMISSIONS_DECLINED } from '../../../plugin-host/permissions/install-review.ts';
import { revalidateProductServiceCatalogue } from '../../../plugin-host/packages/updates/product-catalogue.ts';
import type { PluginSelectionJournalStore } from '../../../plugin-host/packages/updates/selection-journal.ts';
import { pluginUpdateStandings } from '../../../plugin-host/packages/updates/standings.ts';
import { pluginUpdateJournalPath } from '../../../plugin-host/packages/updates/journal-store.ts';
import { watchJournal } from '../../../filesystem/watch/journal-watch.ts';
import type { HostFeature } from '../../feature.ts';
import type { PluginHostServices } from '../feature.ts';

/** What updates are judged by: the choices of providers, the product's catalogue, and the work that plugins get done. */
export function composeUpdateEvidence(
  host: PluginHostServices,
  installation: PluginInstallation,
  selections: PluginSelectionJournalStore,
): HostFeature {
  installation.usePorts({ selections, revalidateProductServiceCatalogue });
  // Looked up at each use, so the handlers follow `installation.installs` and not a value captured
  // during composition.
  const health = () => installation.installs.health;
  const standings = () => pluginUpdateStandings(health().snapshot());
  let known = '[]';
  // Whichever instance has kept an update or taken it back, every card says so.
  const watching = watchJournal(pluginUpdateJournalPath(host.userDataDirectory), () => {
    const current = JSON.stringify(standings());
    // Comparing the JSON text keeps a journal write that leaves the standings alone from
    // announcing anything. As `known` starts as `[]`, a first event with no standings is silent,
    // while one with a single entry announces.
    if (current === known) return;
    known = current;
    host.manager.announceChange();
  });
  host.channels.handle(pluginHealthChannels.pluginUpdateStandings, standings);
  /** False when the person stays with the update after all. */
  async function mayReturn(page: Page, opId: string): Promise<boolean> {
    try {
      // An update that cannot return skips the review and still gives true, which leaves the
      // refusal to `decide`.
      const canReturn = standings().some((each) => each.opId === opId && each.canReturn);
      if (canReturn) await installation.reviewReturn(opId, () => host.registry.windowFor(page) ?? null);
      return true;
    } catch (error) {
      // Declining the permissions is an answer and not a failure, so it becomes false. Other
      // errors go on to the window.
      if (errorCode(error) === PLUGIN_PERMISSIONS_DECLINED) return false;
      throw error;
    }
  }
  host.channels.handle(pluginHealthChannels.pluginUpdateDecide, async ({ page }, opId, choice) => {
    if (choice === 'seen') return health().acknowledge(opId);
    if (choice === 'rollback' && !(await mayReturn(page, opId))) return false;
    const answer = health().decide(opId, choice);
    // An update that is already settled answers false without an error. Any other refusal throws,
    // with its code in the message.
    if (answer.ok || answer.code === 'update_health_settled') return answer.ok;
    throw fileError(answer.code, t('pluginErrors.updateNotReturned', { code: answer.code }));
  });
  host.channels.handle(pluginHealthChannels.reportPluginWorkSucceeded, ({ page }, principal, surface, origin) => {
    // The plugin comes from the page and its principal, not from a plugin id in the message.
    const pluginId = host.principals.resolvePluginPrincipal(page, principal);
    health().observe(pluginId, { kind: 'work', outcome: 'succeeded', surface, origin });
  });
  return { shutdown: { lifecycle: () => watching.dispose() } };
}
