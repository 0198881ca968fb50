/*
 * Builds the title bar, the welcome screen, the menu of text fields and the custom scrollbars, and
 * keeps them in step with the tabs and folders. The window calls the returned hooks after a
 * change, and they read the current state from the tabs instead of receiving it. Listeners are
 * handed to the lifecycle, while the scrollbars, the welcome screen and the title bar end through
 * `cleanups` and `dispose`.
 */
import { installContextMenuKey } from '../ui/menus/context-menu-key.ts';
import type { CommandPalette } from '../ui/palette/command-palette.ts';
import { installCustomScrollbars } from '../ui/scrollbars/custom-scrollbars.ts';
import type { FolderPorts } from '../ui/titlebar/contract.ts';
import { TitleBar } from '../ui/titlebar/title-bar.ts';
import { WelcomeScreen } from '../ui/welcome/welcome-screen.ts';
import type { WindowFeature, WorkbenchServices } from './features/contract.ts';
import { installFieldMenu } from './field-menu.ts';
import { noticeUnwatchedFolders } from './watch-notices.ts';

export interface Frame extends WindowFeature {
  readonly titleBar: TitleBar;
  readonly welcome: WelcomeScreen;
}

/** What stands around the editors and follows them: title bar, welcome screen, menus of fields, scrollbars. */
export function composeFrame(services: WorkbenchServices, palette: CommandPalette): Frame {
  const { hostApi, lifecycle, page, tabs, docks, sidebar, status, commands, notify, runBackground } = services;
  const folders: FolderPorts = {
    homeDir: hostApi.homeDir,
    currentFolder: () => tabs.workspace.primary,
    recentFolders: () => hostApi.getRecentDirectories(),
    // A failed removal ends as an error notice, so the caller does not see a rejection.
    async forgetRecentFolder(path) {
      await hostApi.removeRecentDirectory(path).catch((error: Error) => notify(error.message, true));
    },
    openRecentFolder: (path) => runBackground('open folder', () => tabs.workspace.openFolder(path)),
  };
  const titleBar = new TitleBar(page.titlebar, { commands: commands.menu, folders });
  const welcome = new WelcomeScreen(page.welcome, page.groups, { commands: commands.menu, folders });
  const scrollbars = installCustomScrollbars();
  const refreshTree = (): void => void sidebar.refresh();
  lifecycle.own(installContextMenuKey());
  lifecycle.own(installFieldMenu({ host: hostApi, runBackground }));
  lifecycle.own(hostApi.onMenuAction((action) => void commands.router.dispatch(action)));
  lifecycle.own(docks.journal.onChange(status.update));
  lifecycle.own(noticeUnwatchedFolders({ hostApi, journal: docks.journal, notify, refreshTree }));
  return {
    titleBar,
    welcome,
    tabsChanged() {
      const { activeElement } = document;
      // Must be worked out before the welcome screen is hidden, because hiding it can take the
      // focus from a control inside it. The keyboard counts as free if it was on the body or in
      // the welcome screen; focus elsewhere is not taken away.
      const wasFree =
        page.welcome.checkVisibility() && (activeElement === document.body || page.welcome.contains(activeElement));
      // Having no tabs is not enough: while the session is moving, the screen stays away as well.
      welcome.setShown(tabs.groups.allTabs().length === 0 && !tabs.session.isMoving);
      // The first tab could not take the keyboard as long as the welcome screen stood in its place.
      if (wasFree) tabs.groups.activeTab?.onActivate?.(true);
      commands.router.refreshCommandContext();
      // With no active tab, the title and the path are passed as undefined, which tells the title
      // bar and the palette that nothing is in front.
      titleBar.tabShown(tabs.groups.activeTab?.title);
      palette.fileShown(tabs.groups.activeTab?.filePath);
      docks.panels.activeFileChanged();
      status.update();
    },
    refreshLabels: () => titleBar.tabShown(tabs.groups.activeTab?.title),
    documentSaved: () => docks.panels.activeFileChanged(),
    projectChanged() {
      titleBar.refresh();
      void welcome.refresh();
      palette.invalidateFiles();
    },
    folderChanged: () => palette.invalidateFiles(),
    cleanups: { welcome: () => welcome.setShown(false), frame: () => scrollbars.dispose() },
    dispose: () => titleBar.dispose(),
  };
}
