/*
 * Puts together the operating system services that a shell offers besides its windows, from
 * factories and plain functions that each do one job. The result is one flat object: the menu,
 * dialogs and notices are spread into it, the others are set by name. Page files, folders and the
 * desktop's protocol are mostly handed over as functions, so they are looked up when a service
 * needs them and not while this object is built.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Shell } from '#contracts/shared/shell/index.ts';
import type { Desktop } from '../desktop.ts';
import type { ShellOptions } from '../options.ts';
import type { ApplicationWindow } from '../windows/application-window.ts';
import { createClipboard } from './clipboard.ts';
import { createDialogs } from './dialogs/dialogs.ts';
import { createMenu } from './menu/application-menu.ts';
import { createNotices } from './notices.ts';
import { createPrinting } from './printing.ts';
import { openExternal, openPath, revealItem } from './system/open.ts';
import { hasScreenReader } from './system/screen-reader.ts';
import { trashItem } from './system/trash.ts';
import { forkUtilityProcess } from './utility-process.ts';
import { KeyStore } from './vault/key-store.ts';
import { systemKeyring } from './vault/keyring.ts';
import { createVault } from './vault/vault.ts';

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
  | 'print'
  | 'notify'
  | 'setBadge'
  | 'fork'
  | 'trash'
  | 'reveal'
  | 'openPath'
  | 'openExternal'
  | 'hasScreenReader'
>;

/** The part of the shell that stands on its windows: dialogs, menu, and the services of the operating system. */
export function createServices(desktop: Desktop, options: ShellOptions): ShellServices {
  const { pageScripts, styleSheet, icon, automation } = options;
  // Reads from disk at each call and keeps nothing, so a missing page file throws when its service
  // is used, not at startup.
  const page = (file: string): string => readFileSync(join(pageScripts, file), 'utf8');
  // Test runs leave the person's keyring alone.
  const keyring = automation ? null : systemKeyring(process.platform, process.env);
  // `press` is split off so that the key listener below can use it without it becoming a member of
  // the returned services.
  const { press, ...menu } = createMenu({
    platform: process.platform,
    script: () => page('popup-menu.js'),
    styles: () => page('popup-menu.css'),
    runInPage: (window, code) => (window as ApplicationWindow).page.runOwn(code),
  });
  desktop.onKeyLeft((_window, input) => void press(input));
  return {
    ...menu,
    ...createDialogs({
      open: desktop.openDialog,
      sources: { page, styles: () => readFileSync(styleSheet, 'utf8'), icon: () => readFileSync(icon, 'base64') },
      home: () => desktop.paths.get('home'),
    }),
    clipboard: createClipboard(() => desktop.protocol),
    vault: createVault(new KeyStore(() => join(desktop.paths.get('userData'), 'keys'), keyring)),
    print: createPrinting(desktop.openDialog, () => page('print.js')),
    ...createNotices(() => desktop.protocol),
    fork: forkUtilityProcess,
    trash: trashItem,
    reveal: revealItem,
    openPath,
    openExternal,
    // The wrapper takes no parameters, so a caller can't pass the platform that the function
    // itself would accept.
    hasScreenReader: () => hasScreenReader(),
  };
}
