import { resolveLocalizedText } from '#contracts/shared/i18n/localized-text.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { isTyping } from '../../ui/kit/keyboard.ts';
import type { DiskState, Tab, TabManagerCallbacks } from './contract.ts';
import { tabBarKeys } from './tab-bar-keys.ts';
import { TabView } from './tab-view.ts';

/** The tabs of one group: their order, which one is shown, and how the tab bar draws them. */
export class TabManager {
  readonly #bar: HTMLElement;
  readonly #content: HTMLElement;
  readonly #callbacks: TabManagerCallbacks;
  readonly #tabs = new Map<string, Tab>();
  readonly #views = new Map<string, TabView>();
  #order: readonly string[] = [];
  /** The tabs that were shown, the present one last. */
  #shown: readonly string[] = [];
  #activeId: string | null = null;
  #isFrontAsked = false;

  constructor(bar: HTMLElement, content: HTMLElement, callbacks: TabManagerCallbacks) {
    this.#bar = bar;
    this.#content = content;
    this.#callbacks = callbacks;
    bar.addEventListener('keydown', (event) => tabBarKeys(event, this, callbacks));
    bar.addEventListener('wheel', (event) => {
      if (event.deltaX === 0) bar.scrollLeft += event.deltaY;
    });
    new ResizeObserver(() => this.#scrollToActive()).observe(bar);
  }

  /** The tabs in bar order. */
  all(): Tab[] {
    return this.#order.map((id) => this.#tabs.get(id)!);
  }

  get active(): Tab | undefined {
    return this.#activeId === null ? undefined : this.#tabs.get(this.#activeId);
  }

  get(id: string): Tab | undefined {
    return this.#tabs.get(id);
  }

  elementOf(id: string): HTMLElement | undefined {
    return this.#views.get(id)?.root;
  }

  /** Adds a new tab at the end of the bar. */
  addTab(tab: Tab, activate = true): void {
    this.attachTab(tab, null, activate);
  }

  /** Adds a tab, new or taken from another group, before another one or at the end. */
  attachTab(tab: Tab, beforeId: string | null = null, activate = true): void {
    this.#tabs.set(tab.id, tab);
    this.#order = insertedBefore(
      this.#order.filter((each) => each !== tab.id),
      tab.id,
      beforeId,
    );
    if (this.#activeId === tab.id) this.#activeId = null;
    placePane(tab, this.#content);
    this.#views.get(tab.id)?.root.remove();
    const view = this.#makeView(tab);
    this.#views.set(tab.id, view);
    this.#bar.insertBefore(view.root, this.#successorOf(tab.id));
    tab.pane.setAttribute('role', 'tabpanel');
    tab.pane.setAttribute('aria-labelledby', view.root.id);
    showPane(tab, false);
    this.#callbacks.onNotEmpty();
    if (activate) this.activate(tab.id);
  }

  /** Takes a tab out and leaves its pane alive, for another group or to be parked. */
  detachTab(id: string): Tab | undefined {
    return this.#remove(id, false);
  }

  /** Drops a tab. What it holds must have been released before. */
  closeTab(id: string): void {
    this.#remove(id, true);
  }

  /** The person has asked for the tab in front: what comes back by itself stays behind it. */
  get isFrontAsked(): boolean {
    return this.#isFrontAsked;
  }

  /** Brings a tab to the front. In place of one in which the person types it stays behind. */
  activate(id: string, takesFocus = true, isAsked = takesFocus): void {
    const tab = this.#tabs.get(id);
    if (!tab) return;
    const previous = this.active;
    const changed = previous !== tab;
    if (changed && previous && isTyping(previous.pane)) return;
    this.#activeId = id;
    this.#isFrontAsked = isAsked;
    this.#shown = [...this.#shown.filter((each) => each !== id), id];
    if (changed) {
      if (previous) {
        showPane(previous, false);
        this.#views.get(previous.id)?.setActive(false);
      }
      showPane(tab, true);
      this.#views.get(id)?.setActive(true);
      previous?.onVisibilityChanged?.(false);
      tab.onVisibilityChanged?.(true);
    }
    tab.onActivate?.(takesFocus);
    this.#scrollToActive();
    this.#callbacks.onActiveChanged(tab);
  }

  /** Reorders the bar. An unknown successor stands for the end. */
  moveTab(id: string, beforeId: string | null): void {
    const view = this.#views.get(id);
    if (!view || beforeId === id) return;
    this.#order = insertedBefore(
      this.#order.filter((each) => each !== id),
      id,
      beforeId,
    );
    const focused = view.root === document.activeElement;
    this.#bar.insertBefore(view.root, this.#successorOf(id));
    if (focused) view.root.focus();
    this.#scrollToActive();
  }

  setTitle(id: string, title: string): void {
    this.#change(id, (tab) => (tab.title = title));
  }

  setDirty(id: string, dirty: boolean): void {
    if (this.#tabs.get(id)?.dirty !== dirty) this.#change(id, (tab) => (tab.dirty = dirty));
  }

  setDiskState(id: string, state: DiskState): void {
    const present = this.#tabs.get(id)?.diskState ?? 'in-sync';
    if (present !== state) this.#change(id, (tab) => (tab.diskState = state));
  }

  /** Shows changes that others made to a tab's record, such as a new path. */
  refreshTab(id: string): void {
    this.#views.get(id)?.refresh();
  }

  startRename(id: string): void {
    this.#views.get(id)?.startRename();
  }

  /** Writes titles and tooltips in the current language. */
  refreshLabels(): void {
    for (const tab of this.#tabs.values()) {
      if (tab.localizedTitle !== undefined) tab.title = resolveLocalizedText(tab.localizedTitle);
      else if (tab.titleKey !== undefined) tab.title = t(tab.titleKey, tab.titleVars);
      this.refreshTab(tab.id);
    }
  }

  #change(id: string, change: (tab: Tab) => void): void {
    const tab = this.#tabs.get(id);
    if (!tab) return;
    change(tab);
    this.refreshTab(id);
  }

  #makeView(tab: Tab): TabView {
    const callbacks = this.#callbacks;
    return new TabView(tab, {
      activate: () => this.activate(tab.id),
      requestClose: () => callbacks.onCloseRequest(tab),
      press: (event) => callbacks.onTabPointerDown?.(tab, event),
      contextMenu: (at) => callbacks.onTabContextMenu?.(tab, at),
      rename: (title) => {
        tab.localizedTitle = undefined;
        tab.titleKey = undefined;
        tab.titleVars = undefined;
        this.setTitle(tab.id, title);
      },
    });
  }

  #remove(id: string, dropPane: boolean): Tab | undefined {
    const tab = this.#tabs.get(id);
    if (!tab) return undefined;
    const wasActive = this.#activeId === id;
    const focused = document.activeElement;
    const hadKeyboard = focused === document.body || [tab.pane, this.elementOf(id)].some((el) => el?.contains(focused));
    if (wasActive) tab.onVisibilityChanged?.(false);
    if (dropPane) tab.pane.remove();
    this.#tabs.delete(id);
    this.#order = this.#order.filter((each) => each !== id);
    this.#shown = this.#shown.filter((each) => each !== id);
    this.#views.get(id)?.root.remove();
    this.#views.delete(id);
    if (wasActive) {
      this.#activeId = null;
      const next = this.#tabs.get(this.#shown.at(-1) ?? this.#order.at(-1) ?? '');
      if (next) this.#follow(tab, next, hadKeyboard);
      else this.#callbacks.onActiveChanged(undefined);
    }
    if (this.#order.length === 0) this.#callbacks.onEmpty();
    return tab;
  }

  /** Who closes a file has not asked for a shell: what they type next must not become a command. */
  #follow(closed: Tab, next: Tab, hadKeyboard: boolean): void {
    const isUnasked = next.kind === 'terminal' && closed.kind !== 'terminal';
    this.activate(next.id, hadKeyboard && !isUnasked, false);
    if (hadKeyboard && isUnasked) this.elementOf(next.id)?.focus();
  }

  #successorOf(id: string): HTMLElement | null {
    const next = this.#order[this.#order.indexOf(id) + 1];
    return (next !== undefined && this.#views.get(next)?.root) || null;
  }

  #scrollToActive(): void {
    const root = this.#activeId !== null && this.#views.get(this.#activeId)?.root;
    if (!root) return;
    const bar = this.#bar;
    const start = root.offsetLeft - bar.offsetLeft;
    if (start < bar.scrollLeft) bar.scrollLeft = start;
    else if (start + root.offsetWidth > bar.scrollLeft + bar.clientWidth) {
      bar.scrollLeft = start + root.offsetWidth - bar.clientWidth;
    }
  }
}

/** Unlike an insertion, a move keeps what the pane's views have scrolled to and what its frames have loaded. */
function placePane(tab: Tab, content: HTMLElement): void {
  if (!tab.pane.isConnected || !content.isConnected) {
    content.append(tab.pane);
    return;
  }
  // Only what is laid out takes its scroll position along.
  showPane(tab, true);
  tab.pane.getBoundingClientRect();
  content.moveBefore(tab.pane, null);
}

/** The class "hidden" says to every view inside that it is off screen. */
function showPane(tab: Tab, shown: boolean): void {
  tab.pane.classList.toggle('active', shown);
  tab.pane.classList.toggle('hidden', !shown);
}

function insertedBefore(order: readonly string[], id: string, beforeId: string | null): readonly string[] {
  const at = beforeId === null ? -1 : order.indexOf(beforeId);
  return at < 0 ? [...order, id] : order.toSpliced(at, 0, id);
}
