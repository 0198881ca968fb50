/*
 * Turns the services that a manifest requires into rows with their defaults filled in, and finds
 * the row that a key means. The key and the names in the rows are both brought to canonical form
 * before they are compared. A lookup answers exactly one row or throws a refusal, so callers need
 * no check for undefined.
 */
import { canonicalPluginServiceName } from '#contracts/plugin-api/contracts/service-names.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { pluginMainServiceRefused } from '#contracts/plugin-api/services/service-error.ts';

/** One service that a plugin's manifest requires. */
export interface ServiceRequirementRow {
  readonly id: string;
  /** Canonical. */
  readonly name: string;
  /**
   * A manifest's version wins over its minVersion, and with neither this is 1. So { version: 3,
   * minVersion: 2 } gives 3 and is exact, while { minVersion: 2 } gives 2 and is not.
   */
  readonly minVersion: number;
  /** The manifest names one version, and not the least that will do. */
  readonly exactVersion: boolean;
  readonly contractDigest?: string;
  readonly optional: boolean;
  readonly selection: 'single' | 'user' | 'all';
}

export function serviceRequirements({ services }: Pick<PluginManifest, 'services'>): ServiceRequirementRow[] {
  return (services?.requires ?? []).map((row) => {
    const name = canonicalPluginServiceName(row.name);
    return {
      id: row.id ?? name,
      name,
      minVersion: row.version ?? row.minVersion ?? 1,
      exactVersion: row.version !== undefined,
      ...(row.contractDigest !== undefined && { contractDigest: row.contractDigest }),
      optional: row.optional === true,
      selection: row.selection ?? 'single',
    };
  });
}

/** By its own id, or by the name of a service that is required once. */
export function requirementFor(
  rows: readonly ServiceRequirementRow[],
  pluginId: string,
  key: string,
): ServiceRequirementRow {
  const service = canonicalPluginServiceName(key);
  const named = rows.filter(({ name }) => name === service);
  // An id equal to the key as written comes first, whatever its service. After it comes a row of
  // the named service whose id is the canonical name, as it is where the manifest gave none.
  const byId = rows.find(({ id }) => id === key) ?? named.find(({ id }) => id === service);
  const row = byId ?? named[0];
  if (!row) {
    const detail = `Plugin ${pluginId} did not declare required service ${key}`;
    throw pluginMainServiceRefused('service_requirement_unknown', detail);
  }
  // Two rows with the ids a and b for one service are refused when only the service is named,
  // since taking the first would hide the choice.
  if (!byId && named.length > 1) {
    const detail = `Plugin ${pluginId} requires ${key} more than once; name the requirement by its id`;
    throw pluginMainServiceRefused('service_requirement_ambiguous', detail);
  }
  return row;
}
