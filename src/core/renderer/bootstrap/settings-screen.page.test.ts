/*
 * Opens the settings screen on a small set of fake ports and checks what it shows in a real
 * document. One test looks at which settings have a row, the other at how a plugin's checkbox
 * follows changes of its stored value. The helper captures the pane the screen adds as a tab and
 * the listener it registers, so a test can look into the one and call the other.
 */
import { expect, onTestFinished, test } from 'vitest';
import { PLUGIN_API_VERSION } from '#contracts/plugin-api/contracts/identity.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { DEFAULT_SETTINGS } from '#core/shared/settings/defaults.ts';
import { ThemeCatalogue } from '#core/shared/themes/catalogue.ts';
import { NO_PLUGIN_SETTINGS, type PluginSettingsSource } from '../ui/settings/plugins/contract.ts';
import { EMPTY_RENDERER_PRODUCT_OPTIONS } from './product-options.ts';
import { createSettingsScreen, type SettingsScreenPorts } from './settings-screen.ts';

/** The screen in its tab. `store` is a change of a plugin's setting. */
function openScreen(plugins: PluginSettingsSource) {
  // Does nothing until the screen subscribes through onPluginSettingStored, which puts the
  // screen's listener here.
  let stored = (_isByPerson: boolean): void => undefined;
  let pane: HTMLElement | undefined;
  // Adding a tab only stores its pane, which is how the helper gets hold of what the screen has
  // built.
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
      onPluginSettingStored: (listener: typeof stored) => (stored = listener),
      onPluginWriteRefused() {},
    },
    tabs: { groups, lifecycles: { register() {} } },
    status: { notify() {} },
    commands: { menu: { isOffered: () => true } },
  };
  // The cast is needed because the ports hold only part of what the type asks for. A screen that
  // reads another member would fail here at run time, not in the type check.
  createSettingsScreen(ports as unknown as SettingsScreenPorts).open([], plugins);
  if (!pane) throw new Error('the settings have no tab');
  document.body.append(pane);
  // The second test finds elements by id, so a pane must not stay in the document for the next
  // test.
  onTestFinished(() => pane?.remove());
  return {
    pane,
    store(values: Record<string, unknown>, isByPerson: boolean) {
      // The settings are replaced before the listener is called, so a listener that reads them
      // finds the new value.
      ports.settings.current = { ...DEFAULT_SETTINGS, plugins: { lint: { config: values } } };
      stored(isByPerson);
    },
  };
}

test('the screen shows the settings that something follows, and no other', () => {
  const { pane } = openScreen(NO_PLUGIN_SETTINGS);

  // Only the first node of a label is read, which leaves out whatever follows the title inside it.
  const rows = [...pane.querySelectorAll<HTMLElement>('.settings-label')].map((label) => label.firstChild?.textContent);
  expect(rows).toContain(t('settings.debugAnomalies'));
  expect(rows).not.toContain(t('settings.developerMode'));
});

test("a plugin's value that was changed elsewhere is shown, and a change made here moves nothing", async () => {
  const values: Record<string, unknown> = {};
  const settings = [{ key: 'fix', type: 'boolean', default: false, title: 'Fix' }];
  const manifest = { id: 'lint', name: 'Lint', api: PLUGIN_API_VERSION, contributes: { settings } };
  const { pane, store } = openScreen({
    ...NO_PLUGIN_SETTINGS,
    list: async () => [
      { id: 'lint', enabled: true, runtime: 'worker', manifest: manifest as unknown as PluginManifest },
    ],
    // The fallback applies only to a missing value; a stored false is returned as false.
    getSetting: (_id, key, fallback) => values[key] ?? fallback,
  });
  const box = () => pane.querySelector<HTMLInputElement>('#settings-section-plugins input')!;
  // The plugin list arrives asynchronously, so the checkbox is not there as soon as the screen
  // opens.
  await expect.poll(box).toBeInstanceOf(HTMLInputElement);
  // One boolean serves as both the new value and its origin: first true, stored by the person,
  // then false, stored from elsewhere. The box has to follow both times.
  for (const isByPerson of [true, false]) {
    values['fix'] = isByPerson;
    store({ ...values }, isByPerson);
    await expect.poll(() => box().checked).toBe(isByPerson);
  }
  pane.querySelector<HTMLElement>('#settings-tab-plugins')!.click();
  // The focus puts the person at this control, the situation in which a rebuilt section would take
  // it away.
  box().focus();
  const before = box();
  values['fix'] = true;
  store({ ...values }, true);
  // Compares the element itself, not its state: a section drawn anew would hold another input and
  // fail here even with the same value.
  expect(box()).toBe(before);
});
