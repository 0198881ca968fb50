/** Which requirement of its manifest an owner's lookup means, and who could serve it. */
import { canonicalPluginServiceName } from '#contracts/plugin-api/contracts/service-names.ts';
import type { PluginRequiredService } from '#contracts/plugin-api/packages/manifest.ts';
import {
  isPluginServiceContractCompatible,
  isPluginServiceRequirement,
  type PluginServiceRequirement,
} from '#contracts/plugin-api/services/requirement.ts';
import { pluginMainServiceRefused } from '#contracts/plugin-api/services/service-error.ts';
import { passes } from '#core/shared/lifecycle/passes.ts';
import {
  type PluginServicesManifest,
  requiredServiceContract,
  requiredServiceRow,
} from '#core/shared/plugin-api/services/manifest-contract.ts';
import type {
  PluginSelectionCandidate,
  PluginSelectionRequirement,
} from '#core/shared/plugin-api/services/selection-rules.ts';
import type { PluginServiceOwner } from '#core/shared/plugin-api/services/calls/parties.ts';
import {
  assertMainServiceSession,
  type MainServiceProvider,
  type MainServiceSession,
  providerVersionOf,
} from './session.ts';
import { type ServiceDescriptor, type ServiceLookup } from '#core/shared/plugin-api/services/calls/parties.ts';

/**
 * An exact version goes before a minimum: version 3 with minimum 2 gives 3, a minimum of 2 alone
 * gives 2, and neither gives 1.
 */
export function declaredVersion({
  version,
  minVersion,
}: Pick<PluginRequiredService, 'version' | 'minVersion'>): number {
  return version ?? minVersion ?? 1;
}

/** A lookup without a version means the declared one. */
export function requirementOfLookup(
  pluginId: string,
  manifest: PluginServicesManifest,
  { id, version }: ServiceLookup,
): PluginServiceRequirement {
  const declared = requiredServiceRow(manifest, id);
  return requiredServiceContract(pluginId, manifest, id, version ?? (declared ? declaredVersion(declared) : 1));
}

/** Admits what the port says against the manifest that the session itself has captured. */
export function mainServiceRequirement(
  session: MainServiceSession,
  lookup: ServiceLookup,
  requirementFor: (owner: PluginServiceOwner, lookup: ServiceLookup) => PluginServiceRequirement,
): PluginServiceRequirement {
  // Comes before the port is asked, so an ended session does not reach it.
  assertMainServiceSession(session);
  const { owner, manifest } = session;
  const requirement = requirementFor(owner, lookup);
  // Builds the same requirement from the captured manifest, to compare against. If the lookup
  // names no version, the port's version is used for both.
  const own = requiredServiceContract(owner.pluginId, manifest, lookup.id, lookup.version ?? requirement.version);
  const row = requiredServiceRow(manifest, lookup.id);
  // Each part that the manifest states must agree. A row without an exact version accepts any from
  // its minimum up: with minimum 2, version 3 passes and 1 is refused. An absent selection counts
  // as `single` on both sides, and a lookup without a row is refused.
  const isAdmitted =
    row &&
    isPluginServiceRequirement(requirement) &&
    requirement.localId === own.localId &&
    requirement.version === own.version &&
    requirement.requirementDigest === own.requirementDigest &&
    canonicalPluginServiceName(row.name) === requirement.name &&
    (row.version ?? requirement.version) === requirement.version &&
    requirement.version >= (row.minVersion ?? 1) &&
    requirement.contractDigest === row.contractDigest &&
    (requirement.selection ?? 'single') === (row.selection ?? 'single') &&
    requirement.providerId === row.providerId;
  if (isAdmitted) return requirement;
  throw pluginMainServiceRefused('service_scope_refused', 'The service requirement was not admitted for this consumer');
}

/**
 * Gives the journal its key for a decision, the consumer with the requirement's id. `state` and
 * `settled` both use it, so they speak of the same decision.
 */
export function mainServiceSelectionRequirement(
  { owner }: MainServiceSession,
  requirement: PluginServiceRequirement,
): PluginSelectionRequirement {
  // Without a local id the service name serves as id, and without a digest one is put together
  // from name and version, such as `mail@2:v1`.
  const { localId, name, version, requirementDigest, selection = 'single', providerId } = requirement;
  return {
    consumer: owner.pluginId,
    id: localId ?? name,
    digest: requirementDigest ?? `${name}@${version}:v1`,
    mode: selection,
    ...(providerId !== undefined && { pinFamily: providerId }),
  };
}

export type AllowCrossWindow = (
  provider: PluginServiceOwner,
  consumer: PluginServiceOwner,
  descriptor: ServiceDescriptor,
) => boolean;

/** The newest provider of each plugin, in the order in which the plugins were first met. */
export function mainServiceCandidates(
  providers: Iterable<MainServiceProvider>,
  { owner: consumer }: MainServiceSession,
  requirement: PluginServiceRequirement,
  allowCrossWindow: AllowCrossWindow | undefined,
): MainServiceProvider[] {
  // Replacing the value of a key in a Map keeps its place, which is why a newer provider takes the
  // position of the older one.
  const kept = new Map<string, MainServiceProvider>();
  for (const provider of providers) {
    // Both lifetimes count, the provider's own and that of the session that offers it, as either
    // can end first.
    if (!provider.published || !provider.lifetime.isActive() || !provider.owner.lifetime.isActive()) continue;
    if (!meets(provider, requirement) || !isCurrent(provider.owner)) continue;
    const { owner } = provider.owner;
    // No port can lift this rule: the project binding must be the same even where other windows
    // are allowed.
    if (owner.projectBinding !== consumer.projectBinding) continue;
    // The same owner id needs no permission. For any other, the port must answer exactly true, so
    // a missing port means no.
    const isNear = owner.ownerId === consumer.ownerId;
    if (!isNear && allowCrossWindow?.(owner, consumer, provider.descriptor) !== true) continue;
    const held = kept.get(provider.dto.providerId);
    if (!held || comesBefore(provider, held)) kept.set(provider.dto.providerId, provider);
  }
  return [...kept.values()];
}

/**
 * Checks the contract's compatibility first, then the exact digest where the requirement names
 * one.
 */
function meets({ descriptor, dto }: MainServiceProvider, requirement: PluginServiceRequirement): boolean {
  const { contractDigest, selection } = requirement;
  if (!isPluginServiceContractCompatible(descriptor.contract, requirement)) return false;
  if (contractDigest !== undefined && dto.contractDigest !== contractDigest) return false;
  // One call to many may change nothing.
  return selection !== 'all' || (contractDigest !== undefined && descriptor.wire?.allEligible === true);
}

/**
 * Turns the session check, which throws, into a yes or no, so one ended provider session is passed
 * over and does not fail the whole search.
 */
function isCurrent(session: MainServiceSession): boolean {
  return passes(() => assertMainServiceSession(session));
}

/**
 * The higher version wins. At equal versions the smaller owner id does, so the outcome does not
 * depend on which provider was registered first.
 */
function comesBefore(provider: MainServiceProvider, held: MainServiceProvider): boolean {
  const difference = providerVersionOf(provider) - providerVersionOf(held);
  return difference > 0 || (difference === 0 && provider.owner.owner.ownerId < held.owner.owner.ownerId);
}

/**
 * Expects providers that `mainServiceCandidates` has already filtered, which is why each is given
 * as available.
 */
export function mainServiceSelectionCandidates(providers: readonly MainServiceProvider[]): PluginSelectionCandidate[] {
  return providers.map((provider) => ({
    coordinate: provider.dto.coordinate,
    available: true,
    family: provider.dto.providerId,
    rank: providerVersionOf(provider),
    generation: provider.owner.owner.generation,
  }));
}
