/** What a plugin is called, grouped under and found by. */
import type { PluginPackageEntry } from '#contracts/plugin-api/packages/list-entry.ts';
import { resolveLocalizedText } from '#contracts/shared/i18n/localized-text.ts';
import { currentLanguage, t } from '#contracts/shared/i18n/translation.ts';

export const ALL_PLUGIN_GROUPS = '__all__';

export interface PluginGroup {
  readonly key: string;
  readonly label: string;
}

export function pluginName({ id, manifest }: PluginPackageEntry): string {
  return (manifest && resolveLocalizedText(manifest.name)) || id;
}

export function normalizeSearch(text: string): string {
  return text.toLocaleLowerCase(currentLanguage()).replaceAll('ё', 'е').replace(/\s+/g, ' ').trim();
}

/** Groups are told apart by their English text, so that two translations of one stay together. */
export function groupFor({ manifest }: PluginPackageEntry): PluginGroup {
  const group = manifest?.group ?? '';
  const identity = normalizeSearch(resolveLocalizedText(group, 'en'));
  const label = resolveLocalizedText(group).trim();
  return identity && label ? { key: `group:${identity}`, label } : { key: '__other__', label: t('plugins.groupOther') };
}

export function pluginManifestSearchText({ id, manifest }: PluginPackageEntry, groupLabel: string): string {
  const texts = [manifest?.name, manifest?.description].map((text) => resolveLocalizedText(text ?? ''));
  return normalizeSearch([id, ...texts, manifest?.author ?? '', groupLabel].join(' '));
}
