/*
 * Supplies the command palette with files, commands, symbols and places from the running window.
 * Nearly everything is passed as a function or getter, so the palette sees the folders, settings
 * and active editor of the moment it asks. Commands come from two sources, the features of the
 * window and the plugins, and a chosen one takes its way back either to the feature itself or to
 * the command router.
 */
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { SettingsSnapshot } from '#contracts/shared/settings/snapshot.ts';
import type { Tabs } from '../application/tabs/compose-tabs.ts';
import { CommandPalette } from '../ui/palette/command-palette.ts';
import type { TextPosition } from '../ui/palette/contract.ts';
import { offsetOf, revealRange, type EditorHandle } from '../workbench/editor/contract.ts';
import type { Commands } from './compose-commands.ts';
import type { FeatureSet } from './features/feature-set.ts';

export interface PaletteCompositionPorts {
  readonly hostApi: Pick<HostApi, 'platform' | 'listWorkspaceFiles'>;
  readonly settings: () => SettingsSnapshot;
  readonly tabs: Tabs;
  readonly commands: Commands;
  readonly features: Pick<FeatureSet, 'ports' | 'gather'>;
}

/** Joins the palette with the window's files, commands and active editor. */
export function composePalette(ports: PaletteCompositionPorts): CommandPalette {
  const { hostApi, settings, tabs, commands, features } = ports;
  const activeEditor = (): EditorHandle | undefined => {
    const { activeTab } = tabs.groups;
    return activeTab && tabs.sessions.getEditor(activeTab.id);
  };
  // Positions count from zero and are resolved against the text the editor holds now. The default
  // editor is looked up at each call, and without one nothing happens.
  const select = (start: TextPosition, end: TextPosition, editor = activeEditor()): void => {
    if (!editor) return;
    const { doc } = editor.view.state;
    revealRange(editor.view, offsetOf(doc, start), offsetOf(doc, end));
  };
  const ownCommands = () => features.gather((each) => each.paletteCommands?.());
  return new CommandPalette({
    platform: hostApi.platform,
    settings,
    workspaceFolders: () => tabs.workspace.folders,
    workspaceRevision: () => tabs.workspace.current.revision,
    // The folders are listed side by side and joined in their order. If one listing fails, the
    // whole list fails.
    listFiles: async () => (await Promise.all(tabs.workspace.folders.map(hostApi.listWorkspaceFiles))).flat(),
    commandAvailable: (action) => commands.menu.isOffered(action) && commands.menu.isEnabled(action),
    pluginCommands: async (signal) => [
      ...ownCommands().map(({ id, label }) => ({ id, label, pluginId: 'core', pluginName: 'Vorn' })),
      ...(await features.ports.pluginCommands(signal)),
    ],
    onPluginCommandsChanged: (listener) => features.ports.onPluginCommandsChanged(listener),
    commandDispatch: {
      generation: () => commands.router.generation(),
      dispatch(id, generation) {
        // Looked up again at each dispatch, so a command that its feature no longer offers goes to
        // the router. An id offered by a feature wins over the same id there, and its run does not
        // depend on the generation.
        const own = ownCommands().find((command) => command.id === id);
        if (own) own.run();
        else commands.router.dispatch(id, generation);
      },
    },
    openFile: (path) => void tabs.editorTabs.openFilePath(path),
    async openLocation(path, { start, end }) {
      // By then the person may have gone on to another tab.
      const tabId = await tabs.editorTabs.openFilePath(path);
      const editor = tabs.sessions.getEditor(tabId);
      if (editor) select(start, end, editor);
    },
    revealRange: ({ start, end }) => select(start, end),
    rememberPlace() {
      const view = activeEditor()?.view;
      // Callers can always call the result, even if there was no editor to remember.
      if (!view) return () => {};
      const { doc, selection } = view.state;
      const effects = view.scrollSnapshot();
      return () => {
        // CodeMirror documents are immutable, so the same `doc` object means that no edit came in
        // between. After an edit or a change of tab, the old selection and scroll position may no
        // longer fit and are dropped.
        if (activeEditor()?.view === view && view.state.doc === doc) view.dispatch({ selection, effects });
      };
    },
    goToLine(line, column = 1) {
      const place = { line: line - 1, character: column - 1 };
      select(place, place);
      activeEditor()?.focus();
    },
    documentSymbols: () => features.ports.documentSymbols(),
    workspaceSymbols: (query) => features.ports.workspaceSymbols(query),
    // A getter, so that the value is read anew at each access and not fixed when the palette is
    // built.
    get semanticIntent() {
      return features.ports.semanticIntent;
    },
  });
}
