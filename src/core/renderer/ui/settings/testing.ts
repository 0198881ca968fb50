/*
 * Mounts a real `SettingsPane` in the page for a test and plays the host around it. A change made
 * in the pane is recorded, handed to `store`, merged into the held snapshot and sent back through
 * `refresh`, so the pane shows what was stored. The returned helpers read the pane's own elements,
 * and the arrays of patches and notices fill up as the test goes on.
 */
import { onTestFinished } from 'vitest';
import type {
  SettingKey,
  SettingOrigin,
  SettingsPatch,
  SettingsSnapshot,
} from '#contracts/shared/settings/snapshot.ts';
import { DEFAULT_SETTINGS } from '#core/shared/settings/defaults.ts';
import { ThemeCatalogue } from '#core/shared/themes/catalogue.ts';
import type { Platform } from '#contracts/shared/settings/accelerators.ts';
import '../kit/styles.ts';
import type { ImportKeybindings } from './keybindings/keymap-import.ts';
import { SettingsKeybindingsEditor } from './keybindings/keybindings-editor.ts';
import type { PluginSettingsSource } from './plugins/contract.ts';
import { pluginSettingsSection } from './plugins/plugin-settings-section.ts';
import { settingsSections, type SettingsSectionPorts } from './sections/index.ts';
import { SettingsPane } from './settings-pane.ts';

/**
 * Ports given here are spread after the default theme catalogue, so a `themes` among them replaces
 * it.
 */
export interface TestPaneOptions extends Partial<SettingsSectionPorts> {
  readonly settings?: SettingsPatch;
  readonly origins?: Partial<Record<SettingKey, SettingOrigin>>;
  readonly store?: (patch: SettingsPatch) => Promise<void>;
  readonly offers?: (key: SettingKey) => boolean;
  readonly plugins?: PluginSettingsSource;
  readonly platform?: Platform;
  readonly importKeybindings?: ImportKeybindings;
}

/** The settings screen on the page, over settings that are stored as soon as they are changed. */
export function showSettings(options: TestPaneOptions = {}) {
  const { store = async () => {}, offers = () => true, platform = 'linux', importKeybindings } = options;
  // A copy, because `promoteSetting` writes into it and the caller's object must stay as it was.
  const origins = { ...options.origins } as Record<SettingKey, SettingOrigin>;
  const patches: SettingsPatch[] = [];
  const notices: string[] = [];
  let stored: SettingsSnapshot = { ...DEFAULT_SETTINGS, ...options.settings };
  // The type is written out because the callbacks below name `pane` inside its own initializer.
  const pane: SettingsPane = new SettingsPane({
    settings: stored,
    sections: [
      ...settingsSections({ themes: new ThemeCatalogue(), ...options }),
      ...(options.plugins ? [pluginSettingsSection(options.plugins)] : []),
      new SettingsKeybindingsEditor({ platform, isOffered: () => true, importKeybindings }),
    ],
    offers,
    // The patch is recorded before `store` is awaited: when `store` rejects, `patches` holds it,
    // but the snapshot and the pane keep the old values.
    async onChange(patch) {
      patches.push(patch);
      await store(patch);
      stored = { ...stored, ...patch };
      pane.refresh(stored);
    },
    onNotify: (message) => void notices.push(message),
    settingOrigins: async () => ({ ...origins }),
    async promoteSetting(key) {
      origins[key] = 'machine';
      pane.refresh(stored);
    },
  });
  pane.el.style.height = '600px';
  document.body.append(pane.el);
  // Registered with the running test, so `showSettings` has to be called inside one.
  onTestFinished(() => {
    pane.dispose();
    pane.el.remove();
  });
  // Throws with the selector in the message, so that a missing element does not surface later as a
  // null.
  const find = <Found extends HTMLElement = HTMLElement>(selector: string): Found => {
    const found = pane.el.querySelector<Found>(selector);
    if (!found) throw new Error(`the settings show no ${selector}`);
    return found;
  };
  return {
    pane,
    patches,
    notices,
    find,
    /** The control of the setting with this label. */
    control: (label: string) => find<HTMLInputElement>(`[aria-label="${label}"]:is(input, select)`),
    // Takes the first child node of a label only; whatever follows it in the label is left out.
    rowsShown: () =>
      [...pane.el.querySelectorAll<HTMLElement>('.settings-label')]
        .filter((label) => label.checkVisibility())
        .map((label) => label.firstChild?.textContent),
    tabsShown: () =>
      [...pane.el.querySelectorAll<HTMLElement>('[role=tab]')]
        .filter((tab) => tab.checkVisibility())
        .map((tab) => tab.textContent),
  };
}
