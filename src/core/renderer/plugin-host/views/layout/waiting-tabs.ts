import { pluginDeclaredViews } from '#contracts/plugin-api/views/declarations.ts';
import type { PluginViewLayoutEntry } from '#contracts/plugin-api/views/layout.ts';
import { resolveLocalizedText } from '#contracts/shared/i18n/localized-text.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { PluginEntry } from '../../activation/contract.ts';
import { pluginName } from '../../administration/catalogue-text.ts';
import { ownsRestoredView } from '../../activation/passes/restored-views.ts';
import type { PluginWindowLayout } from './window-layout.ts';

export interface WaitingTabPorts {
  readonly layout: Pick<PluginWindowLayout, 'giveUpHeld' | 'heldViews' | 'waitingTexts'>;
  /** The window is on its way to another project, whose session brings its own tabs. */
  isLeaving(): boolean;
  /** The host is changing the plugin's package, and may bring the old one back. */
  isChanging(pluginId: string): boolean;
  /** Why the plugin ended by itself. */
  endReason(pluginId: string): string | undefined;
  startOwners(tabs: readonly PluginViewLayoutEntry[]): Promise<unknown>;
  notify(message: string): void;
}

/** The tabs whose plugins don't run: tells where their unsaved text is, and brings them back with their plugins. */
export class WaitingTabs {
  readonly #ports: WaitingTabPorts;
  #listed: ReadonlyMap<string, PluginEntry> = new Map();
  /** Plugins of whose kept text the person knows. */
  readonly #told = new Set<string>();

  constructor(ports: WaitingTabPorts) {
    this.#ports = ports;
  }

  /** Takes the plugins that may run. */
  pluginsListed(entries: readonly PluginEntry[]): void {
    const before = this.#listed;
    this.#listed = new Map(entries.map((entry) => [entry.id, entry]));
    if (this.#ports.isLeaving()) return;
    this.#giveUpForeign();
    const back = this.#ports.layout.heldViews().filter(({ pluginId: id }) => this.#listed.has(id) && !before.has(id));
    if (back.length > 0) {
      this.#ports
        .startOwners(back)
        .catch((error: unknown) => console.error('[plugins] tabs did not come back:', error));
    }
    this.#tellOfTexts(before);
  }

  /** A tab that its plugin no longer declares will never open again. */
  #giveUpForeign(): void {
    const { isChanging, layout } = this.#ports;
    const foreign = layout.heldViews().filter((tab) => {
      const owner = this.#listed.get(tab.pluginId);
      return owner && !isChanging(owner.id) && !ownsRestoredView(owner, tab);
    });
    if (foreign.length > 0) layout.giveUpHeld(foreign);
  }

  #tellOfTexts(before: ReadonlyMap<string, PluginEntry>): void {
    const { endReason, layout, notify } = this.#ports;
    const waiting = new Map(layout.waitingTexts().map(({ tab }) => [tab.pluginId, tab]));
    for (const id of this.#told) if (!waiting.has(id)) this.#told.delete(id);
    for (const [id, { record }] of waiting) {
      const owner = before.get(id);
      const hasStopped = !this.#listed.has(id) || endReason(id) !== undefined;
      if (!owner || !hasStopped || this.#told.has(id)) continue;
      this.#told.add(id);
      const template = pluginDeclaredViews(owner.manifest).find((view) => view.id === record.templateId);
      const title = template ? resolveLocalizedText(template.title) : record.templateId;
      notify(t('pluginTabs.textKept', { title, plugin: pluginName(owner) }));
    }
  }
}
