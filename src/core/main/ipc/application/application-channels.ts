import { applicationChannels } from '#contracts/shared/channels/application.ts';
import { automationChannels } from '#contracts/shared/channels/automation.ts';
import { type ChannelRegistrar, sendEvent } from '#contracts/shared/channels/host.ts';
import type { Shell } from '#contracts/shared/shell/index.ts';
import type { MenuAction } from '#core/shared/settings/commands.ts';

/** Serves what a window asks of the application as a whole. */
export function registerApplicationChannels(
  channels: ChannelRegistrar,
  { info, clipboard, hasScreenReader }: Pick<Shell, 'info' | 'clipboard' | 'hasScreenReader'>,
): void {
  channels.handle(applicationChannels.appVersions, () => ({
    version: info.version,
    commit: 'dev',
    engine: info.engine,
    runtime: info.runtime,
    platform: process.platform,
    arch: process.arch,
  }));
  channels.handle(applicationChannels.clipboardWriteText, (_call, text) => clipboard.writeText(text));
  channels.handle(applicationChannels.clipboardReadText, () => clipboard.readText());
  channels.handle(applicationChannels.hasScreenReader, () => hasScreenReader());
}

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
export function registerAutomationChannels(channels: ChannelRegistrar, quit: () => void): void {
  for (const [member, action] of Object.entries(COMMANDS)) {
    channels.on(automationChannels[member as keyof typeof COMMANDS], ({ page }) =>
      sendEvent(page, applicationChannels.onMenuAction, action),
    );
  }
  channels.on(automationChannels.automationQuit, quit);
}
