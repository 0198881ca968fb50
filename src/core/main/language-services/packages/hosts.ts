/** The three stores in the application-data directory. Nothing is read or created before a store's first use. */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { AcquireTool, DeveloperToolSource } from './developer-tools.ts';
import { type AcquirerOptions, LspPackageAcquirer } from './acquirer.ts';
import type { CreateArchiveWorker } from './archive/tasks.ts';
import { catalogPath, type CatalogPlaces, loadLspPackageCatalog, loadRuntimeLspCatalog } from './catalog/files.ts';
import { validatePluginPackageCatalogGenerations } from './catalog/generations.ts';
import { lspPackageTargetName } from './catalog/resolution.ts';
import type { Fetch, PackageTarget } from './contract.ts';
import { LspPackageManager } from './manager.ts';

/**
 * What all stores are built from: the places of the catalogues and data folders, and the means to
 * download and unpack.
 */
export interface StorePlaces extends CatalogPlaces {
  /** A directory that all instances of this account share. */
  readonly appDataRoot: (name: string) => string;
  readonly fetch: Fetch;
  readonly archiveWorker?: CreateArchiveWorker | undefined;
}

export interface VerifiedPackageHosts {
  /** Language servers. A catalogue that failed to load is loaded anew. */
  readonly packages: () => Promise<LspPackageManager>;
  /** The libraries of builtin plugins. */
  readonly pluginPackages: () => Promise<LspPackageManager>;
  /**
   * The folder above the library store, not the store itself, which lies in its "managed"
   * subfolder.
   */
  readonly pluginPackagesBase: () => string;
}

/**
 * Shared by the three stores, each below its own application-data folder, so that other data can
 * lie beside the store.
 */
const STORE_FOLDER = 'managed';

export function languageServerStoreRoot({ appDataRoot }: Pick<StorePlaces, 'appDataRoot'>): string {
  return join(appDataRoot('LanguageServers'), STORE_FOLDER);
}

/**
 * Each store is loaded at its first request, and the promise is kept, so that simultaneous first
 * requests share one manager and with it one set of state.
 */
export function createVerifiedPackageHosts(places: StorePlaces): VerifiedPackageHosts {
  const { fetch, archiveWorker } = places;
  const pluginPackagesBase = (): string => places.appDataRoot('PluginPackages');
  let servers: Promise<LspPackageManager> | undefined;
  let libraries: Promise<LspPackageManager> | undefined;

  async function loadServers(): Promise<LspPackageManager> {
    // Loading gets the fetch function as well as the places, unlike the plugin libraries, whose
    // catalogue is loaded from a file path alone.
    const catalog = await loadRuntimeLspCatalog(places, fetch);
    return new LspPackageManager({ catalog, storeRoot: languageServerStoreRoot(places), fetch, archiveWorker });
  }

  async function loadLibraries(): Promise<LspPackageManager> {
    const file = catalogPath(places, 'plugin-packages', 'scripts/plugins/packages.catalog.json');
    // The libraries' catalogue has to pass the check of its generations too before a manager is
    // built on it.
    const catalog = validatePluginPackageCatalogGenerations(await loadLspPackageCatalog(file));
    return new LspPackageManager({
      catalog,
      storeRoot: join(pluginPackagesBase(), STORE_FOLDER),
      fetch,
      archiveWorker,
    });
  }

  return {
    packages: () =>
      (servers ??= loadServers().catch((error: unknown) => {
        // Cleared before the error is passed on, so the next call loads again. Callers who were
        // already waiting all get this same error.
        servers = undefined;
        throw error;
      })),
    // Here the promise is kept whatever its outcome.
    pluginPackages: () => (libraries ??= loadLibraries()),
    pluginPackagesBase,
  };
}

/**
 * Adapts the package acquirer to developer tools: each request is turned into a catalogue entry
 * with a single target, installed, and answered with the root and the digest from the marker.
 */
export function createDeveloperToolAcquirePort(options: AcquirerOptions): AcquireTool {
  let acquirer: LspPackageAcquirer | undefined;
  return async (input) => {
    const { packageId, version, url, sha256, size, maxUnpackedSize, maxEntries, optionalSymlinkPaths } = input;
    // One acquirer serves all calls of this port, and is built only when the first tool is
    // requested.
    acquirer ??= new LspPackageAcquirer(options);
    // The lists are copied, so the target doesn't share them with the input. The manifest is a
    // template that the store writes into the runtime root, since a tool's archive isn't expected
    // to bring one.
    const target: PackageTarget = {
      url,
      sha256,
      size,
      archive: input.archive as PackageTarget['archive'],
      maxUnpackedSize,
      maxEntries,
      requiredPaths: [...input.requiredPaths],
      ...(optionalSymlinkPaths && { optionalSymlinkPaths: [...optionalSymlinkPaths] }),
      runtimeManifest: { kind: 'developer-tool', packageId, version },
    };
    // Listed under this machine's target name, even if the tool's own catalogue offered the
    // download as "any".
    const definition = { version, targets: { [options.target]: target } };
    const { root } = await acquirer.install(packageId, definition, target, input.onProgress, { signal: input.signal });
    // Read back from the marker on disk, so it is the digest that was recorded at installation. A
    // marker without such a string gives an empty one.
    const recorded = (await acquirer.store.readMarker(packageId, version))?.['sha256'];
    return { root, markerSha256: typeof recorded === 'string' ? recorded : '' };
  };
}

export function createDeveloperToolsStore(places: StorePlaces): DeveloperToolSource & { readonly storeRoot: string } {
  const { fetch, archiveWorker } = places;
  const base = places.appDataRoot('DeveloperTools');
  // The store and the staging folder for derived data are siblings, so neither's contents get
  // mixed with the other's.
  const storeRoot = join(base, STORE_FOLDER);
  const file = catalogPath(places, 'developer-tools', 'scripts/developer-tools/packages.catalog.json');
  let catalog: Promise<unknown> | undefined;
  return {
    storeRoot,
    stagingRoot: join(base, 'staging'),
    // Read and parsed once, at the first call. The result is of unknown type, and checking it is
    // left to the caller.
    catalog: () => (catalog ??= readFile(file, 'utf8').then((text): unknown => JSON.parse(text))),
    acquire: createDeveloperToolAcquirePort({ storeRoot, target: lspPackageTargetName(), fetch, archiveWorker }),
  };
}
