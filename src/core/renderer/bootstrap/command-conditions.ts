import type { MenuAction } from '#core/shared/settings/commands.ts';
import type { Tabs } from '../application/tabs/compose-tabs.ts';

export interface CommandConditionPorts {
  readonly tabs: Tabs;
  /** The commands that act on the active editor. */
  readonly ofEditor: Iterable<string>;
}

/** When a command would do something. Menus grey the others out, and the palette leaves them away. */
export function commandConditions({
  tabs,
  ofEditor,
}: CommandConditionPorts): Readonly<Partial<Record<MenuAction, () => boolean>>> {
  const { editorTabs, groups, sessions, workspace } = tabs;
  const hasTab = (): boolean => groups.activeTab !== undefined;
  const hasEditor = (): boolean =>
    groups.activeTab !== undefined && sessions.getEditor(groups.activeTab.id) !== undefined;
  const hasAnyTab = (): boolean => groups.allTabs().length > 0;
  const hasProject = (): boolean => workspace.primary !== null;
  return {
    ...Object.fromEntries([...ofEditor].map((action) => [action, hasEditor])),
    // Text fields of other views answer these too.
    undo: hasTab,
    redo: hasTab,
    'go-to-line': hasEditor,
    'toggle-preview': () => editorTabs.previews.stateOf(groups.activeTab).visible,
    'close-project': hasProject,
    'open-project-config': hasProject,
    'save-all': () => tabs.dirtyTabs().length > 0,
    'reload-from-disk': () => groups.activeTab?.kind === 'file' && groups.activeTab.filePath !== undefined,
    'close-all-tabs': hasTab,
    'split-right': hasAnyTab,
    'split-down': hasAnyTab,
  };
}
