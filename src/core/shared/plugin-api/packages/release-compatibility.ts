/** What a release of the application offers to plugins. Installed plugins survive an update that keeps all of it. */
import { freezeTree } from '#contracts/plugin-api/contracts/freeze-tree.ts';
import { SUPPORTED_PLUGIN_APIS } from '#contracts/plugin-api/contracts/identity.ts';

export const PLUGIN_RELEASE_WIRE_CODEC = 1;
export const PRODUCT_HOST_SERVICE_CATALOGUE_GENERATION = 1;
export const PRODUCT_CONFIG_TARGET_CATALOGUE_GENERATION = 1;

export interface PluginReleaseCompatibility {
  readonly apis: readonly number[];
  readonly wireCodec: number;
  /** Their generations. */
  readonly catalogues: { readonly hostServices: number; readonly configTargets: number };
}

/** The members of the plugin host's composition that are read here. */
export interface PluginCatalogueComposition<Plan extends { readonly generation: number }> {
  readonly serviceCataloguePlans?: Readonly<Record<string, Plan>> | undefined;
  readonly configTargetGeneration?: number | undefined;
}

export function pluginApplicationReleaseCompatibility(): PluginReleaseCompatibility {
  return releaseWith(PRODUCT_HOST_SERVICE_CATALOGUE_GENERATION, PRODUCT_CONFIG_TARGET_CATALOGUE_GENERATION);
}

/** Of the running host, with the catalogues that it was composed with. Throws when it has none. */
export function pluginHostReleaseCompatibility(
  composition: PluginCatalogueComposition<{ readonly generation: number }>,
): PluginReleaseCompatibility {
  const { configTargetGeneration = PRODUCT_CONFIG_TARGET_CATALOGUE_GENERATION } = composition;
  return releaseWith(currentPluginHostCatalogue(composition).generation, configTargetGeneration);
}

function releaseWith(hostServices: number, configTargets: number): PluginReleaseCompatibility {
  const catalogues = { hostServices, configTargets };
  return freezeTree({ apis: [...SUPPORTED_PLUGIN_APIS], wireCodec: PLUGIN_RELEASE_WIRE_CODEC, catalogues });
}

/** The first plan of the highest generation. */
export function currentPluginHostCatalogue<Plan extends { readonly generation: number }>(
  composition: PluginCatalogueComposition<Plan>,
): Plan {
  const plans = Object.values(composition.serviceCataloguePlans ?? {});
  if (plans.length === 0) throw new Error('plugin_host_catalogue_missing');
  return plans.reduce((kept, plan) => (plan.generation > kept.generation ? plan : kept));
}
