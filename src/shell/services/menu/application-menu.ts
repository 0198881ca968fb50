import { formatAccelerator } from '#contracts/shared/settings/accelerators.ts';
import type { KeyInput, MenuItem, Shell, ShellWindow } from '#contracts/shared/shell/index.ts';
import type { MenuData, MenuEntryData } from './menu-data.ts';
import { itemForKey } from './shortcuts.ts';

export interface MenuPorts {
  readonly platform: string;
  /** The built script that draws the menu, and its styles. */
  readonly script: () => string;
  readonly styles: () => string;
  /** Runs code in a page's world of the shell, beyond the reach of the page's scripts, and answers its value. */
  readonly runInPage: (window: ShellWindow, code: string) => Promise<unknown>;
}

export interface ApplicationMenu extends Pick<Shell, 'setMenu' | 'menu' | 'popupMenu'> {
  /** Carries out the item whose shortcut was pressed; false when there is none. */
  press(input: KeyInput): boolean;
}

/**
 * The application menu: its shortcuts work in every window, and at a point of a window it is drawn above the page,
 * since the system gives an application window no menu bar.
 */
export function createMenu(ports: MenuPorts): ApplicationMenu {
  let items: readonly MenuItem[] = [];
  return {
    setMenu(next) {
      items = next;
    },
    menu: () => items,
    press(input) {
      const item = itemForKey(items, input, ports.platform);
      item?.click?.();
      return item !== null;
    },
    popupMenu(window, x, y) {
      const shown = items;
      const data: MenuData = { entries: describe(shown, '', ports.platform), x, y, styles: ports.styles() };
      ports
        .runInPage(window, `${ports.script()}\nshellMenu(${JSON.stringify(data)})`)
        .then((position) => (typeof position === 'string' ? itemAt(shown, position)?.click?.() : undefined))
        .catch((error: unknown) => {
          if (!window.destroyed) console.error('[shell] the menu could not be shown:', error);
        });
    },
  };
}

function describe(items: readonly MenuItem[], prefix: string, platform: string): MenuEntryData[] {
  return items.map(({ label, accelerator = '', enabled = true, submenu }, index) => {
    const position = `${prefix}${index}`;
    return {
      position,
      label,
      shortcut: formatAccelerator(accelerator, platform === 'darwin'),
      enabled,
      entries: submenu ? describe(submenu, `${position}.`, platform) : null,
    };
  });
}

function itemAt(items: readonly MenuItem[], position: string): MenuItem | undefined {
  const [index, ...rest] = position.split('.');
  const item = items[Number(index)];
  return rest.length > 0 && item?.submenu ? itemAt(item.submenu, rest.join('.')) : item;
}
