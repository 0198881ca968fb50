import { pluginHealthChannels } from '#contracts/shared/channels/plugins/updates.ts';
import type { PluginInstallation } from '../../../plugin-host/manager/installation.ts';
import { revalidateProductServiceCatalogue } from '../../../plugin-host/packages/updates/product-catalogue.ts';
import type { PluginSelectionJournalStore } from '../../../plugin-host/packages/updates/selection-journal.ts';
import type { HostFeature } from '../../feature.ts';
import type { PluginHostServices } from '../feature.ts';

/** What updates are judged by: the choices of providers, the product's catalogue, and the work that plugins get done. */
export function composeUpdateEvidence(
  host: PluginHostServices,
  installation: PluginInstallation,
  selections: PluginSelectionJournalStore,
): HostFeature {
  installation.usePorts({ selections, revalidateProductServiceCatalogue });
  host.channels.handle(pluginHealthChannels.reportPluginWorkSucceeded, ({ page }, principal, surface, origin) => {
    const pluginId = host.principals.resolvePluginPrincipal(page, principal);
    installation.installs.health.observe(pluginId, { kind: 'work', outcome: 'succeeded', surface, origin });
  });
  return {};
}
