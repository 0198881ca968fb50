/*
 * Builds the terminal tabs of a window and registers their lifecycle with the general tab system.
 * Groups and sessions are shared with the other tabs, while dialogs, menus, links and clipboard
 * errors are handed in as callbacks. Settings and theme are passed as functions, so a terminal
 * reads the present values whenever it asks.
 */
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { TerminalTabs } from '../application/terminals/terminal-tabs.ts';
import type { Tabs } from '../application/tabs/compose-tabs.ts';
import type { SettingsService } from '../settings/settings-service.ts';
import { confirmDialog } from '../ui/dialogs/confirm-dialog.ts';
import { showContextMenu } from '../ui/menus/context-menu.ts';
import { PASTE_PREVIEW_CHARS } from '../workbench/terminal/limits.ts';
import { ScreenReaderPresence } from '../workbench/terminal/screen-reader.ts';
import type { Status } from './compose-status.ts';

export interface TerminalCompositionPorts {
  readonly hostApi: HostApi;
  readonly settings: SettingsService;
  readonly tabs: Tabs;
  readonly status: Pick<Status, 'notify'>;
}

/** Makes terminals a kind of tabs, and gives them what they need of the window. */
export function composeTerminals({ hostApi, settings, tabs, status }: TerminalCompositionPorts): TerminalTabs {
  const screenReader = new ScreenReaderPresence(() => hostApi.hasScreenReader());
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
      // The title counts lines after trailing whitespace is cut, so a final line break adds none:
      // `a\r\nb\n` becomes `a\r\nb` and counts as 2. `\r\n?` takes a CRLF as one break. The
      // details show the untrimmed text, cut to the preview length.
      confirmPaste: (text) =>
        confirmDialog(() => t('terminal.pasteTitle', { count: text.trimEnd().split(/\r\n?|\n/).length }), {
          hint: () => t('terminal.pasteHint'),
          details: text.slice(0, PASTE_PREVIEW_CHARS),
          ok: () => t('terminal.paste'),
        }),
      // The host asks before it gives an address to the system's browser.
      openLink: (address) => void window.open(address, '_blank', 'noopener'),
      onScreenReader: (listener) => screenReader.observe(listener),
      // The second argument marks the message as an error.
      reportClipboard: (error) => status.notify(t('terminal.clipboardFailed', { error: String(error) }), true),
    },
  });
  // The instance must exist first, since it supplies the lifecycle that is registered here.
  tabs.lifecycles.register(terminals.lifecycle());
  return terminals;
}
