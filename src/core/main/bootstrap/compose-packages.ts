/*
 * Builds the verified package hosts over the store places of the host and puts them behind two
 * sets of channels, one for packages and one for the managed runtime. Other features get the
 * installer, which passes a language server request on to the package host. Its running installs
 * share one abort controller and one set of promises, through which shutdown cancels them and then
 * waits for them.
 */
import { join } from 'node:path';
import { runVersionProbe } from '../ipc/plugins/managed-runtime-identity.ts';
import { registerManagedRuntimeIpc } from '../ipc/plugins/register-managed-runtime-ipc.ts';
import { registerPackageIpc } from '../ipc/plugins/packages/register-package-ipc.ts';
import type { LanguageServerInstaller } from '../language-services/contract.ts';
import { createVerifiedPackageHosts } from '../language-services/packages/hosts.ts';
import type { HostFeature, HostServices } from './feature.ts';
import { storePlaces } from './developer/tool-ports.ts';

export interface PackagesFeature extends HostFeature {
  readonly installer: LanguageServerInstaller;
}

/** What the product installs on demand: language servers, the libraries of builtin plugins, and the agent runtime. */
export function composePackages(host: HostServices): PackagesFeature {
  const { channels, plugins, rooms } = host;
  const hosts = createVerifiedPackageHosts(storePlaces(host));
  const quitting = new AbortController();
  const installs = new Set<Promise<unknown>>();

  registerPackageIpc(channels, {
    ...plugins,
    // Must stay below the spread of plugins, whose method of the same name it replaces. A
    // principal that can't be resolved becomes null here, not an exception.
    resolveIssuedPrincipal(page, principal) {
      try {
        return plugins.resolveIssuedPrincipal(page, principal);
      } catch {
        return null;
      }
    },
    installationFor: (pluginId) => plugins.installationIdOf(pluginId),
    ownerOf: host.windowOwnerId,
    lifeOf: (page) => rooms.resourcesFor(page).signal,
    manager: hosts.pluginPackages,
    bundlesRoot: () => join(hosts.pluginPackagesBase(), 'bundles'),
  });

  const expectedVersion = plugins.managedRuntimeVersion();
  registerManagedRuntimeIpc(channels, {
    ...plugins,
    manager: () => plugins.managedRuntimeHost(),
    expectedVersion,
    probeVersion: (executable) => runVersionProbe(executable, expectedVersion, host.processes.executeProcess),
  });

  return {
    installer: {
      async ensureInstalled(serverId, onProgress) {
        const install = (await hosts.packages()).ensureInstalled(serverId, onProgress, quitting);
        // Held until it settles, by success or failure, so that shutdown knows what is still
        // running.
        installs.add(install);
        return await install.finally(() => installs.delete(install));
      },
    },
    shutdown: {
      // A lease that is left behind would keep the next start waiting until it is stale.
      async lifecycle() {
        quitting.abort();
        // The abort comes first, or this would wait for installs to run their full length. With
        // allSettled, an install that fails because of the abort doesn't fail the shutdown.
        await Promise.allSettled(installs);
      },
    },
  };
}
