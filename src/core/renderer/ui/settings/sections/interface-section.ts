/*
 * Draws the interface section: language, theme and two switches. The theme row is a custom control
 * built from the catalogue, and the actions for installed themes are added below it when their
 * ports are given.
 */
import { LANGUAGE_CODES, LANGUAGE_NAMES } from '#contracts/shared/i18n/languages.ts';
import type { ThemeCatalogue } from '#core/shared/themes/catalogue.ts';
import type { SettingsForm } from '../contract.ts';
import { SectionRows } from '../section-rows.ts';
import { themeActions, type UserThemePorts } from './theme-actions.ts';
import { themeSelect } from './theme-select.ts';

export interface InterfacePorts {
  readonly themes: ThemeCatalogue;
  /** Absent where no themes can be installed. */
  readonly userThemes?: UserThemePorts | undefined;
}

export function renderInterfaceSection(form: SettingsForm, parent: HTMLElement, ports: InterfacePorts): void {
  const { themes, userThemes } = ports;
  const rows = new SectionRows(form, parent);
  // Each language is listed under its entry in `LANGUAGE_NAMES`, not a translated text, so the
  // labels don't change with the current language.
  rows.choice(
    'language',
    'settings.language',
    LANGUAGE_CODES.map((value) => ({ value, label: LANGUAGE_NAMES[value] })),
  );
  rows.row('theme', 'settings.theme', undefined, () => themeSelect(form, themes));
  // The actions get the same form and catalogue as the select above them.
  if (userThemes) rows.add(themeActions(form, themes, userThemes));
  rows.toggle('islands', 'settings.islands');
  rows.toggle('workbench.webPreview', 'settings.webPreview', 'settings.webPreviewHint');
}
