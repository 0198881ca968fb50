import type { TabManagerCallbacks } from './contract.ts';
import type { TabManager } from './tab-manager.ts';

/**
 * The keyboard in a tab bar: arrows, Home and End walk over the tabs, with Shift they carry the tab along; Enter and
 * Space show a tab, Delete closes it, F2 renames it.
 */
export function tabBarKeys(
  event: KeyboardEvent,
  tabs: TabManager,
  callbacks: Pick<TabManagerCallbacks, 'onCloseRequest'>,
): void {
  if (event.ctrlKey || event.metaKey || event.altKey) return;
  const order = tabs.all();
  const at = order.findIndex((tab) => tabs.elementOf(tab.id) === event.target);
  const tab = order[at];
  if (!tab) return;
  const target = { ArrowLeft: at - 1, ArrowRight: at + 1, Home: 0, End: order.length - 1 }[event.key];
  if (target !== undefined) {
    const other = order[target];
    if (other && event.shiftKey) tabs.moveTab(tab.id, (target > at ? order[target + 1]?.id : other.id) ?? null);
    else if (other) tabs.elementOf(other.id)?.focus();
  } else if (event.key === 'Enter' || event.key === ' ') tabs.activate(tab.id);
  else if (event.key === 'Delete') callbacks.onCloseRequest(tab);
  else if (event.key === 'F2' && tab.renamable) tabs.startRename(tab.id);
  else return;
  event.preventDefault();
  event.stopPropagation();
}
