/*
 * Passes each applied change of the settings on to the parts of the workbench in a fixed order,
 * and opens the settings screen on demand. Docks and tabs come first, then the features, then the
 * parts that only react to certain values, such as key bindings or excluded files. The screen's
 * code is imported when it is first opened, so until then there is no screen to notify.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import { lazy } from '#core/shared/lifecycle/lazy.ts';
import {
  afterTheirTexts,
  onSettingsApplied,
  type SettingsFollower,
  whenChanged,
} from '../settings/settings-followers.ts';
import { createPluginSettingsFollower } from '../settings/plugin-settings-follower.ts';
import { rejectedSettingsNotice } from '../settings/rejected-settings-notice.ts';
import { applyDomTranslations } from '../ui/kit/translate-page.ts';
import type { CommandPalette } from '../ui/palette/command-palette.ts';
import type { AppRuntime } from './app-runtime.ts';
import type { WindowFeature, WorkbenchServices } from './features/contract.ts';
import type { FeatureSet } from './features/feature-set.ts';

export interface SettingsCompositionPorts extends WorkbenchServices, Pick<AppRuntime, 'titleBar' | 'welcome'> {
  readonly features: Pick<FeatureSet, 'all' | 'ports'>;
  readonly palette: Pick<CommandPalette, 'invalidateFiles'>;
}

/** Lets every part of the workbench follow the settings and the language, and offers the screen that changes them. */
export function composeSettings(ports: SettingsCompositionPorts): WindowFeature {
  const { settings, lifecycle, features, tabs, docks, status, titleBar, welcome, commands, palette } = ports;
  const screen = lazy(
    () => import('./settings-screen.ts'),
    ({ createSettingsScreen }) => createSettingsScreen(ports),
    lifecycle.signal,
  );
  // The starting point for the followers below that react only to certain values: they judge the
  // first change against it.
  const loaded = settings.current;
  /** What gives others their room follows before the features. */
  const before: readonly SettingsFollower[] = [
    { refreshLabels: () => applyDomTranslations() },
    { applySettings: () => docks.applySettings(), refreshLabels: () => docks.refreshLabels() },
    { applySettings: () => tabs.applySettings(), refreshLabels: () => tabs.refreshLabels() },
  ];
  const after: readonly SettingsFollower[] = [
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
        // A null name means that no theme is missing, for instance after a person has chosen
        // another one, and then there is nothing to report.
        if (name !== null) status.notify(t('settings.themeMissing', { name }), true);
      },
    ),
    rejectedSettingsNotice(settings, status, docks.journal),
    createPluginSettingsFollower({
      pluginHost: ports.pluginHost,
      // Read at each request, since the theme can change while the window is open.
      themeType: () => settings.theme.type,
      reportBackgroundError: (label, error) => console.error(`[settings] ${label} failed:`, error),
    }),
    { applySettings: () => status.update() },
    { applySettings: (...values) => screen.current?.applySettings?.(...values) },
  ];
  // The list is put together anew at each application, so it takes the features as they are then.
  // Their place between the two lists has to stay.
  settings.onApplied(
    afterTheirTexts((snapshot, change) => onSettingsApplied([...before, ...features.all, ...after], snapshot, change)),
  );

  const openScreen = async (): Promise<void> => {
    // The screen opens also without the rows of a feature that fails.
    const additions = features.all.map(async (each) => {
      try {
        // A feature without a section counts as an empty one. Because the call stands inside the
        // async function, an error thrown at once is caught just like a later rejection.
        return (await each.settingsScreen?.()) ?? {};
      } catch (error) {
        ports.reportBackgroundError('settings section', error);
        return {};
      }
    });
    // The sections are already being gathered while the screen loads. Each of them handles its own
    // failure, so one feature cannot make the joint wait fail; a failed load of the screen itself
    // goes to `runBackground`.
    (await screen.load()).open(await Promise.all(additions), features.ports.pluginSettings);
  };
  return {
    routes: { settings: () => ports.runBackground('open settings', openScreen) },
    // Does nothing until the screen has been loaded; it is not loaded just for this.
    projectChanged: () => screen.current?.projectChanged(),
  };
}
