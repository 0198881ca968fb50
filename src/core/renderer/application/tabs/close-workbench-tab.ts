import type { GroupManager, Tab } from '../../workbench/tabs/contract.ts';
import type { DocumentSessionStore } from '../documents/document-sessions.ts';
import type { EditorReceipt } from '../documents/editor-file-index.ts';

export interface CloseWorkbenchTabPorts {
  readonly groups: GroupManager;
  readonly sessions: DocumentSessionStore;
  /** Ends a read that still runs for the tab. */
  readonly cancelOpening: (tabId: string) => void;
  readonly lifecycleClosed: (tab: Tab, receipt: EditorReceipt | undefined) => void;
  readonly documentClosed: (tabId: string) => void;
  readonly persistenceClosed: (tabId: string) => void;
  readonly pluginClosed: (tabId: string, filePath: string | undefined) => void;
  readonly updateToolbar: () => void;
  readonly scheduleSession: () => void;
}

/**
 * Closes a tab without a question and releases what it holds, or parks it when its work goes on without it. The parts
 * that are told may give the tab another editor or file; the close then gives way and leaves the tab to them.
 */
export function closeWorkbenchTab(ports: CloseWorkbenchTabPorts, id: string): void {
  const { groups, sessions } = ports;
  const found = groups.findTab(id);
  if (!found) return;
  const { tab } = found;
  if (groups.backgroundTab(id)) {
    ports.updateToolbar();
    ports.scheduleSession();
    return;
  }
  const { filePath } = tab;
  const editor = sessions.getEditor(id);
  const receipt = sessions.captureEditor(id);

  const isSameTab = (): boolean => groups.findTab(id)?.tab === tab && tab.filePath === filePath;
  const isCurrent = (): boolean =>
    isSameTab() && sessions.getEditor(id) === editor && sessions.captureEditor(id) === receipt;

  const steps: readonly (() => void)[] = [
    () => ports.cancelOpening(id),
    () => ports.lifecycleClosed(tab, receipt),
    () => ports.documentClosed(id),
    () => ports.persistenceClosed(id),
    () => ports.pluginClosed(id, tab.kind === 'file' ? filePath : undefined),
  ];
  for (const step of steps) {
    step();
    if (!isCurrent()) return;
  }
  sessions.disposeTab(id);
  if (!isSameTab() || sessions.getEditor(id)) return;
  groups.findTab(id)?.group.tabManager.closeTab(id);
  ports.updateToolbar();
  ports.scheduleSession();
}
