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
