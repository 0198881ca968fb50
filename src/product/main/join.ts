/** The product's features. This file is read at every start: it imports only what is small. */
import type { HostProduct } from '#core/main/bootstrap/host.ts';
import { selectE2EHomeDirectory } from '#core/main/bootstrap/start/automation-run.ts';
import type { ManagedRuntimeHost } from '#core/main/ipc/plugins/packages/package-contract.ts';
import { MANAGED_OPENCODE_VERSION } from './managed-runtime/limits.ts';

export const joinProductFeatures: NonNullable<HostProduct['joinFeatures']> = (features, host, plugins) => {
  const { shell, commandLine, environment } = host;
  let provider: Promise<() => Promise<ManagedRuntimeHost>> | undefined;
  const provide = async (): Promise<() => Promise<ManagedRuntimeHost>> => {
    const [{ createManagedRuntimeHost }, { storePlaces }] = await Promise.all([
      import('./managed-runtime/provision.ts'),
      import('#core/main/bootstrap/developer/tool-ports.ts'),
    ]);
    const { packaged, appPath, resourcesPath, fetch, archiveWorker } = storePlaces(host);
    const automationHome = host.automation ? selectE2EHomeDirectory(commandLine, environment) : '';
    const places = { packaged, appPath, resourcesPath, userData: shell.getPath('userData') };
    return createManagedRuntimeHost({ ...places, automationHome, environment }, { fetch, archiveWorker });
  };
  const managedRuntimeHost = async (): Promise<ManagedRuntimeHost> => await (await (provider ??= provide()))();

  const agentEnvironmentProjections = async () =>
    (await import('./compatibility/claude-user-config.ts')).AGENT_ENVIRONMENT_PROJECTIONS;
  const managedRuntimeVersion = (): string => MANAGED_OPENCODE_VERSION;
  features.join({ provides: { managedRuntimeHost, managedRuntimeVersion, agentEnvironmentProjections } });
  plugins.withManager([], async (whole) =>
    (await import('./compose-host-services.ts')).composeProductServices(whole, {
      http: await plugins.http.load(),
      storage: await plugins.storage.load(),
      processRights: await plugins.processRights.load(),
      hostServices: () => plugins.hostServices.loaded,
      managedRuntimeHost,
    }),
  );
};
