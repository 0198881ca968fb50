/** Resolves a manifest's text references against the package's own catalogues. */
import { join } from 'node:path';
import {
  pluginLocaleBundleIssue,
  pluginLocaleCatalogueIssue,
} from '#contracts/plugin-api/packages/locales/catalogues.ts';
import { PLUGIN_LOCALE_LIMITS } from '#contracts/plugin-api/packages/locales/limits.ts';
import {
  pluginManifestHasTextRefs,
  projectPluginManifestText,
} from '#contracts/plugin-api/packages/locales/projection.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { safeRelPath } from '#contracts/plugin-api/packages/paths.ts';
import { LANGUAGE_CODES } from '#contracts/shared/i18n/languages.ts';
import { readRegularFileBoundedSync } from '../../../../filesystem/reads/bounded-read.ts';
import type { PackageBatchReader, PackageFileReader } from '../records.ts';
import { packageFileStatus } from './trusted-manifest.ts';

/**
 * Projects a manifest onto the locale catalogues that it names and remembers the result per plugin
 * id. `localize` hands back a manifest without text references as it is; for others it compares
 * the source's JSON and the status of the catalogue files, and reads catalogues only on a
 * difference. Reads go through the batch port if there is one, else through the plugin's own
 * reader, else straight from the package directory. A catalogue that fails is left out and does
 * not fail the manifest.
 */
type Locales = Readonly<Record<string, unknown>>;

/**
 * Built from file status alone, without reading. If en has mtimeNs 5 and size 20 and de is
 * missing, the result is "en:5:20;de:-", so a file that appears later changes it. Paths are not
 * part of it; the cache compares the manifest's text for those.
 */
export function catalogueSignature(dir: string, locales: Locales): string {
  const parts = Object.entries(locales).map(([tag, path]) => {
    const relative = safeRelPath(path);
    const status = relative === null ? undefined : packageFileStatus(dir, relative);
    return status ? `${tag}:${status.mtimeNs}:${status.size}` : `${tag}:-`;
  });
  return parts.join(';');
}

/** Null for whatever is wrong with it; its texts then fall back. */
export function readCatalogue(read: PackageFileReader, path: unknown): Readonly<Record<string, string>> | null {
  try {
    const relative = safeRelPath(path);
    const bytes = relative === null ? null : read(relative, PLUGIN_LOCALE_LIMITS.maxBytes);
    // The decoder drops a leading byte order mark, which JSON.parse would reject. An empty file
    // still reaches the parser, throws and ends as null.
    const catalogue: unknown = bytes && JSON.parse(new TextDecoder().decode(bytes));
    const issue = pluginLocaleCatalogueIssue(catalogue) ?? pluginLocaleBundleIssue(catalogue);
    return issue ? null : (catalogue as Record<string, string>);
  } catch {
    return null;
  }
}

export function localeCataloguePaths(manifest: PluginManifest): string[] {
  // Unsafe paths are dropped, and two tags that share one file yield one path, so a batch asks for
  // it once.
  return [...new Set(Object.values(manifest.contributes?.locales ?? {}).flatMap((path) => safeRelPath(path) ?? []))];
}

export function localizePluginManifest(manifest: PluginManifest, read: PackageFileReader): PluginManifest {
  // Tags whose catalogue came back null are absent from the projection's input, not present with
  // an empty value.
  const catalogues = Object.entries(manifest.contributes?.locales ?? {}).flatMap(([tag, path]) => {
    const catalogue = readCatalogue(read, path);
    return catalogue ? [[tag, catalogue] as const] : [];
  });
  return projectPluginManifestText(manifest, Object.fromEntries(catalogues), LANGUAGE_CODES);
}

type ReadMany = (id: string, ...request: Parameters<PackageBatchReader>) => ReturnType<PackageBatchReader>;

export class PluginManifestTextCache {
  readonly #readerFor: ((id: string) => PackageFileReader | undefined) | undefined;
  readonly #readMany: ReadMany | undefined;
  readonly #entries = new Map<string, { sourceText: string; signature: string; manifest: PluginManifest }>();

  constructor(readerFor?: (id: string) => PackageFileReader | undefined, readMany?: ReadMany) {
    this.#readerFor = readerFor;
    this.#readMany = readMany;
  }

  localize(id: string, dir: string, source: PluginManifest): PluginManifest {
    if (!pluginManifestHasTextRefs(source)) {
      // A manifest that no longer has references must not leave its old projection behind.
      this.#entries.delete(id);
      return source;
    }
    // Taken before the catalogues are read. If one changes its status during the read, the older
    // signature is stored and the next call reads again.
    const signature = catalogueSignature(dir, source.contributes?.locales ?? {});
    const sourceText = JSON.stringify(source);
    const known = this.#entries.get(id);
    // Both must match: the signature notices changed catalogue files, the text notices an edited
    // manifest. A hit returns the same object as before.
    if (known?.signature === signature && known.sourceText === sourceText) return known.manifest;
    const manifest = localizePluginManifest(source, this.#reader(id, dir, source));
    this.#entries.set(id, { sourceText, signature, manifest });
    return manifest;
  }

  forget(id: string): void {
    this.#entries.delete(id);
  }

  #reader(id: string, dir: string, manifest: PluginManifest): PackageFileReader {
    if (!this.#readMany) {
      return (
        this.#readerFor?.(id) ?? ((relative, maxBytes) => readRegularFileBoundedSync(join(dir, relative), maxBytes))
      );
    }
    try {
      // The whole batch is read up front under one limit, so the returned reader needs no
      // `maxBytes`. Its keys come from `safeRelPath`, as do the lookups in `readCatalogue`.
      const batch = this.#readMany(id, localeCataloguePaths(manifest), PLUGIN_LOCALE_LIMITS.maxBytes);
      return (relative) => batch.get(relative) ?? null;
    } catch {
      // A batch that fails as a whole counts as every catalogue missing, so localizing still gives
      // a manifest.
      return () => null;
    }
  }
}
