import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { ThemeCatalogue } from '#core/shared/themes/catalogue.ts';
import { parseTheme } from '#core/shared/themes/parse-theme.ts';

/**
 * Puts the person's own themes into the catalogue and keeps them up to date. Themes that can't be read must
 * not keep a window from starting: it shows a built-in one then.
 */
export async function followUserThemes(
  host: Pick<HostApi, 'listUserThemes' | 'onUserThemesChanged'>,
  catalogue: ThemeCatalogue,
): Promise<() => void> {
  const read = async (): Promise<void> => {
    try {
      const raw = await host.listUserThemes();
      catalogue.setUserThemes(raw.map((theme) => parseTheme(theme)).filter((theme) => theme !== null));
    } catch (error) {
      console.error('[themes] the themes of this person could not be read:', error);
    }
  };
  await read();
  return host.onUserThemesChanged(() => void read());
}
