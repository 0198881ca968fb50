const SOURCE_KINDS: readonly PackageArtifactKind[] = ['main-worker', 'worker-feature', 'compute-worker'];

/**
 * Checks the tier's policy, the artifact graph and the code. Asked with every verdict, so it remembers the packages
 * that passed through a reader: that reads a generation, whose folder is named by its content.
 */
export function createWorkerPackageValidator(policy?: PluginProductPolicy): WorkerPackageValidator {
  const passed = new Map<string, string>();
  return {
    validate(dir, manifest, tier, read) {
      const basis = `${tier} ${dir}`;
      if (read && passed.get(manifest.id) === basis) return null;
      const issue = workerManifestPolicyIssue(manifest, tier, false, policy);
      const error = issue ? manifestIssueText(issue) : filesError(dir, manifest, tier, read);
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
      if (!bytes || !isUtf8(bytes)) return t('pluginErrors.packageSourceUnreadable', { path });
      const error = validateWorkerFileSource(manifest, path, bytes.toString(), () => tier);
      if (error !== null) return error;
    }
    return null;
  } catch (error) {
    return packageFailureMessage(error);
  }
}
