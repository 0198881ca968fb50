/** The checks of a worker package beyond its manifest's form. Each answers null, or the sentence to show. */
import { createHash } from 'node:crypto';
import { PLUGIN_ASSET_TEXT_LIMITS } from '#contracts/plugin-api/packages/limits.ts';
import { manifestIssueText } from '#contracts/plugin-api/packages/manifest-issue.ts';
import { workerManifestPolicyIssue, type PluginProductPolicy } from '#contracts/plugin-api/packages/worker-policy.ts';
import { pluginWorkerSourceViolation } from '#contracts/plugin-api/workers/linkage/sources.ts';
import { t } from '#contracts/shared/i18n/translation.ts';

/** The modules of a few hundred plugins. */
const SOURCE_VERDICT_ENTRIES = 1024;

/** Remembers the fingerprints of the sources that `scan` found clean, and forgets the oldest first. */
export function createWorkerSourceValidator(
  scan: (source: string) => string | null,
  capacity = SOURCE_VERDICT_ENTRIES,
): (source: string) => string | null {
  const clean = new Set<string>();
  return (source) => {
    // As UTF-16, since UTF-8 would write every lone surrogate alike.
    const isKept = source.length <= PLUGIN_ASSET_TEXT_LIMITS.maxBytes;
    const fingerprint = isKept ? createHash('sha256').update(source, 'utf16le').digest('hex') : null;
    if (fingerprint !== null && clean.has(fingerprint)) return null;
    const kind = scan(source);
    if (kind !== null) return t('pluginErrors.workerModuleLinkageUnsupported', { kind });
    if (fingerprint === null) return null;
    if (clean.size >= capacity) clean.delete(clean.values().next().value!);
    clean.add(fingerprint);
    return null;
  };
}

export const validateWorkerSource = createWorkerSourceValidator(pluginWorkerSourceViolation);

/** An installed package is always of the "standard" tier, so its modules never get the builtin library. */
export const validateUserWorkerSource = validateWorkerSource;

/** For a manifest that `validatePluginManifest` has passed. */
export function validateUserWorkerManifest(manifest: unknown, policy?: PluginProductPolicy): string | null {
  const issue = workerManifestPolicyIssue(manifest, 'standard', false, policy);
  return issue && manifestIssueText(issue);
}
