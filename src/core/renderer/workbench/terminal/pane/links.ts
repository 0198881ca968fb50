import { t } from '#contracts/shared/i18n/translation.ts';

export interface TerminalLinks {
  readonly handler: {
    activate(event: MouseEvent, address: string): void;
    hover(event: MouseEvent, address: string): void;
    leave(): void;
  };
}

/**
 * Web addresses in the output, written out or behind other words. A click alone is for selecting text: a link wants the
 * command key with it, and says so.
 */
export function terminalLinks(box: HTMLElement, isMac: boolean, open: (address: string) => void): TerminalLinks {
  return {
    handler: {
      activate(event, address) {
        if (isMac ? event.metaKey : event.ctrlKey) open(address);
      },
      hover: (_event, address) => (box.title = t('terminal.openLink', { key: isMac ? '⌘' : 'Ctrl', address })),
      leave: () => box.removeAttribute('title'),
    },
  };
}
