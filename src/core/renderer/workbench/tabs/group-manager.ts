import type { SessionLayout } from '#contracts/shared/workspace/session.ts';
import { element } from '../../ui/kit/element.ts';
import { isTyping } from '../../ui/kit/keyboard.ts';
import { reconcileChildren } from '../../ui/kit/reconcile-children.ts';
import type { MenuPoint, Tab } from './contract.ts';
import { EditorGroup } from './editor-group.ts';
import { groupDivider } from './group-divider.ts';
import { groupKeys } from './group-keys.ts';
import {
  fromSessionLayout,
  groupsOf,
  insertGroup,
  removeGroup,
  resizedPair,
  toSessionLayout,
  type LayoutColumn,
  type Side,
} from './group-layout.ts';
import { MAX_GROUPS, MIN_COLUMN_PX, MIN_GROUP_PX } from './limits.ts';
import { startTabDrag } from './tab-drag.ts';
import './tabs.css';

/** What the groups tell the workbench, the same for all of them. */
export interface GroupHooks {
  /** The person wants to close a tab. */
  requestClose(tab: Tab): void;
  showTabMenu(group: EditorGroup, tab: Tab, at: MenuPoint): void;
  showGroupMenu(group: EditorGroup, at: MenuPoint): void;
  togglePreview(group: EditorGroup): void;
  newTerminal(): void;
  /** Another tab is shown somewhere, or another group is active. */
  activeChanged(): void;
  /** Tabs or groups came, went or moved. */
  layoutChanged(): void;
  /** Whether two spellings name one file. */
  samePath(left: string, right: string): boolean;
}

export interface TabPlace {
  readonly tab: Tab;
  readonly group: EditorGroup;
}

/** The groups of the editor area, side by side in columns, and the tabs parked outside all of them. */
export class GroupManager {
  readonly container: HTMLElement;
  readonly #hooks: GroupHooks;
  readonly #parked = new Map<string, TabPlace>();
  readonly #columnElements = new WeakMap<LayoutColumn<EditorGroup>, HTMLElement>();
  #columns: LayoutColumn<EditorGroup>[];
  #active: EditorGroup;
  #awaited: ReadonlyMap<number, EditorGroup> = new Map();

  constructor(container: HTMLElement, hooks: GroupHooks) {
    this.container = container;
    container.addEventListener('keydown', (event) => groupKeys(event, this), { capture: true });
    this.#hooks = hooks;
    this.#active = this.#makeGroup();
    this.#columns = [{ width: 1, entries: [{ group: this.#active, height: 1 }] }];
    this.render();
  }

  get groups(): readonly EditorGroup[] {
    return groupsOf(this.#columns);
  }

  get count(): number {
    return this.groups.length;
  }

  /** The group that commands and newly opened tabs go to. */
  get active(): EditorGroup {
    return this.#active;
  }

  get activeTab(): Tab | undefined {
    return this.#active.tabManager.active;
  }

  setActive(group: EditorGroup): void {
    if (this.#active === group) return;
    this.#active = group;
    this.#showActive();
    this.#hooks.activeChanged();
  }

  /** Makes a new group beside the given one, by default the active one; undefined when there are as many as fit. */
  split(side: Side, beside: EditorGroup = this.#active): EditorGroup | undefined {
    if (this.count >= MAX_GROUPS) return undefined;
    const group = this.#makeGroup();
    insertGroup(this.#columns, beside, side, group);
    this.render();
    this.#hooks.layoutChanged();
    return group;
  }

  /** Makes a new group and sends what is opened next there. */
  openSplit(side: Side, beside: EditorGroup = this.#active): void {
    const created = this.split(side, beside);
    if (!created) return;
    // What is typed must not go on into a tab that the commands no longer mean.
    const focused = document.activeElement;
    if (focused instanceof HTMLElement && this.container.contains(focused)) focused.blur();
    this.setActive(created);
  }

  /** Groups stand empty for tabs of the last session that come back later. */
  get awaitsTabs(): boolean {
    return this.#awaited.size > 0;
  }

  /** Takes the groups by their indices in the stored session. Of those awaited before, the ones still empty close. */
  awaitTabs(groups: ReadonlyMap<number, EditorGroup>): void {
    const before = this.#awaited;
    this.#awaited = groups;
    for (const group of before.values()) this.closeGroup(group);
  }

  /** The group that had this index in the stored session. */
  restoredGroup(index: number): EditorGroup | undefined {
    const awaited = this.#awaited.get(index);
    return awaited && this.groups.includes(awaited) ? awaited : this.groups[index];
  }

  /** Closes an empty group that is not the last. */
  closeGroup(group: EditorGroup): void {
    if (this.count === 1 || !this.groups.includes(group) || group.tabManager.all().length > 0) return;
    removeGroup(this.#columns, group);
    group.el.remove();
    const first = this.groups[0]!;
    if (this.#active === group) this.setActive(first);
    this.render();
    this.#hooks.layoutChanged();
  }

  rightNeighborOf(group: EditorGroup): EditorGroup | undefined {
    const at = this.#columns.findIndex(({ entries }) => entries.some((entry) => entry.group === group));
    return this.#columns[at + 1]?.entries[0]?.group;
  }

  /** The division of the space, for the session. */
  layout(): SessionLayout | undefined {
    return toSessionLayout(this.#columns);
  }

  /** Makes the groups of a stored layout. Only for an editor area without tabs. */
  restoreLayout(layout: SessionLayout): void {
    if (this.allTabs().length > 0) return;
    const stored = fromSessionLayout(layout);
    if (stored.length === 0 || groupsOf(stored).length > MAX_GROUPS) return;
    for (const group of this.groups) group.el.remove();
    this.#columns = stored.map(({ width, entries }) => ({
      width,
      entries: entries.map(({ height }) => ({ group: this.#makeGroup(), height })),
    }));
    this.#active = this.groups[0]!;
    this.render();
  }

  allTabs(): readonly TabPlace[] {
    return this.groups.flatMap((group) => group.tabManager.all().map((tab) => ({ tab, group })));
  }

  findTab(id: string): TabPlace | undefined {
    return this.#find((tab) => tab.id === id);
  }

  findFileTab(path: string): TabPlace | undefined {
    const matches = (tab: Tab): boolean => this.showsFile(tab, path);
    const active = this.activeTab;
    return active && matches(active) ? { tab: active, group: this.#active } : this.#find(matches);
  }

  showsFile(tab: Tab, path: string): boolean {
    return tab.kind === 'file' && tab.filePath !== undefined && this.#hooks.samePath(tab.filePath, path);
  }

  /** The preview of a tab's text. */
  findPreviewFor(sourceTabId: string): TabPlace | undefined {
    return this.#find((tab) => tab.kind === 'preview' && tab.sourceTabId === sourceTabId);
  }

  activateTab(id: string, takesFocus = true): boolean {
    const found = this.findTab(id);
    if (!found) return false;
    // Commands go on meaning the tab in which the person types.
    const isElsewhere = found.group !== this.#active && isTyping(this.#active.el);
    if (!isElsewhere) this.setActive(found.group);
    found.group.tabManager.activate(id, takesFocus && !isElsewhere);
    return true;
  }

  /** Shows a tab for which nobody has asked: beside the keyboard, and not in the place of what has it. */
  offerTab(id: string): boolean {
    const tabManager = this.findTab(id)?.group.tabManager;
    if (!tabManager) return false;
    if (!tabManager.active?.pane.contains(document.activeElement)) tabManager.activate(id, false);
    return true;
  }

  /** Moves a tab within its group or to another one. A group that gave its last tab away goes. */
  moveTab(id: string, target: EditorGroup, beforeId: string | null = null): void {
    const found = this.findTab(id);
    if (!found) return;
    if (found.group === target) target.tabManager.moveTab(id, beforeId);
    else {
      const tab = found.group.tabManager.detachTab(id)!;
      target.tabManager.attachTab(tab, beforeId);
      this.setActive(target);
      this.closeGroup(found.group);
      giveKeyboard({ group: target, tab });
    }
    this.#hooks.layoutChanged();
  }

  /** Moves a tab to the end of the group after its own; the first follows on the last. */
  moveToNextGroup(id: string): void {
    const found = this.findTab(id);
    if (found) this.moveTab(id, this.groups[(this.groups.indexOf(found.group) + 1) % this.count]!);
  }

  /** Parks a tab whose work goes on in the background; false for any other. */
  backgroundTab(id: string): boolean {
    const found = this.findTab(id);
    if (found?.tab.closeBehavior !== 'background') return false;
    found.group.tabManager.detachTab(id);
    found.tab.pane.remove();
    this.#parked.set(id, found);
    found.tab.onBackgrounded?.();
    return true;
  }

  restoreBackgroundTab(id: string): boolean {
    const parked = this.#parked.get(id);
    if (!parked) return this.activateTab(id);
    this.#parked.delete(id);
    const group = this.groups.includes(parked.group) ? parked.group : this.#active;
    group.tabManager.attachTab(parked.tab);
    this.setActive(group);
    parked.tab.onRestored?.();
    return true;
  }

  /** For a parked tab whose work has ended; whoever owns it releases the rest. False when it isn't parked. */
  dropBackgroundTab(id: string): boolean {
    return this.#parked.delete(id);
  }

  /** Builds the grid around the groups' elements. None leaves the page: it would lose its scroll positions and frames. */
  render(): void {
    const columns = this.#columns.map((column, at) => {
      const el = this.#columnElements.get(column) ?? element('div', { class: 'group-column' });
      this.#columnElements.set(column, el);
      el.style.flexGrow = String(column.width);
      reconcileChildren(
        el,
        column.entries.flatMap((_entry, row) => this.#renderEntry(column, row, el)),
      );
      return at === 0 ? [el] : [this.#columnDivider(at), el];
    });
    reconcileChildren(this.container, columns.flat());
    this.refreshChrome();
    this.#showActive();
  }

  /** Brings the groups' own buttons up to date. */
  refreshChrome(): void {
    const { groups } = this;
    for (const group of groups) group.setClosable(groups.length > 1 && group.tabManager.all().length === 0);
  }

  refreshLabels(): void {
    for (const group of this.groups) group.refreshLabels();
  }

  #find(matches: (tab: Tab) => boolean): TabPlace | undefined {
    return this.allTabs().find(({ tab }) => matches(tab));
  }

  #showActive(): void {
    for (const group of this.groups) group.el.classList.toggle('active', group === this.#active);
  }

  #makeGroup(): EditorGroup {
    const hooks = this.#hooks;
    const changed = (): void => {
      this.refreshChrome();
      hooks.layoutChanged();
    };
    const group: EditorGroup = new EditorGroup({
      onActiveChanged: () => hooks.activeChanged(),
      onEmpty: changed,
      onNotEmpty: changed,
      onCloseRequest: (tab) => hooks.requestClose(tab),
      onTabPointerDown: (tab, event) => startTabDrag(this, { tab, group }, event),
      onTabContextMenu: (tab, at) => hooks.showTabMenu(group, tab, at),
      focused: () => this.setActive(group),
      togglePreview: () => hooks.togglePreview(group),
      newTerminal: () => hooks.newTerminal(),
      split: () => this.openSplit('right', group),
      showMenu: (at) => hooks.showGroupMenu(group, at),
      close: () => this.closeGroup(group),
    });
    return group;
  }

  #renderEntry(column: LayoutColumn<EditorGroup>, row: number, columnElement: HTMLElement): HTMLElement[] {
    const entry = column.entries[row]!;
    entry.group.el.style.flexGrow = String(entry.height);
    if (row === 0) return [entry.group.el];
    const divider = groupDivider({
      direction: 'row',
      share: () => column.entries[row - 1]!.height / (column.entries[row - 1]!.height + entry.height),
      begin: () => {
        const above = column.entries[row - 1]!;
        const start = [above.height, entry.height] as const;
        const perPixel = sumOf(column.entries.map(({ height }) => height)) / columnElement.clientHeight;
        return (delta) => {
          const pair = resizedPair(...start, delta * perPixel, MIN_GROUP_PX * perPixel);
          if (!pair) return;
          [above.height, entry.height] = pair;
          above.group.el.style.flexGrow = String(above.height);
          entry.group.el.style.flexGrow = String(entry.height);
          this.#hooks.layoutChanged();
        };
      },
    });
    return [divider, entry.group.el];
  }

  #columnDivider(at: number): HTMLElement {
    const divider = groupDivider({
      direction: 'column',
      share: () => this.#columns[at - 1]!.width / (this.#columns[at - 1]!.width + this.#columns[at]!.width),
      begin: () => {
        const [left, right] = [this.#columns[at - 1]!, this.#columns[at]!];
        const start = [left.width, right.width] as const;
        const perPixel = sumOf(this.#columns.map(({ width }) => width)) / this.container.clientWidth;
        return (delta) => {
          const pair = resizedPair(...start, delta * perPixel, MIN_COLUMN_PX * perPixel);
          if (!pair) return;
          [left.width, right.width] = pair;
          (divider.previousElementSibling as HTMLElement).style.flexGrow = String(left.width);
          (divider.nextElementSibling as HTMLElement).style.flexGrow = String(right.width);
          this.#hooks.layoutChanged();
        };
      },
    });
    return divider;
  }
}

/** Not every tab's content wants the keyboard. */
function giveKeyboard({ group: { tabManager }, tab }: TabPlace): void {
  const hasKeyboard = (): boolean => tab.pane.contains(document.activeElement);
  if (!hasKeyboard()) tabManager.activate(tab.id);
  if (!hasKeyboard()) tabManager.elementOf(tab.id)?.focus();
}

function sumOf(weights: readonly number[]): number {
  return weights.reduce((sum, weight) => sum + weight, 0);
}
