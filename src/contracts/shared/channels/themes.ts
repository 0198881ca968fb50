import { event, request } from './channel.ts';
import { text } from './checks.ts';

/** A theme as its file holds it; the window's theme parser judges it. */
export type RawTheme = Readonly<Record<string, unknown>>;

export interface ThemeChange {
  /** What went wrong, for the person; absent when it worked or was cancelled. */
  readonly error?: string;
}

/** The person's own themes. */
export const themeChannels = {
  listUserThemes: request<() => RawTheme[]>('themes:list', []),
  getThemesDir: request<() => string>('themes:dir', []),
  /** Installs an archive that the person picks. */
  themesInstallZip: request<() => ThemeChange>('themes:install-zip', []),
  themesUninstall: request<(id: string) => ThemeChange>('themes:uninstall', [text({ min: 1, max: 256 })]),
  onUserThemesChanged: event('themes:changed'),
};
