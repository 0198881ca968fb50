/*
 * Gives a plugin a pane in the editor area to render into, and returns the id of the tab that
 * holds it. Without an opening, a new tab goes into the active group or the group it is restored
 * to. With one, the tab of the file being opened is turned into a plugin tab in place, so it keeps
 * its id and position. Both paths meet again at the render, and an error there closes the tab and
 * goes on to the caller.
 */
import { resolveLocalizedText, type LocalizedText } from '#contracts/shared/i18n/localized-text.ts';
import { element } from '../../ui/kit/element.ts';
import { nextTabId, type GroupManager, type Tab } from '../../workbench/tabs/contract.ts';
import type { FileOpening } from '../../workbench/tabs/tab-opening.ts';
import type { DocumentPersistenceController } from '../documents/document-persistence.ts';
import type { DocumentSessionStore } from '../documents/document-sessions.ts';

export interface PluginViewOptions {
  readonly title: LocalizedText;
  readonly render: (pane: HTMLElement) => void;
  readonly onVisibilityChanged?: (visible: boolean) => void;
  readonly dispose?: () => void;
  readonly activate?: boolean;
  /** The group that a view of an earlier session was in. */
  readonly restoreGroup?: number;
}

export interface PluginViewPorts {
  readonly groups: GroupManager;
  readonly persistence: DocumentPersistenceController;
  readonly sessions: DocumentSessionStore;
  readonly cancelOpening: (tabId: string) => void;
  readonly closeTab: (tabId: string) => void;
  readonly updateStatus: () => void;
  readonly updateToolbar: () => void;
}

/** Shows a plugin's view in a tab: a new one, or that of a file which is still being opened. */
export function publishPluginView(
  ports: PluginViewPorts,
  pluginId: string,
  options: PluginViewOptions,
  opening?: FileOpening,
): string {
  const { groups, persistence, sessions } = ports;
  // A restored view does not ask to come to the front unless the caller says so; any other view
  // does. Group 0 is a valid value, hence the comparisons with undefined.
  const { title, restoreGroup, activate = restoreGroup === undefined } = options;
  // This runs before anything is changed, so a refused opening leaves its tab as it was. The
  // groups must still hold this very tab object, not merely one with the same id.
  if (
    opening &&
    (groups.findTab(opening.tab.id)?.tab !== opening.tab || !opening.loading.isPending || opening.adopted)
  ) {
    throw new Error('file_view_not_live');
  }
  const tab: Tab = opening?.tab ?? { id: nextTabId(), kind: 'plugin', title: '', dirty: false, pane: element('div') };
  tab.pane.classList.remove('editor-pane');
  tab.pane.classList.add('pane', 'plugin-pane');
  // The existing object is changed rather than replaced, because the groups keep their reference
  // to it.
  Object.assign(tab, {
    kind: 'plugin',
    title: resolveLocalizedText(title),
    localizedTitle: title,
    dirty: false,
    ownerPluginId: pluginId,
    onVisibilityChanged: options.onVisibilityChanged,
  } satisfies Partial<Tab>);
  if (opening) {
    // Marks the opening as used, so that a second publish with it fails the check above.
    opening.adopted = true;
    tab.filePath = undefined;
    tab.previewable = undefined;
    tab.onActivate = undefined;
    ports.cancelOpening(tab.id);
    persistence.remove(tab.id);
    groups.findTab(tab.id)?.group.tabManager.refreshTab(tab.id);
  } else {
    const { tabManager } = (restoreGroup !== undefined && groups.restoredGroup(restoreGroup)) || groups.active;
    tab.pane.tabIndex = -1;
    tab.onActivate = (takesFocus) => takesFocus && !tab.pane.contains(document.activeElement) && tab.pane.focus();
    tabManager.addTab(tab, false);
    // Who has opened a document since types there next.
    const staysBehind = restoreGroup !== undefined && tabManager.isFrontAsked;
    // An empty group shows the view in any case. Focus is requested only for a view that is not
    // restored, even if a restored one asks to be activated.
    if ((activate && !staysBehind) || !tabManager.active)
      tabManager.activate(tab.id, activate && restoreGroup === undefined);
  }
  // Set before the render, so the disposer is already registered if a failed render closes the
  // tab.
  if (options.dispose) sessions.setPluginDisposer(tab.id, options.dispose);
  try {
    options.render(tab.pane);
  } catch (error) {
    ports.closeTab(tab.id);
    throw error;
  }
  if (opening) {
    ports.updateStatus();
    ports.updateToolbar();
  }
  return tab.id;
}
