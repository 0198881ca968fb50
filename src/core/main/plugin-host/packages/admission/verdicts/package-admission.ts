/** The one admission through which every decision to run a package goes. */
import { pluginApiRequiresWorkerPackage, type PluginTrustTier } from '#contracts/plugin-api/contracts/identity.ts';
import { resolvePluginAdmission } from '#contracts/plugin-api/packages/admission.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { packageRefusalMessage, UNLISTED_PACKAGE } from '../builtins/refusals.ts';
import {
  type PackageAttestation,
  type PackageFileReader,
  type PluginAdmissionVerdict,
  UNATTESTED_PACKAGE,
} from '../records.ts';

export interface WorkerPackageValidator {
  /** Null for a valid package, or the sentence to show. */
  validate(dir: string, manifest: PluginManifest, tier: PluginTrustTier, read?: PackageFileReader): string | null;
}

export function admitPluginPackage(
  packages: WorkerPackageValidator,
  dir: string,
  manifest: PluginManifest,
  builtin: boolean,
  attestation: PackageAttestation = UNATTESTED_PACKAGE,
  read?: PackageFileReader,
): PluginAdmissionVerdict {
  const facts = { builtin, api: manifest.api, attestation: attestation.status };
  // Resolved once without `packageValid`, for two purposes: an untrusted package is refused before
  // the validator is called, and the validator needs the tier.
  const unvalidated = resolvePluginAdmission(facts);
  if (unvalidated.reason === 'package-untrusted') {
    // An attestation that carries no refusal of its own is reported as an unlisted package.
    const packageError = packageRefusalMessage(attestation.refusal ?? UNLISTED_PACKAGE);
    return Object.freeze({ ...unvalidated, packageError });
  }
  // Where the API needs no worker package, validation is skipped: the error stays null and the
  // package counts as valid, so the second resolution judges by the other facts.
  const hasCode = pluginApiRequiresWorkerPackage(manifest.api);
  const packageError = hasCode ? packages.validate(dir, manifest, unvalidated.tier, read) : null;
  return Object.freeze({ ...resolvePluginAdmission({ ...facts, packageValid: packageError === null }), packageError });
}

/**
 * Null only for 'worker', so callers can take null as admitted. The switch has no default; under
 * strict type checks a new reason fails to compile until it gets a case.
 */
export function admissionError({ reason, tier, packageError }: PluginAdmissionVerdict): string | null {
  switch (reason) {
    case 'worker':
      return null;
    case 'package-invalid':
      // The sentence from the validator takes precedence; the general one is for a verdict that
      // carries none.
      return packageError ?? t('pluginErrors.workerApiRequired');
    case 'retired-api':
      return t('pluginErrors.retiredApiBlocked');
    case 'unknown-api':
      return t(tier === 'product' ? 'pluginErrors.builtinApiRequired' : 'pluginErrors.workerApiRequired');
    case 'package-untrusted':
      return packageError ?? t('pluginErrors.packageNotInventoried');
  }
}
