import type { SettingsSnapshot } from '#contracts/shared/settings/snapshot.ts';
import type { ThemeType } from '#core/shared/themes/theme.ts';
import type { SettingsFollower } from './settings-followers.ts';

/** What runs the window's plugins, as far as the settings concern it. */
export interface PluginSettingsHost {
  fireTheme(type: ThemeType): void;
  fireLanguage(language: string): void;
  /** Tells the plugins their options. */
  syncSettings(): void;
  /** Starts and stops plugins as the settings have them. */
  syncEnabled(): Promise<void>;
  /** Somebody switches plugins, and starts and stops them right after. */
  readonly isSwitching: boolean;
}

export interface PluginSettingsPorts {
  /** Undefined while the window runs no plugins. */
  readonly pluginHost: () => PluginSettingsHost | undefined;
  readonly themeType: () => ThemeType;
  readonly reportBackgroundError: (label: string, error: unknown) => void;
}

/** Keeps the running plugins in line with the settings. */
export function createPluginSettingsFollower(ports: PluginSettingsPorts): SettingsFollower {
  let reconciled: string | undefined;

  const syncEnabled = (host: PluginSettingsHost, key: string): void => {
    host.syncEnabled().catch((error: unknown) => {
      // The next application tries again, unless a later choice has taken over.
      if (reconciled === key) reconciled = undefined;
      ports.reportBackgroundError('plugin sync', error);
    });
  };

  return {
    applySettings(settings, { languageChanged, themeChanged }) {
      const host = ports.pluginHost();
      if (!host) return;
      if (languageChanged) host.fireLanguage(settings.language);
      if (themeChanged) host.fireTheme(ports.themeType());
      host.syncSettings();
      const key = enablementKey(settings);
      if (key === reconciled) return;
      reconciled = key;
      if (!host.isSwitching) syncEnabled(host, key);
    },
  };
}

function enablementKey({ plugins }: SettingsSnapshot): string {
  return JSON.stringify(Object.entries(plugins).map(([id, { enabled }]) => [id, enabled ?? null]));
}
