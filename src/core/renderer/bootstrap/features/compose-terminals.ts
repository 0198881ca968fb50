import { t } from '#contracts/shared/i18n/translation.ts';
import { TerminalTabs } from '../../application/terminals/terminal-tabs.ts';
import { confirmDialog } from '../../ui/dialogs/confirm-dialog.ts';
import { showContextMenu } from '../../ui/menus/context-menu.ts';
import { PASTE_PREVIEW_CHARS } from '../../workbench/terminal/limits.ts';
import { ScreenReaderPresence } from '../../workbench/terminal/screen-reader.ts';
import type { WindowFeature, WorkbenchServices } from './contract.ts';

export interface Terminals extends WindowFeature {
  readonly terminalTabs: TerminalTabs;
}

/** Makes terminals a kind of tabs, and gives them what they need of the window. */
export function composeTerminals({ hostApi, settings, tabs, status }: WorkbenchServices): Terminals {
  const screenReader = new ScreenReaderPresence(() => hostApi.hasScreenReader(), hostApi.onScreenReaderChanged);
  const terminals = new TerminalTabs({
    groups: tabs.groups,
    sessions: tabs.sessions,
    closeTab: (tabId) => tabs.closeTab(tabId),
    confirmsClose: () => settings.current.terminalConfirmOnClose,
    window: {
      host: hostApi,
      settings: () => settings.current,
      theme: () => settings.theme,
      showMenu: showContextMenu,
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
    },
  });
  tabs.lifecycles.register(terminals.lifecycle());
  return {
    terminalTabs: terminals,
    routes: {
      'new-terminal': () => void terminals.open(),
      find: () => terminals.find(),
    },
    conditions: { find: () => tabs.groups.activeTab?.kind === 'terminal' },
    applySettings: () => terminals.applySettings(),
    refreshLabels: () => terminals.refreshLabels(),
    runningPrograms: () => terminals.runningPrograms(),
  };
}
