/** What a provider's worker learns of the contracts under which it serves. */
import { mapRows } from '#contracts/plugin-api/contracts/own.ts';
import type { PluginProvidedService } from '#contracts/plugin-api/packages/manifest.ts';
import { type AdmittedServiceAssets, isBuiltinServiceAsset } from '#contracts/plugin-api/services/asset-admission.ts';
import type { BuiltinServiceAsset } from '#contracts/plugin-api/services/builtin/contract.ts';
import { builtinServiceApiMethods } from '#contracts/plugin-api/services/builtin/schema.ts';
import { pluginServiceAdapterKey } from '#contracts/plugin-api/services/coordinate.ts';
import { pluginMainServiceRefused } from '#contracts/plugin-api/services/service-error.ts';
import { encodeBrokerResult } from '#contracts/plugin-api/workers/result-encoding.ts';

/**
 * One row for each declared contract, in the order of the declarations. A row holds either the
 * contract's text or, for a builtin asset, its profile and metadata.
 */
export interface ProviderReceipt {
  readonly contracts: readonly Readonly<Record<string, unknown>>[];
}

/**
 * All or nothing: one declaration that can't be met throws, and no partial receipt is returned.
 * Without declarations the answer is null, not an empty receipt.
 */
export function createProviderReceipt(
  name: string,
  version: number,
  declarations: PluginProvidedService['contracts'],
  wires: AdmittedServiceAssets,
  tier: string,
): ProviderReceipt | null {
  const contracts = (declarations ?? []).map(({ consumerVersion, digest }) => {
    const adapter = wires.get(pluginServiceAdapterKey(name, version, consumerVersion));
    // A missing adapter has an undefined digest here, so it fails the comparison with the declared
    // one just as a differing adapter does.
    if (adapter?.digest !== digest) {
      throw pluginMainServiceRefused('service_wire_adapter_mismatch', 'The admitted provider adapter is unavailable');
    }
    // The tier matters only for builtin assets; the others have returned by then, with their text.
    if (!isBuiltinServiceAsset(adapter)) return { consumerVersion, contract: adapter.text };
    if (tier !== 'product') {
      throw pluginMainServiceRefused(
        'service_builtin_product_required',
        'Builtin compatibility requires product admission',
      );
    }
    return { consumerVersion, profile: adapter.profile, metadata: projectBuiltinProviderMetadata(adapter) };
  });
  if (contracts.length === 0) return null;
  const receipt = { contracts };
  // One that can't travel is refused here, and not when the provider has been published.
  encodeBrokerResult(receipt);
  return receipt;
}

/**
 * Copies the nested parts instead of sharing them, so a change to the metadata doesn't reach the
 * asset. Limits, cancellation and events come from the contract, the response handle from the
 * normalized form.
 */
export function projectBuiltinProviderMetadata(asset: BuiltinServiceAsset): Readonly<Record<string, unknown>> {
  const { profile, normalized, digest, contractDigest, semanticsDigest, contract } = asset;
  const { name, providerVersion, consumerVersion, requiredApiMethods } = normalized;
  const operations = mapRows(
    contract.operations,
    ({ limits, cancellation, invocation = 'none', events, handle }, operation) => {
      // May be undefined, in which case the row simply has no responseHandle. Both handles are
      // spread in conditionally, so an absent one leaves no key behind.
      const row = normalized.operations[operation];
      return {
        limits: { ...limits },
        cancellation: { ...cancellation },
        invocation,
        events: events.map(({ argument, maxBytes }) => ({ argument, maxBytes })),
        apiMethods: builtinServiceApiMethods(normalized, operation),
        ...(handle !== undefined && { handle: structuredClone(handle) }),
        ...(row?.responseHandle && { responseHandle: { ...row.responseHandle } }),
      };
    },
  );
  return {
    profile,
    name,
    providerVersion,
    consumerVersion,
    requiredApiMethods: [...requiredApiMethods],
    digest,
    contractDigest,
    semanticsDigest,
    operations: { ...operations },
  };
}
