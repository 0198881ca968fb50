import type { PluginProductPolicy } from '#contracts/plugin-api/packages/worker-policy.ts';
import type { NativeCatalogueRows } from '#core/shared/plugin-api/native/catalogues.ts';
import type { PluginCatalogueComposition } from '#core/shared/plugin-api/packages/release-compatibility.ts';
import type { AgentRegistryPolicy } from './agent-registry-policy.ts';
import type { ConfigTargetIdentity } from '../config/catalog/descriptors.ts';
import type { MachineGatewayIdentity } from '../integrations/machine-gateway/descriptor.ts';
import type { PluginDeclarationDeployment } from '../packages/admission/declarations/deployment-lifecycle.ts';
import type { HostServiceComposition } from '../services/contract.ts';

interface Coordinated {
  readonly coordinate: string;
}

export interface ServiceCataloguePlan {
  readonly generation: number;
  readonly entries: readonly Coordinated[];
}

/** What a product adds to the plugin host: its own plugins and what they may do. The empty one has none of it. */
export interface PluginHostComposition
  extends PluginCatalogueComposition<ServiceCataloguePlan>, HostServiceComposition, NativeCatalogueRows {
  readonly declarationDeployment?: PluginDeclarationDeployment;
  readonly policy?: PluginProductPolicy;
  /** Folders among the builtin packages that hold data, and are never plugins. */
  readonly dataPackageIds?: readonly string[];
  /** By which tools tunnels are opened, and what they may open. The tunnel catalogue admits both lists. */
  readonly tunnelProviderAssets?: readonly unknown[];
  readonly tunnelOperationAssets?: readonly unknown[];
  /** The executables behind native profiles that a package declares as its language servers and debug adapters. */
  readonly nativeLanguageServerCatalogue?: readonly unknown[];
  readonly nativeDebugAdapterCatalogue?: readonly unknown[];
  /** The only targets that the packages' descriptors may describe. */
  readonly configTargetIdentities?: readonly ConfigTargetIdentity[];
  /** The one builtin package with the program through which outside agents call the IDE's tools. */
  readonly gateway?: MachineGatewayIdentity;
  /** The plugins that can run the product's own actions for agents. They are offered while one of them is on. */
  readonly ideActionProviders?: readonly string[];
  readonly ideActions?: readonly object[];
  readonly legacyCredentialPathRows?: readonly unknown[];
  /** For which of the packages' configuration targets agents' registries have entries. */
  readonly registries?: AgentRegistryPolicy;
}

/** What a manifest may refer to of the product's own. */
export function catalogueCoordinates(composition: PluginHostComposition): string[] {
  const { serviceCataloguePlans = {}, configTargetIdentities = [] } = composition;
  const services = Object.values(serviceCataloguePlans).flatMap(({ entries }) => entries);
  return [...services, ...configTargetIdentities].map(({ coordinate }) => coordinate);
}
