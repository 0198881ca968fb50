/** The plugins over which the use of services is planned, with the manifests that stand for them now. */
import type { PluginPackageEntry } from '#contracts/plugin-api/packages/list-entry.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { pluginMainServiceRefused } from '#contracts/plugin-api/services/service-error.ts';
import { canExecutePlugin, isPluginActivationCandidate } from '#core/shared/plugin-api/activation/code-preparation.ts';
import type { PluginServiceOwner } from '#core/shared/plugin-api/services/calls/parties.ts';

/**
 * The optional methods belong to a host that knows the declarations of all packages. One that has
 * just list and admittedManifest is planned over its admitted packages.
 */
export interface ServiceCataloguePlugins {
  /** The declarations of all packages. Without it the admitted packages are planned over. */
  catalogue?(): Promise<readonly PluginPackageEntry[]>;
  adoptedCatalogue?(): readonly CatalogueRow[] | undefined;
  list(): Promise<readonly PluginPackageEntry[]>;
  declarationManifest?(id: string): PluginManifest | null;
  admittedManifest(id: string): PluginManifest | null;
}

interface CatalogueRow {
  readonly entry: PluginPackageEntry;
  /** Present when it has been proved for the entry. */
  readonly manifest?: PluginManifest | null;
}

/**
 * An enabled package without a manifest stops the whole capture, since a plan that silently left
 * it out would be made over the wrong set.
 */
function withManifest(entry: PluginPackageEntry, manifest: PluginManifest | null | undefined): PluginPackageEntry {
  if (manifest) return { ...entry, manifest };
  throw pluginMainServiceRefused('plugin_revoked', 'The catalogue package is no longer admitted');
}

export async function capturePluginServiceCatalogue(
  owner: Pick<PluginServiceOwner, 'assertCurrent'>,
  plugins: ServiceCataloguePlugins,
): Promise<PluginPackageEntry[]> {
  // The owner is checked at the start, after the listing, after each captured manifest and before
  // the return, so an owner that ended on the way gets an error and no catalogue.
  owner.assertCurrent();
  const declares = plugins.catalogue !== undefined;
  // With declarations, a package needs to be a candidate for activation; without them it must
  // already be able to execute.
  const isCandidate = declares ? isPluginActivationCandidate : canExecutePlugin;
  const listed = async (): Promise<CatalogueRow[]> =>
    ((await plugins.catalogue?.()) ?? (await plugins.list())).map((entry) => ({ entry }));
  // An adopted catalogue is at hand without waiting and may bring manifests that were proved for
  // its entries. Otherwise the packages are listed, and those rows carry no manifest.
  const rows = (declares ? plugins.adoptedCatalogue?.() : undefined) ?? (await listed());
  owner.assertCurrent();
  const entries = rows
    .filter(({ entry }) => isCandidate(entry))
    .map(({ entry, manifest }) => {
      // A disabled package stays in the catalogue as it is. No manifest is looked up for it, so a
      // missing one refuses nothing.
      if (!entry.enabled) return entry;
      const { id } = entry;
      const declared = declares ? plugins.declarationManifest?.(id) : undefined;
      // The proved manifest of the row comes first, then the declared one, then the admitted one.
      // A null counts as missing at each step, so a row with a null manifest still falls through
      // to the next source.
      const captured = withManifest(entry, manifest ?? declared ?? plugins.admittedManifest(id));
      owner.assertCurrent();
      return captured;
    });
  owner.assertCurrent();
  return entries;
}

/** Those that the person's choice of a provider is checked against. */
export async function serviceChooserEntries(
  plugins: Pick<ServiceCataloguePlugins, 'adoptedCatalogue'> &
    Required<Pick<ServiceCataloguePlugins, 'catalogue' | 'declarationManifest'>>,
): Promise<PluginPackageEntry[]> {
  // There is no fallback to an admitted manifest here, unlike in the capture above: an enabled
  // candidate has one from its row or its declaration, or the choice is refused.
  const adopted = plugins.adoptedCatalogue?.();
  const rows: readonly CatalogueRow[] =
    adopted ??
    (await plugins.catalogue()).map((entry) => ({
      entry,
      manifest: entry.enabled && isPluginActivationCandidate(entry) ? plugins.declarationManifest(entry.id) : null,
    }));
  // The filter runs before a manifest is demanded, so the null given to a package that is no
  // candidate does no harm.
  return rows
    .filter(({ entry }) => isPluginActivationCandidate(entry))
    .map(({ entry, manifest }) => (entry.enabled ? withManifest(entry, manifest) : entry));
}
