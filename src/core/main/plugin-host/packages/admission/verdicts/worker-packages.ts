/*
 * Judges whether a package may be admitted, answering null or the message to show. The manifest's
 * policy is asked first, and its objection ends the check before the files are looked at.
 * Otherwise the artifact graph is held against the folder's file sizes, then each worker source is
 * read and validated, up to the first error. A package that passed may be remembered, which lets a
 * later verdict skip all of this.
 */
import { isUtf8 } from 'node:buffer';
import { basename, join } from 'node:path';
import type { PluginTrustTier } from '#contracts/plugin-api/contracts/identity.ts';
import {
  isPackageArtifactDigest,
  type PackageArtifactKind,
} from '#contracts/plugin-api/packages/artifacts/inventory.ts';
import { declaredPluginArtifactKinds } from '#contracts/plugin-api/packages/artifacts/references.ts';
import { MAX_PLUGIN_FILE_READ } from '#contracts/plugin-api/packages/limits.ts';
import { manifestIssueText } from '#contracts/plugin-api/packages/manifest-issue.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { type PluginProductPolicy, workerManifestPolicyIssue } from '#contracts/plugin-api/packages/worker-policy.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { readRegularFileBoundedSync } from '../../../../filesystem/reads/bounded-read.ts';
import { packageFailureMessage } from '../builtins/refusals.ts';
import { validatePluginArtifactGraph } from '../cache/content/artifact-graph.ts';
import { stagedPluginArtifactSizes } from '../cache/content/directory-inventory.ts';
import type { PackageFileReader } from '../records.ts';
import type { WorkerPackageValidator } from './package-admission.ts';
import { validateWorkerFileSource } from './worker-main-source.ts';

const SOURCE_KINDS: readonly PackageArtifactKind[] = ['main-worker', 'worker-feature', 'compute-worker'];

/**
 * Checks the tier's policy, the artifact graph and the code. Asked with every verdict, so it remembers the packages
 * that passed through a reader: that reads a generation, whose folder is named by its content.
 */
export function createWorkerPackageValidator(policy?: PluginProductPolicy): WorkerPackageValidator {
  // One basis per plugin id: a pass from another folder or at another tier replaces it.
  const passed = new Map<string, string>();
  return {
    validate(dir, manifest, tier, read) {
      const basis = `${tier} ${dir}`;
      if (read && passed.get(manifest.id) === basis) return null;
      const issue = workerManifestPolicyIssue(manifest, tier, false, policy);
      const error = issue ? manifestIssueText(issue) : filesError(dir, manifest, tier, read);
      // Under any other folder name the content could change while the path stays the same.
      // Failures are not remembered, so they are checked anew.
      if (read && error === null && isPackageArtifactDigest(basename(dir))) passed.set(manifest.id, basis);
      return error;
    },
  };
}

function filesError(
  dir: string,
  manifest: PluginManifest,
  tier: PluginTrustTier,
  read: PackageFileReader = (relative, maxBytes) => readRegularFileBoundedSync(join(dir, relative), maxBytes),
): string | null {
  try {
    validatePluginArtifactGraph(manifest, stagedPluginArtifactSizes(dir));
    for (const [path, kind] of declaredPluginArtifactKinds(manifest)) {
      if (!SOURCE_KINDS.includes(kind)) continue;
      const bytes = read(path, MAX_PLUGIN_FILE_READ);
      // Decoding would turn invalid bytes into replacement characters, and the validation would
      // judge a text that differs from the file.
      if (!bytes || !isUtf8(bytes)) return t('pluginErrors.packageSourceUnreadable', { path });
      const error = validateWorkerFileSource(manifest, path, bytes.toString(), () => tier);
      if (error !== null) return error;
    }
    return null;
  } catch (error) {
    // The graph check can refuse only by throwing, as its result is not used.
    return packageFailureMessage(error);
  }
}
