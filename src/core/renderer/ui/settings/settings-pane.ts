/*
 * Draws the settings screen and keeps it in step with the stored settings. Sections and blocks
 * render into forms through one shared `SettingsForm`, whose calls lead back into the pane. An
 * edit is laid over the last stored snapshot at once, sent to `onChange`, and dropped from the
 * overlay when that settles; `refresh` brings the new snapshot. When the merged result differs
 * from before, the screen is redrawn whole, though not under a text field in use. Search and
 * choice of section change only classes and attributes on what is drawn. `dispose` ends the
 * listeners and stops later redraws.
 */
import { currentLanguage, t } from '#contracts/shared/i18n/translation.ts';
import type {
  SettingKey,
  SettingOrigin,
  SettingsPatch,
  SettingsSnapshot,
} from '#contracts/shared/settings/snapshot.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import { element } from '../kit/element.ts';
import { icon } from '../kit/icon.ts';
import type { SettingsBlock, SettingsForm, SettingsSection } from './contract.ts';
import { originBadge } from './origin-badge.ts';
import { redraw } from './redraw.ts';
import { indexSection, matches, type SearchGroup, searchTokens, settingsSearchableText } from './section-search.ts';
import './settings.css';

export interface SettingsPaneOptions {
  readonly settings: SettingsSnapshot;
  readonly sections: readonly SettingsSection[];
  /**
   * Drawn below the rows of the section whose id they name; a block naming an absent section
   * appears nowhere.
   */
  readonly blocks?: readonly SettingsBlock[];
  readonly offers: (key: SettingKey) => boolean;
  /** Stores a change. The pane is told the settings after it by `refresh`. */
  readonly onChange: (patch: SettingsPatch) => Promise<void>;
  readonly onNotify: (message: string, isError: boolean) => void;
  readonly settingOrigins: () => Promise<Readonly<Record<SettingKey, SettingOrigin>>>;
  /** Makes the project's value of a setting the person's own. */
  readonly promoteSetting: (key: SettingKey) => Promise<void>;
}

interface ShownSection {
  readonly id: string;
  readonly title: string;
  readonly tab: HTMLButtonElement;
  readonly panel: HTMLElement;
  readonly form: HTMLElement;
  /**
   * Filled after drawing and again when the rows of `form` change, hence not readonly.
   */
  groups: readonly SearchGroup[];
}

const FIRST_SECTION = 'interface';

/** The settings screen: sections with a list of them, a search over all, and every edit stored at once. */
export class SettingsPane {
  readonly el = element('div', { class: 'settings-pane' });
  /**
   * These functions look the fields up when called. The object is created before the constructor
   * has set `#options`, so reading a value here directly would give undefined.
   */
  readonly #form: SettingsForm = {
    current: () => this.#settings,
    emit: (patch) => void this.#emit(patch),
    row: (label, control, key) => this.#row(label, control, key),
    notify: (message, isError = false) => this.#notify(message, isError),
    offers: (key) => this.#options.offers(key),
    rebuild: () => this.rebuild(),
    whenGone: (end) => void this.#ends.push(end),
    rowsChanged: (parent) => this.#indexAgain(parent),
  };
  readonly #options: SettingsPaneOptions;
  readonly #title = element('h1', { class: 'settings-title' });
  readonly #searchInput = element('input', {
    type: 'text',
    class: 'v-input',
    spellcheck: false,
    autocomplete: 'off',
    oninput: () => this.applySearch(),
    onkeydown: (event) => this.#onSearchKey(event),
  });
  readonly #navigation = element('div', {
    class: 'settings-navigation',
    role: 'tablist',
    'aria-orientation': 'vertical',
    onkeydown: (event) => this.#onTabKey(event),
  });
  readonly #content = element('div', { class: 'settings-main' });
  readonly #emptyState = element('p', { class: 'v-empty', role: 'status' });
  /** What the window said last, and what it was asked to store since. */
  #stored: SettingsSnapshot;
  /**
   * A set keeps the order of insertion, so of two edits to the same key the later one wins in
   * `#merged`.
   */
  readonly #pending = new Set<SettingsPatch>();
  #settings: SettingsSnapshot;
  /** Where values come from that are not the person's own. */
  #origins: ReadonlyMap<SettingKey, SettingOrigin> = new Map();
  #sections: readonly ShownSection[] = [];
  #activeSection = FIRST_SECTION;
  #drawnLanguage = '';
  /** What follows the world for the rows that are drawn. */
  readonly #ends: (() => void)[] = [];
  /**
   * True while a redraw waits for a text field to lose the focus, so that repeated repaints add
   * just one listener.
   */
  #waitsForField = false;
  #isDisposed = false;

  constructor(options: SettingsPaneOptions) {
    this.#options = options;
    this.#stored = options.settings;
    this.#settings = options.settings;
    const search = element('label', { class: 'v-search' }, icon('search'), this.#searchInput);
    this.el.append(element('div', { class: 'settings-sidebar' }, this.#title, search, this.#navigation), this.#content);
    // The screen is drawn first, without badges; origins arrive later and cause a repaint if there
    // are some to show.
    this.rebuild();
    void this.#loadOrigins();
  }

  /** Shows the settings now in force. */
  refresh(next: SettingsSnapshot): void {
    this.#stored = next;
    this.#compute();
    void this.#loadOrigins();
  }

  /** Draws everything anew from the present settings. Section, search and focus stay. */
  rebuild(): void {
    if (this.#isDisposed) return;
    // Must precede the drawing, in which the new rows register their own ends; afterwards it would
    // end those as well.
    this.#leaveSections();
    // The field that a repaint waited for is about to be replaced, so a later one must be free to
    // wait anew.
    this.#waitsForField = false;
    this.#drawnLanguage = currentLanguage();
    this.#title.textContent = t('settings.title');
    this.#searchInput.placeholder = t('settings.searchPlaceholder');
    this.#searchInput.setAttribute('aria-label', t('settings.searchPlaceholder'));
    this.#navigation.setAttribute('aria-label', t('settings.sections'));
    this.#emptyState.textContent = t('settings.searchEmpty');
    const { scrollTop } = this.#content;
    redraw(this.el, '.settings-row, [role="tab"]', () => {
      this.#sections = this.#options.sections.flatMap((section) => this.#section(section));
      this.#navigation.replaceChildren(...this.#sections.map(({ tab }) => tab));
      this.#content.replaceChildren(...this.#sections.map(({ panel }) => panel), this.#emptyState);
      // Has to precede `applySearch`: with no groups a query could match nothing but section
      // titles.
      for (const section of this.#sections) section.groups = indexSection(section.form);
      this.applySearch();
    });
    this.#content.scrollTop = scrollTop;
  }

  /** Shows what the query finds, and always one section of it. */
  applySearch(): void {
    const tokens = searchTokens(this.#searchInput.value);
    const visible = this.#sections.filter((section) => {
      // A hit in the title shows the section whole; otherwise just the matching groups stay, and a
      // section with none of them loses its tab.
      const isWhole = tokens.length === 0 || matches(section.title, tokens);
      const found = section.groups.filter((group) => isWhole || matches(settingsSearchableText(group), tokens));
      for (const group of section.groups) group.classList.toggle('hidden', !found.includes(group));
      return isWhole || found.length > 0;
    });
    // The section in view stays if the query leaves it visible, else the first visible one takes
    // over. With no hit at all `#activeSection` is kept, so clearing the query returns to it.
    const active = visible.find(({ id }) => id === this.#activeSection) ?? visible[0];
    if (active) this.#activeSection = active.id;
    for (const section of this.#sections) {
      const { tab, panel } = section;
      const isActive = section === active;
      tab.classList.toggle('hidden', !visible.includes(section));
      tab.classList.toggle('active', isActive);
      tab.classList.toggle('v-primary', isActive);
      tab.classList.toggle('v-ghost', !isActive);
      tab.setAttribute('aria-selected', String(isActive));
      // One tab alone is reachable with the Tab key, and the arrows move between the others.
      // `#onSearchKey` finds the active tab by this value.
      tab.tabIndex = isActive ? 0 : -1;
      panel.classList.toggle('hidden', !isActive);
    }
    this.#emptyState.classList.toggle('hidden', active !== undefined);
  }

  focus(): void {
    if (!this.el.contains(document.activeElement)) this.#searchInput.focus();
  }

  dispose(): void {
    // Edits and origins still under way may ask for a redraw later; `rebuild` then returns early
    // and registers no new listeners.
    this.#isDisposed = true;
    this.#leaveSections();
  }

  #indexAgain(form: HTMLElement): void {
    const section = this.#sections.find((each) => each.form === form);
    // A form that is still being rendered isn't in the list yet; `rebuild` indexes it afterwards.
    if (!section) return;
    section.groups = indexSection(form);
    this.applySearch();
  }

  #leaveSections(): void {
    const { sections, blocks = [] } = this.#options;
    for (const part of [...sections, ...blocks]) part.leave?.();
    // `splice(0)` empties the list before the first call, so no end runs twice.
    for (const end of this.#ends.splice(0)) end();
  }

  /**
   * Answers with one section or none, for `flatMap`. Emptiness is judged after the blocks are
   * drawn, since a block alone is enough to keep a section.
   */
  #section(section: SettingsSection): ShownSection[] {
    const { id } = section;
    const form = element('div');
    section.render(this.#form, form);
    for (const block of this.#options.blocks ?? []) if (block.section === id) block.render(this.#form, form);
    if (!form.hasChildNodes()) return [];
    const title = t(section.title);
    const [tabId, panelId] = [`settings-tab-${id}`, `settings-section-${id}`];
    const tab = element(
      'button',
      {
        id: tabId,
        type: 'button',
        class: 'v-btn',
        role: 'tab',
        'aria-controls': panelId,
        onclick: () => this.#activate(id),
      },
      title,
    );
    const panel = element(
      'section',
      { id: panelId, class: 'settings-section', role: 'tabpanel', 'aria-labelledby': tabId },
      element('h2', {}, title),
      form,
    );
    return [{ id, title, tab, panel, form, groups: [] }];
  }

  #activate(id: string): void {
    if (id !== this.#activeSection) this.#content.scrollTop = 0;
    this.#activeSection = id;
    this.applySearch();
  }

  #row(label: string, control: HTMLElement, key?: SettingKey): HTMLElement {
    const badge = key && originBadge(key, this.#origins.get(key), (each) => void this.#promote(each));
    const children = [element('span', { class: 'settings-label' }, label), badge, control];
    const field = control.matches('.v-check') ? control.firstElementChild : control;
    const isField = field?.matches('input, select') ?? false;
    // A row around a single input or select is a label, so a click on its text reaches the field.
    // The `aria-label` keeps the text of the badge out of the field's name. Other controls, such
    // as a block with buttons, get a group, as a label would pass clicks on to one of them.
    if (isField) {
      field?.setAttribute('aria-label', label);
      return element('label', { class: 'settings-row' }, ...children);
    }
    return element('div', { class: 'settings-row', role: 'group', 'aria-label': label }, ...children);
  }

  /**
   * Runs without a pause up to `onChange`, so `current()` shows the patch as soon as `emit`
   * returns, and callers rely on that when they rebuild next. The patch stops counting when
   * `onChange` settles: after a failure the old value is drawn again, and after success `refresh`
   * must have come by then, or the old value shows until it does.
   */
  async #emit(patch: SettingsPatch): Promise<void> {
    this.#pending.add(patch);
    this.#settings = this.#merged();
    try {
      await this.#options.onChange(patch);
    } catch (error) {
      this.#report(error);
    } finally {
      this.#pending.delete(patch);
      this.#compute();
    }
  }

  /**
   * With a stored delay of 1000 and pending patches of 200 and then 300 the result is 300; if the
   * second is refused, it is 200. The merge is shallow, so a patch for a map must hold the whole
   * map.
   */
  #merged(): SettingsSnapshot {
    return Object.assign({}, this.#stored, ...this.#pending) as SettingsSnapshot;
  }

  #compute(): void {
    const before = JSON.stringify(this.#settings);
    this.#settings = this.#merged();
    // An edit already taken over by `#emit` makes no difference here and causes no redraw. The
    // language is compared too, as it can change while the settings stay equal.
    if (JSON.stringify(this.#settings) !== before || this.#drawnLanguage !== currentLanguage()) this.repaint();
  }

  /** As `rebuild`, but a field in which a person may be typing is left alone until they leave it. */
  repaint(): void {
    const field = document.activeElement;
    // The search field lies outside `#content` and isn't replaced by a rebuild, so it needs no
    // such care.
    if (!field?.matches('input:not([type="checkbox"])') || !this.#content.contains(field)) {
      this.rebuild();
    } else if (!this.#waitsForField) {
      this.#waitsForField = true;
      const leave = (): void => {
        this.#waitsForField = false;
        // Checks afresh instead of rebuilding, because the focus may have gone to another text
        // field, which then has to be waited for in turn.
        this.repaint();
      };
      // The focus is on its way to another element then.
      field.addEventListener('blur', () => setTimeout(leave), { once: true });
    }
  }

  async #loadOrigins(): Promise<void> {
    try {
      const all = Object.entries(await this.#options.settingOrigins()) as [SettingKey, SettingOrigin][];
      const foreign = all.filter(([, origin]) => origin === 'project' || origin === 'repository');
      // Every refresh asks for the origins, so an unchanged answer must not cost a redraw.
      if (JSON.stringify(foreign) === JSON.stringify([...this.#origins])) return;
      this.#origins = new Map(foreign);
      this.repaint();
    } catch (error) {
      console.error('[settings] the origins of the settings are not known:', error);
    }
  }

  async #promote(key: SettingKey): Promise<void> {
    try {
      await this.#options.promoteSetting(key);
    } catch (error) {
      this.#report(error);
    }
  }

  #report(error: unknown): void {
    this.#notify(failureText(error), true);
  }

  #notify(message: string, isError: boolean): void {
    if (isError) console.error(`[settings] ${message}`);
    this.#options.onNotify(message, isError);
  }

  #onSearchKey(event: KeyboardEvent): void {
    // Escape in an empty field isn't handled here and travels on to whatever surrounds the pane.
    if (event.key === 'Escape' && this.#searchInput.value !== '') {
      this.#searchInput.value = '';
      this.applySearch();
    } else if (event.key === 'ArrowDown')
      this.#shownTabs()
        .find(({ tabIndex }) => tabIndex === 0)
        ?.focus();
    else return;
    event.preventDefault();
    event.stopPropagation();
  }

  #onTabKey(event: KeyboardEvent): void {
    const tabs = this.#shownTabs();
    const at = tabs.findIndex((tab) => tab === event.target);
    // Positions count shown tabs only. With three of them, ArrowUp on the first gives -1, which
    // leads to the search field, and ArrowDown on the last gives 3, where there is no tab and the
    // focus stays.
    const target = { ArrowUp: at - 1, ArrowDown: at + 1, Home: 0, End: tabs.length - 1 }[event.key];
    if (at < 0 || target === undefined) return;
    event.preventDefault();
    const tab = tabs[target];
    if (!tab) {
      if (target < 0) this.#searchInput.focus();
      return;
    }
    // Moving the focus also opens the section, as a click would.
    tab.click();
    tab.focus();
  }

  #shownTabs(): readonly HTMLButtonElement[] {
    return this.#sections.flatMap(({ tab }) => (tab.classList.contains('hidden') ? [] : [tab]));
  }
}
