/** Holds what a plugin publishes or asks for to what its manifest declares. */
import { canonicalPluginServiceName } from '#contracts/plugin-api/contracts/service-names.ts';
import type { PluginProvidedService, PluginRequiredService } from '#contracts/plugin-api/packages/manifest.ts';
import type { BuiltinServiceAsset } from '#contracts/plugin-api/services/builtin/contract.ts';
import { type PluginServiceContract, pluginServiceContractDigest } from '#contracts/plugin-api/services/contract.ts';
import {
  definePluginServiceRequirement,
  type PluginServiceRequirement,
} from '#contracts/plugin-api/services/requirement.ts';
import { pluginServiceRequirementDigest } from '#contracts/plugin-api/services/selection-records.ts';
import { pluginMainServiceRefused } from '#contracts/plugin-api/services/service-error.ts';
import type { ServiceWireContract } from '#contracts/plugin-api/services/wire/contract.ts';
import { legacyBoundaryForWire } from './wire-adapter.ts';

/** The part of a manifest that speaks of services. */
export interface PluginServicesManifest {
  readonly services?:
    | {
        readonly provides?: readonly PluginProvidedService[] | undefined;
        readonly requires?: readonly PluginRequiredService[] | undefined;
      }
    | undefined;
}

/** One entry of what a plugin publishes at once. */
export interface PublishedPluginService {
  /**
   * With a wire its version is the consumer version of that wire; with a builtin it is the
   * provider version.
   */
  readonly contract: PluginServiceContract;
  /** The version of the manifest's row that it answers to. */
  readonly providerVersion?: number | undefined;
  /**
   * Must be named by its digest in the manifest row that `providerVersion` finds.
   */
  readonly wire?: ServiceWireContract | undefined;
  /**
   * Excludes `wire`: an entry with both is refused.
   */
  readonly builtin?: BuiltinServiceAsset | undefined;
}

/**
 * Both sides are made canonical, so differences in spelling that the canonical form removes don't
 * matter. The order of the manifest is kept, and a missing list gives an empty one.
 */
function rowsNamed<Row extends { readonly name: string }>(rows: readonly Row[] | undefined, name: string): Row[] {
  const canonical = canonicalPluginServiceName(name);
  return (rows ?? []).filter((row) => canonicalPluginServiceName(row.name) === canonical);
}

/**
 * Finds the rows by name, then one by exact version, and compares the digest last, so that each
 * failure gets its own message. This is for contracts without a wire; those with one are held to
 * their file in `assertProvidedServiceSet`.
 */
export function assertProvidedServiceContract(
  pluginId: string,
  manifest: PluginServicesManifest,
  contract: PluginServiceContract,
): void {
  const name = canonicalPluginServiceName(contract.name);
  const rows = rowsNamed(manifest.services?.provides, name);
  if (rows.length === 0) throw new Error(`Plugin ${pluginId} did not declare provided service ${name}`);
  const row = rows.find(({ version }) => version === contract.version);
  if (!row) {
    const versions = rows.map(({ version }) => version).join(',');
    throw new Error(`Plugin ${pluginId} declared ${name}@${versions} but provided version ${contract.version}`);
  }
  // A row without a digest is held to name and version only.
  if (row.contractDigest && row.contractDigest !== pluginServiceContractDigest(contract)) {
    throw new Error(`Plugin ${pluginId} declared a different contract digest for ${name}`);
  }
}

/**
 * The row that an id or a service's name means. Of several rows for one service, the name means the row without an id;
 * if each has one, it means none of them.
 */
export function requiredServiceRow(
  { services }: PluginServicesManifest,
  key: string,
): PluginRequiredService | undefined {
  // The key may be an id as well, in which case this list is often empty and the lookup by id
  // below decides.
  const named = rowsNamed(services?.requires, key);
  // The order matters: an exact id wins over any name, then the row without an id, then a row that
  // is alone under its name. With the ids "near" and "far" on two rows for one service, its name
  // finds nothing.
  return (
    services?.requires?.find(({ id }) => id === key) ??
    named.find(({ id }) => id === undefined) ??
    (named.length === 1 ? named[0] : undefined)
  );
}

/** The requirement behind a lookup by a row's own id or by a service's name. */
export function requiredServiceContract(
  pluginId: string,
  manifest: PluginServicesManifest,
  name: string,
  minVersion: number,
): PluginServiceRequirement {
  // Undefined both when nothing matches and when a name is ambiguous; the next two checks tell
  // these apart.
  const row = requiredServiceRow(manifest, name);
  // For a lookup by id the name comes from the row, since the id itself names no service.
  const canonical = canonicalPluginServiceName(row?.name ?? name);
  // Has to come before the check for a missing row, which would otherwise report an ambiguous name
  // as not declared.
  if (!row && rowsNamed(manifest.services?.requires, name).length > 1) {
    const detail = `Plugin ${pluginId} requires ${canonical} more than once; name the requirement by its id`;
    throw pluginMainServiceRefused('service_requirement_ambiguous', detail);
  }
  if (!row) {
    const detail = `Plugin ${pluginId} did not declare required service ${name}`;
    throw pluginMainServiceRefused('service_scope_refused', detail);
  }
  // `version` wins over `minVersion`, and a row with neither counts as 1. The comparison is for
  // equality: a row with minVersion 2 refuses a request for 3, though the message writes it as
  // ">=2".
  const declared = row.version ?? row.minVersion ?? 1;
  if (declared !== minVersion) {
    const detail = `Plugin ${pluginId} declared ${canonical}@>=${declared} but requested ${minVersion}`;
    throw pluginMainServiceRefused('service_scope_refused', detail);
  }
  // The canonical name stands in for a missing id, and "single" for a missing selection. The
  // digest is taken over the row as declared, without these defaults.
  return definePluginServiceRequirement(canonical, minVersion, {
    localId: row.id ?? canonical,
    selection: row.selection ?? 'single',
    providerId: row.providerId,
    contractDigest: row.contractDigest,
    requirementDigest: pluginServiceRequirementDigest(row),
  });
}

/** Throws for the first entry that the manifest doesn't cover. */
export function assertProvidedServiceSet(
  pluginId: string,
  manifest: PluginServicesManifest,
  services: readonly PublishedPluginService[],
): void {
  // True only if the row with this provider version lists a contract file with the same consumer
  // version and the same digest. A missing row or a row without files gives undefined, which the
  // comparison with true turns into false.
  const isAdmitted = (
    normalized: { readonly name: string; readonly consumerVersion: number },
    providerVersion: number | undefined,
    digest: string,
  ): boolean =>
    rowsNamed(manifest.services?.provides, normalized.name)
      .find(({ version }) => version === providerVersion)
      ?.contracts?.some((row) => row.consumerVersion === normalized.consumerVersion && row.digest === digest) === true;

  for (const { contract, providerVersion, wire, builtin } of services) {
    if (builtin) {
      const { normalized, digest, contractDigest } = builtin;
      // The contract is compared by version, name and digest, so an admitted asset can't be paired
      // with another contract.
      const isHeld =
        !wire &&
        isAdmitted(normalized, providerVersion, digest) &&
        contract.version === normalized.providerVersion &&
        contract.name === normalized.name &&
        pluginServiceContractDigest(contract) === contractDigest;
      if (!isHeld) throw new Error(`Plugin ${pluginId} has no admitted builtin service adapter`);
    }
    // A builtin that was held has no wire, so it passes through here too, and its row's own digest
    // is checked if there is one.
    if (!wire) {
      assertProvidedServiceContract(pluginId, manifest, contract);
      continue;
    }
    const { normalized, digest } = wire;
    // Here the contract carries the consumer version, unlike that of a builtin. The boundary is
    // derived anew from the wire and compared by digest, so a contract that merely shares name and
    // version is refused.
    const isHeld =
      isAdmitted(normalized, providerVersion, digest) &&
      contract.version === normalized.consumerVersion &&
      contract.name === normalized.name &&
      pluginServiceContractDigest(contract) === pluginServiceContractDigest(legacyBoundaryForWire(wire));
    if (!isHeld) throw new Error(`Plugin ${pluginId} has no admitted service wire adapter`);
  }
}
