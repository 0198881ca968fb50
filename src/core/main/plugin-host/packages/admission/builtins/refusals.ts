/*
 * Words the reasons why a package was refused or could not be read, in the user's language. An
 * error that already carries a refusal keeps its own message; otherwise a refusal of the inventory
 * is looked for, and what remains gets a general sentence with a short reason.
 */
import { t } from '#contracts/shared/i18n/translation.ts';
import { errorCode } from '../../../../filesystem/file-errors.ts';
import { type PackageRefusal, PluginPackageRefusedError } from '../records.ts';
import { PACKAGE_INVENTORY_FILE } from './deployment.ts';
import { inventoryRefusalOf } from './inventory-files.ts';

export const UNLISTED_PACKAGE: PackageRefusal = Object.freeze({
  path: PACKAGE_INVENTORY_FILE,
  code: 'package_unlisted',
});

/**
 * A code without a line of its own falls through to the sentence about the signature, so a new
 * code needs its line here.
 */
export function packageRefusalMessage({ path, code }: PackageRefusal): string {
  if (code === 'package_unlisted') return t('pluginErrors.packageNotInventoried');
  if (code === 'artifact_unlisted') return t('pluginErrors.packageArtifactUnlisted', { path });
  if (code === 'artifact_digest_mismatch') return t('pluginErrors.packageArtifactMismatch', { path });
  return t('pluginErrors.packageSignatureInvalid');
}

/** The sentence for a package's card, whatever kept its files from being read. */
export function packageFailureMessage(error: unknown): string {
  if (error instanceof PluginPackageRefusedError) return error.message;
  const refusal = inventoryRefusalOf(error);
  if (refusal) return packageRefusalMessage(refusal);
  // The message of a system error holds a path of this machine.
  const reason = error instanceof Error && !('syscall' in error) ? error.message : (errorCode(error) ?? 'unknown');
  return t('pluginErrors.packageUnverifiable', { reason });
}
