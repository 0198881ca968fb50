/** What a package's code may link to. Each check answers null, or the sentence to show. */
import type { PluginTrustTier } from '#contracts/plugin-api/contracts/identity.ts';
import {
  pluginDeclaredFeatureEntries,
  pluginDeclaredWorkerEntries,
} from '#contracts/plugin-api/packages/artifacts/entries.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { safeRelPath } from '#contracts/plugin-api/packages/paths.ts';
import { PLUGIN_BUILTIN_STD } from '#contracts/plugin-api/workers/builtin-library.ts';
import { BUILTIN_STD_HEADER, pluginContainerSourceViolation } from '#contracts/plugin-api/workers/linkage/sources.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { validateWorkerSource } from '../../worker-validation.ts';

/** For a main or a feature entry. Only the product's code may use the builtin library. */
export function validateWorkerMainSource(source: string, tier: PluginTrustTier): string | null {
  if (tier !== 'product' || !source.startsWith(BUILTIN_STD_HEADER)) return validateWorkerSource(source);
  const kind = pluginContainerSourceViolation(source, PLUGIN_BUILTIN_STD.digest);
  return kind && t('pluginErrors.workerModuleLinkageUnsupported', { kind });
}

/** For any file of a package; one that is no code passes. */
export function validateWorkerFileSource(
  manifest: PluginManifest,
  relative: string,
  source: string,
  tier: () => PluginTrustTier,
): string | null {
  const isFeature = pluginDeclaredFeatureEntries(manifest).some(({ entry }) => entry === relative);
  if (isFeature || relative === safeRelPath(manifest.main)) {
    return validateWorkerMainSource(source, source.startsWith(BUILTIN_STD_HEADER) ? tier() : 'standard');
  }
  return pluginDeclaredWorkerEntries(manifest).includes(relative) ? validateWorkerSource(source) : null;
}
