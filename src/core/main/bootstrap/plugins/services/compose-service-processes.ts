/*
 * Starts, calls and stops the service processes of plugins, which are either commands or sidecars
 * declared in a manifest. One `ServiceProcessManager` holds them, and the channels resolve the
 * calling principal before they reach it. A declared sidecar first gets a launch lease, which
 * supplies its script and supervision. Calls from windows go through `call` and then through an
 * answer hook, whereas a feature that uses `call` directly owes that second step itself.
 */
import type { PluginNativeChildSlot } from '#contracts/plugin-api/native/children.ts';
import { admittedPluginSidecarById, isFramedPluginSidecar } from '#contracts/plugin-api/sidecars/declarations.ts';
import type { SidecarResponse } from '#contracts/plugin-api/sidecars/answers.ts';
import { pluginServiceProcessChannels as rows } from '#contracts/shared/channels/plugins/processes.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import { admittedNativeCatalogues } from '#core/shared/plugin-api/native/catalogues.ts';
import { assertNativeSidecarNetwork } from '#core/shared/plugin-api/native/target-admission.ts';
import { asBoundaryFailure } from '../../../ipc/terminal/native-channels.ts';
import { resolveNativeCaller } from '../../../ipc/terminal/native-caller.ts';
import type { LeasedPackage, PluginPackageLeases } from '../../../plugin-host/packages/leases/package-leases.ts';
import type { NativeOwner } from '../../../plugin-host/runtime/native/contract.ts';
import {
  callSidecar,
  type SidecarCall,
  type SidecarCallPorts,
} from '../../../plugin-host/runtime/sidecars/calls/bound-calls.ts';
import { PluginNativeChildAdmissions } from '../../../plugin-host/runtime/sidecars/children/admissions.ts';
import { PluginNativeChildGroup } from '../../../plugin-host/runtime/sidecars/children/group.ts';
import type { DeclaredSidecar } from '../../../plugin-host/runtime/sidecars/contract.ts';
import { ServiceProcessManager } from '../../../plugin-host/runtime/sidecars/manager.ts';
import type { HostFeature } from '../../feature.ts';
import { resolveSidecarPackage } from '../../plugin-ports.ts';
import type { NativeOperations } from '../compose-native-operations.ts';
import type { PluginProcessRights } from '../compose-process-rights.ts';
import type { PluginHostServices } from '../feature.ts';

/** Transfers, agent gateways and sessions take `services` from here. */
export interface ServiceProcesses extends HostFeature {
  readonly services: ServiceProcessManager;
  /** Throws for a principal that may start nothing in that window. Answers its plugin. */
  readonly resolveCaller: (page: Page, principal: PluginPrincipal) => string;
  /** One call of a sidecar, judged and filled. Its answer has yet to pass `hooks.passSidecarAnswer`. */
  readonly call: (page: Page, principal: PluginPrincipal, request: SidecarCall) => Promise<SidecarResponse>;
  /** Throws when a request that the host sends for a plugin names a machine that the sidecar may not reach. */
  readonly assertNetwork: (page: Page, processId: string, pluginId: string, body: string | undefined) => void;
}

/** Answers the script and the declaration of a sidecar that is about to start. */
function createSidecarDeclarer(host: PluginHostServices, { runner }: NativeOperations) {
  const { manager } = host;
  // Shared by all starts, because the limits on child instances have to count across groups. A new
  // set for each start would begin again at zero.
  const admissions = new PluginNativeChildAdmissions();

  async function childGroup(owner: NativeOwner, sidecarId: string, slots: readonly PluginNativeChildSlot[]) {
    // A child keeps the owner of its sidecar and takes its tool and operation from the slot: tool
    // `x` with operation `y` gives the owner plus `toolId: 'x'` and `operationId: 'y'`.
    const nameOf = ({ tool, operation }: PluginNativeChildSlot) => ({ ...owner, toolId: tool, operationId: operation });
    // All commands are found before the group exists, so a single slot that fails rejects the
    // start of the sidecar.
    const commands = await Promise.all(slots.map((slot) => runner.childCommand(nameOf(slot))));
    return new PluginNativeChildGroup(slots, {
      spawn: host.processes.spawnSupervisedProcess,
      // `commands` has the order of `slots`, so the third slot gets `commands[2]`. The index is
      // found by identity: the group must pass back the very slot objects it was given, as a copy
      // would give -1 and no command.
      prepare: (slot) => runner.prepareChild(nameOf(slot), commands[slots.indexOf(slot)]),
      // Instances are counted by installation, sidecar and slot. Installation `i`, sidecar `s` and
      // slot `c` count under `i/s/c`, whichever process of that sidecar asks.
      admit: ({ id, maxInstances }) => admissions.reserve(`${owner.installationId}/${sidecarId}/${id}`, maxInstances),
      report: (message) =>
        host.reportFailure({
          ownerId: `main:plugins:${owner.pluginId}`,
          operationId: 'service.sidecar.native_child',
          code: 'native_child_failed',
          message,
          error: new Error(message),
        }),
    });
  }

  return async (owner: NativeOwner, sidecarId: string): Promise<[script: string, declared: DeclaredSidecar]> => {
    // Script path, digest and supervision are all taken from this one lease, so that they describe
    // the same package.
    const lease = await manager.prepareSidecarLaunch(owner.pluginId, sidecarId);
    const sidecar = admittedPluginSidecarById(manager.admittedManifest(owner.pluginId), sidecarId);
    // For a sidecar `db` this asks for the profile `service.start.db`. If it does not resolve, no
    // profile is pinned.
    const own = manager.resolveNativeProfile(owner.pluginId, `service.start.${sidecarId}`);
    // Supervision is spread first, so the members after it win. The two conditional spreads leave
    // out their key altogether when there is no profile or no child to declare.
    const declared: DeclaredSidecar = {
      ...manager.sidecarSupervision(lease),
      sidecarId,
      framed: isFramedPluginSidecar(sidecar ?? {}),
      launchDigest: lease.digest,
      classification: sidecar?.classification,
      // A profile that was declared for this very sidecar is the one that the person has read.
      ...(own.ok && { pinnedProfile: own }),
      ...(sidecar?.nativeChildren && { nativeChildren: await childGroup(owner, sidecarId, sidecar.nativeChildren) }),
    };
    return [lease.scriptPath, declared];
  };
}

export function composeServiceProcesses(
  host: PluginHostServices,
  rights: PluginProcessRights,
  native: NativeOperations,
  leases: PluginPackageLeases,
): ServiceProcesses {
  const { channels, manager, plugins, windowOwnerId } = host;
  const { resolveIssuedPrincipal } = host.principals;
  const { hooks } = rights;
  // Read once, and used both for sidecar calls and by `assertNetwork`, so that both judge by the
  // same catalogue.
  const { sidecarNetwork } = admittedNativeCatalogues({ pluginHostComposition: manager.composition });
  const services = new ServiceProcessManager({
    spawn: host.processes.spawnSupervisedProcess,
    environment: host.person.variables,
    homeDirectory: host.homeDirectory,
    productPolicy: manager.composition.policy,
    nativeProfile: (pluginId, operationId) => manager.resolveNativeProfile(pluginId, operationId),
    locate: rights.locate,
    // A secret has to be prepared before it can be resolved. If preparing gives false, the answer
    // is null and nothing is looked up.
    resolveSecret: async (pluginId, key, scope) =>
      (await rights.prepareSecret(pluginId, key)) ? rights.resolveSecret(pluginId, key, scope) : null,
    // The reservation names the owner of the window and the installation of the plugin, not the
    // bare plugin id.
    reserveProcess: (page, pluginId) =>
      rights.quota.reserve(windowOwnerId(page), manager.installationIdentity(pluginId)),
    listeners: rights.listeners,
    registerDerivedListener: (pluginId, close) => manager.registerDerivedListener(pluginId, close),
    watchWindowEnd: (page, onEnd) => page.on('destroyed', onEnd),
    nativeSidecarLauncher: plugins.nativeSidecarLauncher,
    reportFailure: host.reportFailure,
  });
  const declare = createSidecarDeclarer(host, native);
  // Callers are resolved as for native commands, but with `authorizeService` in the place of
  // `authorizeExec`, so that the right to run services decides.
  const callerPorts = { ...native.ports, authorizeExec: native.ports.authorizeService };
  const callerOf = (page: Page, principal: PluginPrincipal) => ({
    page,
    ...resolveNativeCaller(page, principal, callerPorts),
  });

  function call(page: Page, principal: PluginPrincipal, request: SidecarCall) {
    const caller = callerOf(page, principal);
    const { pluginId, ownerId, installationId } = caller;
    // Read once, so the test for its presence and the later use see the same hook even if it is
    // replaced in between.
    const { resolveEndpoint } = hooks;
    const ports: SidecarCallPorts = {
      services,
      manifest: manager.admittedManifest(pluginId),
      networkCatalogue: sidecarNetwork,
      resolvePackage: (lease, binding) =>
        resolveSidecarPackage(host, page, pluginId, lease, binding, request.id) as LeasedPackage,
      async resolveBinding(binding) {
        // A binding without a `resource` member is a secret, which the hook resolves for this
        // caller.
        if (!('resource' in binding)) return await hooks.resolveSidecarSecret(caller, binding);
        const bytes = await native.ports.resources.read(ownerId, binding.resource, installationId);
        // `fatal` makes bytes that are not valid UTF-8 throw. Without it they would become
        // replacement characters, and the sidecar would get altered text. A leading byte order
        // mark is dropped.
        return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
      },
      resolveEndpoint: resolveEndpoint && ((handle) => resolveEndpoint(principal, ownerId, handle)),
      onDispatchedEffect: () => plugins.onDispatchedEffect(pluginId),
    };
    return callSidecar(ports, caller, request);
  }

  async function answered(page: Page, principal: PluginPrincipal, request: SidecarCall): Promise<SidecarResponse> {
    const response = await call(page, principal, request);
    // Resolved again after the wait, since the principal may have lost its rights while the
    // sidecar worked. It then throws, and the window gets no answer.
    const { pluginId } = callerOf(page, principal);
    const { id: processId } = request;
    // The hook has the last word on what the window receives. It gets the body of the request too,
    // so that it can judge the response against what was asked.
    return hooks.passSidecarAnswer({ page, pluginId, processId, requestBody: request.request.body, response });
  }

  channels.handle(rows.serviceStart, async ({ page }, command, args, options, principal) => {
    const caller = callerOf(page, principal);
    const sidecarId = options?.sidecar;
    // Exactly one of the two must be given. A command `x` without a sidecar passes, and so does an
    // empty command with sidecar `db`. Both together throw, and so does neither.
    if ((command === '') !== (sidecarId !== undefined))
      throw new TypeError('A service has a command, or is a declared sidecar');
    // A plain command gives an array of one, so `declared` stays undefined. The steps below take
    // that as the mark of an ordinary command.
    const [program, declared] = sidecarId === undefined ? [command] : await declare(caller, sidecarId);
    // Without a folder there is nothing to assert. Otherwise the launch uses what `access.assert`
    // returns and not the path that the window sent.
    const cwd = options?.cwd && host.access.assert(options.cwd, 'read', caller.pluginId);
    // The asserted folder and `runAsNode` come after the options and so override them. The program
    // of a declared sidecar is a script, which needs Node to run it.
    const launch = { ...options, ...(cwd && { cwd }), ...(declared && { runAsNode: true }) };
    // Just a failure of `start` is converted here. What the steps above throw goes out as it is.
    return await services.start(caller, program, args, launch, declared).catch(asBoundaryFailure);
  });
  // Stopping and cancelling resolve the issued principal and leave out `callerOf`, which throws
  // for a principal that may start nothing. Ending work thus does not hang on the right to begin
  // it.
  channels.handle(rows.serviceStop, ({ page }, id, principal) =>
    services.stop(page, id, resolveIssuedPrincipal(page, principal)),
  );
  channels.handle(rows.serviceSidecarReady, ({ page }, id, principal) =>
    services.sidecarReady(page, id, callerOf(page, principal).pluginId),
  );
  // The three calls differ in their lanes alone: none here, package roots in the bound call, and
  // whatever lanes the window sends in the secret call.
  channels.handle(rows.serviceSidecarCall, ({ page }, id, path, request, requestId, principal) =>
    answered(page, principal, { id, path, request, requestId, lanes: {} }),
  );
  channels.handle(rows.serviceSidecarBoundCall, ({ page }, id, path, request, requestId, packageRoots, principal) =>
    answered(page, principal, { id, path, request, requestId, lanes: { packageRoots } }),
  );
  channels.handle(rows.serviceSidecarSecretCall, ({ page }, id, path, request, requestId, lanes, principal) =>
    answered(page, principal, { id, path, request, requestId, lanes }),
  );
  channels.handle(rows.serviceSidecarCancel, ({ page }, id, requestId, principal) =>
    services.sidecarCancel(page, id, resolveIssuedPrincipal(page, principal), requestId),
  );

  return {
    services,
    call,
    resolveCaller: (page, principal) => callerOf(page, principal).pluginId,
    assertNetwork(page, processId, pluginId, body) {
      // A process that this page and plugin do not own gives no record, so the check then runs
      // with a null sidecar id and no profile.
      const { declared, profile } = services.owned(page, processId, pluginId) ?? {};
      assertNativeSidecarNetwork(pluginId, declared?.sidecarId ?? null, profile, body, sidecarNetwork);
    },
    provides: {
      // The process id is the key of the package's user, and draining that user means stopping the
      // process, so the package is not given up under a running sidecar.
      recordPackageUser: (leased, { processId }) =>
        leases.addUser((leased as LeasedPackage).packageId, {
          key: processId,
          drain: () => services.stopService(processId),
        }),
    },
    // Processes end at three widths: those of a window, those of one plugin in a window, and at
    // shutdown all of them, with the reason passed on.
    releaseWindow: (page) => services.disposeWindow(page),
    revoke: { serviceProcesses: ({ page, pluginId }) => services.stopPlugin(page, pluginId) },
    shutdown: { serviceProcesses: (reason) => services.disposeAll(reason) },
  };
}
