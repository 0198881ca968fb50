/*
 * Runs the tabbed panel below the editors: it builds a button for each tab, shows one view at a
 * time and moves the keyboard focus in and out. Which tab is chosen and whether the panel is open
 * are separate: the first tab added is chosen while the panel may stay hidden, and hiding keeps
 * the choice. Opening goes through show, which chooses the tab, uncovers the panel, refreshes the
 * view and then reports the change. toggle adds the handling of focus, which hide undoes.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import { installPanelResizer, type PanelResizer } from '../docks/panel-resizer.ts';
import { element } from '../kit/element.ts';
import type { Skeleton } from '../skeleton.ts';
import type { BottomPanelTab, BottomPanelTabHandle } from './contract.ts';
import { MIN_BOTTOM_PANEL_PX } from './limits.ts';
import './panels.css';

export interface BottomPanelPorts {
  defaultHeight(): number;
  persistHeight(px: number): void;
  /** The panel opened, closed, or shows another tab. */
  changed(): void;
}

interface Entry {
  readonly tab: BottomPanelTab;
  readonly button: HTMLButtonElement;
  readonly label: HTMLElement;
  readonly count: HTMLElement;
}

/**
 * What takes the focus in a view that has no focus method of its own: the first match in document
 * order.
 */
const FOCUSABLE = 'button:not(:disabled), input, select, [tabindex="0"]';

/** The panel below the editors: one view at a time, chosen by its tab. */
export class BottomPanel {
  readonly #elements: Skeleton['bottomPanel'];
  readonly #resizer: PanelResizer;
  readonly #changed: () => void;
  readonly #listeners = new AbortController();
  /** A narrower window leaves the chosen tab in sight. */
  readonly #resizes = new ResizeObserver(() => this.#revealTab());
  #entries: readonly Entry[] = [];
  #active: Entry | undefined;
  /**
   * The element that had the focus before toggle moved it into the panel. show doesn't set it, so
   * a panel opened that way has nothing to give the focus back to.
   */
  #focusBefore: Element | null = null;

  constructor(elements: Skeleton['bottomPanel'], ports: BottomPanelPorts) {
    const { panel, resizer, tabs, close } = elements;
    const { signal } = this.#listeners;
    this.#elements = elements;
    this.#changed = () => ports.changed();
    this.#resizer = installPanelResizer({
      panel,
      resizer,
      minPx: MIN_BOTTOM_PANEL_PX,
      vertical: true,
      // Asked for when the resizer needs it, so a default that changes later is still followed.
      defaultPx: () => ports.defaultHeight(),
      persist: (px) => ports.persistHeight(px),
    });
    close.addEventListener('click', () => this.hide(), { signal });
    tabs.addEventListener('keydown', (event) => this.#onTabKey(event), { signal });
    this.#resizes.observe(tabs);
  }

  /**
   * The class on the element is the only record of this; there is no flag that could disagree with
   * it.
   */
  get isShown(): boolean {
    return !this.#elements.panel.classList.contains('hidden');
  }

  /** The tab that is chosen, also while the panel is hidden. */
  get activeTab(): string | undefined {
    return this.#active?.tab.id;
  }

  add(tab: BottomPanelTab): BottomPanelTabHandle {
    const label = element('span');
    const count = element('span', { class: 'v-count hidden' });
    const button = element(
      'button',
      {
        type: 'button',
        id: `bottompanel-tab-${tab.id}`,
        class: 'v-tab',
        role: 'tab',
        'aria-selected': false,
        tabindex: -1,
        onclick: () => this.show(tab.id),
      },
      label,
      count,
    );
    const entry: Entry = { tab, button, label, count };
    label.textContent = t(tab.titleKey);
    tab.view.el.setAttribute('role', 'tabpanel');
    tab.view.el.setAttribute('aria-labelledby', button.id);
    tab.view.el.classList.add('hidden');
    this.#entries = [...this.#entries, entry];
    this.#elements.tabs.append(button);
    this.#elements.panel.append(tab.view.el);
    // The entry has to be in the list by now, since #activate goes through that list to uncover
    // the chosen view. The panel isn't opened and the view isn't refreshed; show does both.
    if (!this.#active) this.#activate(entry);
    return {
      setCount(value) {
        count.classList.toggle('hidden', value === 0);
        count.textContent = value === 0 ? '' : String(value);
      },
      dispose: () => this.#remove(entry),
    };
  }

  /** Opens the panel on a tab; the focus stays where it is. */
  show(tabId: string): void {
    // An unknown id changes nothing and reports nothing.
    const entry = this.#entries.find(({ tab }) => tab.id === tabId);
    if (!entry) return;
    this.#activate(entry);
    this.#elements.panel.classList.remove('hidden');
    this.#revealTab();
    entry.tab.view.refresh();
    this.#changed();
  }

  /**
   * What a key of the panel does: shows the tab and moves the focus into it, or, when it is there already, hides the
   * panel and gives the focus back. Without a tab it takes the chosen one.
   */
  toggle(tabId = this.activeTab): void {
    if (tabId === undefined) return;
    if (this.isShown && this.activeTab === tabId) {
      this.hide();
      return;
    }
    const focused = document.activeElement;
    // When the focus is in the panel already, as on switching from one tab to another by key, the
    // element noted earlier stays, so hiding still leads back out of the panel.
    if (!this.#elements.panel.contains(focused)) this.#focusBefore = focused;
    // Comes before focusing, because an element that isn't displayed can't take the focus.
    this.show(tabId);
    const view = this.#active?.tab.view;
    if (view?.focus) view.focus();
    else view?.el.querySelector<HTMLElement>(FOCUSABLE)?.focus();
  }

  hide(): void {
    const { panel } = this.#elements;
    // Read before the panel is hidden, since hiding can take the focus away from what is inside.
    // If the person has moved on to another part of the window, the focus stays there.
    const hadFocus = panel.contains(document.activeElement);
    panel.classList.add('hidden');
    if (hadFocus && this.#focusBefore instanceof HTMLElement) this.#focusBefore.focus();
    this.#focusBefore = null;
    this.#changed();
  }

  /** Shows the height that the settings hold. */
  applyHeight(px: number): void {
    this.#resizer.apply(px);
  }

  /**
   * Renews the titles of the tabs only; the views' own refreshLabels isn't called here. Titles
   * change their width with the language, so the chosen tab is scrolled back into sight.
   */
  refreshLabels(): void {
    for (const { tab, label } of this.#entries) label.textContent = t(tab.titleKey);
    this.#revealTab();
  }

  dispose(): void {
    this.#listeners.abort();
    this.#resizes.disconnect();
    this.#resizer.dispose();
    // #remove puts a new array in place of #entries, so this loop goes on over the old one and
    // skips none. Removing the last tab hides the panel, which calls changed() once more.
    for (const entry of this.#entries) this.#remove(entry);
  }

  #revealTab(): void {
    this.#active?.button.scrollIntoView({ block: 'nearest', inline: 'nearest' });
  }

  /**
   * Only the chosen button can be reached with Tab; the arrow keys lead to the others.
   */
  #activate(entry: Entry | undefined): void {
    this.#active = entry;
    for (const { tab, button } of this.#entries) {
      const isActive = tab.id === entry?.tab.id;
      button.setAttribute('aria-selected', String(isActive));
      button.tabIndex = isActive ? 0 : -1;
      tab.view.el.classList.toggle('hidden', !isActive);
    }
  }

  #remove(entry: Entry): void {
    const position = this.#entries.indexOf(entry);
    // The tab is gone already, so disposing of its handle twice does no harm.
    if (position < 0) return;
    this.#entries = this.#entries.filter((other) => other !== entry);
    entry.button.remove();
    entry.tab.view.el.remove();
    // After the removal the next tab has moved to the same position. Of A, B and C, removing B
    // chooses C; removing C finds nothing at position 2 and falls back to B. With no tab left,
    // none is chosen.
    if (this.#active === entry) this.#activate(this.#entries[position] ?? this.#entries.at(-1));
    if (this.#entries.length === 0) this.hide();
  }

  #onTabKey(event: KeyboardEvent): void {
    const at = this.#entries.findIndex(({ button }) => button === document.activeElement);
    if (at < 0) return;
    const count = this.#entries.length;
    // Arrows wrap around: with three tabs, ArrowLeft on the first gives (0 + 3 - 1) % 3 = 2, and
    // ArrowRight on the last gives 3 % 3 = 0.
    const targets: Readonly<Record<string, number>> = {
      ArrowLeft: (at + count - 1) % count,
      ArrowRight: (at + 1) % count,
      Home: 0,
      End: count - 1,
    };
    // Other keys become index -1, which holds no entry, so they keep their usual effect.
    const target = this.#entries[targets[event.key] ?? -1];
    if (!target) return;
    event.preventDefault();
    this.show(target.tab.id);
    // show leaves the focus on the old button, which has just lost its place in the Tab order.
    target.button.focus();
  }
}
