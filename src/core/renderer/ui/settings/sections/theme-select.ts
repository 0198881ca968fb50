/*
 * Builds a select of the themes in the catalogue, grouped by dark and light. A choice emits the
 * patch and rebuilds the form; a change of the catalogue only refills the same select, until the
 * form says that the row is gone.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import type { ThemeCatalogue } from '#core/shared/themes/catalogue.ts';
import type { Theme } from '#core/shared/themes/theme.ts';
import { element } from '../../kit/element.ts';
import type { SettingsForm } from '../contract.ts';

const PRODUCT_NAME = 'Vorn';

/** All themes, dark ones first; the one that is applied is chosen. */
export function themeSelect(form: SettingsForm, themes: ThemeCatalogue): HTMLElement {
  const field = element('select', {
    class: 'v-select',
    onchange() {
      form.emit({ theme: field.value });
      // What can be done with a theme depends on which one it is.
      form.rebuild();
    },
  });
  const draw = (): void => {
    const group = (type: Theme['type'], label: string): HTMLElement | false => {
      const members = themes.listThemes().filter((theme) => theme.type === type);
      const options = members.map((theme) => element('option', { value: theme.id }, themeLabel(theme)));
      // A kind without themes gets no heading.
      if (options.length === 0) return false;
      const list = element('optgroup', {}, ...options);
      list.label = label;
      return list;
    };
    const groups = [group('dark', t('settings.themesDark')), group('light', t('settings.themesLight'))];
    field.replaceChildren(...groups.filter((each) => each !== false));
    // Has to follow the new options, because replacing them loses the selection.
    field.value = themes.get(form.current().theme).id;
  };
  draw();
  form.whenGone(themes.onThemesChanged(draw));
  return field;
}

/**
 * Names the author only where that adds something: "Sea" by "Ann" gives "Sea — Ann", while an
 * author equal to the theme's name or the product's is left out.
 */
function themeLabel({ name, author }: Theme): string {
  return !author || author === name || author === PRODUCT_NAME ? name : `${name} — ${author}`;
}
