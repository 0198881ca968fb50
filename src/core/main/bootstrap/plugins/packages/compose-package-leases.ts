/*
 * Keeps one store of package leases and offers it to the host for resolving a sidecar's lease.
 * Both clean-up hooks work on that same store: `release` forgets by owner alone, `revoke` by owner
 * and installation.
 */
import {
  packageAuthorityBindings,
  type PackageRootBinding,
} from '../../../plugin-host/packages/leases/package-authority.ts';
import { PluginPackageLeases } from '../../../plugin-host/packages/leases/package-leases.ts';
import type { HostFeature } from '../../feature.ts';

/** The managed packages that builtin plugins hold for their sidecars. Whoever starts one adds it with `addUser`. */
export function composePackageLeases(): HostFeature & { readonly leases: PluginPackageLeases } {
  const leases = new PluginPackageLeases();
  return {
    leases,
    provides: {
      packageAuthorityBindings,
      // Answers with the same instance each time, so users added to it share its leases.
      packageLeases: () => leases,
      resolveLeaseForSidecar: (ownerId, installationId, lease, binding) =>
        leases.resolveForSidecar(ownerId, installationId, lease, binding as PackageRootBinding),
    },
    release: { packageLeases: ({ ownerId }) => leases.forget(ownerId) },
    revoke: { packageLeases: ({ ownerId, installationId }) => leases.forgetPlugin(ownerId, installationId) },
  };
}
