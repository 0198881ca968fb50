import path from 'node:path';
import type { LanguageCode } from '#contracts/shared/i18n/languages.ts';
import type { PluginPackageFold } from '#contracts/shared/product/policy.ts';
import type { SettingsSnapshot } from '#contracts/shared/settings/snapshot.ts';
import { SettingsStore } from '../../settings/settings-store.ts';

export interface StartupSettingsPorts {
  readonly userDataDirectory: string;
  /** The folder that the command line names. */
  readonly openFolder: string | null;
  readonly workspaces: {
    settingsFileFor(folder: string | null): string;
    /** The folder opened last, or null. */
    lastFolder(): string | null;
  };
  readonly policy: {
    /** Where the product lays panels out in another order than the general one. */
    readonly panels: Partial<Pick<SettingsSnapshot, 'panelOrder' | 'leftPanelOrder'>>;
    readonly packageFolds: readonly PluginPackageFold[];
  };
  /** The interface's language until the person chooses one. */
  readonly language: LanguageCode;
}

/** The settings of the whole process, made before the first window: it shows their theme and their folder. */
export function createStartupSettingsStore(ports: StartupSettingsPorts): SettingsStore {
  const { userDataDirectory, workspaces, policy, language } = ports;
  const store = new SettingsStore({
    userFile: path.join(userDataDirectory, 'settings.json'),
    projectFile: (folder) => workspaces.settingsFileFor(folder),
    defaults: { ...policy.panels, language },
    packageFolds: policy.packageFolds,
  });
  store.setActiveWorkspace(startupFolder(ports, store));
  try {
    store.migrateKeybindings();
  } catch (error) {
    console.warn('[settings] keybinding migration skipped; the legacy form stays readable:', error);
  }
  return store;
}

function startupFolder({ openFolder, workspaces }: StartupSettingsPorts, store: SettingsStore): string | null {
  if (openFolder !== null) return openFolder;
  return store.get()['window.restoreLastFolder'] ? workspaces.lastFolder() : null;
}
