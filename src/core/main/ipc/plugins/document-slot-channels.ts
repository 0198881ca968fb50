/*
 * Lets a plugin reserve and release document slots from a page, after checking that each address
 * belongs to its own installation. Both handlers resolve the principal first and pass on the
 * window's owner id, not the page. Pages that have tried to reserve are remembered, so that the
 * returned function can release what they hold when a page's life ends.
 */
import { pluginDeclaredViews } from '#contracts/plugin-api/views/declarations.ts';
import {
  type PluginDocumentAddress,
  pluginDocumentAddressIssue,
} from '#contracts/plugin-api/views/documents/address.ts';
import { pluginViewInstallationTag } from '#contracts/plugin-api/views/ids.ts';
import type { ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import { pluginManagerChannels } from '#contracts/shared/channels/plugins/plugins.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { PluginManager } from '../../plugin-host/manager/plugin-manager.ts';

export interface DocumentSlotPorts {
  readonly plugins: Pick<PluginManager, 'installationIdentity' | 'admittedManifest' | 'ports'>;
  readonly resolvePluginPrincipal: (page: Page, principal: PluginPrincipal) => string;
  readonly windowOwnerId: (page: Page) => string;
}

const malformed = (reason: string): Error => new Error(`document_slot_malformed: ${reason}`);

/** Answers what to call when one life of a page has ended. */
export function registerPluginDocumentSlotIpc(
  channels: ChannelRegistrar,
  ports: DocumentSlotPorts,
): (page: Page) => void {
  const { plugins, windowOwnerId } = ports;
  // Held weakly, so that remembering a page here doesn't keep it in memory.
  const holders = new WeakSet<Page>();
  const ownerOf = (page: Page, principal: PluginPrincipal) => {
    const pluginId = ports.resolvePluginPrincipal(page, principal);
    const tag = pluginViewInstallationTag(plugins.installationIdentity(pluginId));
    // An address needs a valid form and the tag of this plugin's installation; either one alone
    // isn't enough.
    const owns = (address: PluginDocumentAddress): boolean =>
      pluginDocumentAddressIssue(address) === null && address.installationId === tag;
    return { pluginId, owns };
  };

  channels.handle(pluginManagerChannels.pluginsDocumentReserve, async ({ page }, principal, requests) => {
    const { pluginId, owns } = ownerOf(page, principal);
    const manifest = plugins.admittedManifest(pluginId);
    if (!manifest) throw malformed('package has no manifest');
    const declared = pluginDeclaredViews(manifest).flatMap(({ documentSlots = [] }) => documentSlots);
    // All requests are checked before any is reserved, so one bad request refuses the whole batch.
    for (const { address, slot } of requests) {
      const wanted = owns(address) && declared.find(({ id }) => id === address.slotId);
      // The slot must equal its declaration as JSON text, so the order of the keys counts too: the
      // same fields in another order are refused.
      if (!wanted || JSON.stringify(wanted) !== JSON.stringify(slot)) {
        throw malformed('reservation does not belong to this installation');
      }
    }
    // Noted before the wait, so that a page which ends during the reservation is still released.
    holders.add(page);
    await plugins.ports.documentSlots.reservePluginDocuments(windowOwnerId(page), requests);
  });

  channels.handle(pluginManagerChannels.pluginsDocumentRelease, async ({ page }, principal, addresses, disposition) => {
    // The principal is resolved once, even for an empty list, which then passes the check.
    if (!addresses.every(ownerOf(page, principal).owns)) throw malformed('release belongs to another installation');
    await plugins.ports.documentSlots.releasePluginDocuments(windowOwnerId(page), addresses, disposition);
  });

  return (page) => {
    // The delete is true only for a noted page, so a page without a reservation causes no release,
    // and a second call for the same life does nothing.
    if (holders.delete(page)) plugins.ports.documentSlots.releasePluginDocumentWindow(windowOwnerId(page));
  };
}
