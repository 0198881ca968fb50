/*
 * Connects the transfer broker and its credit server with the journal and recovery of remotely
 * staged uploads, and registers the channels of both. Successful sidecar answers reach the
 * recovery by two paths, the send port and the passSidecarAnswer hook. Service processes load
 * lazily, so calls look at what is loaded at that moment, and only the staging launcher loads them
 * itself. Recorded state is taken up in onStarted, not during composition.
 */
import path from 'node:path';
import type { Page } from '#contracts/shared/shell/index.ts';
import { createResourceScope } from '#core/shared/lifecycle/resource-scope.ts';
import { registerRemoteStagingRecoveryIpc } from '../../../ipc/plugins/remote-staging-recovery.ts';
import { registerSidecarTransferIpc, type SidecarTransferIpcPorts } from '../../../ipc/plugins/sidecar-transfers.ts';
import type { PluginInstallation } from '../../../plugin-host/manager/installation.ts';
import { explainRemovalFailure } from '../../../plugin-host/packages/removal/refusals.ts';
import { PluginTransferBroker } from '../../../plugin-host/transfers/sidecar/broker.ts';
import { PluginTransferCreditServer } from '../../../plugin-host/transfers/sidecar/credit-server.ts';
import { transferFault } from '../../../plugin-host/transfers/sidecar/errors.ts';
import { PluginSidecarTransferJobs } from '../../../plugin-host/transfers/sidecar/jobs/jobs.ts';
import { createPluginTransferResolver } from '../../../plugin-host/transfers/sidecar/resolver.ts';
import { PluginRemoteStagingJournal } from '../../../plugin-host/transfers/staging/journal.ts';
import { RemoteStagingLauncher } from '../../../plugin-host/transfers/staging/launcher.ts';
import {
  bindRemoteStagingPackageMutations,
  holdRemoteStagingMutation,
} from '../../../plugin-host/transfers/staging/package-mutations.ts';
import { packageSecret } from '../../../plugin-host/transfers/staging/package-secret.ts';
import { RemoteStagingPins } from '../../../plugin-host/transfers/staging/pins.ts';
import { PluginRemoteStagingRecovery } from '../../../plugin-host/transfers/staging/recovery.ts';
import type { HostFeature, LazyFeature } from '../../feature.ts';
import type { PluginProcessHooks } from '../compose-process-rights.ts';
import type { PluginResources } from '../compose-resources.ts';
import type { ServiceProcesses } from './compose-service-processes.ts';
import type { PluginHostServices } from '../feature.ts';

export interface SidecarTransferNeighbours {
  readonly installation: PluginInstallation;
  readonly resources: PluginResources;
  readonly hooks: PluginProcessHooks;
  /** Loads with the first process that a plugin starts. */
  readonly serviceProcesses: LazyFeature<ServiceProcesses>;
}

/**
 * For calls that have no meaningful answer without a process: a feature that has not loaded
 * becomes the fault sidecar_unavailable.
 */
function running(processes: () => ServiceProcesses | undefined): ServiceProcesses {
  const feature = processes();
  if (!feature) throw transferFault('sidecar_unavailable');
  return feature;
}

/** Calls of a sidecar that runs, whose feature is there by then. */
function runningSidecars(processes: () => ServiceProcesses | undefined): SidecarTransferIpcPorts['services'] {
  // While nothing is loaded no sidecar runs, so the two questions answer false and a cancel does
  // nothing, whereas sidecarReady and sidecarRequest fail through running. Each method looks the
  // feature up anew, so this object can be made before the feature loads.
  return {
    isDeclaredSidecar: (...sidecar) => processes()?.services.isDeclaredSidecar(...sidecar) ?? false,
    ownSidecarEffect: (...effect) => processes()?.services.ownSidecarEffect(...effect) ?? false,
    // Being async turns the throw of running into a rejection, so callers meet one kind of
    // failure.
    sidecarReady: async (...sidecar) => await running(processes).services.sidecarReady(...sidecar),
    sidecarCancel: (...request) => processes()?.services.sidecarCancel(...request),
    async sidecarRequest(page, id, pluginId, requestPath, request, requestId) {
      // The network check sees the body before the request goes out; if it throws, nothing is
      // sent.
      const { services, assertNetwork } = running(processes);
      assertNetwork(page, id, pluginId, request.body);
      return await services.sidecarRequest(page, id, pluginId, requestPath, request, requestId);
    },
  };
}

/** The files that plugins' sidecars read and write, and the uploads that they leave on storage services. */
export function composeSidecarTransfers(host: PluginHostServices, neighbours: SidecarTransferNeighbours): HostFeature {
  const { manager, instances, plugins, principals, windowOwnerId, userDataDirectory } = host;
  const { installation, resources, hooks, serviceProcesses } = neighbours;
  const { pluginTargets: targets, pluginResources } = resources;
  // Peeks at the feature without loading it, so asking about a sidecar does not start the loading.
  const processes = (): ServiceProcesses | undefined => serviceProcesses.loaded;
  const services = runningSidecars(processes);
  const subjectFor = (pluginId: string) => manager.hostServiceEffectSubject(pluginId);
  // Bound because it is handed on as a bare function and would otherwise lose its receiver.
  const runFor = host.contexts.run.bind(host.contexts);
  const manifestFor = (pluginId: string): unknown => manager.admittedManifest(pluginId);
  const onDispatchedEffect = (pluginId: string): void => plugins.onDispatchedEffect(pluginId);

  const pins = new RemoteStagingPins(
    path.join(userDataDirectory, 'plugin-staging-sidecars'),
    () => processes()?.services.services,
  );
  const staging = new PluginRemoteStagingJournal(path.join(userDataDirectory, 'plugin-remote-staging.json'), {
    storage: host.shell.vault,
    instances,
    pins,
  });
  // Handed to the package mutation binding and disposed at shutdown, after the credit server has
  // closed.
  const lifecycle = createResourceScope('main:remote-staging');
  bindRemoteStagingPackageMutations(manager, staging, lifecycle);
  // The manager and the journal are shared with the binding above, so an installation's hold is
  // taken on the same staging entries. A refusal is thrown as explainRemovalFailure words it, even
  // though the mutation here is an update.
  installation.usePorts({
    holdRemoteStagingMutation(pluginId) {
      try {
        return holdRemoteStagingMutation(manager, staging, pluginId, 'update');
      } catch (error) {
        throw explainRemovalFailure(error);
      }
    },
  });

  const recovery = new PluginRemoteStagingRecovery({
    staging,
    // The wrapper exists from the start, so handing it over directly would hide from the recovery
    // that no process feature has loaded. Undefined tells it so.
    services: () => (processes() ? services : undefined),
    subjectFor,
    manifestFor,
    pins,
    host: new RemoteStagingLauncher({
      // Loads instead of peeking: a recovery may need a sidecar before any plugin has started a
      // process in this run.
      services: async () => (await serviceProcesses.load()).services,
      verify: (artifact) => pins.verify(artifact),
      // Both conditions must hold within the window's own context. A plugin that is enabled but
      // lacks the service permission is denied just like a disabled one.
      assertAllowed: (window: Page, pluginId) =>
        runFor(window, () => {
          if (!manager.isEnabledExecutable(pluginId) || !manager.allows(pluginId, 'service')) {
            throw principals.principalDenied();
          }
        }),
    }),
    pluginForInstallation: (installationId) => plugins.pluginForInstallation(installationId),
    secretFor: packageSecret.bind(null, {
      secrets: host.secrets,
      manifestFor,
      // The arrow reads manager.ports at the time of the call, so ports that other features fill
      // in after this composition still count.
      isHostOwned: (physical) => manager.ports.isHostOwnedSecret(physical),
    }),
    projectOf: (window) => runFor(window, () => host.settings.activeWorkspace),
  });
  registerRemoteStagingRecoveryIpc(host.channels, recovery);

  // The server and the broker need each other. The server gets a function that must not be called
  // before the next statement has finished, since reading the constant earlier would throw; the
  // broker's onSettled in turn revokes the credit of a binding once it has settled.
  const creditServer: PluginTransferCreditServer = new PluginTransferCreditServer(() => broker);
  const broker = new PluginTransferBroker({
    journalPath: path.join(userDataDirectory, 'plugin-sidecar-transfers.json'),
    instances,
    onSettled: (bindingId) => creditServer.revoke(bindingId),
  });
  registerSidecarTransferIpc(host.channels, {
    broker,
    creditServer,
    jobs: new PluginSidecarTransferJobs(),
    services,
    resolver: createPluginTransferResolver({
      targets,
      resources: pluginResources,
      access: host.access,
      runFor,
      windowOwnerId,
      subjectFor,
    }),
    runFor,
    manifestFor,
    subjectFor,
    windowOwnerId,
    targets,
    staging,
    onDispatchedEffect,
    resolveCaller: (page, principal) => running(processes).resolveCaller(page, principal),
    resolveIssuedPrincipal: (page, principal) => principals.resolveIssuedPrincipal(page, principal),
    // Recovery hears of the call only after an ok response, under the plugin that resolveCaller
    // finds for the principal. Both functions come from one lookup before the await, so the same
    // feature serves the call and the resolution. The response goes back unchanged.
    async send(page, principal, call) {
      const { call: send, resolveCaller } = running(processes);
      const response = await send(page, principal, call);
      const { id, request } = call;
      if (response.ok) recovery.notice(page, id, resolveCaller(page, principal), request.body, response.body);
      return response;
    },
    // Asked at each call and not stored, because composeServices may set the hook after this
    // feature is composed.
    fillsServiceEndpoints: () => hooks.resolveEndpoint !== undefined,
  });
  // The recovery gets the body as the sidecar answered it, before broker.observe supplies the one
  // that is passed on. An answer that is not ok skips the recovery but still goes through the
  // broker.
  hooks.passSidecarAnswer = ({ page, pluginId, processId, requestBody, response }) => {
    if (response.ok) recovery.notice(page, processId, pluginId, requestBody, response.body);
    return { ...response, body: broker.observe(processId, response.body) };
  };

  return {
    onStarted() {
      broker.recover();
      staging.load();
    },
    shutdown: {
      // The steps run in turn: the recovery closes first, and the scope of the package mutations
      // goes last, when the credit server no longer works.
      async lifecycle(reason) {
        recovery.close();
        await creditServer.close();
        await lifecycle.dispose(reason);
      },
    },
  };
}
