import { t } from '#contracts/shared/i18n/translation.ts';
import { onSettingsApplied, type SettingsFollower, whenChanged } from '../settings/settings-followers.ts';
import { createPluginSettingsFollower } from '../settings/plugin-settings-follower.ts';
import type { TerminalTabs } from '../application/terminals/terminal-tabs.ts';
import type { SettingsService } from '../settings/settings-service.ts';
import { applyDomTranslations } from '../ui/kit/translate-page.ts';
import type { CommandPalette } from '../ui/palette/command-palette.ts';
import type { EnvironmentJournal } from '../ui/views/environment/journal.ts';
import type { AppRuntime } from './app-runtime.ts';
import type { Status } from './compose-status.ts';
import { createSettingsScreen, type SettingsScreen, type SettingsScreenPorts } from './settings-screen.ts';

export interface SettingsCompositionPorts
  extends SettingsScreenPorts, Pick<AppRuntime, 'docks' | 'titleBar' | 'welcome'> {
  readonly terminals: Pick<TerminalTabs, 'applySettings' | 'refreshLabels'>;
  readonly previews: SettingsFollower;
  readonly palette: Pick<CommandPalette, 'invalidateFiles'>;
}

/** Lets every part of the workbench follow the settings and the language. Answers the screen that changes them. */
export function composeSettings(ports: SettingsCompositionPorts): SettingsScreen {
  const { settings, tabs, terminals, previews, docks, status, titleBar, welcome, commands, palette } = ports;
  const screen = createSettingsScreen(ports);
  const loaded = settings.current;
  /** In the order in which they follow: what gives others their room comes first. */
  const followers: readonly SettingsFollower[] = [
    { refreshLabels: () => applyDomTranslations() },
    { applySettings: () => docks.applySettings(), refreshLabels: () => docks.refreshLabels() },
    { applySettings: () => tabs.applySettings(), refreshLabels: () => tabs.refreshLabels() },
    terminals,
    previews,
    { refreshLabels: () => titleBar.refresh() },
    whenChanged(
      loaded,
      ({ keybindings }) => keybindings,
      () => commands.applyKeys(),
    ),
    whenChanged(
      loaded,
      ({ keybindings, language, recentDirectories }) => [keybindings, language, recentDirectories],
      () => void welcome.refresh(),
    ),
    whenChanged(
      loaded,
      (current) => [current['files.exclude'], current['search.exclude'], current['search.useIgnoreFiles']],
      () => palette.invalidateFiles(),
    ),
    whenChanged(
      loaded,
      () => settings.missingTheme,
      () => {
        const name = settings.missingTheme;
        if (name !== null) status.notify(t('settings.themeMissing', { name }), true);
      },
    ),
    rejectedSettingsNotice(settings, status, docks.journal),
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

/** Tells what the settings files state that can't be used, each time something is new there, and keeps it listed. */
function rejectedSettingsNotice(
  settings: Pick<SettingsService, 'rejected'>,
  status: Pick<Status, 'notify'>,
  journal: Pick<EnvironmentJournal, 'report' | 'resolve'>,
): SettingsFollower {
  /** The members of each file that were told, joined; null for a file that can't be read at all. */
  let told: ReadonlyMap<string, string | null> = new Map();
  const tell = (): void => {
    const rejected = new Map(settings.rejected.map(({ file, keys }) => [file, keys?.join(', ') ?? null]));
    for (const file of told.keys()) if (!rejected.has(file)) journal.resolve(`settings:rejected:${file}`);
    for (const [file, keys] of rejected) {
      if (told.get(file) === keys) continue;
      const detail = keys === null ? t('settings.rejectedFile', { file }) : t('settings.rejectedKeys', { file, keys });
      status.notify(detail, true);
      const title = t('journal.settingsRejected');
      journal.report({ id: `settings:rejected:${file}`, severity: 'degraded', title, detail });
    }
    told = rejected;
  };
  tell();
  return { applySettings: tell };
}
