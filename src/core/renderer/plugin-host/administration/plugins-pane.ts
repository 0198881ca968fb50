/*
 * Keeps the list of plugin cards in step with what the host reports. Each action on a plugin goes
 * through the ports and is followed by a new listing, whose entries and update standings are
 * stored together and then drawn. Drawing reconciles the cards by plugin id, then the group
 * filters, then the visible list, and each step relies on the one before. Searching and choosing a
 * group only hide or show cards that exist already. Once disposed, the pane ignores listings that
 * arrive late.
 */
import type { PluginPackageEntry } from '#contracts/plugin-api/packages/list-entry.ts';
import { PLUGIN_CONTAINER_CODES } from '#contracts/plugin-api/workers/container.ts';
import type { PluginUpdateStanding } from '#contracts/shared/channels/plugins/updates.ts';
import { currentLanguage, t } from '#contracts/shared/i18n/translation.ts';
import { isPluginActivationCandidate } from '#core/shared/plugin-api/activation/code-preparation.ts';
import { pluginErrorText } from '#core/shared/plugin-api/workers/error-text.ts';
import { element } from '../../ui/kit/element.ts';
import { kitButton, setKitButtonContent } from '../../ui/kit/kit-button.ts';
import { PressGuard } from '../../ui/kit/press-guard.ts';
import { reconcileChildren } from '../../ui/kit/reconcile-children.ts';
import { mayStopWithUnsaved } from '../stop-question.ts';
import { type CatalogueCard, type CatalogueCardPorts, renderCatalogueCard } from './catalogue-card.ts';
import {
  ALL_PLUGIN_GROUPS,
  groupFor,
  normalizeSearch,
  pluginManifestSearchText,
  pluginName,
} from './catalogue-text.ts';
import type { PluginAdministration } from './contract.ts';
import { optionalRequirementReport } from './dependency-report.ts';
import { installPluginPackages, uninstallPlugin } from './package-changes.ts';
import { searchField } from './parts.ts';
import { RetainedDocuments } from './retained-documents.ts';

/**
 * Compared with the start of a failure text, up to its colon.
 */
const CAPACITY_REFUSALS = ['plugin_capacity_exceeded', PLUGIN_CONTAINER_CODES.capacityExceeded];

interface CardRecord {
  /** The card is built anew when this changes. */
  readonly key: string;
  /**
   * What the search tokens are looked up in, made once when the card is built.
   */
  readonly search: string;
  readonly group: string;
  readonly view: CatalogueCard;
}

/** Lists, finds, installs, switches and removes plugins. It keeps nothing: after each change it lists them again. */
export class PluginsPane {
  readonly el: HTMLElement;
  readonly #ports: PluginAdministration;
  readonly #openCapacity: () => void;
  readonly #retained: RetainedDocuments;
  readonly #heading = element('h2');
  /**
   * The labels are empty until #refreshHeader fills them, which also replaces them when the
   * language changes.
   */
  readonly #buttons = {
    installZip: kitButton({ label: '', variant: 'primary', onClick: () => void this.install('zip') }),
    installFolder: kitButton({ label: '', onClick: () => void this.install('folder') }),
    refresh: kitButton({ label: '', onClick: () => void this.refresh() }),
    capacity: kitButton({ label: '', onClick: () => this.#openCapacity() }),
  };
  readonly #search = searchField(() => this.#renderList(true));
  readonly #filters = element('div', { class: 'v-chips', role: 'group' });
  readonly #notice = element('p', { class: 'plugins-notice', role: 'status', hidden: true });
  readonly #list = element('div', { class: 'plugins-list' });
  /**
   * By plugin id. Cards outlive a listing, so an unchanged plugin keeps its element.
   */
  readonly #cards = new Map<string, CardRecord>();
  readonly #lifetime = new AbortController();
  readonly #press: PressGuard;
  #entries: readonly PluginPackageEntry[] = [];
  #standings: readonly PluginUpdateStanding[] = [];
  /** The application was started without plugins. */
  #isOff = false;
  #activeGroup = ALL_PLUGIN_GROUPS;
  /**
   * The filters last drawn, as JSON, to tell whether the chips have to be replaced.
   */
  #shownFilters = '';
  #refreshing: Promise<void> | undefined;
  #disposed = false;

  constructor(ports: PluginAdministration, openCapacity: () => void) {
    this.#ports = ports;
    this.#openCapacity = openCapacity;
    this.#retained = new RetainedDocuments(ports, () => this.#renderList(false));
    this.el = element(
      'div',
      { class: 'plugins-pane' },
      element('header', { class: 'plugins-header' }, this.#heading, ...Object.values(this.#buttons)),
      element('div', { class: 'plugins-controls' }, this.#search.el, this.#filters),
      this.#notice,
      this.#list,
    );
    this.#press = new PressGuard(this.el, this.#lifetime.signal);
    this.#search.input.addEventListener('keydown', (event) => {
      // With text in the field, Escape clears it and goes no further. In an empty field it is left
      // to whoever listens above.
      if (event.key !== 'Escape' || this.#search.input.value === '') return;
      event.preventDefault();
      event.stopPropagation();
      this.#search.input.value = '';
      // Setting the value from code fires no input event, so the list is drawn by hand.
      this.#renderList(true);
    });
    this.#refreshHeader();
    void this.refresh();
  }

  /** Joins the listing that is under way. Never rejects. */
  refresh(): Promise<void> {
    if (this.#disposed) return Promise.resolve();
    // Callers share one promise until it settles. It is then cleared, so the next call starts a
    // new listing.
    return (this.#refreshing ??= this.#listPlugins().finally(() => (this.#refreshing = undefined)));
  }

  /** A listing that is under way may have been taken before the change. */
  async refreshAfterChange(): Promise<void> {
    // By the time this wait ends the old promise has been cleared, so the call below starts a
    // listing taken after the change, or joins one that another waiting caller has just started.
    await this.#refreshing;
    await this.refresh();
  }

  /** Shows which plugins run or have failed by now, without asking the host. */
  refreshStates(): void {
    if (!this.#disposed) this.#press.redraw(() => this.#render());
  }

  async install(kind: 'zip' | 'folder'): Promise<void> {
    await installPluginPackages(kind, this.#ports);
    await this.refreshAfterChange();
  }

  async setEnabled(entry: PluginPackageEntry, enabled: boolean): Promise<void> {
    if (!isPluginActivationCandidate(entry)) return;
    const { api, host } = this.#ports;
    // When the person refuses to stop it, the plugins are listed all the same, so the card is
    // drawn from the state that still holds.
    if (!enabled && !(await this.#mayStop(entry.id))) return this.refreshAfterChange();
    const change = (): Promise<void> => host.switchEnabled(() => api.pluginsSetEnabled(entry.id, enabled));
    // Switching off runs the change inside the host's stop of that plugin. Switching on needs no
    // stop and runs it directly.
    await (enabled ? change() : host.stoppedDuring(entry.id, change));
    await this.refreshAfterChange();
    if (enabled) this.#showCapacityOnRefusal(entry.id);
  }

  async reload(pluginId: string): Promise<void> {
    // Unlike setEnabled, a refusal here ends without a new listing.
    if (!(await this.#mayStop(pluginId))) return;
    await this.#ports.host.reload(pluginId);
    await this.refreshAfterChange();
    this.#showCapacityOnRefusal(pluginId);
  }

  async uninstall(pluginId: string): Promise<void> {
    // The question comes first. Nothing is listed again unless the removal reports that it took
    // place.
    if ((await this.#mayStop(pluginId)) && (await uninstallPlugin(pluginId, this.#ports)))
      await this.refreshAfterChange();
  }

  #mayStop(pluginId: string): Promise<boolean> {
    return mayStopWithUnsaved(this.#ports.host.unsavedInPlugin(pluginId));
  }

  refreshLanguage(): void {
    if (this.#disposed) return;
    this.#refreshHeader();
    // The cards' keys don't contain the language, so all cards are thrown away and built anew.
    this.#render(true);
  }

  dispose(): void {
    // Set first, because a listing under way checks it after its last wait and before it touches
    // the cards.
    this.#disposed = true;
    this.#lifetime.abort();
    for (const { view } of this.#cards.values()) view.dispose();
    this.#cards.clear();
  }

  #refreshHeader(): void {
    this.#heading.textContent = t('plugins.title');
    for (const name of ['installZip', 'installFolder', 'refresh', 'capacity'] as const) {
      setKitButtonContent(this.#buttons[name], { label: t(`plugins.${name}`) });
    }
    this.#search.setLabel(t('plugins.searchPlaceholder'));
    this.#filters.ariaLabel = t('plugins.groupsLabel');
  }

  async #listPlugins(): Promise<void> {
    this.#setBusy(true);
    this.#notice.textContent = t('plugins.catalogueLoading');
    this.#notice.classList.remove('v-error-text');
    // The loading text shows only while there are no plugins to look at. A later listing leaves
    // the old cards in view without it.
    this.#notice.hidden = this.#entries.length > 0;
    try {
      const { api } = this.#ports;
      // Everything is read into locals first. If one of the calls fails, the former entries and
      // standings stay as they were and only the notice changes.
      const entries = await api.pluginsList();
      // Only what was installed is ever updated here.
      const standings = entries.some(({ builtin }) => !builtin) ? await api.pluginUpdateStandings() : [];
      // Asked only for an empty list, to tell an application started without plugins from one that
      // has none installed.
      const isOff = entries.length === 0 && (await api.pluginsDisabled());
      if (this.#disposed) return;
      this.#isOff = isOff;
      for (const name of ['installZip', 'installFolder'] as const) this.#buttons[name].disabled = isOff;
      this.#entries = entries;
      this.#standings = standings;
      this.#press.redraw(() => this.#render());
      this.#notice.hidden = true;
    } catch (error) {
      if (this.#disposed) return;
      this.#notice.textContent = `${t('plugins.catalogueLoadError')} ${pluginErrorText(error)}`;
      this.#notice.classList.add('v-error-text');
      this.#notice.hidden = false;
    } finally {
      if (!this.#disposed) this.#setBusy(false);
    }
  }

  #setBusy(busy: boolean): void {
    // Switched off, it would lose the focus. A press joins the listing that is under way.
    this.#buttons.refresh.ariaDisabled = busy ? 'true' : null;
    this.el.ariaBusy = busy ? 'true' : null;
  }

  #render(languageChanged = false): void {
    // The order matters: the filters may fall back to all groups when the chosen one is gone, and
    // the list needs both that choice and the finished cards.
    this.#reconcileCards(languageChanged);
    this.#renderGroupFilters();
    this.#renderList(false);
  }

  #reconcileCards(languageChanged = false): void {
    const entries = this.#entries;
    const report = optionalRequirementReport(entries);
    for (const [id, { view }] of this.#cards) {
      // A card stays if its plugin is still listed, except on a change of language, when each one
      // goes. Deleting from a Map while walking it skips no other entry.
      if (!languageChanged && entries.some((entry) => entry.id === id)) continue;
      view.dispose();
      view.el.remove();
      this.#cards.delete(id);
    }
    const ports: CatalogueCardPorts = {
      ...this.#ports,
      entries,
      setEnabled: (entry, enabled) => this.setEnabled(entry, enabled),
      reload: (id) => this.reload(id),
      uninstall: (id) => this.uninstall(id),
      refresh: () => this.refresh(),
      decideUpdate: async (opId, choice) => {
        await this.#ports.api.pluginUpdateDecide(opId, choice);
        await this.refreshAfterChange();
      },
    };
    for (const entry of entries) {
      const { id, manifest, builtin, installationTag, attestation } = entry;
      // Only these facts force a new card. A new installationTag, for example, replaces the card,
      // while a new update standing reaches the old one through update.
      const key = JSON.stringify([manifest, builtin, isPluginActivationCandidate(entry), installationTag, attestation]);
      const unmet = report.get(id) ?? [];
      const standing = this.#standings.find(({ pluginId }) => pluginId === id);
      const old = this.#cards.get(id);
      if (old?.key === key) {
        old.view.update(entry, unmet, entries, standing);
        continue;
      }
      const group = groupFor(entry);
      const view = renderCatalogueCard(entry, group, unmet, standing, ports);
      old?.view.dispose();
      // The new card takes the old one's place in the document at once. A card for a new plugin is
      // placed later by #renderList.
      old?.view.el.replaceWith(view.el);
      this.#cards.set(id, { key, view, group: group.key, search: pluginManifestSearchText(entry, group.label) });
    }
  }

  #renderGroupFilters(): void {
    const labels = new Map<string, string>();
    // Several plugins may share a group. The first label found for a key is the one shown.
    for (const { key, label } of this.#entries.map(groupFor)) if (!labels.has(key)) labels.set(key, label);
    if (!labels.has(this.#activeGroup)) this.#activeGroup = ALL_PLUGIN_GROUPS;
    const collator = new Intl.Collator(currentLanguage(), { sensitivity: 'base' });
    const sorted = [...labels].toSorted(([, one], [, other]) => collator.compare(one, other));
    const filters = [[ALL_PLUGIN_GROUPS, t('plugins.allGroups')] as const, ...sorted];
    // Chips are replaced only when a key, label or the order changed, since replacing them would
    // drop the focus.
    if (JSON.stringify(filters) !== this.#shownFilters) {
      this.#shownFilters = JSON.stringify(filters);
      const chip = (key: string, label: string): HTMLElement =>
        element('button', { type: 'button', class: 'v-chip', onclick: () => this.#chooseGroup(key) }, label);
      const focused = [...this.#filters.children].indexOf(document.activeElement as Element);
      this.#filters.replaceChildren(...filters.map(([key, label]) => chip(key, label)));
      // The list came while somebody was on the way through the filters.
      if (focused >= 0) (this.#filters.children[Math.min(focused, filters.length - 1)] as HTMLElement).focus();
    }
    // Runs for kept chips too, so choosing another group changes only the pressed marks.
    filters.forEach(([key], position) => {
      const [chip, pressed] = [this.#filters.children[position], String(key === this.#activeGroup)];
      if (chip && chip.ariaPressed !== pressed) chip.ariaPressed = pressed;
    });
  }

  #chooseGroup(key: string): void {
    this.#activeGroup = key;
    this.#renderGroupFilters();
    this.#renderList(true);
  }

  #renderList(resetScroll: boolean): void {
    // Discarding a retained text may call this after the pane is gone, since its dialog waits for
    // an answer.
    if (this.#disposed) return;
    // Each token must occur in a card's search text, in whatever order. A blank search leaves no
    // tokens, and then every card passes.
    const tokens = normalizeSearch(this.#search.input.value).split(' ').filter(Boolean);
    const cards = this.#entries.flatMap(({ id }) => this.#cards.get(id) ?? []);
    for (const { view, group, search } of cards) {
      const inGroup = this.#activeGroup === ALL_PLUGIN_GROUPS || this.#activeGroup === group;
      const hidden = !inGroup || !tokens.every((token) => search.includes(token));
      if (view.el.hidden !== hidden) view.el.hidden = hidden;
    }
    const children = cards.map(({ view }) => view.el);
    const nameOf = (id: string): string => {
      const entry = this.#entries.find((each) => each.id === id);
      return entry ? pluginName(entry) : id;
    };
    // Retained texts appear only without a search, and whatever group is chosen.
    const retained = tokens.length === 0 && this.#retained.render(nameOf);
    if (retained) children.push(retained);
    // Also true for an empty list. Cards that exist but are all hidden give 'searchEmpty'. With no
    // cards, the block tells plugins switched off from none installed, and a retained card
    // suppresses it altogether.
    if (children.every(({ hidden }) => hidden))
      children.push(emptyBlock(cards.length > 0 ? 'searchEmpty' : this.#isOff ? 'disabled' : 'empty'));
    reconcileChildren(this.#list, children);
    if (resetScroll) this.#list.scrollTop = 0;
  }

  #showCapacityOnRefusal(pluginId: string): void {
    const failure = this.#ports.host.getFailure(pluginId);
    // The colon keeps longer codes out: 'plugin_capacity_exceeded: full' matches,
    // 'plugin_capacity_exceeded_x: full' doesn't. Without a failure nothing opens.
    if (!this.#disposed && CAPACITY_REFUSALS.some((code) => failure?.startsWith(`${code}:`))) this.#openCapacity();
  }
}

/**
 * The reason completes the translation keys: 'disabled' uses plugins.disabledTitle and
 * plugins.disabled, while 'searchEmpty' takes its text from plugins.searchEmptyHint.
 */
function emptyBlock(reason: 'searchEmpty' | 'disabled' | 'empty'): HTMLElement {
  return element(
    'div',
    { class: 'plugins-empty' },
    element('h3', {}, t(`plugins.${reason}Title`)),
    element('p', { class: 'v-hint' }, t(reason === 'searchEmpty' ? 'plugins.searchEmptyHint' : `plugins.${reason}`)),
  );
}
