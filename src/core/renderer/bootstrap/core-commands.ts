/*
 * Supplies the actions behind the window's commands in two portions. `routerPorts` gives the
 * command router its basic actions on tabs, folders and settings files. `coreCommands` returns a
 * feature whose routes merge editor, folding and emmet commands with those for the palette, panels
 * and saving. Work that can fail later mostly goes through `runBackground`, which reports the
 * failure, and editor commands with nothing to do answer with a short notice.
 */
import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import type { CommandRouterPorts } from '../ui/commands/command-router.ts';
import { withTextFieldHistory } from '../ui/commands/text-field-history.ts';
import { promptDialog } from '../ui/dialogs/prompt-dialog.ts';
import type { CommandPalette } from '../ui/palette/command-palette.ts';
import { editorCommandRoutes, type EditorCommandId } from '../workbench/editor/commands.ts';
import { emmetCommandRoutes } from '../workbench/editor/emmet/emmet-commands.ts';
import { foldingCommandRoutes, type FoldingCommandId } from '../workbench/editor/folding/fold-commands.ts';
import type { Tab } from '../workbench/tabs/contract.ts';
import { saveSupportBundle, showAbout } from './about.ts';
import { commandConditions } from './command-conditions.ts';
import { compareWith } from './compare-command.ts';
import type { WindowFeature, WorkbenchServices } from './features/contract.ts';
import { toggleExplorer } from './toggle-explorer.ts';

/**
 * A subset on purpose: the router ports are needed to build `commands`, which is itself a member
 * of the full services, so the whole set cannot be required here.
 */
type RouterServices = Pick<WorkbenchServices, 'hostApi' | 'settings' | 'page' | 'tabs' | 'docks' | 'runBackground'>;

/** What the commands do that every router has. */
export function routerPorts(services: RouterServices): CommandRouterPorts<Tab> {
  const { hostApi, settings, page, tabs, docks, runBackground } = services;
  return {
    // Read at each call, so a command acts on the tab that is active when it runs.
    activeTarget: () => tabs.groups.activeTab,
    runBackground,
    newFile: () => void tabs.editorTabs.newFile(),
    togglePreview: () => tabs.editorTabs.previews.toggle(),
    splitRight: () => tabs.groups.openSplit('right'),
    splitDown: () => tabs.groups.openSplit('down'),
    // Decided by the type of the current theme, not its name: any dark theme switches to
    // `light-modern`, and any other to `vorn-dark`.
    toggleTheme: () =>
      runBackground('switch theme', () =>
        settings.update({ theme: settings.theme.type === 'dark' ? 'light-modern' : 'vorn-dark' }),
      ),
    toggleSidebar: () => toggleExplorer({ explorer: page.explorer, docks, tabs }),
    async openFile() {
      // `null` means that no file was chosen, and the command then ends quietly.
      const path = await hostApi.chooseFile();
      if (path !== null) await tabs.editorTabs.openFilePath(path);
    },
    openFolder: () => tabs.workspace.openFolderViaDialog(),
    closeProject: () => tabs.workspace.closeProject(),
    openConfig: async () => tabs.editorTabs.openFilePath(await settings.settingsPath()),
    // Both steps are awaited inside the `try`, so a failure to provide the settings file and a
    // failure to open it get the same message. The original error stays attached as `cause`.
    async openProjectConfig() {
      try {
        await tabs.editorTabs.openFilePath(await settings.ensureProjectSettingsFile());
      } catch (cause) {
        const reason = failureText(cause);
        throw new Error(t('settings.projectFileFailed', { reason }), { cause });
      }
    },
    save: (tab) => runBackground('save', () => tabs.saveTab(tab)),
    saveAs: (tab) => runBackground('save as', () => tabs.saves.saveAs(tab)),
    // Goes through `closing.request` with the tab's id instead of calling `closeTab` directly.
    closeTab: (tab) => runBackground('close tab', () => tabs.closing.request(tab.id)),
  };
}

/** The further commands of editors, tabs, palette and panels. */
export function coreCommands(services: WorkbenchServices, palette: CommandPalette): WindowFeature {
  const { hostApi, settings, tabs, docks, activeEditor, notify, runBackground } = services;
  const { bottom, problems } = docks.panels;
  // The editor is looked up when a command runs, not when the routes are built. Without an active
  // editor the command's function is not called, so nothing happens and no notice appears.
  const withView: Parameters<typeof editorCommandRoutes>[0] = (run) => {
    const editor = activeEditor();
    if (editor) run(editor.view);
  };
  // The outer `void` drops the function that `notify` returns for taking the message back, so an
  // idle notice is not withdrawn from here.
  const sayIdle = (id: EditorCommandId | FoldingCommandId): void => void notify(t(idleMessage(id)));
  // Kept in constants because each set serves twice: its keys tell `commandConditions` which
  // commands belong to an editor, and its functions become routes.
  const editorRoutes = editorCommandRoutes(withView, sayIdle);
  const foldingRoutes = foldingCommandRoutes(withView, sayIdle);
  const emmetRoutes = emmetCommandRoutes({ withActiveEditor: withView, notify, runBackground }, promptDialog);
  return {
    conditions: commandConditions({
      tabs,
      ofEditor: Object.keys({ ...editorRoutes, ...foldingRoutes, ...emmetRoutes }),
    }),
    routes: {
      ...withTextFieldHistory(editorRoutes),
      ...foldingRoutes,
      ...emmetRoutes,
      'toggle-minimap': () =>
        runBackground('switch minimap', () => settings.update({ minimap: !settings.current.minimap })),
      'toggle-word-wrap': () =>
        runBackground('switch word wrap', () => settings.update({ wordWrap: !settings.current.wordWrap })),
      'command-palette': () => void palette.open('commands'),
      'quick-open': () => void palette.open('files'),
      'go-to-symbol': () => void palette.open('symbols'),
      'go-to-symbol-workspace': () => void palette.open('workspaceSymbols'),
      'go-to-line': () => void palette.open('line'),
      about: () => runBackground('about', () => showAbout(hostApi)),
      'save-support-bundle': () => runBackground('save support bundle', () => saveSupportBundle(hostApi, notify)),
      'toggle-problems': () => bottom.toggle('problems'),
      'toggle-timeline': () => bottom.toggle('timeline'),
      'next-problem': () => problems.step(1),
      'prev-problem': () => problems.step(-1),
      'save-all': () => runBackground('save all', () => tabs.saves.saveAll()),
      'reload-from-disk': () => tabs.reloadFromDisk(),
      'compare-with': () =>
        runBackground('compare', () => compareWith({ tabs, chooseFile: hostApi.chooseFile }, tabs.groups.activeTab)),
      'close-all-tabs': () => runBackground('close all tabs', () => tabs.closeAllTabs()),
    },
  };
}

/** What to say of an editor's command that found nothing to do. */
function idleMessage(id: EditorCommandId | FoldingCommandId): MessageKey {
  // Maps a command to its message key. `undo` gives `commands.idle.undo`, while both comment
  // commands share `commands.idle.comment`.
  switch (id) {
    case 'undo':
    case 'redo':
    case 'shrink-selection':
    case 'unfold-all':
    case 'fold-all':
      // Here `id` is narrowed to the five cases above, so the type check demands a catalogue entry
      // for each of them. Adding a case to this group needs a matching message.
      return `commands.idle.${id}`;
    case 'toggle-line-comment':
    case 'toggle-block-comment':
      return 'commands.idle.comment';
    // Takes the remaining folding commands, and also any editor command without a case of its own,
    // so a new editor command that can be idle needs a case above to avoid the folding text.
    default:
      return 'commands.idle.fold';
  }
}
