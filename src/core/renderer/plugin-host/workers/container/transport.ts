import type { PluginComputeLauncher } from '../runtime/compute-workers.ts';
import type { PluginWorkerTransport } from '../runtime/contract.ts';
import { ClaimRegistry } from './claim-registry.ts';
import { ContainerSession } from './container-session.ts';
import type { PluginContainerEntry, PluginContainerTransportOptions } from './contract.ts';
import type { PluginContainerSecretIngress, PluginSessionIdentity } from './secret-ingress.ts';

export interface PluginContainerControl {
  identity(): PluginSessionIdentity | null;
  commitServices(deadlineAt?: number): Promise<boolean>;
}

/** One session, as options for the parts of a plugin's runtime. Nothing is opened before `openWorker`. */
export interface PluginContainerHandle {
  readonly runtime: { readonly openWorker: () => PluginWorkerTransport };
  readonly compute: { readonly launcher: PluginComputeLauncher };
  readonly secrets: PluginContainerSecretIngress;
  readonly control: PluginContainerControl;
}

export interface PluginContainerWorkerTransport {
  /** `holds` answers `pluginContainerLiveHolds` of the plugin. */
  session(entry: PluginContainerEntry, holds: () => unknown): PluginContainerHandle;
}

/** One for a window: a second would close the ports that come for the first. */
export function createContainerWorkerTransport(
  options: PluginContainerTransportOptions,
): PluginContainerWorkerTransport {
  const claims = new ClaimRegistry(options.window);
  return {
    session(entry, holds) {
      const session = new ContainerSession(entry, claims, options, holds);
      return {
        runtime: { openWorker: () => session.open() },
        compute: { launcher: session.compute },
        secrets: session.secrets,
        control: {
          identity: () => session.identity(),
          commitServices: (deadlineAt) => session.commitServices(deadlineAt),
        },
      };
    },
  };
}
