/*
 * Turns what manifests declare into parts of the window and gives running workers ports for bar
 * items and close guards of their own. A sync of the entries passes through PluginChromeSync,
 * which hands each kind of declaration to its holder or to the lists of titles and snippets kept
 * here. Menus and completions read those lists when they are asked, so a new list needs no push to
 * them. Commands from bars, keys and menus all end in host.executeCommand.
 */
import '../../plugin-host/chrome/chrome.css';
import { EditorState } from '@codemirror/state';
import type { PluginMenuPlacement } from '#contracts/plugin-api/packages/contributions/menus.ts';
import { resolveFileHandler } from '#core/shared/files/resolve-file-handler.ts';
import { systemClock } from '#core/shared/lifecycle/clock.ts';
import { GuardedListeners } from '#core/shared/lifecycle/guarded-listeners.ts';
import { standardLanguageId } from '#core/shared/lsp/language-ids.ts';
import { createPluginThemeSync } from '#core/shared/themes/plugin-themes.ts';
import { WorkerStatusBarBridge, WorkerTitleBarBridge } from '../../plugin-host/chrome/bar-bridges.ts';
import { createWorkerCloseGuard } from '../../plugin-host/chrome/close-guard.ts';
import { PluginChromeSync, type DeclaredCommandTitles } from '../../plugin-host/chrome/declared-chrome.ts';
import { PluginKeybindingDispatcher } from '../../plugin-host/chrome/keybindings.ts';
import { PluginLanguageRegistry } from '../../plugin-host/chrome/languages.ts';
import { declaredMenuRows } from '../../plugin-host/chrome/menus.ts';
import type { DeclaredSnippetGroup } from '../../plugin-host/chrome/projections.ts';
import { snippetSource } from '../../plugin-host/chrome/snippets.ts';
import { PluginStatusLines } from '../../plugin-host/chrome/status-lines.ts';
import { PluginTitleBarItems } from '../../plugin-host/chrome/title-bar-items.ts';
import { PluginToolbar } from '../../plugin-host/chrome/toolbar.ts';
import { workbenchContextReader } from '../../plugin-host/chrome/workbench-context.ts';
import type { PluginHostFeature } from '../../plugin-host/feature.ts';
import type { PluginHost } from '../../plugin-host/host.ts';
import { workerLinkOf } from '../../plugin-host/workers/worker-link.ts';
import type { WorkbenchServices } from '../features/contract.ts';
import { pluginPaletteOf } from './plugin-palette.ts';

/** What plugins put into the window's frame, its menus, keys and palette, and the themes, languages and snippets. */
export function composeChrome(services: WorkbenchServices, host: PluginHost): PluginHostFeature {
  const { hostApi, settings, tabs, docks, page, commands, closeGuards } = services;
  const { groups } = tabs;
  const runCommand = (commandId: string): void => host.executeCommand(commandId);
  const toolbar = new PluginToolbar(() => groups.groups, runCommand);
  const statusLines = new PluginStatusLines(page.statusBar.slots.plugins, runCommand);
  const titleBar = new PluginTitleBarItems(
    { left: page.titlebar.pluginsLeft, right: page.titlebar.pluginsRight },
    runCommand,
  );
  const themes = createPluginThemeSync({ register: (raw, author) => settings.themes.registerTheme(raw, author) });
  const languages = new PluginLanguageRegistry();
  const keys = new PluginKeybindingDispatcher({
    platform: hostApi.platform,
    // Answers the settings as they are when asked, so a later change of them is not missed.
    overrides: () => settings.current,
    readContext: workbenchContextReader({ activeTab: () => groups.activeTab }),
    isTakenByFocus: commands.isTakenByFocus,
    runCommand,
  });
  const keysOf = (commandId: string): string | undefined => keys.keysOf(commandId);
  const commandsChanged = new GuardedListeners<void>('[plugins] a follower of the commands failed:');
  let titles: readonly DeclaredCommandTitles[] = [];
  let snippets: readonly DeclaredSnippetGroup[] = [];

  const chrome = new PluginChromeSync({
    runCommand,
    syncCommandTitles: (list) => void (titles = list),
    syncDeclared: (list) => docks.sidePanels.syncDeclared(list, tabs.session.isLeaving),
    syncToolbar: (list) => toolbar.syncToolbar(list),
    syncThemes: (list) => themes.sync(list),
    syncLanguages(list) {
      // Compared as text, because a sync may give a new object for a language that has not
      // changed.
      const matchOf = (path: string | undefined): string => JSON.stringify(languages.match(path));
      // Has to be taken before the sync, which replaces the languages that the old matches come
      // from.
      const before = groups.allTabs().map(({ tab }) => ({ tab, match: matchOf(tab.filePath) }));
      languages.sync(list);
      for (const { tab, match } of before) {
        // Setting the same file name again makes the editor choose its language anew. A tab whose
        // file had no match and now has one is refreshed; tabs with an equal match, or without an
        // editor, are left alone.
        if (matchOf(tab.filePath) !== match) tabs.sessions.getEditor(tab.id)?.setFileName(tab.filePath);
      }
    },
    syncStatusBar: (list) => statusLines.syncStatusBar(list),
    syncTitleBar: (list) => titleBar.syncTitleBar(list),
    syncKeybindings: (list) => keys.sync(list),
    syncSnippets(list) {
      // Only the step between none and some changes which extensions an editor has. Going from two
      // groups to three needs no refresh, since the completion source reads the list each time;
      // going from none to two does.
      const wereOffered = snippets.length > 0;
      snippets = list.flatMap((plugin) => plugin.snippets);
      if (wereOffered !== snippets.length > 0) services.refreshEditorExtensions();
    },
  });

  /** A command has no arguments: the tab whose menu it came from is the active one when it runs. */
  const menuOf = (placement: PluginMenuPlacement, tabId = groups.activeTab?.id) =>
    declaredMenuRows(titles, placement, {
      readContext: workbenchContextReader({ activeTab: () => groups.findTab(tabId ?? '')?.tab }),
      keysOf,
      runCommand(commandId) {
        // A menu can belong to a tab in the background, which has to become active before the
        // command looks for its target.
        if (tabId !== undefined && tabId !== groups.activeTab?.id) groups.activateTab(tabId);
        runCommand(commandId);
      },
    });

  services.join({
    ports: {
      pluginCommands: pluginPaletteOf(services, host, { titles: () => titles, keysOf }),
      onPluginCommandsChanged: (listener) => commandsChanged.add(listener),
      declaredLanguage: (fileName) => languages.match(fileName) ?? undefined,
    },
    editorMenu: (tabId) => menuOf('editor', tabId),
    tabMenu: (tabId) => menuOf('tab', tabId),
    // Has no tab of its own and takes the one active when the menu is made. With no tab open there
    // is nothing to activate, and the command runs straight away.
    explorerMenu: () => menuOf('explorer'),
    editorExtensions(_tabId, path) {
      if (snippets.length === 0) return [];
      const autocomplete = snippetSource(() => {
        // An editor without a path is treated as markdown. Otherwise a snippet fits by the
        // standard language of the path or by the one a plugin declares for it, so both ids count.
        const ids = path === undefined ? ['markdown'] : [standardLanguageId(path), languages.match(path)?.id];
        return snippets.filter(({ language }) => ids.includes(language)).flatMap((group) => group.snippets);
      });
      // Given as language data, so it joins the other completion sources of the editor and does
      // not replace them.
      return [EditorState.languageData.of(() => [{ autocomplete }])];
    },
    tabsChanged: () => toolbar.followGroups(),
    applySettings: () => keys.applyKeys(),
    refreshLabels: () => [toolbar, statusLines, titleBar].forEach((bar) => bar.refreshLabels()),
    // Only the window's end takes the themes, or it would change colour while it closes.
    dispose: () => themes.dispose(),
  });

  return {
    syncDeclared(entries) {
      // The followers are told after the sync, when titles already holds the new list; told
      // earlier they would read the old commands.
      chrome.sync(entries);
      commandsChanged.call();
    },
    syncProvisionalPanels: (entries) => chrome.syncProvisionalPanels(entries),
    ports: {
      refusedKeys: (pluginId) => keys.refusedKeys(pluginId),
      declaredLanguageId: (path) => languages.match(path)?.id,
      fileOwnerAmong(entries, path) {
        // Each handler becomes a claim of its own: two plugins with two handlers each give four. A
        // plugin without a manifest or handlers gives none.
        const claims = entries.flatMap(({ id: pluginId, manifest }) =>
          (manifest?.contributes?.fileHandlers ?? []).map(({ types, fallback }) => ({
            pluginId,
            patterns: types,
            fallback,
          })),
        );
        // Null means that none of the given entries claims the path.
        return resolveFileHandler(path, claims)?.claim.pluginId ?? null;
      },
    },
    worker(worker) {
      const { id, scope } = worker;
      const link = workerLinkOf(worker);
      // A function and not a value, because the worker has yet to become active when its ports are
      // made.
      const isActive = (): boolean => worker.runtime?.state === 'active';
      // One guard serves two sides: the worker sets its reason through the port, and the runtime
      // part returned below holds the same object.
      const closeGuard = scope.own(
        createWorkerCloseGuard({ ...link, guards: closeGuards, clock: systemClock, isActive }, id),
      );
      return {
        ports: {
          titleBar: scope.own(new WorkerTitleBarBridge({ ...link, add: (spec) => titleBar.addTitleBarItem(id, spec) })),
          statusBar: scope.own(new WorkerStatusBarBridge({ add: (spec) => statusLines.addStatusBarItem(id, spec) })),
          setCloseGuard: (reason) => closeGuard.set(reason),
        },
        runtime: { closeGuard },
      };
    },
    stopping: () => keys.dispose(),
    dispose() {
      // With the lists empty, menus made from now on have no declared rows and editors get no
      // snippet source.
      titles = snippets = [];
      // Goes straight to the registry and past the step above that refreshes open editors.
      languages.sync([]);
      for (const part of [toolbar, statusLines, titleBar]) part.dispose();
    },
  };
}
