/** What a consumer holds of a service that it needs. */
import { canonicalPluginServiceName, isPluginServiceName, isPluginServiceVersion } from '../contracts/service-names.ts';
import { oneOf, optional, shape, textLike, type Tested } from '../workers/argument-primitives/shapes.ts';
import { PLUGIN_SERVICE_CONTRACT_SCHEMA_VERSION, serviceCoordinate, type PluginServiceContract } from './contract.ts';

/** Every canonical service name is one too: it stands in for a requirement that has no id of its own. */
export const SERVICE_LOCAL_ID_RE = /^[A-Za-z][A-Za-z0-9._/-]{0,127}$/;
export const PLUGIN_SERVICE_SELECTIONS = Object.freeze(['single', 'user', 'all'] as const);

/** "sha256:" and 64 lower-case hexadecimal digits. */
export const isPluginContractDigest = textLike(/^sha256:[0-9a-f]{64}$/, 71);
export const isPluginServiceProviderId = textLike(/^[a-z][a-z0-9._-]*$/, 128);

const BINDING = {
  localId: optional(textLike(SERVICE_LOCAL_ID_RE, 128)),
  selection: optional(oneOf(...PLUGIN_SERVICE_SELECTIONS)),
  /** A pinned provider. */
  providerId: optional(isPluginServiceProviderId),
  contractDigest: optional(isPluginContractDigest),
  /** Of the manifest's row that it was admitted from. */
  requirementDigest: optional(isPluginContractDigest),
};
type BindingMember = keyof typeof BINDING;

const BINDING_FAULTS: Readonly<Record<BindingMember, string>> = {
  localId: 'Invalid local service id',
  selection: 'Invalid service selection mode',
  providerId: 'Invalid service provider id',
  contractDigest: 'Invalid service contract digest',
  requirementDigest: 'Invalid service requirement digest',
};

/** Its name need not be canonical: pass it through `definePluginServiceRequirement` before keeping it. */
export const isPluginServiceRequirement = shape({
  schemaVersion: oneOf(PLUGIN_SERVICE_CONTRACT_SCHEMA_VERSION),
  name: isPluginServiceName,
  version: isPluginServiceVersion,
  ...BINDING,
});
export type PluginServiceRequirement = Tested<typeof isPluginServiceRequirement>;

/** A frozen requirement under the canonical name; throws for the first fault. */
export function definePluginServiceRequirement(
  name: string,
  version = 1,
  binding: { readonly [Member in BindingMember]?: string | undefined } = {},
): PluginServiceRequirement {
  serviceCoordinate(name, version);
  const members = (Object.keys(BINDING) as BindingMember[]).filter((member) => binding[member] !== undefined);
  for (const member of members) if (!BINDING[member](binding[member])) throw new Error(BINDING_FAULTS[member]);
  return Object.freeze({
    schemaVersion: PLUGIN_SERVICE_CONTRACT_SCHEMA_VERSION,
    name: canonicalPluginServiceName(name),
    version,
    ...Object.fromEntries(members.map((member) => [member, binding[member]])),
  });
}

/** By name and version alone. A pinned provider or digest is for the registry to compare. */
export function isPluginServiceContractCompatible(
  contract: Pick<PluginServiceContract, 'name' | 'compatibility'>,
  requirement: Pick<PluginServiceRequirement, 'name' | 'version'>,
): boolean {
  const { from, to } = contract.compatibility;
  const sameService = canonicalPluginServiceName(contract.name) === canonicalPluginServiceName(requirement.name);
  return sameService && requirement.version >= from && requirement.version <= to;
}
