import { element } from '../../ui/kit/element.ts';
import { nextTabId } from '../../workbench/tabs/contract.ts';
import type { Tabs } from './compose-tabs.ts';

export interface CoreView {
  readonly tabId: string;
  /** Brings the tab to the front; false once it is closed. */
  reveal(): boolean;
  close(): void;
}

/**
 * Opens a tab in which the workbench shows something that is no file; no session keeps it. `onClose` runs once, however
 * the tab ends: also with the window, and when `render` fails.
 */
export function openCoreView(
  { groups, sessions, closeTab }: Pick<Tabs, 'groups' | 'sessions' | 'closeTab'>,
  title: string,
  render: (root: HTMLElement) => void,
  onClose?: () => void,
): CoreView {
  const tabId = nextTabId();
  const pane = element('div', { class: 'pane core-view', tabindex: -1 });
  const onActivate = (takesFocus: boolean): void => {
    if (takesFocus && !pane.contains(document.activeElement)) pane.focus();
  };
  groups.active.tabManager.addTab({ id: tabId, kind: 'core-view', title, dirty: false, pane, onActivate });
  if (onClose) sessions.setPluginDisposer(tabId, onClose);
  try {
    render(pane);
  } catch (error) {
    closeTab(tabId);
    throw error;
  }
  return { tabId, reveal: () => groups.activateTab(tabId), close: () => closeTab(tabId) };
}
