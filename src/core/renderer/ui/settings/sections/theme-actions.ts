import { t } from '#contracts/shared/i18n/translation.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import { baseThemeFor } from '#core/shared/themes/builtin.ts';
import type { ThemeCatalogue } from '#core/shared/themes/catalogue.ts';
import type { Theme } from '#core/shared/themes/theme.ts';
import { confirmDialog } from '../../dialogs/confirm-dialog.ts';
import { element } from '../../kit/element.ts';
import { kitButton } from '../../kit/kit-button.ts';
import type { SettingsForm } from '../contract.ts';

interface ThemeChange {
  /** Why it was not possible. */
  readonly error?: string | undefined;
}

/** The person's own themes. Changes come back through the theme catalogue. */
export interface UserThemePorts {
  /** Installs an archive that the person chooses. */
  readonly install: () => Promise<ThemeChange>;
  readonly uninstall: (id: string) => Promise<ThemeChange>;
  readonly openFolder: () => Promise<void>;
}

/** The row below the choice of a theme: install one, remove the chosen one, open the folder of the person's own. */
export function themeActions(form: SettingsForm, themes: ThemeCatalogue, ports: UserThemePorts): HTMLElement {
  const chosen = (): Theme => themes.get(form.current().theme);
  const isOwn = (): boolean => themes.sourceOf(chosen().id) === 'user';
  /** Answers whether it was possible; else the person is told why not. */
  const attempt = async (change: () => Promise<ThemeChange>): Promise<boolean> => {
    try {
      const { error } = await change();
      if (error) form.notify(error, true);
      return !error;
    } catch (error) {
      form.notify(failureText(error), true);
      return false;
    }
  };
  const openFolder = async (): Promise<ThemeChange> => {
    await ports.openFolder();
    return {};
  };
  const removeChosen = async (): Promise<void> => {
    const { id, name, type } = chosen();
    if (!isOwn()) return;
    const isSure = await confirmDialog(() => t('settings.themeRemoveConfirm', { name }), {
      hint: () => t('settings.themeRemoveHint'),
      ok: () => t('settings.themeRemove'),
      danger: true,
    });
    if (!isSure) return;
    const choose = (theme: string): void => {
      form.emit({ theme });
      form.rebuild();
    };
    const base = baseThemeFor(type).id;
    choose(base);
    const isRemoved = await attempt(() => ports.uninstall(id));
    if (!isRemoved && form.current().theme === base) choose(id);
  };
  const remove = kitButton({
    label: t('settings.themeRemove'),
    variant: 'danger',
    disabled: !isOwn(),
    onClick: () => void removeChosen(),
  });
  const row = element(
    'div',
    { class: 'settings-row settings-theme-actions' },
    element('span', { class: 'settings-label' }),
    kitButton({ label: t('settings.themeInstall'), onClick: () => void attempt(ports.install) }),
    remove,
    kitButton({ label: t('settings.themeFolder'), onClick: () => void attempt(openFolder) }),
  );
  form.whenGone(themes.onThemesChanged(() => void (remove.disabled = !isOwn())));
  return row;
}
