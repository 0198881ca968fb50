import { t } from '#contracts/shared/i18n/translation.ts';

export interface TerminalLinks {
  readonly activate: (event: MouseEvent, address: string) => void;
  readonly hover: (event: MouseEvent, address: string) => void;
  readonly leave: () => void;
}

/**
 * Serves the web addresses in the output, written out or behind other words. A click alone is for selecting text: a link
 * wants the command key with it, and says so.
 */
export function terminalLinks(box: HTMLElement, isMac: boolean, open: (address: string) => void): TerminalLinks {
  return {
    activate(event, address) {
      if (isMac ? event.metaKey : event.ctrlKey) open(address);
    },
    hover: (_event, address) => void (box.title = t('terminal.openLink', { key: isMac ? '⌘' : 'Ctrl', address })),
    leave: () => box.removeAttribute('title'),
  };
}
