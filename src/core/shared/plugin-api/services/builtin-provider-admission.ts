/*
 * Pairs each declared contract row with the asset admitted under the service's canonical name, its
 * version and the row's consumer version, then looks for builtin assets among them. Without one
 * the result is null. Once there is one, every row must have one, the tier must be `product`, and
 * all must agree with the declaration and with each other, or the function throws. The first asset
 * then stands for them all.
 */
import { canonicalPluginServiceName } from '#contracts/plugin-api/contracts/service-names.ts';
import type { PluginProvidedService } from '#contracts/plugin-api/packages/manifest.ts';
import { type AdmittedServiceAssets, isBuiltinServiceAsset } from '#contracts/plugin-api/services/asset-admission.ts';
import type { BuiltinServiceAsset } from '#contracts/plugin-api/services/builtin/contract.ts';
import { pluginServiceAdapterKey } from '#contracts/plugin-api/services/coordinate.ts';
import { pluginMainServiceRefused } from '#contracts/plugin-api/services/service-error.ts';

/**
 * The contract that fixes the API of a service of the product's own, for every consumer's version alike. Null for a
 * service that is published by ordinary contract files.
 */
export function captureBuiltinServiceProvider(
  declaration: Pick<PluginProvidedService, 'name' | 'version' | 'contracts'>,
  admitted: AdmittedServiceAssets | undefined,
  tier: string,
  mirror: Iterable<string> = [],
): BuiltinServiceAsset | null {
  const name = canonicalPluginServiceName(declaration.name);
  const slots = (declaration.contracts ?? []).map((row) => ({
    ...row,
    asset: admitted?.get(pluginServiceAdapterKey(name, declaration.version, row.consumerVersion)),
  }));
  const builtin = slots.map(({ asset }) => asset).filter(isBuiltinServiceAsset);
  const [first] = builtin;
  if (!first) return null;
  // One builtin slot commits the whole declaration: of three rows with two builtin assets, the
  // counts 2 and 3 differ, so even the product tier is refused.
  if (tier !== 'product' || builtin.length !== slots.length) {
    throw pluginMainServiceRefused(
      'service_builtin_product_required',
      'Builtin compatibility requires product admission',
    );
  }
  // Equal semantics digests are what let the first asset answer for every consumer version.
  const areHeld = slots.every(({ asset, digest, consumerVersion }) => {
    if (!isBuiltinServiceAsset(asset) || asset.digest !== digest) return false;
    const { normalized, semanticsDigest } = asset;
    return (
      normalized.name === name &&
      normalized.providerVersion === declaration.version &&
      normalized.consumerVersion === consumerVersion &&
      semanticsDigest === first.semanticsDigest
    );
  });
  // The check runs one way: `first` may mirror more operations than are asked for, and an empty
  // `mirror` passes.
  if (!areHeld || ![...mirror].every((operation) => first.normalized.mirror.includes(operation))) {
    throw pluginMainServiceRefused(
      'service_wire_adapter_mismatch',
      'Builtin provider slots do not match held admission',
    );
  }
  return first;
}
