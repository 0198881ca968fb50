/*
 * Turns the contracts that one provided service declares into entries ready to publish, checking
 * them against the operations that the provider offers. For each declared consumer version it
 * finds the admitted adapter and derives the boundary contract, then compares operation names both
 * ways: each version must be covered in full, and nothing offered may be left over. A mismatch
 * throws, so the caller gets the whole list or nothing.
 */
import type { PluginProvidedService } from '#contracts/plugin-api/packages/manifest.ts';
import { type AdmittedServiceAssets, isBuiltinServiceAsset } from '#contracts/plugin-api/services/asset-admission.ts';
import type { PluginServiceContract } from '#contracts/plugin-api/services/contract.ts';
import { pluginServiceAdapterKey } from '#contracts/plugin-api/services/coordinate.ts';
import type { ServiceWireContract } from '#contracts/plugin-api/services/wire/contract.ts';
import { legacyBoundaryForWire } from '#core/shared/plugin-api/services/wire-adapter.ts';

export interface PreparedWirePublication {
  readonly key: string;
  readonly wire: ServiceWireContract;
  readonly contract: PluginServiceContract;
  readonly consumerVersion: number;
}

/** One entry for each version that consumers may see. What is offered must be exactly what they declare together. */
export function prepareWireServicePublication(
  canonical: string,
  version: number,
  declaration: Pick<PluginProvidedService, 'contracts'>,
  admitted: AdmittedServiceAssets | undefined,
  offered: readonly string[],
): PreparedWirePublication[] {
  const service = `Service ${canonical}@${version}`;
  const declared = new Set<string>();
  const prepared = (declaration.contracts ?? []).map(({ consumerVersion }) => {
    const key = pluginServiceAdapterKey(canonical, version, consumerVersion);
    const wire = admitted?.get(key);
    // Fails as well when nothing was admitted for the service, since `admitted` is then undefined.
    if (!wire || isBuiltinServiceAsset(wire)) {
      throw new Error(`${service} has no admitted wire adapter ${consumerVersion}`);
    }
    const contract = legacyBoundaryForWire(wire);
    const operations = Object.keys(contract.operations);
    for (const operation of operations) declared.add(operation);
    const missing = operations.filter((operation) => !offered.includes(operation));
    if (missing.length > 0) throw new Error(`${service} lacks operations: ${missing.join(', ')}`);
    return { key, wire, contract, consumerVersion };
  });
  // Must follow the map, which fills `declared` as it goes. With no contracts the set stays empty:
  // an empty offer gives an empty list, and one offered operation is enough to throw.
  const undeclared = offered.filter((operation) => !declared.has(operation));
  if (undeclared.length > 0) throw new Error(`${service} has undeclared operations: ${undeclared.join(', ')}`);
  return prepared;
}
