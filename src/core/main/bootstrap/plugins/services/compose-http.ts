/*
 * Gives plugins their network access: requests, streams, downloads and the origins that are
 * granted to them. Grants, transfers and effects are built here and then exposed through IPC
 * registrations and through a family that joins the plugin data plane. Transfers and effects share
 * the leases of `secrets`, and notebooks reach the same effects through a hook on the data
 * sessions.
 */
import path from 'node:path';
import type { UtilityRunner } from '#contracts/plugin-api/utility/protocol.ts';
import { systemClock as clock } from '#core/shared/lifecycle/clock.ts';
import { createPluginHttpFamily } from '../../../ipc/network/http-data-plane.ts';
import { registerPluginOriginGrantIpc } from '../../../ipc/network/origin-channels.ts';
import { registerPluginNetworkIpc } from '../../../ipc/network/register-network-ipc.ts';
import { registerScopedHttpIpc } from '../../../ipc/network/scoped-channels.ts';
import { createPluginExecComposition } from '../../../ipc/terminal/exec-composition.ts';
import { WHOLE_SCOPE_KEY } from '../../../plugin-host/permissions/consent/scopes.ts';
import { confirmPluginOriginGrant } from '../../../plugin-host/permissions/questions.ts';
import type { PluginFileActor } from '../../../plugin-host/resources/contract.ts';
import { createPluginTransferResources } from '../../../plugin-host/resources/transfer-resources.ts';
import type { PluginDataPlane } from '../../../plugin-host/runtime/broker/data-plane.ts';
import { HttpTransferTempJournal } from '../../../plugin-host/transfers/http/downloads/temporary-files.ts';
import { HTTP_TRANSFER_JOURNAL_FILENAME } from '../../../plugin-host/transfers/http/limits.ts';
import { PluginHttpTransfers } from '../../../plugin-host/transfers/http/downloads/transfers.ts';
import { createPluginHttpEffects, type PluginHttpCaller } from '../../../plugin-host/transfers/http/effects.ts';
import { ScopedHttpError } from '../../../plugin-host/transfers/http/errors.ts';
import { createPluginOriginGrantState } from '../../../plugin-host/transfers/http/origins/grants.ts';
import type { ManagedRuntimeHooks } from '../../../plugin-host/transfers/http/requests/requests.ts';
import type { HostFeature } from '../../feature.ts';
import type { PluginDataSessions } from '../compose-data-sessions.ts';
import type { NativeOperations } from '../compose-native-operations.ts';
import type { PluginResources } from '../compose-resources.ts';
import type { PluginSchedules } from '../compose-schedules.ts';
import type { PluginStorage } from '../compose-storage.ts';
import type { PluginHostServices } from '../feature.ts';

export interface PluginHttp extends HostFeature, ReturnType<typeof createPluginOriginGrantState> {
  /** Whoever runs the managed agent runtime sets them. */
  readonly managedRuntime: ManagedRuntimeHooks;
}

export interface PluginHttpNeighbours {
  readonly dataPlane: PluginDataPlane;
  readonly resources: PluginResources;
  readonly storage: PluginStorage;
  readonly dataSessions: PluginDataSessions;
  readonly schedules: PluginSchedules['schedules'];
  /** Both load with their first use. */
  readonly decoder: UtilityRunner;
  readonly nativeOperations: () => Promise<NativeOperations>;
}

/** Plugins' requests, streams and downloads, and the origins that people allow them. */
export function composeHttp(host: PluginHostServices, neighbours: PluginHttpNeighbours): PluginHttp {
  const { manager, plugins, principals, rooms, contexts, access, instances, windowOwnerId } = host;
  const { resources, storage, dataSessions, dataPlane, decoder, schedules } = neighbours;
  const { secrets, draftSessions } = storage;
  // Shared by the grant state and the data plane family. It names no single plugin, so these
  // failures are reported under `main:plugins`.
  const reportFailure = (error: unknown): void =>
    host.reportFailure({
      ownerId: 'main:plugins',
      operationId: 'plugin.http',
      code: 'plugin_http_failed',
      message: 'A step of the plugins’ network access failed',
      error,
    });
  const onDispatchedEffect = (pluginId: string): void => plugins.onDispatchedEffect(pluginId);
  // Until the hook is set, no URL counts as the managed agent runtime. This object goes to the
  // network registration and is also returned, so a hook must be set on it: a new object would not
  // reach the registration.
  const managedRuntime: ManagedRuntimeHooks = { isManagedAgentRuntimeUrl: () => false };
  const grants = createPluginOriginGrantState(host.userDataDirectory, manager, reportFailure, schedules);
  const manifest = (pluginId: string): unknown => manager.admittedManifest(pluginId);
  // For users that need an id in any case: a plugin without an installation is denied here. The
  // network registration below gets the nullable id instead and has to deal with null itself.
  const installationOf = (pluginId: string): string => {
    const installationId = plugins.installationIdOf(pluginId);
    if (installationId === null) throw principals.principalDenied();
    return installationId;
  };

  // The result is kept because the data plane family further down is built from it, so this
  // registration has to come first.
  const network = registerPluginNetworkIpc({
    channels: host.channels,
    principals,
    rooms,
    windowOwnerId,
    privateHttpFor: (pluginId) => manager.privateHttpTargets(pluginId),
    installationFor: (pluginId) => plugins.installationIdOf(pluginId),
    resources: resources.pluginResources,
    decoder,
    managedRuntime,
    onDispatchedEffect,
  });
  registerPluginOriginGrantIpc(
    host.channels,
    {
      ...grants,
      assertCapability: principals.assertCapability,
      confirmOriginGrant: confirmPluginOriginGrant(host.confirmations),
    },
    manifest,
  );

  const journal = new HttpTransferTempJournal(
    path.join(host.userDataDirectory, HTTP_TRANSFER_JOURNAL_FILENAME),
    instances,
  );
  const transfers = new PluginHttpTransfers({
    journal,
    directory: path.join(host.userDataDirectory, 'plugin-http-transfers'),
    leases: secrets.leases,
    // Slots are taken for an owner and a plugin together. The NUL between them keeps pairs apart:
    // without it, owner `a` with plugin `bc` and owner `ab` with plugin `c` would both give `abc`.
    takeSlot: ({ ownerId, pluginId }) => secrets.takeHttpSlot(`${ownerId}\0${pluginId}`),
    targets: resources.pluginTargets,
    resources: createPluginTransferResources(resources.pluginResources, installationOf),
  });
  // One set of effects serves the scoped IPC, the data plane family and the notebooks, so a change
  // to these ports reaches all three.
  const effects = createPluginHttpEffects({
    secrets,
    transfers,
    manifest,
    scoped: { clock, leases: secrets.leases, captured: secrets.captured, onDispatchedEffect },
    // A plugin without an executable runtime counts as `standard`.
    tier: (pluginId) => manager.executableRuntime(pluginId)?.admission.tier ?? 'standard',
    privateHttp: (pluginId) => manager.privateHttpTargets(pluginId),
    originGrantPartition: grants.originGrantPartition,
    // Listed when asked and not captured, so a grant that was added or withdrawn since composition
    // counts.
    granted: (pluginId, partition, scopeId) => grants.originGrants.list(pluginId, partition, scopeId),
    // A download's destination is asserted as a write in the name of the plugin, not of the host.
    authorizeWrite: (destination, pluginId) => access.assert(destination, 'write', pluginId),
  });
  // Bound, because it is handed over as a bare function and would otherwise lose `contexts` as its
  // receiver.
  const runFor = contexts.run.bind(contexts);
  registerScopedHttpIpc({ channels: host.channels, principals, rooms, windowOwnerId, runFor }, effects);
  // The members of `network` are spread first, so those named after them win wherever a name
  // occurs twice.
  dataPlane.join(
    createPluginHttpFamily({
      ...network,
      effects,
      transfers,
      captured: secrets.captured,
      draftSessions,
      principals,
      rooms,
      // A missing context and a null folder both become undefined.
      currentFolder: () => contexts.current()?.folder ?? undefined,
      async exec({ page, principal }, actor, command, args, cwd, options, requestId) {
        // Awaited inside the call, so that composing this feature does not load the native
        // operations. The exec composition is then made anew from their ports for each request.
        const { ports } = await neighbours.nativeOperations();
        const { exec } = createPluginExecComposition(ports);
        return await exec(page, command, args, cwd, options, principal, requestId, actor);
      },
      // Hands `close` to the consent registry under the installation's `http` capability, for the
      // whole scope, so that an open connection is tied to the consent it rests on.
      whileAllowed: (installationId, close) =>
        manager.consent.registerDerived({
          installationId,
          capability: 'http',
          scopeKey: WHOLE_SCOPE_KEY,
          resourceClass: 'connection',
          close,
        }),
      reportFailure,
    }),
  );

  // A notebook's calls have proved whose they are; what the person allows may have changed since.
  const callerOf = (actor: PluginFileActor): PluginHttpCaller => ({
    ownerId: actor.ownerId,
    pluginId: actor.pluginId,
    signal: actor.signal,
    assertCurrent: () => actor.assertCurrent(),
    assertCapability(capability) {
      // Returning means allowed. A refusal has to throw, since the caller gets no boolean back.
      if (manager.allows(actor.pluginId, capability)) return;
      throw new ScopedHttpError('plugin_principal_denied', `this package may not use ${capability}`);
    },
  });
  // The data sessions exist before this feature, so the link is made by filling in their hook. A
  // notebook that is bound before this line has run does not find these effects.
  dataSessions.hooks.bindNotebook = (actor, server) => effects.bindNotebook(actor, server, callerOf);

  // The arguments of `forget` set its reach: an owner alone on release, one plugin of an owner on
  // revoke, and no limit on shutdown.
  return {
    ...grants,
    managedRuntime,
    // Before the files and secrets that a download works with are forgotten.
    release: { containerSessions: ({ ownerId }) => transfers.forget(ownerId) },
    revoke: { containerSessions: ({ ownerId, pluginId }) => transfers.forget(ownerId, pluginId) },
    shutdown: { lifecycle: () => transfers.forget() },
  };
}
