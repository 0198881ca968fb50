/** Holding the contract files of a package to what its manifest says of them. */
import { canonicalPluginServiceName, isLegacyAiServiceAlias } from '../contracts/service-names.ts';
import { manifestProperty } from '../packages/manifest-reading.ts';
import type { PluginProvidedService } from '../packages/manifest.ts';
import { pluginServiceAdapterKey } from './coordinate.ts';
import { BUILTIN_SERVICE_PROFILE, compileBuiltinServiceAsset, type BuiltinServiceAsset } from './builtin/contract.ts';
import { pluginServiceDelegationPlanIssue } from './delegation.ts';
import { compileServiceWireContract, parseServiceAssetJson, type ServiceWireContract } from './wire/contract.ts';
import { refuseWire, SERVICE_WIRE_LIMITS } from './wire/limits.ts';

export type AdmittedServiceAsset = ServiceWireContract | BuiltinServiceAsset;
/** By `pluginServiceAdapterKey`. */
export type AdmittedServiceAssets = ReadonlyMap<string, AdmittedServiceAsset>;

export interface ServiceAssetOptions {
  /** False for a package that isn't the product's. Whoever publishes a provider checks its tier again. */
  readonly allowBuiltin?: boolean | undefined;
  /** Names that only a builtin contract may describe. */
  readonly legacyServiceAliases?: readonly string[] | undefined;
}

/**
 * Works on a compiled asset because `compileBuiltinServiceAsset` puts `profile` on its result,
 * beside the normalized document.
 */
export function isBuiltinServiceAsset(asset: unknown): asset is BuiltinServiceAsset {
  return manifestProperty(asset, 'profile') === BUILTIN_SERVICE_PROFILE;
}

/** For a manifest that has passed its rules. Throws what `read` throws, or a type error with a "service_wire_" code. */
export function admitPluginServiceWireAssets(
  manifest: { readonly services?: { readonly provides?: readonly PluginProvidedService[] } | undefined },
  read: (path: string, maxBytes: number) => Uint8Array | string,
  options: ServiceAssetOptions = {},
): Map<string, AdmittedServiceAsset> {
  // Filled along the way but returned only at the end. Any refusal throws, so a caller never gets
  // the assets of a package that passed in part.
  const admitted = new Map<string, AdmittedServiceAsset>();
  for (const service of manifest.services?.provides ?? []) {
    const assets = (service.contracts ?? []).map(({ contract, consumerVersion, digest }) => {
      const asset = compileAsset(parseServiceAssetJson(read(contract, SERVICE_WIRE_LIMITS.bytes)), options);
      const { normalized } = asset;
      // The manifest's name is made canonical before it is compared, as the name in a builtin
      // document is when it is compiled. The provider's version is compared for builtin assets
      // alone.
      const isDeclared =
        normalized.name === canonicalPluginServiceName(service.name) &&
        normalized.consumerVersion === consumerVersion &&
        (!isBuiltinServiceAsset(asset) || asset.normalized.providerVersion === service.version);
      if (!isDeclared) refuseWire('service_wire_identity_mismatch');
      // For a builtin asset the digest covers the normalized document and not the bytes of the
      // file, so a change of whitespace keeps it.
      if (asset.digest !== digest) refuseWire('service_wire_digest_mismatch');
      // The consumer's version is part of the key, so one service can have an entry for each
      // consumer version it supports.
      admitted.set(pluginServiceAdapterKey(service.name, service.version, consumerVersion), asset);
      return asset;
    });
    // Effect bindings belong to the service and not to one contract, so they are checked once all
    // its contracts are compiled. A service without contracts skips this check.
    const plan = { effectBindings: service.effectBindings, contracts: assets.map(effectsOf) };
    if (assets.length > 0 && pluginServiceDelegationPlanIssue(plan)) refuseWire('service_wire_effect_policy');
  }
  return admitted;
}

function compileAsset(document: unknown, options: ServiceAssetOptions): AdmittedServiceAsset {
  if (manifestProperty(document, 'profile') === BUILTIN_SERVICE_PROFILE) {
    // Only an explicit false refuses. With the option left out, a builtin document is compiled.
    if (options.allowBuiltin === false) refuseWire('service_wire_builtin_refused');
    return compileBuiltinServiceAsset(document);
  }
  const wire = compileServiceWireContract(document);
  // Reached by wire contracts alone, since the builtin branch has returned by now. That is how a
  // builtin contract may carry a name that is refused here.
  if (isLegacyAiServiceAlias(wire.normalized.name, options.legacyServiceAliases ?? [])) {
    refuseWire('service_wire_name_reserved');
  }
  return wire;
}

/**
 * Brings both kinds of asset to one form for the delegation check. A builtin asset gives its
 * `contractDigest` here, not the document's `digest` that was compared with the manifest.
 */
function effectsOf(asset: AdmittedServiceAsset): object {
  const [digest, operations] = isBuiltinServiceAsset(asset)
    ? [asset.contractDigest, asset.contract.operations]
    : [asset.digest, asset.normalized.operations];
  return {
    digest,
    operations: Object.keys(operations).map((id) => ({ id, delegatedEffect: operations[id]?.delegatedEffect })),
  };
}
