import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { catalogInvalid, type Fetch, type PackageCatalog } from '../contract.ts';
import { CATALOG_FILE_NAME, downloadReleasedLspCatalog, mergeReleasedLspCatalog } from './release.ts';
import { validateLspPackageCatalog } from './validation.ts';

export interface CatalogPlaces {
  readonly packaged: boolean;
  readonly resourcesPath: string;
  readonly appPath: string;
  /** The value of "VORN_LSP_CATALOG". It wins over the packaged file too. */
  readonly override?: string | undefined;
}

const SERVERS_FOLDER = 'language-servers';
const SERVERS_SOURCE = 'scripts/lsp/packages.catalog.json';

/** The catalogue of that name among the resources of a packaged build; else the authored file. */
export function catalogPath(places: CatalogPlaces, name: string, sourcePath: string): string {
  return places.packaged ? join(places.resourcesPath, name, CATALOG_FILE_NAME) : join(places.appPath, sourcePath);
}

export function selectRuntimeLspCatalogPath(places: CatalogPlaces): string {
  if (places.override) return resolve(places.appPath, places.override);
  const generated = join(places.appPath, 'release', SERVERS_FOLDER, CATALOG_FILE_NAME);
  return !places.packaged && existsSync(generated) ? generated : catalogPath(places, SERVERS_FOLDER, SERVERS_SOURCE);
}

export async function loadLspPackageCatalog(filePath: string): Promise<PackageCatalog> {
  let value: unknown;
  try {
    value = JSON.parse(await readFile(filePath, 'utf8'));
  } catch (error) {
    throw catalogInvalid(`Cannot read LSP package catalog: ${filePath}`, error);
  }
  return validateLspPackageCatalog(value);
}

export async function loadRuntimeLspCatalog(places: CatalogPlaces, fetch: Fetch): Promise<PackageCatalog> {
  const chosen = selectRuntimeLspCatalogPath(places);
  if (places.packaged || places.override) return await loadLspPackageCatalog(chosen);
  const sourcePath = join(places.appPath, SERVERS_SOURCE);
  const source = await loadLspPackageCatalog(sourcePath);
  if (chosen !== sourcePath) return mergeReleasedLspCatalog(source, await loadLspPackageCatalog(chosen));
  const isComplete = Object.values(source.packages).every(({ targets }) => Object.keys(targets).length > 0);
  return isComplete ? source : await downloadReleasedLspCatalog(source, fetch);
}
