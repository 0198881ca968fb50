import type { Terminal } from '@xterm/xterm';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { TerminalMenuItem, TerminalWindow } from '../contract.ts';
import { bindCopyOnSelect, pasteText } from './clipboard.ts';
import { isUnitSeparator, terminalKey } from './keys.ts';

export interface TerminalGesturePorts {
  readonly term: Terminal;
  /** The element around the emulator. */
  readonly box: HTMLElement;
  readonly window: TerminalWindow;
  readonly find: () => void;
  /** Starts the ended program again; false while there is nothing to start. */
  readonly restart: () => boolean;
  /** The rows of the menu that concern the shell's commands. */
  readonly commandItems: () => readonly TerminalMenuItem[];
}

/** Smaller movements are those of a touch pad, which the emulator adds up. */
const WHEEL_NOTCH_PIXELS = 50;
const LINES_A_NOTCH = 3;

/** What a person does with a terminal besides typing: copy and paste, its menu, and the keys of the workbench. */
export function bindGestures({ term, box, window, find, restart, commandItems }: TerminalGesturePorts): void {
  const { host, settings, showMenu, confirmPaste, reportClipboard } = window;
  const isMac = host.platform === 'darwin';

  const copy = (): void => {
    if (term.hasSelection()) host.clipboardWriteText(term.getSelection()).catch(reportClipboard);
  };
  const paste = async (text: string | Promise<string>): Promise<void> => {
    try {
      await pasteText(term, await text, confirmPaste);
    } catch (error) {
      reportClipboard(error);
    }
    term.focus();
  };
  const menu = (): readonly (TerminalMenuItem | 'sep')[] => {
    const keys = (letter: string): string => (isMac ? `⌘${letter}` : `Ctrl+Shift+${letter}`);
    return [
      {
        label: t('terminal.copy'),
        action: copy,
        disabled: !term.hasSelection(),
        title: term.hasSelection() ? undefined : t('editor.nothingSelected'),
        keybinding: keys('C'),
      },
      { label: t('terminal.paste'), action: () => void paste(host.clipboardReadText()), keybinding: keys('V') },
      { label: t('terminal.selectAll'), action: () => term.selectAll() },
      'sep',
      ...commandItems(),
      { label: t('terminal.find'), action: find, keybinding: keys('F') },
      { label: t('terminal.clear'), action: () => term.clear() },
    ];
  };

  bindCopyOnSelect(term, () => settings().terminalCopyOnSelect, host.clipboardWriteText);
  term.attachCustomKeyEventHandler((event) => {
    if (event.type !== 'keydown') return true;
    const key = terminalKey(event, host.platform, term.hasSelection());
    if (key === 'copy' || key === 'find') {
      event.preventDefault();
      (key === 'copy' ? copy : find)();
    }
    if (key !== undefined) return false;
    if (isUnitSeparator(event)) {
      event.preventDefault();
      term.input('\u001F');
      return false;
    }
    if (event.key !== 'Enter' || !restart()) return true;
    // The key press that follows would be the program's first input.
    event.preventDefault();
    return false;
  });
  // A program such as "less" gets the wheel as arrow keys, of which the emulator sends one for each movement.
  term.attachCustomWheelEventHandler(({ deltaY, shiftKey }) => {
    const { applicationCursorKeysMode, mouseTrackingMode } = term.modes;
    const isForKeys = term.buffer.active.type === 'alternate' && mouseTrackingMode === 'none' && !shiftKey;
    if (isForKeys && Math.abs(deltaY) >= WHEEL_NOTCH_PIXELS) {
      const key = `\u001B${applicationCursorKeysMode ? 'O' : '['}${deltaY < 0 ? 'A' : 'B'}`;
      term.input(key.repeat(LINES_A_NOTCH - 1));
    }
    return true;
  });
  box.addEventListener(
    'paste',
    (event) => {
      event.preventDefault();
      event.stopPropagation();
      void paste(event.clipboardData?.getData('text/plain') ?? '');
    },
    { capture: true },
  );
  box.addEventListener('contextmenu', (event) => {
    event.preventDefault();
    // A program that follows the mouse has the right button too, unless Shift is held.
    if (term.modes.mouseTrackingMode === 'none' || event.shiftKey) showMenu(event.clientX, event.clientY, menu());
  });
}
