/*
 * Registers the channels that serve the whole application and returns the hooks by which the host
 * keeps it up to date. A change of settings rebuilds the menu and the look of dialogs; a key press
 * that reached no page is matched against that menu. Either way a command ends as an event to one
 * window's page, which carries it out. Shutdown ends the surface and the watch on themes.
 */
import path from 'node:path';
import { applicationChannels } from '#contracts/shared/channels/application.ts';
import { sendEvent } from '#contracts/shared/channels/host.ts';
import { acceleratorsEqual } from '#contracts/shared/settings/accelerators.ts';
import type { KeyInput, ShellWindow } from '#contracts/shared/shell/index.ts';
import { menuActionFromCommandId } from '#core/shared/settings/commands.ts';
import { registerAppSurfaceIpc, registerAutomationIpc } from '../ipc/application/application-channels.ts';
import { registerDiagnosticsIpc } from '../ipc/application/diagnostics-channels.ts';
import { registerThemeChannels } from '../ipc/application/theme-channels.ts';
import { registerWebChannels } from '../ipc/application/web-channels.ts';
import { recentDirectoriesOf } from '../settings/recent-directories.ts';
import { UserThemes } from '../themes/user-themes.ts';
import { productShortcutAction } from '../windows/locked-keys.ts';
import { buildMenuTemplate, recentProjectsMenu } from '../windows/menu/main-menu.ts';
import { dialogAppearance } from './compose-windows.ts';
import type { HostFeature, HostServices } from './feature.ts';

/** Commands that may lie on the browser's own keys for reloading and its tools. */
const PRODUCT_RELOAD_ACTIONS: ReadonlySet<string> = new Set([
  'debug-start',
  'debug-stop',
  'debug-restart',
  'run-without-debug',
  'refactor',
]);

export interface ApplicationFeature extends HostFeature {
  /** Brings menu and dialogs in line with the settings. */
  readonly onSettingsChanged: () => void;
  /** A key press that the page never saw: it may still be a command. */
  readonly lockedKey: (window: ShellWindow, input: KeyInput) => void;
}

/** Lets a window run a command of the application menu. */
export function sendMenuAction(window: ShellWindow | undefined | null, action: string): void {
  // A menu can be used while no window is open. The action is then dropped without an error.
  if (window) sendEvent(window.page, applicationChannels.onMenuAction, action);
}

/** What belongs to the application and not to one window's project: menu, themes, clipboard. */
export function composeApplication(host: HostServices): ApplicationFeature {
  const { shell, settings, registry, channels } = host;
  const endSurface = registerAppSurfaceIpc(channels, host);
  registerWebChannels(channels);
  registerDiagnosticsIpc(channels, {
    diagnostics: host.diagnostics,
    shell,
    getWindow() {
      const page = host.contexts.sender();
      return page && registry.windowFor(page);
    },
    resolvePluginPrincipal: host.plugins.resolvePluginPrincipal,
  });
  // These channels can quit the application, so they exist only where the host has automation.
  if (host.automation) registerAutomationIpc(channels, () => shell.quit());
  const endWatch = registerThemeChannels(channels, {
    themes: new UserThemes(path.join(host.userDataDirectory, 'themes')),
    shell,
    windowFor: (page) => registry.windowFor(page),
    pages: () => registry.list().map(({ page }) => page),
  });
  // With no window in focus the first registered one is taken, and with none at all the result is
  // undefined.
  const activeWindow = (): ShellWindow | undefined => shell.focusedWindow() ?? registry.list()[0];
  const openProject = (folder: string): void => {
    const window = activeWindow();
    if (window) sendEvent(window.page, applicationChannels.onMenuOpenProject, folder);
  };
  return {
    onSettingsChanged() {
      shell.setAppearance(dialogAppearance(settings));
      // Built anew from the current settings each time. The handlers look for the active window
      // when an entry is clicked and not now, so the menu stays valid while windows come and go.
      shell.setMenu([
        ...buildMenuTemplate(settings.get(), (action) => sendMenuAction(activeWindow(), action)),
        ...recentProjectsMenu(recentDirectoriesOf(settings), host.homeDirectory, openProject),
      ]);
    },
    lockedKey(window, input) {
      // Matched against the menu as it was last set, and limited to the actions listed above. The
      // result goes to the window that got the key, whichever is in focus.
      const action = productShortcutAction(shell.menu(), input, {
        platform: process.platform,
        actionOf: menuActionFromCommandId,
        acceleratorsEqual,
        actions: PRODUCT_RELOAD_ACTIONS,
      });
      if (action !== null) sendMenuAction(window, action);
    },
    shutdown: {
      lifecycle() {
        // The surface ends first. Only the end of the theme watch is handed back, for the caller
        // to wait on.
        endSurface();
        return endWatch();
      },
    },
  };
}
