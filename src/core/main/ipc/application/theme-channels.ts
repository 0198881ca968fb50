/*
 * Lists, installs and removes user themes for windows, and tells the open pages when the themes
 * change. The handlers pass requests on to the theme store; installing first asks the person for a
 * zip archive. The caller must keep the returned function, since it is what ends the watch.
 */
import { type ChannelRegistrar, sendEvent } from '#contracts/shared/channels/host.ts';
import { themeChannels } from '#contracts/shared/channels/themes.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { Page, Shell, ShellWindow } from '#contracts/shared/shell/index.ts';
import type { UserThemes } from '../../themes/user-themes.ts';

export interface ThemeChannelPorts {
  readonly themes: UserThemes;
  readonly shell: Pick<Shell, 'openDialog'>;
  readonly windowFor: (page: Page) => ShellWindow | null;
  readonly pages: () => readonly Page[];
}

/** Serves the person's own themes. Answers the end of their watch. */
export function registerThemeChannels(channels: ChannelRegistrar, ports: ThemeChannelPorts): () => void {
  const { themes, shell, windowFor, pages } = ports;
  channels.handle(themeChannels.listUserThemes, () => themes.list());
  channels.handle(themeChannels.getThemesDir, () => themes.directory);
  channels.handle(themeChannels.themesUninstall, (_call, id) => themes.uninstall(id));
  channels.handle(themeChannels.themesInstallZip, async ({ page }) => {
    const filters = [{ name: t('themes.archives'), extensions: ['zip'] }];
    const options = { title: t('themes.chooseArchive'), filters };
    const chosen = await shell.openDialog(options, windowFor(page) ?? undefined);
    // A dismissed dialog, or one that gives no file, answers an empty object and installs nothing.
    return chosen?.[0] === undefined ? {} : themes.install(chosen[0]);
  });
  return themes.watch(() => {
    // Pages are asked for at each change, so a window opened after registration hears of it too.
    for (const page of pages()) sendEvent(page, themeChannels.onUserThemesChanged);
  });
}
