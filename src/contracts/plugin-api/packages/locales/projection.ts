/** The host resolves a manifest's references to its own catalogues, so that no window has to read one for them. */
import { FALLBACK_LANGUAGE as FALLBACK_TAG } from '../../../shared/i18n/languages.ts';
import { isPluginTextRef } from '../../contracts/localized-text.ts';
import { ownRow } from '../../contracts/own.ts';
import { isPluginManifestRecord, manifestContribution, manifestProperty } from '../manifest-reading.ts';
import { resolvePluginLocaleTags } from './catalogues.ts';
import { mapPluginManifestLocalizedText } from './manifest-text.ts';

/** Locale tag → message key → text, for each catalogue that could be read. */
export type PluginCatalogues = Readonly<Record<string, Readonly<Record<string, string>>>>;

/** Whether the catalogues have to be read at all. */
export function pluginManifestHasTextRefs(manifest: unknown): boolean {
  return mapPluginManifestLocalizedText(manifest, (text) => (isPluginTextRef(text) ? null : text)) !== manifest;
}

/** A literal becomes its text, and a key one text for each language. Without either it answers the very manifest. */
export function projectPluginManifestText<Manifest>(
  manifest: Manifest,
  catalogues: PluginCatalogues,
  languages: readonly string[],
): Manifest {
  const locales = manifestContribution(manifest, 'locales');
  const declared = Object.keys(isPluginManifestRecord(locales) ? locales : {}).filter((tag) => ownRow(catalogues, tag));
  const defaultLocale = manifestProperty(manifest, 'defaultLocale');
  const lastResort = typeof defaultLocale === 'string' ? defaultLocale : FALLBACK_TAG;
  const chains = [...new Set([...languages, FALLBACK_TAG])].map((language) => ({
    language,
    chain: resolvePluginLocaleTags(declared, language, lastResort).map((tag) => catalogues[tag] ?? {}),
  }));
  return mapPluginManifestLocalizedText(manifest, (text) => {
    if (!isPluginTextRef(text)) return text;
    if ('literal' in text) return text.literal;
    const { key, fallback } = text;
    return Object.fromEntries(
      chains.map(({ language, chain }) => {
        const found = chain.find((catalogue) => Object.hasOwn(catalogue, key))?.[key];
        // A blank member would make the whole record no text, and the row that it names would be dropped.
        return [language, found?.trim() ? found : fallback];
      }),
    );
  });
}
