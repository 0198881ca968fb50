/** What the channels of library packages and of the managed agent runtime need of the plugin and product features. */
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { ManagedRuntimeInstallProgress } from '#contracts/shared/lsp/managed-runtime.ts';
import type { Page } from '#contracts/shared/shell/index.ts';

export interface PackageLeaseReservation {
  publish(root: string, version: string, closureDigest: string, catalogDigest: string): PluginRef;
  cancel(): void;
}

export interface PackageLeaseRegistry {
  /** Throws when no place is free. */
  reserve(
    ownerId: string,
    installationId: string,
    packageId: string,
    bindings: readonly unknown[],
  ): PackageLeaseReservation;
  close(ownerId: string, installationId: string, lease: PluginRef): void;
  /** Ends every lease on the package, and stops every process that uses it. */
  drainPackage(packageId: string): Promise<void>;
}

/** Its paths are absolute, and never reach a window. */
export interface ManagedRuntimeIdentity {
  readonly alias: string;
  readonly version: string;
  readonly target: string;
  readonly root: string;
  readonly manifestPath: string;
  readonly executable: string;
}

export interface ManagedRuntimeHost {
  inspectOpenCode(): Promise<ManagedRuntimeIdentity | null>;
  ensureOpenCode(onProgress: (progress: ManagedRuntimeInstallProgress) => void): Promise<ManagedRuntimeIdentity>;
}

export interface PackagePluginCollaborators {
  isBuiltin(pluginId: string): boolean;
  /** The admitted manifest, or null. */
  manifestFor(pluginId: string): unknown;
  /** Answers the id of the plugin that holds the capability in that window; throws for any other. */
  authorizeCapability(page: Page, principal: PluginPrincipal, capability: string): string;
  /** Throws for a manifest that declares no reviewed use of the package. */
  packageAuthorityBindings(manifest: unknown, packageId: string, platform: NodeJS.Platform): readonly unknown[];
  packageLeases(): PackageLeaseRegistry;
  managedRuntimeHost(): Promise<ManagedRuntimeHost>;
  /** The version that the managed runtime must report. */
  managedRuntimeVersion(): string | undefined;
}

function denied(): never {
  throw new Error(t('ipcErrors.pluginPrincipalDenied'));
}

export const NO_PACKAGE_PLUGINS: PackagePluginCollaborators = {
  isBuiltin: () => false,
  manifestFor: () => null,
  authorizeCapability: denied,
  packageAuthorityBindings() {
    throw new Error('package_authority_unreviewed: no exact sidecar native profile');
  },
  packageLeases: () => ({ reserve: denied, close() {}, drainPackage: () => Promise.resolve() }),
  managedRuntimeHost: () => Promise.reject(new Error('This build has no managed agent runtime')),
  managedRuntimeVersion: () => undefined,
};
