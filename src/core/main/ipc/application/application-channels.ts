/*
 * Connects what a window asks of the whole application, such as versions, the menu, the clipboard
 * and the screen reader, to the shell. Clipboard writes made for a plugin are admitted and counted
 * before they happen. One watcher for the screen reader serves all windows, and the returned
 * function ends it. A second registration, for end-to-end runs, sends menu actions back to the
 * page that asked for them.
 */
import { applicationChannels } from '#contracts/shared/channels/application.ts';
import { automationChannels } from '#contracts/shared/channels/automation.ts';
import { type ChannelRegistrar, sendEvent } from '#contracts/shared/channels/host.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { Page, Shell } from '#contracts/shared/shell/index.ts';
import type { MenuAction } from '#core/shared/settings/commands.ts';
import { BUILD_FACTS } from '../../platform/build-facts.ts';
import type { WorkbenchWindowRegistry } from '../../windows/registry.ts';
import { AccessibilitySupport } from './accessibility-support.ts';
import { isWholePng } from './png.ts';

export interface AppSurfacePorts {
  readonly shell: Pick<Shell, 'info' | 'clipboard' | 'hasScreenReader' | 'menu' | 'popupMenu'>;
  readonly registry: Pick<WorkbenchWindowRegistry, 'windowFor' | 'list'>;
  readonly plugins: {
    resolvePluginPrincipal(page: Page, principal: PluginPrincipal): string;
    onDispatchedEffect(pluginId: string): void;
  };
}

/** Serves what a window asks of the application as a whole. Answers its end. */
export function registerAppSurfaceIpc(channels: ChannelRegistrar, ports: AppSurfacePorts): () => void {
  const { shell, registry, plugins } = ports;
  channels.handle(applicationChannels.appVersions, () => {
    const { version, engine, runtime } = shell.info;
    return { version, commit: BUILD_FACTS.commit, engine, runtime, platform: process.platform, arch: process.arch };
  });
  channels.handle(applicationChannels.popupMenu, ({ page }, x, y) => {
    const window = registry.windowFor(page);
    // Without a known window or any menu entry the call does nothing. Coordinates may be fractions
    // and are rounded: 10.4 becomes 10.
    if (window && shell.menu().length > 0) shell.popupMenu(window, Math.round(x), Math.round(y));
  });
  channels.handle(applicationChannels.setTitleBarOverlay, () => {});

  // A write without a principal is the window's own and passes uncounted. Otherwise the principal
  // is resolved first, so one that does not hold throws before an effect is counted or anything is
  // written.
  const admitWriter = (page: Page, principal: PluginPrincipal | undefined): void => {
    if (principal !== undefined) plugins.onDispatchedEffect(plugins.resolvePluginPrincipal(page, principal));
  };
  channels.handle(applicationChannels.clipboardWriteText, ({ page }, text, principal) => {
    admitWriter(page, principal);
    return shell.clipboard.writeText(text);
  });
  channels.handle(applicationChannels.clipboardWriteImage, ({ page }, png, principal) => {
    // Comes before the admission, so a damaged image is never counted as a plugin's effect.
    if (!isWholePng(png)) throw new Error('Clipboard image is not a valid PNG');
    admitWriter(page, principal);
    return shell.clipboard.writePng(png);
  });
  channels.handle(applicationChannels.clipboardReadText, () => shell.clipboard.readText());
  channels.handle(applicationChannels.clipboardHasImage, () => shell.clipboard.hasImage());

  // Shared by the windows, so a change is measured against the last answer that the system gave,
  // whichever window asked. The system is first asked when a window calls `hasScreenReader`.
  const accessibility = new AccessibilitySupport(
    () => shell.hasScreenReader(),
    (isOn) => {
      // The list is read at the moment of the change, so windows opened after the first question
      // hear of it too, as does the asking one.
      for (const { page } of registry.list()) sendEvent(page, applicationChannels.onScreenReaderChanged, isOn);
    },
  );
  channels.handle(applicationChannels.hasScreenReader, () => accessibility.look());
  return () => accessibility.dispose();
}

/**
 * Maps channel members to menu actions; `satisfies` rejects a name unknown to either side.
 * `automationQuit` is left out because it calls `quit` and sends no action.
 */
const COMMANDS = {
  automationSave: 'save',
  automationReloadFromDisk: 'reload-from-disk',
  automationRunWithoutDebug: 'run-without-debug',
  automationOpenFolder: 'open-folder',
  automationImportCoverage: 'import-coverage',
  automationProfileCurrentFile: 'profile-current-file',
  automationProfileStop: 'profile-stop',
  automationProfileReveal: 'profile-reveal',
  automationProfileOpen: 'profile-open',
  automationOpenSettings: 'settings',
} as const satisfies Partial<Record<keyof typeof automationChannels, MenuAction>>;

/** Lets the outside driver of an end-to-end run give the orders that a person gives by the menu. */
export function registerAutomationIpc(channels: ChannelRegistrar, quit: () => void): void {
  for (const [member, action] of Object.entries(COMMANDS)) {
    // `Object.entries` gives its keys as plain strings, hence the cast. The action goes to the
    // page that sent the order, not to every window.
    channels.on(automationChannels[member as keyof typeof COMMANDS], ({ page }) =>
      sendEvent(page, applicationChannels.onMenuAction, action),
    );
  }
  channels.on(automationChannels.automationQuit, quit);
}
