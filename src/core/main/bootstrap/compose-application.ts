import path from 'node:path';
import { applicationChannels } from '#contracts/shared/channels/application.ts';
import { type ChannelRegistrar, sendEvent } from '#contracts/shared/channels/host.ts';
import { acceleratorsEqual } from '#contracts/shared/settings/accelerators.ts';
import type { KeyInput, Shell, ShellWindow } from '#contracts/shared/shell/index.ts';
import { menuActionFromCommandId } from '#core/shared/settings/commands.ts';
import { registerApplicationChannels, registerAutomationChannels } from '../ipc/application/application-channels.ts';
import { registerDiagnosticsChannels } from '../ipc/application/diagnostics-channels.ts';
import { registerThemeChannels } from '../ipc/application/theme-channels.ts';
import { registerWebChannels } from '../ipc/application/web-channels.ts';
import type { DiagnosticsService } from '../diagnostics/diagnostics-service.ts';
import type { SettingsStore } from '../settings/settings-store.ts';
import { UserThemes } from '../themes/user-themes.ts';
import { productShortcutAction } from '../windows/locked-keys.ts';
import { buildMenuTemplate } from '../windows/menu/main-menu.ts';
import type { WorkbenchWindowRegistry } from '../windows/registry.ts';
import { dialogAppearance } from './compose-windows.ts';

/** Commands that may lie on the browser's own keys for reloading and its tools. */
const PRODUCT_RELOAD_ACTIONS: ReadonlySet<string> = new Set(['debug-start', 'run-without-debug', 'refactor']);

export interface ApplicationCompositionPorts {
  readonly shell: Shell;
  readonly userDataDirectory: string;
  readonly settings: SettingsStore;
  readonly registry: WorkbenchWindowRegistry;
  readonly channels: ChannelRegistrar;
  readonly automation: boolean;
  readonly diagnostics: DiagnosticsService;
}

export interface ApplicationComposition {
  /** Brings menu and dialogs in line with the settings. */
  applySettings(): void;
  /** A key press that the page never saw: it may still be a command. */
  lockedKey(window: ShellWindow, input: KeyInput): void;
  dispose(): void;
}

/** What belongs to the application and not to one window's project: menu, themes, clipboard. */
export function composeApplication(ports: ApplicationCompositionPorts): ApplicationComposition {
  const { shell, settings, registry, channels } = ports;
  const send = (window: ShellWindow | undefined | null, action: string): void => {
    if (window) sendEvent(window.page, applicationChannels.onMenuAction, action);
  };
  registerApplicationChannels(channels, shell);
  registerWebChannels(channels);
  registerDiagnosticsChannels(channels, {
    diagnostics: ports.diagnostics,
    shell,
    windowFor: (page) => registry.windowFor(page),
  });
  if (ports.automation) registerAutomationChannels(channels, () => shell.quit());
  const endWatch = registerThemeChannels(channels, {
    themes: new UserThemes(path.join(ports.userDataDirectory, 'themes')),
    shell,
    windowFor: (page) => registry.windowFor(page),
    pages: () => registry.list().map(({ page }) => page),
  });
  return {
    applySettings() {
      shell.setAppearance(dialogAppearance(settings));
      shell.setMenu(
        buildMenuTemplate(settings.get(), (action) => send(shell.focusedWindow() ?? registry.list()[0], action)),
      );
    },
    lockedKey(window, input) {
      const action = productShortcutAction(shell.menu(), input, {
        platform: process.platform,
        actionOf: menuActionFromCommandId,
        acceleratorsEqual,
        actions: PRODUCT_RELOAD_ACTIONS,
      });
      if (action !== null) send(window, action);
    },
    dispose: endWatch,
  };
}
