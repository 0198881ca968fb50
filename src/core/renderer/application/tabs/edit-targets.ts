/*
 * Connects edits that span many files with the window's open documents. Each call goes from a path
 * to the tabs or editors that show it, then hands the work to the documents, the saves or the
 * workspace.
 */
import { editorTextOf } from '../../workbench/editor/contract.ts';
import type { WorkspaceReviewWriter } from '../../workbench/editor/refactoring/contract.ts';
import type { Tabs } from './compose-tabs.ts';

type EditTargets = Pick<
  WorkspaceReviewWriter,
  'editorsForPath' | 'loadUnsaved' | 'savedTextShown' | 'fileResourceApplied' | 'whileFilesChange'
>;

/** The window's documents as edits of many files see them. */
export function editTargetsOf({ editorTabs, groups, saves, sessions, sync, workspace }: Tabs): EditTargets {
  // One file may be shown by several tabs in different groups, so this gives a list, empty where
  // none shows it.
  const tabsOf = (path: string) =>
    groups
      .allTabs()
      .map(({ tab }) => tab)
      .filter((tab) => groups.showsFile(tab, path));
  return {
    editorsForPath: (path) => sessions.editorFiles.forFile(path),
    async loadUnsaved(path) {
      for (const { id, dirty } of tabsOf(path)) if (dirty) await editorTabs.openings.load(id);
    },
    savedTextShown(path, { content, ...form }) {
      // Without a recorded file size the text's length in UTF-16 units stands in: `abc` gives 3.
      for (const { id, fileSize: size = content.length, external = false } of tabsOf(path)) {
        const shown = { ...form, ...editorTextOf(content, form.eol), size, external };
        sync.observed(id, { status: 'read', content: shown });
      }
    },
    whileFilesChange: (change) => saves.whileFilesChange(change),
    fileResourceApplied({ kind, path, newPath }) {
      // A rename without a new path changes nothing.
      if (kind === 'rename' && newPath !== undefined) workspace.retargetTabsForRename(path, newPath);
      if (kind === 'delete') workspace.closeSavedTabsForPath(path);
    },
  };
}
