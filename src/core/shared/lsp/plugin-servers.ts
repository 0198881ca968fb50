import { pluginDeclaredLanguageServers } from '#contracts/plugin-api/packages/contributions/servers.ts';
import { manifestContribution, manifestRows, manifestValues } from '#contracts/plugin-api/packages/manifest-reading.ts';
import type { LanguageServerConfig } from './capabilities.ts';

/** The extensions that a plugin's own language entries give those languages, in lower case and without the dot. */
export function languageServerExtensionsOf(manifest: unknown, languages: readonly string[]): string[] {
  const wanted = new Set(languages.map((language) => language.toLowerCase()));
  const extensions = manifestRows(manifestContribution(manifest, 'languages'))
    .filter(({ id }) => typeof id === 'string' && wanted.has(id.toLowerCase()))
    .flatMap((language) => manifestValues(language['extensions']))
    .filter((extension) => typeof extension === 'string')
    .map((extension) => extension.replace(/^\./, '').toLowerCase());
  return [...new Set(extensions)].filter((extension) => extension !== '');
}

/** The slash keeps it apart from the product's ids and from those of other plugins. */
export function pluginServerId(pluginId: string, declaredId: string): string {
  return `${pluginId}/${declaredId}`;
}

/** A plugin's servers as host and window route documents to them. They have no command: the plugin starts them. */
export function pluginLanguageServerConfigs(pluginId: string, manifest: unknown): LanguageServerConfig[] {
  return pluginDeclaredLanguageServers(manifest).map(({ id, languages }) => ({
    id: pluginServerId(pluginId, id),
    command: '',
    args: [],
    extensions: languageServerExtensionsOf(manifest, languages),
    languageIds: Object.fromEntries(
      languages.flatMap((language) =>
        languageServerExtensionsOf(manifest, [language]).map((extension) => [extension, language]),
      ),
    ),
    enabled: true,
    languages,
  }));
}
