import { ownRow } from '#contracts/plugin-api/contracts/own.ts';
import {
  type PluginSettingDeclaration,
  pluginSettingScope,
  visiblePluginSettings,
} from '#contracts/plugin-api/packages/contributions/settings.ts';
import type { PluginDataScope, PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { resolveLocalizedText } from '#contracts/shared/i18n/localized-text.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { element } from '../../kit/element.ts';
import { checkBox, numberInput, select } from '../controls.ts';
import '../settings.css';
import type { PluginSettingOrigins, PluginSettingStore } from './contract.ts';

/** A row for each visible setting of one plugin, and after it its description. */
export function renderPluginSettingRows(
  store: PluginSettingStore,
  id: string,
  manifest: PluginManifest,
  origins: PluginSettingOrigins = {},
): HTMLElement[] {
  const rows = visiblePluginSettings(manifest).flatMap((item) => {
    const scope = pluginSettingScope(manifest, item.key);
    const label = element('span', { class: 'settings-label' }, resolveLocalizedText(item.title));
    const row = element('label', { class: 'settings-row' }, label, control(store, id, item, scope));
    if (item.description === undefined) return [row];
    return [row, element('p', { class: 'settings-hint' }, resolveLocalizedText(item.description))];
  });
  markPluginSettingOrigins(rows, manifest, origins);
  return rows;
}

/** Marks, among the rows of one plugin, the values that come from another layer than the one they are written to. */
export function markPluginSettingOrigins(
  rows: readonly HTMLElement[],
  manifest: PluginManifest,
  origins: PluginSettingOrigins,
): void {
  const labels = rows.flatMap((row) => [...row.querySelectorAll<HTMLElement>('.settings-label')]);
  visiblePluginSettings(manifest).forEach(({ key }, position) => {
    const [label, origin] = [labels[position], ownRow(origins, key)];
    if (!label) return;
    if (origin === undefined || origin === pluginSettingScope(manifest, key)) {
      label.removeAttribute('title');
      delete label.dataset['origin'];
    } else {
      label.title = t(`plugins.settingFrom.${origin}`);
      label.dataset['origin'] = origin;
    }
  });
}

/** A settings file may hold anything for a key, so no control relies on the declared type of its value. */
function control(
  store: PluginSettingStore,
  id: string,
  item: PluginSettingDeclaration,
  scope: PluginDataScope,
): HTMLElement {
  const current = store.getSetting(id, item.key, item.default);
  const write = (value: boolean | number | string): void => store.setSetting(id, item.key, value, scope, item.default);
  if (item.type === 'boolean') return element('span', { class: 'v-check' }, checkBox(current === true, write));
  if (item.type === 'number') {
    return numberInput(textOf(current), { min: item.minimum, max: item.maximum, step: 'any' }, write);
  }
  if (item.options?.length) {
    const choices = item.options.map(({ value, title }) => ({ value, label: resolveLocalizedText(title) }));
    const value = typeof current === 'string' ? current : item.default;
    // What is stored is shown, also when the plugin no longer offers it.
    if (!choices.some((choice) => choice.value === value)) choices.push({ value, label: value });
    return select(choices, value, write);
  }
  // Not `textInput`, which trims: blanks may mean something to the plugin.
  const field: HTMLInputElement = element('input', {
    type: 'text',
    class: 'v-input',
    spellcheck: false,
    autocomplete: 'off',
    value: textOf(current),
    onchange: () => write(field.value),
  });
  return field;
}

function textOf(value: unknown): string {
  if (value === undefined || value === null) return '';
  return typeof value === 'string' ? value : JSON.stringify(value);
}
