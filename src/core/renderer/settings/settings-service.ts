import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { StorageScope } from '#contracts/shared/channels/settings.ts';
import type {
  KeymapImport,
  KeymapSource,
  RejectedSettings,
  SettingKey,
  SettingsPatch,
  SettingsSnapshot,
  SettingsState,
} from '#contracts/shared/settings/snapshot.ts';
import type { ThemeCatalogue } from '#core/shared/themes/catalogue.ts';
import type { Theme } from '#core/shared/themes/theme.ts';
import type { PageAppearance } from './page-appearance.ts';
import { type PluginConfigWrite, withPluginConfig } from './plugin-config-writes.ts';

export type SettingsHost = Pick<
  HostApi,
  | 'getSettings'
  | 'patchSettings'
  | 'promoteSetting'
  | 'setPluginConfig'
  | 'importKeybindings'
  | 'getSettingsPath'
  | 'getProjectSettingsPath'
  | 'ensureProjectSettingsFile'
  | 'onSettingsChanged'
>;

/** What an application of settings changed beside the values themselves. */
export interface SettingsChange {
  readonly themeChanged: boolean;
  readonly languageChanged: boolean;
}

export type SettingsListener = (settings: SettingsSnapshot, change: SettingsChange) => void;

export interface SettingsServicePorts {
  readonly host: SettingsHost;
  readonly appearance: PageAppearance;
  readonly themes: ThemeCatalogue;
}

/**
 * The window's settings: the last state that the host told, and what the window has asked the host to store
 * since. Every change goes through the host, which answers the state after it.
 */
export class SettingsService {
  readonly #ports: SettingsServicePorts;
  readonly #pluginWriteListeners = new Set<(isByPerson: boolean) => void>();
  readonly #refusalListeners = new Set<() => void>();
  readonly #listeners = new Set<SettingsListener>();
  readonly #pendingPluginWrites = new Set<PluginConfigWrite>();
  readonly #removers: (() => void)[] = [];
  #state: SettingsState | null = null;
  #current: SettingsSnapshot | null = null;

  constructor(ports: SettingsServicePorts) {
    this.#ports = ports;
  }

  /** The first step of the window's start: applies theme and layout, which makes the page visible. */
  async load(): Promise<void> {
    const { host, themes } = this.#ports;
    this.#keep(await host.getSettings());
    this.#show(this.current);
    this.#removers.push(
      host.onSettingsChanged((state) => this.#accept(state)),
      themes.onThemesChanged(() => this.#themesChanged()),
    );
  }

  get current(): SettingsSnapshot {
    if (!this.#current) throw new Error('the settings are not loaded yet');
    return this.#current;
  }

  /** Members of the settings files that can't be used. */
  get rejected(): readonly RejectedSettings[] {
    return this.#state?.rejected ?? [];
  }

  get themes(): ThemeCatalogue {
    return this.#ports.themes;
  }

  get theme(): Theme {
    return this.#ports.themes.get(this.current.theme);
  }

  /** The id of the wanted theme while no such theme is there; the default one stands in for it. */
  get missingTheme(): string | null {
    const { theme } = this.current;
    return this.#ports.themes.sourceOf(theme) === undefined ? theme : null;
  }

  /** Stores a change and brings the window in line with it. */
  async update(patch: SettingsPatch): Promise<void> {
    this.#accept(await this.#ports.host.patchSettings(patch));
  }

  /** Stores what the window shows already, such as the width of a panel. */
  async persistOnly(patch: SettingsPatch): Promise<void> {
    this.#acceptShown(await this.#ports.host.patchSettings(patch), Object.keys(patch));
  }

  /** Makes the project's value of a setting the person's own for all projects. */
  async promote(key: SettingKey): Promise<void> {
    this.#accept(await this.#ports.host.promoteSetting(key));
  }

  /** The new value counts in this window at once, and no longer when the host can't store it. */
  async setPluginConfig(
    pluginId: string,
    key: string,
    value: unknown,
    scope: StorageScope = 'project',
    principal?: PluginPrincipal,
  ): Promise<void> {
    const write = { pluginId, key, value };
    let isStored = false;
    this.#pendingPluginWrites.add(write);
    this.#compute();
    try {
      const state = await this.#ports.host.setPluginConfig(pluginId, key, value, scope, principal);
      this.#pendingPluginWrites.delete(write);
      this.#acceptShown(state, ['plugins']);
      for (const listener of this.#pluginWriteListeners) listener(!principal);
      isStored = true;
    } finally {
      this.#pendingPluginWrites.delete(write);
      this.#compute();
      if (!isStored) for (const listener of this.#refusalListeners) listener();
    }
  }

  async importKeybindings(
    source: KeymapSource,
    mode: 'auto' | 'manual',
    commands: readonly string[],
  ): Promise<KeymapImport | null> {
    const result = await this.#ports.host.importKeybindings(source, mode, commands);
    if (result) await this.reload();
    return result;
  }

  /** Reads the settings anew, for example after the window changed its project. */
  async reload(): Promise<void> {
    this.#accept(await this.#ports.host.getSettings());
  }

  settingsPath(): Promise<string> {
    return this.#ports.host.getSettingsPath();
  }

  ensureProjectSettingsFile(): Promise<string> {
    return this.#ports.host.ensureProjectSettingsFile();
  }

  /** Called after every application of settings but the first. Answers the end of the subscription. */
  onApplied(listener: SettingsListener): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  /** Called after this window has stored a plugin's setting, which is no reason to apply all settings anew. */
  onPluginSettingStored(listener: (isByPerson: boolean) => void): void {
    this.#pluginWriteListeners.add(listener);
  }

  /** Called when the value of a plugin's setting could not be stored: what the person has entered no longer counts. */
  onPluginWriteRefused(listener: () => void): void {
    this.#refusalListeners.add(listener);
  }

  dispose(): void {
    for (const remove of this.#removers.splice(0)) remove();
    this.#listeners.clear();
    this.#pluginWriteListeners.clear();
    this.#refusalListeners.clear();
  }

  /** Answers overtake one another; an older state than the one known is no news. */
  #keep(state: SettingsState): boolean {
    if (this.#state && state.revision <= this.#state.revision) return false;
    this.#state = state;
    this.#compute();
    return true;
  }

  #compute(): void {
    if (this.#state) this.#current = withPluginConfig(this.#state.settings, this.#pendingPluginWrites);
  }

  #accept(state: SettingsState): void {
    const before = this.current;
    if (this.#keep(state)) this.#apply(before);
  }

  /** The window shows the values of these keys already. What else is new came from elsewhere and is yet to be applied. */
  #acceptShown(state: SettingsState, shown: readonly string[]): void {
    const before = this.current;
    const news = (): string =>
      JSON.stringify([this.rejected, Object.entries(this.current).filter(([key]) => !shown.includes(key))]);
    const known = news();
    if (this.#keep(state) && news() !== known) this.#apply(before);
  }

  /** A theme can arrive after the settings that name it, or be replaced under its id. */
  #themesChanged(): void {
    if (!this.#ports.appearance.isThemeApplied(this.theme)) this.#apply(this.current);
  }

  #apply(before: SettingsSnapshot): void {
    const settings = this.current;
    const change: SettingsChange = {
      themeChanged: !this.#ports.appearance.isThemeApplied(this.theme),
      languageChanged: settings.language !== before.language,
    };
    this.#show(settings);
    for (const listener of this.#listeners) listener(settings, change);
  }

  #show(settings: SettingsSnapshot): void {
    const { appearance } = this.#ports;
    if (!appearance.isThemeApplied(this.theme)) appearance.applyTheme(this.theme);
    appearance.applyLayout(settings.islands);
  }
}
