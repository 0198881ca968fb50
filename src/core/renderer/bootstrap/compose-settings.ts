import { t } from '#contracts/shared/i18n/translation.ts';
import { onSettingsApplied, type SettingsFollower, whenChanged } from '../settings/settings-followers.ts';
import { createPluginSettingsFollower } from '../settings/plugin-settings-follower.ts';
import type { TerminalTabs } from '../application/terminals/terminal-tabs.ts';
import type { SettingsService } from '../settings/settings-service.ts';
import { applyDomTranslations } from '../ui/kit/translate-page.ts';
import type { AppRuntime } from './app-runtime.ts';
import type { Status } from './compose-status.ts';
import { createSettingsScreen, type SettingsScreen, type SettingsScreenPorts } from './settings-screen.ts';

export interface SettingsCompositionPorts
  extends SettingsScreenPorts, Pick<AppRuntime, 'docks' | 'panels' | 'titleBar' | 'welcome'> {
  readonly terminals: Pick<TerminalTabs, 'applySettings' | 'refreshLabels'>;
}

/** Lets every part of the workbench follow the settings and the language. Answers the screen that changes them. */
export function composeSettings(ports: SettingsCompositionPorts): SettingsScreen {
  const { settings, tabs, terminals, docks, panels, status, titleBar, welcome, commands } = ports;
  const screen = createSettingsScreen(ports);
  const loaded = settings.current;
  /** In the order in which they follow: what gives others their room comes first. */
  const followers: readonly SettingsFollower[] = [
    { refreshLabels: () => applyDomTranslations() },
    { applySettings: () => docks.applySettings(), refreshLabels: () => docks.sidePanels.refreshLabels() },
    {
      applySettings: ({ bottomPanelHeight }) => panels.applyHeight(bottomPanelHeight),
      refreshLabels: () => panels.refreshLabels(),
    },
    { applySettings: () => tabs.applySettings(), refreshLabels: () => tabs.refreshLabels() },
    terminals,
    { refreshLabels: () => titleBar.refresh() },
    whenChanged(
      loaded,
      ({ keybindings }) => keybindings,
      () => commands.applyKeys(),
    ),
    whenChanged(
      loaded,
      ({ keybindings, language }) => [keybindings, language],
      () => void welcome.refresh(),
    ),
    whenChanged(
      loaded,
      () => settings.missingTheme,
      () => {
        const name = settings.missingTheme;
        if (name !== null) status.notify(t('settings.themeMissing', { name }), true);
      },
    ),
    rejectedSettingsNotice(settings, status),
    createPluginSettingsFollower({
      pluginHost: () => undefined,
      themeType: () => settings.theme.type,
      reportBackgroundError: (label, error) => console.error(`[settings] ${label} failed:`, error),
    }),
    { applySettings: () => status.update() },
    screen,
  ];
  settings.onApplied((snapshot, change) => onSettingsApplied(followers, snapshot, change));
  return screen;
}

/** Tells what the settings files state that can't be used, each time something is new there. */
function rejectedSettingsNotice(
  settings: Pick<SettingsService, 'rejected'>,
  status: Pick<Status, 'notify'>,
): SettingsFollower {
  let told: ReadonlySet<string> = new Set();
  const tell = (): void => {
    const rejected = new Map(settings.rejected.map((each) => [JSON.stringify(each), each]));
    for (const [id, { file, keys }] of rejected) {
      if (!told.has(id)) status.notify(t('settings.rejectedKeys', { file, keys: keys.join(', ') }), true);
    }
    told = new Set(rejected.keys());
  };
  tell();
  return { applySettings: tell };
}
