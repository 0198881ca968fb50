import { t } from '#contracts/shared/i18n/translation.ts';
import type { ThemeCatalogue } from '#core/shared/themes/catalogue.ts';
import { element } from '../../kit/element.ts';
import { kitButton } from '../../kit/kit-button.ts';
import type { SettingsForm } from '../contract.ts';
import { followThemes } from './theme-select.ts';

/** The person's own themes. Changes come back through the theme catalogue. */
export interface UserThemePorts {
  /** Lets the person choose an archive and installs it; answers why that was not possible. */
  readonly install: () => Promise<{ readonly error?: string | undefined } | null>;
  readonly uninstall: (id: string) => Promise<unknown>;
  readonly openFolder: () => Promise<unknown>;
}

/** The row below the choice of a theme: install one, remove the chosen one, open the folder of the person's own. */
export function themeActions(form: SettingsForm, themes: ThemeCatalogue, ports: UserThemePorts): HTMLElement {
  const chosen = (): string => themes.get(form.current().theme).id;
  const isOwn = (): boolean => themes.sourceOf(chosen()) === 'user';
  const attempt = (run: () => Promise<unknown>) => async () => {
    try {
      const answer = await run();
      const error = answer && typeof answer === 'object' && 'error' in answer ? answer.error : undefined;
      if (error) form.notify(String(error), true);
    } catch (error) {
      form.notify(error instanceof Error ? error.message : String(error), true);
    }
  };
  const remove = kitButton({
    label: t('settings.themeRemove'),
    variant: 'danger',
    disabled: !isOwn(),
    onClick: () => {
      if (isOwn()) void attempt(() => ports.uninstall(chosen()))();
    },
  });
  const row = element(
    'div',
    { class: 'settings-row settings-theme-actions' },
    element('span', { class: 'settings-label' }),
    kitButton({ label: t('settings.themeInstall'), onClick: () => void attempt(ports.install)() }),
    remove,
    kitButton({ label: t('settings.themeFolder'), onClick: () => void attempt(ports.openFolder)() }),
  );
  followThemes(themes, row, () => void (remove.disabled = !isOwn()));
  return row;
}
