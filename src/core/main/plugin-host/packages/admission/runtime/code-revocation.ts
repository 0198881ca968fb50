/**
 * Turns away a package by its digest, by throwing an error of its own class that callers can tell
 * apart from the cache's refusals.
 */
export class PluginPackageCodeRevokedError extends Error {
  override readonly name = 'PluginPackageCodeRevokedError';
  readonly code = 'package_code_revoked';
}

/** The digests of packages whose code must never run. */
export const REVOKED_PLUGIN_PACKAGE_DIGESTS: ReadonlySet<string> = new Set();

export function requirePluginPackageCodeAllowed(digest: string, revoked = REVOKED_PLUGIN_PACKAGE_DIGESTS): void {
  if (revoked.has(digest)) throw new PluginPackageCodeRevokedError('package code is revoked');
}
