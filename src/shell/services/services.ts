import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { KeyInput, Remove, Shell, ShellWindow } from '#contracts/shared/shell/index.ts';
import type { OpenShellDialog } from '../dialogs/shell-dialog.ts';
import { type ClipboardBrowser, createClipboard } from './clipboard.ts';
import { createDialogs } from './dialogs/dialogs.ts';
import { createMenu } from './menu/application-menu.ts';
import { openExternal, openPath, revealItem } from './system/open.ts';
import { trashItem } from './system/trash.ts';
import { KeyStore } from './vault/key-store.ts';
import { systemKeyring } from './vault/keyring.ts';
import { createVault } from './vault/vault.ts';

/** What the services need of the shell's windows and paths. */
export interface ServicePorts {
  readonly openDialog: OpenShellDialog;
  /** Where the build put the shell's own pages. */
  readonly pageScripts: string;
  /** The application's style sheet, which the dialogs wear too. */
  readonly styleSheet: string;
  /** Test runs leave the person's keyring alone. */
  readonly automation: boolean;
  readonly getPath: Shell['getPath'];
  readonly browser: () => ClipboardBrowser;
  readonly runInPage: (window: ShellWindow, code: string) => Promise<unknown>;
  readonly onKeyLeft: (listener: (window: ShellWindow, input: KeyInput) => void) => Remove;
}

export type ShellServices = Pick<
  Shell,
  | 'clipboard'
  | 'vault'
  | 'setMenu'
  | 'menu'
  | 'popupMenu'
  | 'setAppearance'
  | 'messageBox'
  | 'openDialog'
  | 'saveDialog'
  | 'trash'
  | 'reveal'
  | 'openPath'
  | 'openExternal'
>;

/** The part of the shell that stands on its windows: dialogs, menu, and the services of the operating system. */
export function createServices(ports: ServicePorts): ShellServices {
  const { openDialog, pageScripts, styleSheet, automation, getPath, browser, runInPage, onKeyLeft } = ports;
  const page = (file: string): string => readFileSync(join(pageScripts, file), 'utf8');
  const keyring = automation ? null : systemKeyring(process.platform, process.env);
  const { press, ...menu } = createMenu({
    platform: process.platform,
    script: () => page('popup-menu.js'),
    styles: () => page('popup-menu.css'),
    runInPage,
  });
  onKeyLeft((_window, input) => void press(input));
  return {
    ...menu,
    ...createDialogs({
      open: openDialog,
      sources: { page, styles: () => readFileSync(styleSheet, 'utf8') },
      home: () => getPath('home'),
    }),
    clipboard: createClipboard(browser),
    vault: createVault(new KeyStore(() => join(getPath('userData'), 'keys'), keyring)),
    trash: trashItem,
    reveal: revealItem,
    openPath,
    openExternal,
  };
}
