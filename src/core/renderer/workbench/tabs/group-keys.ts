import type { GroupManager } from './group-manager.ts';

/** Walks over the tabs of the active group from anywhere in it: Ctrl+Tab and Ctrl+PageDown, and back. */
export function groupKeys(event: KeyboardEvent, groups: GroupManager): void {
  if (!event.ctrlKey || event.altKey || event.metaKey) return;
  const isForward = event.key === 'PageDown' || (event.key === 'Tab' && !event.shiftKey);
  const isBack = event.key === 'PageUp' || (event.key === 'Tab' && event.shiftKey);
  if (!isForward && !isBack) return;
  const { tabManager } = groups.active;
  const tabs = tabManager.all();
  const at = tabs.findIndex((tab) => tab === tabManager.active);
  const next = tabs.at((at + (isForward ? 1 : -1)) % tabs.length);
  if (next) tabManager.activate(next.id);
  event.preventDefault();
  event.stopPropagation();
}

/** Ctrl+1 to Ctrl+9 lead to the groups from anywhere in the workbench, unless what has the focus takes the key. */
export function groupNumberKeys(event: KeyboardEvent, groups: GroupManager): void {
  const { altKey, code, ctrlKey, defaultPrevented, metaKey, shiftKey, target } = event;
  const number = /^Digit([1-9])$/.exec(code)?.[1];
  if (number === undefined || ctrlKey === metaKey || altKey || shiftKey || defaultPrevented) return;
  const group = groups.groups[Number(number) - 1];
  if (!group || (target instanceof Element && target.closest('[aria-modal=true], [role=menu]'))) return;
  groups.setActive(group);
  const { active } = group.tabManager;
  if (active) group.tabManager.activate(active.id);
  event.preventDefault();
}
