import { expect, onTestFinished, test } from 'vitest';
import { t } from '#contracts/shared/i18n/translation.ts';
import { DEFAULT_SETTINGS } from '#core/shared/settings/defaults.ts';
import { ThemeCatalogue } from '#core/shared/themes/catalogue.ts';
import { NO_PLUGIN_SETTINGS } from '../ui/settings/plugins/contract.ts';
import { EMPTY_RENDERER_PRODUCT_OPTIONS } from './product-options.ts';
import { createSettingsScreen, type SettingsScreenPorts } from './settings-screen.ts';

test('the screen shows the settings that something follows, and no other', () => {
  let pane: HTMLElement | undefined;
  const groups = { active: { tabManager: { addTab: (tab: { readonly pane: HTMLElement }) => (pane = tab.pane) } } };
  const none = async (): Promise<[]> => [];
  const lists = { configRecoveryList: none, remoteStagingList: none, hostServiceEffectsList: none };
  const ports = {
    hostApi: {
      platform: 'linux',
      settingOrigins: async () => ({}),
      historyUsage: async () => ({ files: 0, bytes: 0 }),
      ...lists,
    },
    product: EMPTY_RENDERER_PRODUCT_OPTIONS,
    settings: {
      current: DEFAULT_SETTINGS,
      themes: new ThemeCatalogue(),
      onPluginWrote() {},
      onPluginWriteRefused() {},
    },
    tabs: { groups, lifecycles: { register() {} } },
    status: { notify() {} },
    commands: { menu: { isOffered: () => true } },
  };
  createSettingsScreen(ports as unknown as SettingsScreenPorts).open([], NO_PLUGIN_SETTINGS);
  if (!pane) throw new Error('the settings have no tab');
  document.body.append(pane);
  onTestFinished(() => pane?.remove());

  const rows = [...pane.querySelectorAll<HTMLElement>('.settings-label')].map((label) => label.firstChild?.textContent);
  expect(rows).toContain(t('settings.debugAnomalies'));
  expect(rows).not.toContain(t('settings.developerMode'));
});
