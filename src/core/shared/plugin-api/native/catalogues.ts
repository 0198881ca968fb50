/** The four lists of native rows that a product hands the plugin host. */
import { admitLegacyCredentialPathRows, type LegacyCredentialPathRow } from './legacy-credential-paths.ts';
import {
  admitNativeNetworkProcessCatalogue,
  admitNativeNetworkSidecarCatalogue,
  type NativeNetworkProcessRow,
  type NativeNetworkSidecarRow,
} from './network-catalogues.ts';
import { admitPluginNativeOutputCatalogue, type PluginNativeOutputRow } from './output-catalogue.ts';

/** Members of the plugin host's composition, not yet admitted. */
export interface NativeCatalogueRows {
  readonly nativeNetworkSidecarCatalogue?: readonly unknown[];
  readonly nativeNetworkProcessCatalogue?: readonly unknown[];
  readonly nativeOutputCatalogue?: readonly unknown[];
  readonly legacyCredentialPathRows?: readonly unknown[];
}

export interface AdmittedNativeCatalogues {
  readonly sidecarNetwork: readonly NativeNetworkSidecarRow[];
  readonly processNetwork: readonly NativeNetworkProcessRow[];
  readonly output: readonly PluginNativeOutputRow[];
  readonly legacyCredentialPaths: readonly LegacyCredentialPathRow[];
}

const admitted = new WeakMap<NativeCatalogueRows, AdmittedNativeCatalogues>();

/** The same record for as long as the owner's composition lives. One with a bad row throws at every call. */
export function admittedNativeCatalogues({
  pluginHostComposition,
}: {
  readonly pluginHostComposition: NativeCatalogueRows;
}): AdmittedNativeCatalogues {
  const catalogues =
    admitted.get(pluginHostComposition) ??
    Object.freeze({
      sidecarNetwork: admitNativeNetworkSidecarCatalogue(pluginHostComposition.nativeNetworkSidecarCatalogue),
      processNetwork: admitNativeNetworkProcessCatalogue(pluginHostComposition.nativeNetworkProcessCatalogue),
      output: admitPluginNativeOutputCatalogue(pluginHostComposition.nativeOutputCatalogue),
      legacyCredentialPaths: admitLegacyCredentialPathRows(pluginHostComposition.legacyCredentialPathRows),
    });
  admitted.set(pluginHostComposition, catalogues);
  return catalogues;
}
