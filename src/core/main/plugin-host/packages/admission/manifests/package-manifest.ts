/** From the bytes of "plugin.json" to a manifest that may be believed. */
import { isRetiredPluginApi } from '#contracts/plugin-api/contracts/identity.ts';
import { manifestIssueText } from '#contracts/plugin-api/packages/manifest-issue.ts';
import { parsePluginManifestJson } from '#contracts/plugin-api/packages/manifest-json.ts';
import type { PluginManifestRecord } from '#contracts/plugin-api/packages/manifest-reading.ts';
import { validatePluginManifest } from '#contracts/plugin-api/packages/manifest-validation.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { PRODUCT_VERSION } from '../../../../platform/build-facts.ts';
import { PluginPackageRefusedError } from '../records.ts';

/** Answers null, or the first issue as a sentence. */
export type ManifestValidator = (raw: unknown, hasMain: (entry: string) => boolean) => string | null;

export function validateManifest(raw: unknown, hasMain: (entry: string) => boolean = () => true): string | null {
  const issue = validatePluginManifest(raw, { entryExists: hasMain, productVersion: PRODUCT_VERSION });
  return issue && manifestIssueText(issue);
}

/** Throws the sentence for the package's card unless the bytes are a valid manifest of that plugin. */
export function packageManifestOf(
  id: string,
  bytes: Uint8Array | null,
  validate: ManifestValidator,
  hasMain: (entry: string) => boolean = () => true,
): PluginManifest {
  let raw: PluginManifestRecord;
  try {
    raw = parsePluginManifestJson(bytes ?? new Uint8Array());
  } catch {
    throw new PluginPackageRefusedError(t('pluginErrors.packageManifestUnreadable'));
  }
  const issue = isRetiredPluginApi(raw['api']) ? t('pluginErrors.retiredApiBlocked') : validate(raw, hasMain);
  if (issue !== null) throw new PluginPackageRefusedError(issue);
  const manifest = raw as unknown as PluginManifest;
  if (manifest.id === id) return manifest;
  throw new PluginPackageRefusedError(t('pluginErrors.packageFolderMismatch', { folder: id, id: manifest.id }));
}

/** A package holds only files that its manifest names, so the manifest tells. */
export function pluginReadmePath(manifest: PluginManifest): string | undefined {
  return manifest.build?.packageData?.find((path) => path.toLowerCase() === 'readme.md');
}
