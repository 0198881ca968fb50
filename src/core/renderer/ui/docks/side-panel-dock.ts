/*
 * Holds the dock's entries in one map and draws both activity bars from it: changes to entries or
 * to the order end in #layout, which gives each bar its groups again. A click runs through #press
 * and toggle to show, which takes the body from the entry's side and then calls the bound behavior
 * or, without one, asks the activate port to start the plugin. A manifest's entry can thus be open
 * before register binds its behavior. #chosen and #returning remember what the person did since
 * they asked for folders, so that a project's own views give way to it.
 */
import { resolveLocalizedText, type LocalizedText } from '#contracts/shared/i18n/localized-text.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { showContextMenu } from '../menus/context-menu.ts';
import {
  HOST_VIEW_OWNER,
  hostViewKey,
  type ActionSpec,
  type DeclaredChrome,
  type DockElements,
  type HostViewHandle,
  type HostViewSpec,
  type PanelBehavior,
  type PanelOrder,
  type PanelSide,
  type PanelSpec,
  type PinnedActionHandle,
  type PinnedActionSpec,
  type SidePanelDockPorts,
} from './contract.ts';
import { declaredItems } from './declared-chrome.ts';
import { createIconButton, drawEntryButton, applyPluginIcon, labelButton, type DockEntry } from './dock-entry.ts';
import { DockSide, renderBody } from './dock-side.ts';
import { installIconDrag } from './icon-drag.ts';
import { iconMenu } from './icon-menu.ts';
import { PanelPrewarm } from './panel-prewarm.ts';
import { groupInOrder, moveKeys, savedSide } from './panel-order.ts';

const SIDES = ['left', 'right'] as const;

/**
 * Stands in a bar's footer and has no entry, so neither the stored order nor syncDeclared touches
 * it.
 */
interface PinnedAction {
  readonly spec: PinnedActionSpec;
  readonly button: HTMLButtonElement;
}

/**
 * The activity bars at both edges of the window and the panels beside them. Every icon opens a view in the one place of
 * its side, or runs an action; the person arranges the icons.
 */
export class SidePanelDock {
  readonly #ports: SidePanelDockPorts;
  readonly #sides: Readonly<Record<PanelSide, DockSide>>;
  /**
   * Keyed by plugin id and view id, as in `git:changes`. Prewarming and #layout go through it in
   * the order of insertion.
   */
  readonly #entries = new Map<string, DockEntry>();
  readonly #pluginNames = new Map<string, LocalizedText>();
  readonly #listeners = new AbortController();
  /**
   * #listeners has to be initialized above this field, because its signal is read at once; the
   * sides are read only when a callback runs.
   */
  readonly #prewarm = new PanelPrewarm({
    entries: () => this.#entries.values(),
    prepare: (entry) => {
      const body = this.#sides[entry.side].bodyOf(entry);
      // Nobody has asked for a prewarmed panel, so its plugin starts with `interactive` false. A
      // bound behavior needs no start.
      return entry.behavior ? undefined : this.#activate(entry, body, false);
    },
    signal: this.#listeners.signal,
  });
  /** The sides where the person has opened or closed a view since they asked for the window's folders. */
  readonly #chosen = new Set<PanelSide>();
  /** What the person had opened so, and what closed with the plugins of the last project. */
  readonly #returning = new Map<PanelSide, string>();
  #pinned: readonly PinnedAction[] = [];
  #order: PanelOrder;
  /** The stored order last read. */
  #storedOrder: string;

  constructor(elements: Readonly<Record<PanelSide, DockElements>>, ports: SidePanelDockPorts) {
    const { signal } = this.#listeners;
    this.#ports = ports;
    // Has to be read before the first entry is added, since #wantedSide looks up each icon's side
    // in it.
    this.#order = { left: ports.order.get('left'), right: ports.order.get('right') };
    this.#storedOrder = JSON.stringify(this.#order);
    const makeSide = (side: PanelSide): DockSide => {
      elements[side].bar.addEventListener('contextmenu', (event) => this.#showIconMenu(event), { signal });
      return new DockSide(side, elements[side], { toggle: ({ key }) => this.#press(key), signal });
    };
    this.#sides = { left: makeSide('left'), right: makeSide('right') };
    installIconDrag({
      bars: { left: this.#sides.left.bar, right: this.#sides.right.bar },
      drop: (keys, side, beforeKey) => this.#moveIcons(keys, side, beforeKey),
      signal,
    });
    this.#layout();
  }

  /** Adds a plugin's panel, or binds the one that its manifest declared. */
  register(pluginId: string, spec: PanelSpec, pluginName?: LocalizedText): { dispose(): void } {
    this.#refuseDisposed();
    const key = `${pluginId}:${spec.id}`;
    const declared = this.#entries.get(key);
    if (declared) {
      // Only a declared icon that has neither behavior nor action can be bound. A second
      // registration under the same key throws.
      if (!declared.isDeclared || declared.behavior || declared.onClick) this.#refuseDuplicate(spec.id);
      // This handle only unbinds the behavior: the icon stays as long as the manifest declares it.
      // The handle below takes the icon away too.
      return this.#bind(declared, spec);
    }
    if (pluginName) this.#pluginNames.set(pluginId, pluginName);
    const { title, icon } = spec;
    // Without a manifest's entry there is no other source for the icon's chrome.
    if (!title || !icon) throw new Error(t('plugins.panelChromeMissing', { id: spec.id }));
    const entry = this.#add({ key, pluginId, title: { text: title }, icon, defaultSide: 'right', behavior: spec });
    this.#layout();
    return { dispose: () => this.#removeAndLayout(entry) };
  }

  /**
   * Registers a panel that renders nothing, and so shares the check for duplicates. The handle
   * doesn't give the entry away, hence the second lookup. Once `onClick` is set, toggle runs the
   * action and show ignores the key.
   */
  registerAction(pluginId: string, spec: ActionSpec, pluginName?: LocalizedText): { dispose(): void } {
    const handle = this.register(pluginId, { ...spec, render: () => undefined }, pluginName);
    const entry = this.#entries.get(`${pluginId}:${spec.id}`);
    if (entry) entry.onClick = spec.onClick;
    return handle;
  }

  registerHostView(spec: HostViewSpec): HostViewHandle {
    this.#refuseDisposed();
    const key = hostViewKey(spec.id);
    if (this.#entries.has(key)) this.#refuseDuplicate(spec.id);
    const { titleKey, icon, defaultSide } = spec;
    const chrome = { key, pluginId: HOST_VIEW_OWNER, title: { titleKey }, icon, defaultSide };
    const entry = this.#add({ ...chrome, external: spec });
    // The stored order can overrule `defaultSide`, so the view is placed only after #add has
    // settled the side.
    spec.place(entry.side);
    this.#layout();
    return {
      setShown: (visible) => this.#reconcileShown(entry, visible),
      dispose: () => this.#removeAndLayout(entry),
    };
  }

  pinAction(spec: PinnedActionSpec): PinnedActionHandle {
    this.#refuseDisposed();
    const button = createIconButton(() => {
      this.#closeFlyouts();
      spec.onClick();
    });
    button.dataset['pinned'] = spec.id;
    labelButton(button, t(spec.titleKey));
    applyPluginIcon(button, spec.icon);
    const pinned: PinnedAction = { spec, button };
    this.#pinned = [...this.#pinned, pinned];
    this.#layout();
    return {
      setActive: (isActive) => void button.classList.toggle('active', isActive),
      dispose: () => {
        this.#pinned = this.#pinned.filter((other) => other !== pinned);
        this.#layout();
      },
    };
  }

  /**
   * Makes the icons that manifests declare exactly these. What is open stays open. While the window leaves its project,
   * a panel that the person has just opened closes only until its plugin is back.
   */
  syncDeclared(declarations: readonly DeclaredChrome[], isLeaving = false): void {
    if (this.#isDisposed) return;
    for (const { pluginId, pluginName } of declarations) {
      if (pluginName) this.#pluginNames.set(pluginId, pluginName);
    }
    const wanted = declaredItems(declarations);
    // A Map may lose entries while it is iterated. Host views and panels that were registered
    // without a manifest aren't declared, and stay.
    for (const entry of this.#entries.values()) {
      if (!entry.isDeclared || wanted.has(entry.key)) continue;
      const { key, side } = entry;
      // Has to come before #remove, which empties the side. The key waits over later calls until a
      // manifest declares it again.
      if (isLeaving && this.#chosen.has(side) && this.#isOpen(entry)) this.#returning.set(side, key);
      this.#remove(entry);
    }
    for (const [key, { pluginId, title, icon, onClick, placement, prewarm }] of wanted) {
      const known = this.#entries.get(key);
      if (!known) {
        const chrome = { key, pluginId, title: { text: title }, icon, defaultSide: 'right', isDeclared: true } as const;
        this.#add({ ...chrome, onClick, placement, prewarm });
        continue;
      }
      // Changes the entry in place, so that its button, body and bound behavior survive and an
      // open panel isn't interrupted.
      Object.assign(known, { title: { text: title }, icon, onClick, placement, prewarm });
      drawEntryButton(known);
      this.#moveToSide(known, this.#wantedSide(known));
    }
    this.#layout();
    this.#prewarm.schedule();
    for (const [side, key] of this.#returning) {
      const entry = this.#entries.get(key);
      if (!entry) continue;
      // The entry may stand on another side by now, so the recorded side is cleared here and not
      // left to show. A view that is already open on the entry's present side wins.
      this.#returning.delete(side);
      if (!this.#sides[entry.side].open) this.show(key, true);
    }
  }

  /** The person has asked for other folders. What they open or close from now on goes before what a project shows. */
  foldersAsked(): void {
    this.#chosen.clear();
    this.#returning.clear();
  }

  /** Opens a view for the window's folders. False when the person has chosen what is open there since they asked. */
  showForFolders(key: string): boolean {
    // An unknown key answers false as well.
    const entry = this.#entries.get(key);
    if (!entry || this.#chosen.has(entry.side)) return false;
    this.show(key);
    return true;
  }

  /** Opens a view. `interactive` says that a person asked for it. */
  show(key: string, interactive = false): void {
    const entry = this.#entries.get(key);
    if (!entry || entry.onClick) return;
    if (interactive) this.#choose(entry.side);
    const body = this.#sides[entry.side].show(entry);
    if (!body) return;
    // Without a behavior the plugin hasn't bound yet; #bind calls `onShow` later if the view is
    // still open then.
    if (entry.behavior) entry.behavior.onShow?.();
    else this.#activate(entry, body, interactive);
  }

  toggle(key: string): void {
    const entry = this.#entries.get(key);
    if (!entry) return;
    this.#closeFlyouts();
    if (entry.onClick) entry.onClick();
    else if (this.#isOpen(entry)) {
      // Closing counts as a choice too: showForFolders then leaves this side alone until
      // foldersAsked is called.
      this.#choose(entry.side);
      this.hide(entry.side);
    } else this.show(key, true);
  }

  /**
   * A click on the icon of an open host view first lets the view uncover itself. Only when it has
   * nothing to uncover does the click close it.
   */
  #press(key: string): void {
    const entry = this.#entries.get(key);
    if (!entry || !this.#isOpen(entry) || !entry.external?.uncover?.()) this.toggle(key);
  }

  /**
   * Doesn't count as the person's choice; toggle records that before it calls this.
   */
  hide(side: PanelSide): void {
    this.#sides[side].hide();
  }

  /** The key of the view that is open on a side. */
  activeKey(side: PanelSide): string | undefined {
    return this.#sides[side].open?.key;
  }

  /** Call it after settings were applied: another project has its own arrangement. */
  reloadOrder(): void {
    if (this.#isDisposed) return;
    const { order } = this.#ports;
    const stored: PanelOrder = { left: order.get('left'), right: order.get('right') };
    const text = JSON.stringify(stored);
    // Compares the content as text, so settings that leave the arrangement alone don't move or
    // redraw anything.
    if (text === this.#storedOrder) return;
    this.#storedOrder = text;
    // Collected before the moves. Say the person opened A on the left while B is open on the
    // right: an order that puts B on the left shows B in A's place, and the loop below brings A
    // back.
    const chosen = [...this.#chosen].flatMap((side) => this.#sides[side].open ?? []);
    this.#applyOrder(stored);
    // Another view may have come to its side.
    for (const entry of chosen) if (!this.#isOpen(entry)) this.show(entry.key);
  }

  /**
   * Titles are kept as keys or localized texts, so drawing again is enough after a change of
   * language. #layout renews the group names.
   */
  refreshLabels(): void {
    if (this.#isDisposed) return;
    for (const entry of this.#entries.values()) drawEntryButton(entry);
    for (const { spec, button } of this.#pinned) labelButton(button, t(spec.titleKey));
    this.#layout();
  }

  dispose(): void {
    if (this.#isDisposed) return;
    // Comes first: it ends the listeners and the prewarming, and from here on #isDisposed holds,
    // so registering throws and syncing does nothing.
    this.#listeners.abort();
    for (const { body } of this.#entries.values()) body?.remove();
    this.#entries.clear();
    this.#pinned = [];
    for (const side of SIDES) {
      this.#sides[side].bar.layout([], []);
      this.#sides[side].leaveEmpty();
    }
  }

  get #isDisposed(): boolean {
    return this.#listeners.signal.aborted;
  }

  #refuseDisposed(): void {
    if (this.#isDisposed) throw new Error(t('plugins.dockDisposed'));
  }

  #refuseDuplicate(id: string): never {
    throw new Error(t('plugins.panelDuplicate', { id }));
  }

  /**
   * Leaves #layout to the caller, so that syncDeclared can add many icons and lay the bars out
   * once.
   */
  #add(chrome: Omit<DockEntry, 'side' | 'button' | 'isDeclared'> & { readonly isDeclared?: boolean }): DockEntry {
    const button = createIconButton(() => this.#press(chrome.key));
    button.dataset['panelKey'] = chrome.key;
    // `side` starts with the default only to complete the entry; the next line replaces it with
    // the side that placement or stored order demand.
    const entry: DockEntry = { isDeclared: false, ...chrome, button, side: chrome.defaultSide };
    entry.side = this.#wantedSide(entry);
    drawEntryButton(entry);
    this.#entries.set(entry.key, entry);
    return entry;
  }

  #choose(side: PanelSide): void {
    this.#chosen.add(side);
    this.#returning.delete(side);
  }

  #isOpen(entry: DockEntry): boolean {
    // Compares the entry itself, not its key, so a later entry under the same key isn't taken for
    // the open one.
    return this.#sides[entry.side].open === entry;
  }

  #remove(entry: DockEntry): void {
    if (this.#isOpen(entry)) this.#sides[entry.side].leaveEmpty();
    entry.body?.remove();
    this.#entries.delete(entry.key);
    // Frees the entry's place among the limited number of prewarmed panels.
    this.#prewarm.forget(entry);
  }

  #removeAndLayout(entry: DockEntry): void {
    // A handle may be disposed twice, or after another entry took the key. Neither may remove the
    // newer entry.
    if (this.#entries.get(entry.key) !== entry) return;
    this.#remove(entry);
    this.#layout();
  }

  #bind(entry: DockEntry, behavior: PanelBehavior): { dispose(): void } {
    entry.behavior = behavior;
    // The body exists already when the panel was opened or prewarmed before its plugin ran.
    if (entry.body) renderBody(entry.body, behavior);
    if (this.#isOpen(entry)) behavior.onShow?.();
    return {
      dispose: () => {
        // A late or repeated dispose must not unbind a behavior that was bound since.
        if (entry.behavior !== behavior) return;
        entry.behavior = undefined;
        // The plugin has gone while its panel is open. The behavior is cleared first, as
        // `isWaiting` would otherwise answer false.
        if (entry.body && this.#isOpen(entry)) this.#activate(entry, entry.body, false, true);
      },
    };
  }

  #activate(entry: DockEntry, body: HTMLElement, interactive: boolean, isAbandoned = false): unknown {
    const { pluginId, key } = entry;
    // The view id is what follows the plugin id and the colon: for `git:changes` the slice starts
    // at 4 and gives `changes`.
    return this.#ports.activate({
      pluginId,
      pluginName: resolveLocalizedText(this.#pluginNames.get(pluginId) ?? pluginId),
      viewId: key.slice(pluginId.length + 1),
      body,
      interactive,
      isAbandoned,
      // Evaluated whenever it is asked, so it turns false once the behavior is bound, the view
      // closes or the entry is replaced. For a prewarmed panel that isn't open it is false from
      // the start.
      isWaiting: () => this.#entries.get(key) === entry && !entry.behavior && this.#isOpen(entry),
    });
  }

  #reconcileShown(entry: DockEntry, visible: boolean): void {
    // A report that matches the dock's state is dropped, so it doesn't count as the person's
    // choice.
    if (this.#entries.get(entry.key) !== entry || visible === this.#isOpen(entry)) return;
    this.#choose(entry.side);
    if (visible) this.#sides[entry.side].adopt(entry);
    else this.#sides[entry.side].leaveEmpty();
  }

  #wantedSide({ key, placement, defaultSide }: DockEntry): PanelSide {
    // A placement pins the icon to the left whatever the order says. Otherwise the stored side
    // goes before the default.
    return placement === undefined ? (savedSide(this.#order, key) ?? defaultSide) : 'left';
  }

  /** An open view stays open on its new side. */
  #moveToSide(entry: DockEntry, side: PanelSide): void {
    if (entry.side === side) return;
    // Has to be read before `side` changes, because #isOpen looks at the entry's present side.
    const wasOpen = this.#isOpen(entry);
    if (wasOpen) this.#sides[entry.side].leaveEmpty();
    entry.side = side;
    entry.external?.place(side);
    this.#sides[side].takeBody(entry);
    // Not interactive: a change of arrangement is no choice of a view.
    if (wasOpen) this.show(entry.key);
  }

  #moveIcons(keys: readonly string[], side: PanelSide, beforeKey: string | null): void {
    const shown = (at: PanelSide) => this.#sides[at].bar.groups.flatMap((group) => group.keys);
    const before = this.#order;
    const moved = moveKeys(before, { left: shown('left'), right: shown('right') }, keys, side, beforeKey);
    this.#applyOrder(moved);
    // Stores only the sides that changed: a move within the left bar writes the left order alone,
    // a move across writes both.
    const changed = SIDES.filter((at) => JSON.stringify(before[at]) !== JSON.stringify(moved[at]));
    if (changed.length > 0) this.#ports.order.set(Object.fromEntries(changed.map((at) => [at, moved[at]])));
  }

  #applyOrder(order: PanelOrder): void {
    // Set before the loop, as #wantedSide reads it.
    this.#order = order;
    for (const entry of this.#entries.values()) this.#moveToSide(entry, this.#wantedSide(entry));
    this.#layout();
  }

  #layout(): void {
    for (const name of SIDES) {
      const all = [...this.#entries.values()].filter(({ side }) => side === name);
      const ordered = all.filter(({ placement }) => placement === undefined);
      const groups = groupInOrder(ordered, this.#order[name], ({ external }) => external !== undefined);
      // Icons placed at the bottom come before pinned actions. A pinned action without a side goes
      // to the right.
      const footer = [
        ...all.filter(({ placement }) => placement === 'bottom-left'),
        ...this.#pinned.filter(({ spec }) => (spec.side ?? 'right') === name),
      ];
      this.#sides[name].bar.layout(
        groups.map((entries) => ({ entries, name: this.#pluginName(entries[0]?.pluginId ?? '') })),
        footer.map(({ button }) => button),
      );
      this.#sides[name].paint();
    }
  }

  #pluginName(pluginId: string): string {
    const name = this.#pluginNames.get(pluginId);
    // `||` also replaces a name that resolves to an empty text.
    return (name && resolveLocalizedText(name)) || pluginId;
  }

  #closeFlyouts(): void {
    for (const side of SIDES) this.#sides[side].bar.closeFlyouts();
  }

  #showIconMenu(event: MouseEvent): void {
    const bars = { left: this.#sides.left.bar, right: this.#sides.right.bar };
    const entries = iconMenu(bars, event.target as Node, (keys, side, beforeKey) => {
      this.#moveIcons(keys, side, beforeKey);
      // The move lays the bars out again, so the focus is set after it, on the first moved icon.
      bars[side].focus(keys[0] ?? '');
    });
    // With nothing to offer, the event keeps its default.
    if (entries.length === 0) return;
    event.preventDefault();
    showContextMenu(event.clientX, event.clientY, entries);
  }
}
