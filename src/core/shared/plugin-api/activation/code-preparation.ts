/** What a row of the plugin catalogue says about its code: admitted, still to be admitted, or blocked. */
import { pluginApiRequiresWorkerPackage } from '#contracts/plugin-api/contracts/identity.ts';
import { isPackageArtifactDigest } from '#contracts/plugin-api/packages/artifacts/inventory.ts';

/** The members of a row that are read here. */
export interface PluginCodeState {
  readonly manifest: { readonly api: unknown } | null;
  readonly runtime?: string | undefined;
  readonly declarationTag?: string | undefined;
}

/** Its declarations are known, and nothing has been issued for its code yet. */
export function isPluginCodePending(entry: PluginCodeState): boolean {
  return (
    entry.runtime === 'code-pending' &&
    pluginApiRequiresWorkerPackage(entry.manifest?.api) &&
    isPackageArtifactDigest(entry.declarationTag) &&
    !Object.hasOwn(entry, 'principal') &&
    !Object.hasOwn(entry, 'attestation')
  );
}

/** The verdict on the package. Whether the person has switched it on is another matter. */
export function canExecutePlugin(entry: PluginCodeState): boolean {
  return entry.runtime === 'worker' && pluginApiRequiresWorkerPackage(entry.manifest?.api);
}

/** It can run now, or may once its code has been admitted. */
export function isPluginActivationCandidate(entry: PluginCodeState): boolean {
  return canExecutePlugin(entry) || isPluginCodePending(entry);
}
