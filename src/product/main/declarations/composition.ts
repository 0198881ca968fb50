/** Turns the builtin packages into what the plugin host is composed with. An installed package never gets in here. */
import { isDeepStrictEqual } from 'node:util';
import { pluginDeclaredCapabilities } from '#contracts/plugin-api/packages/capabilities.ts';
import { HOST_SERVICE_CONTRACTS } from '#contracts/plugin-api/services/host-contracts.ts';
import { manifestContribution, manifestRows } from '#contracts/plugin-api/packages/manifest-reading.ts';
import type { ProductPolicy } from '#contracts/shared/product/policy.ts';
import { parseStrictJson } from '#contracts/shared/json/index.ts';
import { agentRegistryPolicyOf } from '#core/main/plugin-host/manager/agent-registry-policy.ts';
import {
  admitHostConfigDescriptorData,
  CONFIG_TARGETS_SCHEMA,
} from '#core/main/plugin-host/config/catalog/descriptors.ts';
import {
  compileMachineGatewayDescriptor,
  MACHINE_GATEWAY_SCHEMA,
} from '#core/main/plugin-host/integrations/machine-gateway/descriptor.ts';
import type { PluginHostComposition } from '#core/main/plugin-host/manager/composition.ts';
import type { HostServiceProvider } from '#core/main/plugin-host/services/contract.ts';
import {
  compileCredentialHttpDescriptor,
  CREDENTIAL_HTTP_SCHEMA,
  credentialHttpContractDigest,
} from '#core/main/plugin-host/services/credentials/descriptor.ts';
import { PRODUCT_HOST_SOURCE_PARSE_LIMITS } from '#core/main/plugin-host/services/limits.ts';
import {
  compileNativeUsageDescriptor,
  NATIVE_USAGE_SCHEMA,
  nativeUsageContractDigest,
} from '#core/main/plugin-host/services/usage/descriptor.ts';
import { PRODUCT_HOST_SERVICE_CATALOGUE_GENERATION } from '#core/shared/plugin-api/packages/release-compatibility.ts';
import type {
  PluginServiceCatalogueEntry,
  PluginServiceCataloguePlan,
} from '#core/shared/plugin-api/services/catalogue.ts';
import { PRODUCT_HOST_CONTRACT_SCHEMA, productHostEntries } from '../quorvane/descriptor.ts';
import { PRODUCT_IDE_ACTION_CONTRIBUTIONS } from '../../shared/ide-actions.ts';
import type { DeployedPackage, ProductDeployment } from './product-deployment.ts';

/**
 * A package declares its task view under this kind, and ideActions compares the whole string. A
 * view of the same name with another version suffix would not match.
 */
const AGENT_TASK_VIEW_KIND = 'agent.task-view@1';

/**
 * What one compile step answers. Each step leaves out the keys it has nothing for instead of
 * setting them to undefined, because the spread in compileProductDeployment would let an undefined
 * value overwrite one that the given plugin host already has.
 */
type Compiled = Partial<PluginHostComposition>;

/** What a package's descriptor describes, with what a catalogue says of it. */
interface Described<Entry> {
  readonly provider: HostServiceProvider['provider'];
  readonly entries: readonly Entry[];
}
type DescribedServices = Described<PluginServiceCatalogueEntry>;

/** A package with a descriptor that is no good contributes nothing of that schema, and the rest of the product starts. */
function described<Entry>(
  packages: readonly DeployedPackage[],
  schema: string,
  read: (document: unknown) => readonly Entry[],
): Described<Entry>[] {
  // The failure boundary is the package. The entries of one package are read inside one try, so if
  // the second of its three descriptors of this schema fails to parse or compile, the first and
  // third are dropped with it, while the packages before and after keep theirs. The order of
  // packages, and of descriptors within each, carries over into the result.
  return packages.flatMap((deployed) => {
    try {
      return deployed.descriptors(schema).map(({ pluginId, descriptorId, bytes }) => {
        // The strict parser works under the host's parse limits before the reader sees anything.
        // Both signal a bad document by throwing, so a reader must throw and not return an empty
        // list, which would count as a valid description with no entries.
        const entries = read(parseStrictJson(bytes, PRODUCT_HOST_SOURCE_PARSE_LIMITS));
        return { provider: { pluginId, descriptorId }, entries };
      });
    } catch (error) {
      console.error(`[plugins] a ${schema} descriptor of the builtin package ${deployed.id} is refused:`, error);
      return [];
    }
  });
}

/** With two packages that claim the same part, nobody could say which is meant. */
function onlyOne<Value>(values: readonly Value[], part: string): Value | undefined {
  // Finding none is normal and stays silent; two or more are logged. Both give undefined, so
  // callers treat a disputed part just like an absent one. With values from packages a and b, the
  // first is not preferred: the part stays empty.
  if (values.length > 1) console.error(`[plugins] ${values.length} builtin packages are the ${part}, so none is`);
  return values.length === 1 ? values[0] : undefined;
}

/**
 * One descriptor may hold several probes and each probe several contracts, which are flattened
 * into one list: two probes with two and one contracts give three entries. The digest is computed
 * here from the compiled contract, so a changed contract yields an entry with its own digest.
 */
function usageEntries(document: unknown): PluginServiceCatalogueEntry[] {
  return compileNativeUsageDescriptor(document).probes.flatMap(({ contracts }) =>
    contracts.map((contract) => ({
      coordinate: contract.coordinate,
      contractVersion: contract.version,
      contractDigest: nativeUsageContractDigest(contract),
      operations: contract.operations.map(({ id }) => id),
      address: 'own-deployment',
      credential: 'none',
    })),
  );
}

/**
 * Unlike a usage descriptor, this one compiles to a single contract and so to one entry. It is
 * wrapped in an array because described expects a list from every reader.
 */
function credentialEntries(document: unknown): PluginServiceCatalogueEntry[] {
  const { contract } = compileCredentialHttpDescriptor(document);
  return [
    {
      coordinate: contract.coordinate,
      contractVersion: contract.version,
      contractDigest: credentialHttpContractDigest(contract),
      operations: contract.operations.map(({ id }) => id),
      address: 'foreign-source',
      credential: 'foreign-app',
    },
  ];
}

/**
 * The provider side keeps just the coordinates. Version, digest and operations travel separately,
 * in the catalogue plan built from the same entries, so both sides name the same services.
 */
const asProvider = ({ provider, entries }: DescribedServices): HostServiceProvider => ({
  provider,
  identities: entries.map(({ coordinate }) => ({ coordinate })),
});

/**
 * Usage and the companion service each have one slot, so a second claimant empties it; credential
 * services are a list and take as many descriptors as there are. The catalogue is built from the
 * rows that survived onlyOne, which keeps the entries of a disputed provider out of it as well.
 */
function hostServices(packages: readonly DeployedPackage[]): Compiled {
  const usage = onlyOne(described(packages, NATIVE_USAGE_SCHEMA, usageEntries), 'provider of usage probes');
  const credentials = described(packages, CREDENTIAL_HTTP_SCHEMA, credentialEntries);
  const companion = onlyOne(
    described(packages, PRODUCT_HOST_CONTRACT_SCHEMA, productHostEntries),
    'provider of the companion service',
  );
  // Spreading undefined or false adds no key, so a missing provider leaves no trace in the object.
  // The catalogue plans are set regardless, since the host's own contracts belong there even with
  // no package at all.
  return {
    ...(usage && { nativeUsage: asProvider(usage) }),
    ...(companion && { productHost: asProvider(companion) }),
    ...(credentials.length > 0 && { credentialHttp: credentials.map(asProvider) }),
    serviceCataloguePlans: serviceCataloguePlans(
      [usage, companion, ...credentials].flatMap((row) => row?.entries ?? []),
    ),
  };
}

/** The host's own services stand in it whether or not anything is shipped. */
export function serviceCataloguePlans(
  entries: readonly PluginServiceCatalogueEntry[] = [],
): Readonly<Record<string, PluginServiceCataloguePlan>> {
  const generation = PRODUCT_HOST_SERVICE_CATALOGUE_GENERATION;
  // The generation is both the key of the record and a field of the plan, and the two have to stay
  // equal. Host contracts come first, then package entries in the order they were given; nothing
  // is merged or deduplicated here.
  return { [generation]: { generation, signed: true, entries: [...HOST_SERVICE_CONTRACTS, ...entries] } };
}

/** The catalogue takes exactly these from the packages' descriptors. */
function configTargets(packages: readonly DeployedPackage[]): Compiled {
  // Filled as a side effect of the reader below, because described hands back entries and has no
  // place for a number per document. It must be read after described has returned.
  const generations: number[] = [];
  const targets = described(packages, CONFIG_TARGETS_SCHEMA, (document) => {
    const data = admitHostConfigDescriptorData(document);
    // Admission reports bad data by a falsy answer, which is turned into an exception so that
    // described logs it and drops the package's targets.
    if (!data) throw new Error('config_descriptor_data_invalid');
    generations.push(data.generation);
    return data.rows.map(({ entry: { coordinate, contractDigest } }) => ({ coordinate, contractDigest }));
  });
  // Leaving early also keeps Math.max from being called without arguments, which would give
  // -Infinity as the generation. With documents of generations 1 and 3 the composition gets 3,
  // next to the targets of both.
  if (targets.length === 0) return {};
  const identities = targets.flatMap(({ entries }) => entries);
  return {
    configTargetGeneration: Math.max(...generations),
    configTargetIdentities: identities,
    registries: agentRegistryPolicyOf(identities.map(({ coordinate }) => coordinate)),
  };
}

/** The package must say of itself that it is the gateway's. */
function machineGateway(packages: readonly DeployedPackage[]): Compiled {
  const gateways = described(packages, MACHINE_GATEWAY_SCHEMA, (document) => [
    compileMachineGatewayDescriptor(document),
  ]);
  // Ownership is checked before uniqueness, so a descriptor that names another package as its
  // provider is set aside and cannot make the real gateway disputed. Both sides are copied into
  // plain objects since isDeepStrictEqual also compares prototypes, and equal fields on
  // differently built objects would otherwise not match.
  const own = gateways.flatMap(({ provider, entries }) =>
    entries.filter((entry) => isDeepStrictEqual({ ...entry.provider }, { ...provider })),
  );
  const gateway = onlyOne(own, 'gateway of outside agents');
  return gateway ? { gateway } : {};
}

/** The tunnel catalogue admits them, and looks for the package of each. */
function tunnelOperations(packages: readonly DeployedPackage[]): Compiled {
  const assets = packages.flatMap((deployed) => {
    try {
      const { maxBytes } = PRODUCT_HOST_SOURCE_PARSE_LIMITS;
      // The files are parsed within the try of their package, so one that does not parse discards
      // its siblings too, but not the files of other packages.
      return [...deployed.dataBelow('tunnels', maxBytes).values()].map((bytes) =>
        parseStrictJson(bytes, PRODUCT_HOST_SOURCE_PARSE_LIMITS),
      );
    } catch (error) {
      console.error(`[plugins] the tunnel operations of the builtin package ${deployed.id} are refused:`, error);
      return [];
    }
  });
  return assets.length > 0 ? { tunnelOperationAssets: assets } : {};
}

/** A package that may run agents, and shows their tasks, also runs those of the workbench. Of several the person chooses. */
function ideActions(packages: readonly DeployedPackage[]): Compiled {
  // Both conditions are needed: the declared capability says that the package may run agents, the
  // contribution that it can show their tasks. Several matches are all kept, in package order,
  // unlike the parts that go through onlyOne.
  const providers = packages.filter(
    ({ manifest }) =>
      pluginDeclaredCapabilities(manifest).includes('agent-orchestration') &&
      manifestRows(manifestContribution(manifest, 'agentContributions')).some(
        ({ kind }) => kind === AGENT_TASK_VIEW_KIND,
      ),
  );
  if (providers.length === 0) return {};
  return { ideActionProviders: providers.map(({ id }) => id), ideActions: PRODUCT_IDE_ACTION_CONTRIBUTIONS };
}

/** Each answers some members of the composition, all read through the signed inventory. */
const MEMBERS: readonly ((packages: readonly DeployedPackage[]) => Compiled)[] = [
  hostServices,
  configTargets,
  machineGateway,
  tunnelOperations,
  ideActions,
];

export function compileProductDeployment(
  pluginHost: PluginHostComposition,
  deployment: ProductDeployment,
  policy: ProductPolicy,
): PluginHostComposition {
  const { packages, authorityPins, watchTargets, assertCurrent } = deployment;
  // Later spreads win: what the packages supply replaces the same key of the given host, and the
  // policy and fence come last so that no compile step can displace them. The steps write
  // different keys, so their order in MEMBERS does not decide a value. The freeze is shallow.
  return Object.freeze({
    ...pluginHost,
    ...Object.assign({}, ...MEMBERS.map((compile) => compile(packages))),
    policy: { ...policy, authorityPins },
    declarationDeployment: { watchTargets, assertCurrent },
  });
}
