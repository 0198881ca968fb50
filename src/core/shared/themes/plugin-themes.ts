import { resolveLocalizedText, type LocalizedText } from '#contracts/shared/i18n/localized-text.ts';
import type { ThemeRegistration } from './catalogue.ts';

/** A plugin whose manifest declares themes. */
export interface DeclaredThemes {
  readonly pluginId: string;
  readonly pluginName: LocalizedText;
  readonly themes: readonly unknown[];
}

interface WantedTheme {
  readonly raw: unknown;
  readonly plugin: DeclaredThemes;
  readonly text: string;
}

export interface PluginThemePorts {
  /** Adds one theme to the catalogue; undefined when it is refused. */
  register(raw: unknown, author: string): ThemeRegistration | undefined;
}

export interface PluginThemeSync {
  /** The number of themes that are registered. */
  readonly size: number;
  /** Brings the catalogue in line with the plugins that run now. Unchanged themes stay registered. */
  sync(declared: readonly DeclaredThemes[]): void;
  dispose(): void;
}

export function createPluginThemeSync(ports: PluginThemePorts): PluginThemeSync {
  const live = new Map<string, { readonly text: string; readonly registration: ThemeRegistration }>();

  function drop(key: string): void {
    live.get(key)?.registration.dispose();
    live.delete(key);
  }

  return {
    get size() {
      return live.size;
    },
    sync(declared) {
      const wanted = new Map(declared.flatMap((plugin) => plugin.themes.map((raw) => wantedTheme(plugin, raw))));
      for (const [key, { text }] of live) if (wanted.get(key)?.text !== text) drop(key);
      for (const [key, { raw, text, plugin }] of wanted) {
        if (live.has(key)) continue;
        const author = resolveLocalizedText(plugin.pluginName) || plugin.pluginId;
        const registration = ports.register(raw, author);
        if (registration) live.set(key, { text, registration });
      }
    },
    dispose() {
      for (const key of live.keys()) drop(key);
    },
  };
}

function wantedTheme(plugin: DeclaredThemes, raw: unknown): [string, WantedTheme] {
  const id = typeof raw === 'object' && raw !== null && 'id' in raw ? String(raw.id) : '';
  return [`${plugin.pluginId}:${id}`, { raw, plugin, text: JSON.stringify(raw) }];
}
