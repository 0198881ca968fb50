/** A window asks for one plugin's code, and gets the bearer with which it runs. */
import {
  PLUGIN_ACTIVATION_DEADLINES,
  PLUGIN_ACTIVATION_GRAPH_LIMITS,
} from '#contracts/plugin-api/activation/limits.ts';
import { pluginViewInstallationTag } from '#contracts/plugin-api/views/ids.ts';
import type { ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import { pluginManagerChannels } from '#contracts/shared/channels/plugins/plugins.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import { PluginPreparationPriority } from '../../plugin-host/packages/admission/declarations/preparation.ts';
import { ACTIVATION_FACTS_FENCED } from '../../plugin-host/packages/admission/records.ts';
import { isExecutableEntry, startPrewarm } from './packages/listings.ts';
import type { PluginRuntimeChannelPorts } from './runtime-contract.ts';

/**
 * One request under way. `current` throws once the request may no longer go on. A request that
 * named no priority is recorded too, but `promote` refuses it.
 */
interface PreparationRow {
  readonly id: string;
  readonly declarationTag: string;
  readonly priority: PluginPreparationPriority | undefined;
  readonly current: () => void;
}

/** The preparations under way, so that a later request of the same page can promote one. */
export class PluginRuntimePreparationRequests {
  /**
   * The outer key is weak, so the table keeps no page alive. The inner key is the request id,
   * which needs to be unique only within its page.
   */
  readonly #pages = new WeakMap<Page, Map<string, PreparationRow>>();

  accept(
    page: Page,
    requestId: string | undefined,
    request: Omit<PreparationRow, 'priority'> & { readonly priority: string | undefined },
  ): { readonly priority: PluginPreparationPriority | undefined; readonly close: () => void } {
    // A request without an id cannot be named later, so it takes no row and its `close` does
    // nothing. The priority comes back undefined even if the request had one; the handler then
    // falls back to the plain string.
    if (requestId === undefined) return { priority: undefined, close() {} };
    const rows = this.#pages.get(page) ?? new Map<string, PreparationRow>();
    // An id is refused only while its first request is under way; once that row is closed, the id
    // may be used again.
    if (rows.has(requestId)) throw new Error('plugin_preparation_request_duplicate');
    if (rows.size >= PLUGIN_ACTIVATION_GRAPH_LIMITS.manifests) throw new Error('plugin_preparation_request_capacity');
    // This check and the making of the priority can both throw. They run before the row is stored,
    // since the caller gets no `close` with which to remove a row left behind.
    request.current();
    const priority = request.priority === undefined ? undefined : new PluginPreparationPriority(request.priority);
    const row = { ...request, priority };
    this.#pages.set(page, rows.set(requestId, row));
    const close = (): void => {
      // Compares the row itself and not just the id, so closing twice does no harm, even when a
      // newer request has since taken the same id.
      if (rows.get(requestId) !== row) return;
      rows.delete(requestId);
      if (rows.size === 0) this.#pages.delete(page);
    };
    return { priority, close };
  }

  promote(page: Page, id: string, declarationTag: string, requestId: string): boolean {
    const row = this.#pages.get(page)?.get(requestId);
    // An unknown request id gives an undefined row, which fails the first comparison. A known one
    // must also match the plugin and the declaration that it was recorded with.
    if (row?.id !== id || row.declarationTag !== declarationTag || !row.priority) return false;
    try {
      // A request whose page, call or deadline has lapsed is not promoted: the throw becomes the
      // answer false.
      row.current();
      row.priority.promote();
      return true;
    } catch {
      // The preparation itself fails with the reason.
      return false;
    }
  }
}

export function registerPluginRuntimePreparationIpc(
  channels: ChannelRegistrar,
  ports: PluginRuntimeChannelPorts,
): void {
  const { plugins } = ports;
  const { pluginsPrepareRuntime, pluginsPromoteRuntime, pluginsReadDeclaredStylesheet } = pluginManagerChannels;
  const requests = new PluginRuntimePreparationRequests();

  channels.handle(pluginsPrepareRuntime, async (call, id, declarationTag, wanted = Infinity, priority, requestId) => {
    const { page } = call;
    const { documentId } = page;
    const preparation = plugins.ports.activationPreparation(page);
    // Without a wish, `wanted` is Infinity and the host's own limit applies. An earlier wish
    // shortens the time; a later one is cut to the limit.
    const deadline = Math.min(wanted, Date.now() + PLUGIN_ACTIVATION_DEADLINES.activateMs);
    // Ties the request to the document that the page showed at its start, so a page that has since
    // loaded another fails here. It has to run again after each wait or outside step, and
    // `promote` runs it through the row.
    const current = (): void => {
      preparation?.assertCurrent();
      if (page.destroyed || page.documentId !== documentId) throw new Error(ACTIVATION_FACTS_FENCED);
      call.assertCurrent();
      if (Date.now() >= deadline) throw new Error('plugin_activation_expired');
    };
    current();
    const request = requests.accept(page, requestId, { id, declarationTag, priority, current });
    try {
      ports.ensureRendererResources(page);
      // Used when there is no priority object, as for a request without an id. A string other than
      // 'foreground' counts as 'background', and a missing one stays undefined.
      const raw = priority === undefined ? undefined : priority === 'foreground' ? 'foreground' : 'background';
      const entry = await plugins.prepareRuntime(id, declarationTag, request.priority ?? raw);
      current();
      if (entry.id !== id || entry.declarationTag !== declarationTag) throw new Error(ACTIVATION_FACTS_FENCED);
      // An entry that cannot run is handed back as it is: no principal is issued for it and
      // nothing is prewarmed.
      if (!isExecutableEntry(entry)) return entry;
      const installationTag = pluginViewInstallationTag(plugins.installationIdentity(id));
      ports.applyPluginReadPaths();
      // The last check before the principal is issued, so that a request that has lapsed gets
      // none.
      current();
      const prepared = { ...entry, principal: ports.principals.issue(page, id), installationTag };
      // Put off to a later turn of the event loop, so that the prewarm does not start before this
      // handler has returned its entry.
      if (preparation) setImmediate(() => startPrewarm(preparation, [prepared]));
      return prepared;
    } finally {
      // Runs on success and on failure alike; otherwise the row would go on using up the page's
      // capacity and block its id.
      request.close();
    }
  });
  channels.handle(pluginsPromoteRuntime, ({ page }, ...request) => requests.promote(page, ...request));
  channels.handle(pluginsReadDeclaredStylesheet, (_call, id, tag) => plugins.readDeclaredStylesheet(id, tag));
}
