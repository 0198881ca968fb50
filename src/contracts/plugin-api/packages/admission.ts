/** Whether a package with a valid manifest may run, and how far it is trusted. */
import { isRetiredPluginApi, PLUGIN_API_VERSION, type PluginTrustTier } from '../contracts/identity.ts';

/** What the signed inventory of builtin packages says of one. */
export const PLUGIN_PACKAGE_ATTESTATIONS = Object.freeze(['verified', 'unattested', 'untrusted'] as const);
/**
 * Taken from the list, so that the values and the type cannot drift apart.
 */
export type PluginPackageAttestationStatus = (typeof PLUGIN_PACKAGE_ATTESTATIONS)[number];

export type PluginBlockedReason = 'package-untrusted' | 'package-invalid' | 'retired-api' | 'unknown-api';

/**
 * The tier is given even for a blocked package. The contract is null exactly when the runtime is
 * "blocked", so a test of either narrows the reason too.
 */
export type PluginAdmission = { readonly tier: PluginTrustTier } & (
  | { readonly runtime: 'worker'; readonly contract: 'worker'; readonly reason: 'worker' }
  | { readonly runtime: 'blocked'; readonly contract: null; readonly reason: PluginBlockedReason }
);

export interface PluginAdmissionFacts {
  readonly builtin: boolean;
  readonly api: unknown;
  /** Its files have been validated. Until then it is blocked. */
  readonly packageValid?: boolean | undefined;
  readonly attestation?: PluginPackageAttestationStatus | undefined;
}

/**
 * Both facts are needed: a package that is not builtin stays "standard" whatever its attestation
 * says.
 */
export function pluginTrustTier(builtin: boolean, attestation: PluginPackageAttestationStatus): PluginTrustTier {
  return builtin && attestation === 'verified' ? 'product' : 'standard';
}

/**
 * The order of the tests decides which reason is given when several apply. An untrusted builtin
 * package with a retired API is reported as "package-untrusted".
 */
export function resolvePluginAdmission(facts: PluginAdmissionFacts): PluginAdmission {
  const { builtin, api, packageValid, attestation = 'verified' } = facts;
  const tier = pluginTrustTier(builtin, attestation);
  const blocked = (reason: PluginBlockedReason): PluginAdmission =>
    Object.freeze({ runtime: 'blocked', contract: null, tier, reason });
  // A builtin package that is merely "unattested" is not stopped here; it goes on with the tier
  // "standard".
  if (builtin && attestation === 'untrusted') return blocked('package-untrusted');
  if (api !== PLUGIN_API_VERSION) return blocked(isRetiredPluginApi(api) ? 'retired-api' : 'unknown-api');
  if (packageValid !== true) return blocked('package-invalid');
  return Object.freeze({ runtime: 'worker', contract: 'worker', tier, reason: 'worker' });
}
