/*
 * Builds the window's `TerminalTabs` and hands it the window's abilities as callbacks: settings,
 * dialogs, links, files, command history and assistants. Terminals call back through these and so
 * need not know the workbench. Heavier parts, such as the history and the dialog for agent runs,
 * are imported when first asked for. The finished object is registered as a tab lifecycle, and the
 * returned record passes commands, settings and labels on to it.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import { TerminalTabs } from '../../application/terminals/terminal-tabs.ts';
import { confirmDialog } from '../../ui/dialogs/confirm-dialog.ts';
import { showContextMenu } from '../../ui/menus/context-menu.ts';
import { TerminalAssistantSlot } from '../../workbench/terminal/hints/assistant-slot.ts';
import type { TerminalAssistants } from '../../workbench/terminal/hints/contract.ts';
import { DeferredTerminalHistory } from '../../workbench/terminal/history/deferred-history.ts';
import { PASTE_PREVIEW_CHARS } from '../../workbench/terminal/limits.ts';
import { ScreenReaderPresence } from '../../workbench/terminal/screen-reader.ts';
import type { WebPreviews } from './compose-web-preview.ts';
import type { WindowFeature, WorkbenchServices } from './contract.ts';

export interface Terminals extends WindowFeature {
  readonly terminalTabs: TerminalTabs;
  /** The plugin host fills it with its registry. */
  readonly terminalAssistants: TerminalAssistantSlot;
}

/** Brings a scripted registry of assistants as its detail; heard in automated runs only. */
const SCRIPTED_ASSISTANTS_EVENT = 'vorn:terminal-assistants';

/** Makes terminals a kind of tabs, and gives them what they need of the window. */
export function composeTerminals(
  { hostApi, settings, tabs, status, runBackground }: WorkbenchServices,
  { offers }: WebPreviews,
): Terminals {
  // One signal for what this feature starts itself: it goes to the loading of the history and to
  // the event listener, and `dispose` aborts it.
  const life = new AbortController();
  const { signal } = life;
  const history = new DeferredTerminalHistory(async () =>
    (await import('../../workbench/terminal/history/terminal-history.ts')).loadTerminalHistory(hostApi, signal),
  );
  const terminalAssistants = new TerminalAssistantSlot();
  if (hostApi.automation) {
    const fill = (event: Event): void => terminalAssistants.fill((event as CustomEvent<TerminalAssistants>).detail);
    // The signal removes the listener on abort, so no separate removal is needed.
    window.addEventListener(SCRIPTED_ASSISTANTS_EVENT, fill, { signal });
  }
  const screenReader = new ScreenReaderPresence(() => hostApi.hasScreenReader(), hostApi.onScreenReaderChanged);
  const terminals = new TerminalTabs({
    groups: tabs.groups,
    sessions: tabs.sessions,
    closeTab: (tabId) => tabs.closeTab(tabId),
    confirmsClose: () => settings.current.terminalConfirmOnClose,
    window: {
      host: hostApi,
      // Functions instead of values, here and for the theme, so a terminal opened earlier still
      // sees later changes.
      settings: () => settings.current,
      theme: () => settings.theme,
      showMenu: showContextMenu,
      serverOffers: offers,
      // The title counts lines without trailing white space, so a last line break adds none:
      // `ls\ncd\n` is trimmed to `ls\ncd` and counts 2. The pattern takes `\r\n` as one break, not
      // two. Only the start of a long text is shown as details.
      confirmPaste: (text) =>
        confirmDialog(() => t('terminal.pasteTitle', { count: text.trimEnd().split(/\r\n?|\n/).length }), {
          hint: () => t('terminal.pasteHint'),
          details: text.slice(0, PASTE_PREVIEW_CHARS),
          ok: () => t('terminal.paste'),
        }),
      // The host asks before it gives an address to the system's browser.
      openLink: (address) => void window.open(address, '_blank', 'noopener'),
      onScreenReader: (listener) => screenReader.observe(listener),
      reportClipboard: (error) => status.notify(t('terminal.clipboardFailed', { error: String(error) }), true),
      // Answers at once, without waiting for the stored commands: the deferred object is handed
      // out while its loading runs on.
      history() {
        void history.start();
        return history;
      },
      pickCommand: async (cwd) =>
        (await import('../../application/terminals/history-pick.ts')).pickHistoryCommand(history, cwd),
      openFile: (path, line, column = 0) =>
        runBackground('terminal link', () =>
          tabs.editorTabs.openFilePath(path, { line: line === undefined ? undefined : line + 1, column: column + 1 }),
        ),
      // The text comes with the call, so nothing is read from the local disk. The title keeps
      // equal paths on different machines apart: `box` and `/etc/hosts` give `box:/etc/hosts`.
      openRemoteFile({ content, path, scheme, displayAuthority }, line) {
        const title = `${displayAuthority}:${path}`;
        const tabId = tabs.editorTabs.openCodeViewer(`terminal:${scheme}`, { content, fileName: path, title });
        const editor = tabs.sessions.getEditor(tabId);
        if (editor && line !== undefined) tabs.editorTabs.revealEditorLine(editor, line, true);
      },
      assistance: {
        terminalAssistants,
        workspaceFolders: () => tabs.workspace.folders,
        confirmAgentRun: async (plan) =>
          (await import('../../ui/dialogs/agent-run-dialog.ts')).confirmAgentRunDialog(plan),
        allowAlways(grant) {
          // The set drops a grant that is already there: `a`, `b` and again `b` stay `a`, `b`. The
          // list is a new array, so the current settings are not changed in place. The same update
          // also switches automatic runs on.
          const terminalAgentAutoRunGrants = [...new Set([...settings.current.terminalAgentAutoRunGrants, grant])];
          runBackground('agent grant', () =>
            settings.update({ terminalAgentAutoRun: true, terminalAgentAutoRunGrants }),
          );
        },
      },
    },
  });
  tabs.lifecycles.register(terminals.lifecycle());
  return {
    terminalTabs: terminals,
    terminalAssistants,
    dispose: () => life.abort(),
    routes: {
      'new-terminal': () => void terminals.open(),
      // Other features may have a route for `find` too. The condition below lets this one apply
      // only while a terminal is the active tab.
      find: () => terminals.find(),
    },
    conditions: { find: () => tabs.groups.activeTab?.kind === 'terminal' },
    applySettings: () => terminals.applySettings(),
    refreshLabels: () => terminals.refreshLabels(),
    runningPrograms: () => terminals.runningPrograms(),
  };
}
