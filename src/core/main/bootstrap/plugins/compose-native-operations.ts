/*
 * Wires up how plugins run native programs: one-off operations, long-lived processes and exec
 * jobs. A `shared` set of ports feeds both the runner and the channel handlers, so both work with
 * the same quota, environment and resource registry. Calls come in over the channels registered
 * here, are checked against the caller's principal and reach the runner, `processes` or `jobs`.
 * Behaviour that later features supply is read from `hooks` at the moment of the call. The
 * release, revoke and shutdown steps end whatever is still running, by window, by plugin or
 * altogether.
 */
import { createHash } from 'node:crypto';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import { admittedNativeCatalogues } from '#core/shared/plugin-api/native/catalogues.ts';
import { withResourceRefusals } from '../../ipc/plugins/resources/resource-calls.ts';
import { ExecJobs } from '../../ipc/terminal/exec-jobs.ts';
import { registerProcessIpc, registerTextStreamProducerIpc } from '../../ipc/terminal/native-channels.ts';
import type { NativeChannelPorts } from '../../ipc/terminal/native-contract.ts';
import { nativeRunnerJudges } from '../../ipc/terminal/native-runner-ports.ts';
import { resolveRootCwd } from '../../ipc/terminal/root-folder.ts';
import { type PluginToolRelinks, ToolRelinkError } from '../../plugin-host/relinks/tool-relinks.ts';
import type { PluginResourceRegistry } from '../../plugin-host/resources/registry.ts';
import { digestOf } from '../../plugin-host/resources/spool/writer.ts';
import { type NativeRunnerPorts, PluginNativeRunError } from '../../plugin-host/runtime/native/contract.ts';
import type { PluginExecPorts } from '../../plugin-host/runtime/native/exec.ts';
import { locateCommand } from '../../plugin-host/runtime/native/launch/locate.ts';
import { execEnvironment } from '../../plugin-host/runtime/native/launch/plan.ts';
import { runPtyProbe } from '../../plugin-host/runtime/native/launch/pty-probe.ts';
import { assertAgentSessionPermit } from '../../plugin-host/runtime/native/launch/session-admission.ts';
import { PluginNativeProcesses } from '../../plugin-host/runtime/native/processes.ts';
import { PluginNativeOperationRunner } from '../../plugin-host/runtime/native/runner.ts';
import type { HostFeature } from '../feature.ts';
import type { PluginProcessRights } from './compose-process-rights.ts';
import type { PluginResources } from './compose-resources.ts';
import type { PluginHostServices } from './feature.ts';

/** Agent sessions and sidecars prepare with `runner`; sessions keep their processes in `processes`. */
export interface NativeOperations extends HostFeature {
  readonly runner: PluginNativeOperationRunner;
  readonly processes: PluginNativeProcesses;
  readonly ports: NativeChannelPorts;
}

/**
 * Narrows the registry to what the runner needs. `seal` stores generated output as one resource:
 * it opens a ticket, appends the chunks in order and closes with a digest over the same bytes.
 */
function resourcePorts(registry: PluginResourceRegistry): NativeRunnerPorts['resources'] {
  return {
    read: (ownerId, ref, installationId) => registry.read(ownerId, ref, installationId),
    close: (ownerId, ref, installationId) => registry.close(ownerId, ref, installationId),
    async seal(ownerId, installationId, chunks, name) {
      // The full size is declared before anything is appended: chunks of 3 and 5 bytes open a
      // ticket for 8, and no chunks open one for 0.
      const ticket = registry.beginGenerated(
        ownerId,
        installationId,
        chunks.reduce((total, { length }) => total + length, 0),
      );
      const hash = createHash('sha256');
      try {
        // The index serves as the sequence number, starting at 0. Appending and hashing share the
        // loop, so the digest covers exactly the bytes appended, in the same order.
        for (const [sequence, chunk] of chunks.entries()) {
          registry.appendGenerated(ownerId, installationId, ticket, sequence, chunk);
          hash.update(chunk);
          // Yields to the event loop after each chunk, so a large output does not block the main
          // process until it is sealed.
          await nextTurn();
        }
        return registry.sealGenerated(ownerId, installationId, ticket, digestOf(hash), {
          mediaType: 'application/octet-stream',
          name,
        });
      } catch (error) {
        // A ticket that can't be sealed is given up before the error goes on, so no half-written
        // resource stays open under this owner.
        registry.abortGenerated(ownerId, installationId, ticket);
        throw error;
      }
    },
  };
}

/**
 * Picks the way to run a command: an ordinary child process, or a terminal probe when the call
 * carries `pty`.
 */
function processRunner(host: PluginHostServices): PluginExecPorts['runProcess'] {
  return async (command, args, { pty, ...options }) => {
    if (!pty) return await host.processes.executeProcess(command, args, options);
    // Loaded on demand, so the terminal code costs nothing until a call asks for a pty.
    const { startPlainPty } = await import('../start/plain-pty.ts');
    // The probe decides the terminal's size and passes it to the callback, which adds it to the
    // command and arguments.
    return await runPtyProbe((size) => startPlainPty(host, { command, args, ...size }, options), pty, options);
  };
}

/** Only an error's text reaches the plugin, so a run's failure begins with its code. */
function refuseLaunch(error: unknown): never {
  // A relink error is rewrapped to carry its code along; any other error passes through unchanged.
  throw error instanceof ToolRelinkError ? new PluginNativeRunError(error.code, error.message) : error;
}

export function composeNativeOperations(
  host: PluginHostServices,
  rights: PluginProcessRights,
  held: PluginResources,
  relinks: PluginToolRelinks,
): NativeOperations {
  const { manager, plugins, person, access, contexts, windowOwnerId: ownerOf } = host;
  const { pluginRoots: roots, pluginResources, pluginTextStreams: textStreams } = held;
  const { hooks, quota } = rights;
  const spawn = host.processes.spawnSupervisedProcess;
  const catalogues = admittedNativeCatalogues({ pluginHostComposition: manager.composition });
  // The search path and variables are read from the person's environment at each call, with the
  // user's tool directories worked into PATH. `derived` and `literal` are the caller's own
  // additions.
  const environment: NativeRunnerPorts['environment'] = (derived, literal) =>
    execEnvironment(
      person.user.pathWithUserToolDirectories(person.variables['PATH']),
      derived,
      literal,
      person.variables,
    );
  // Spread into both the runner and the channel ports below. The quota must be this one object:
  // with two, a plugin's runs through one path would not count against the other.
  const shared = {
    quota,
    environment,
    textStreams,
    developerEnvironment: (cwd: string) => plugins.developerEnvironment(cwd),
    manifestFor: (pluginId: string) => manager.admittedManifest(pluginId),
    nativeProfile: (pluginId: string, coordinate: string) => manager.resolveNativeProfile(pluginId, coordinate),
    processNetwork: catalogues.processNetwork,
    runProcess: processRunner(host),
    resources: resourcePorts(pluginResources),
  };
  const runner = new PluginNativeOperationRunner({
    ...shared,
    ...nativeRunnerJudges(shared),
    spawn,
    // A relinked tool wins; only when there is none is the command looked up in `env`.
    // `refuseLaunch` covers the relink lookup alone, so an error from `locateCommand` reaches the
    // caller as it was thrown.
    commandOf: async ({ pluginId, installationId }, tool, env) =>
      (await relinks.command(pluginId, installationId, tool).catch(refuseLaunch)) ??
      (await locateCommand(tool.command, env)),
    privateFiles: { materialize: (bytes, slotId) => hooks.privateFiles.materialize(bytes, slotId) },
    prepareSecret: rights.prepareSecret,
    resolveSecret: rights.resolveSecret,
    sessionAdmission: { assert: assertAgentSessionPermit },
    // A monotonic clock, so durations stay right when the system time is changed during a run.
    now: () => performance.now(),
  });
  const processes = new PluginNativeProcesses(spawn);
  const jobs = new ExecJobs((page) => host.rooms.resourcesFor(page));
  // A process's news come outside any call, and what a plugin may do depends on its window's project.
  const authorizing = (capability: string) => (page: Page, principal: PluginPrincipal) =>
    contexts.run(page, () => host.principals.assertCapability(page, principal, capability));
  // Returns the path that `access.assert` gives back, so callers should go on with the result and
  // not with the path they passed in.
  const assertReadablePath = (path: string, pluginId: string): string => access.assert(path, 'read', pluginId);
  const rootPorts = {
    ownerOf,
    authorizeFolder: assertReadablePath,
    roots: {
      pathOf: roots.pathOf.bind(roots),
      // `mode` comes after the spread, so a working directory is resolved for reading whatever the
      // plugin object holds.
      resolve: (ownerId: string, root: PluginRef, path: string, plugin: { pluginId: string; installationId: string }) =>
        roots.resolve(ownerId, root, path, { ...plugin, mode: 'read' }),
    },
  };
  const ports: NativeChannelPorts = {
    ...shared,
    runner,
    processes,
    jobs,
    ownerOf,
    assertReadablePath,
    authorizeExec: authorizing('exec'),
    authorizeService: authorizing('service'),
    resolveIssuedPrincipal: host.principals.resolveIssuedPrincipal,
    authorizeTerminalLaunch: plugins.authorizeTerminalLaunch,
    authorizeTerminalLocation: plugins.authorizeTerminalLocation,
    resolveExecLocation: plugins.resolveExecLocation,
    onDispatchedEffect: plugins.onDispatchedEffect,
    installationFor: plugins.installationIdOf,
    sealText: (ownerId, installationId, text) => pluginResources.sealText(ownerId, installationId, text),
    resolveRootCwd: (...place) => resolveRootCwd(rootPorts, ...place),
    attributeCommit: plugins.attributeGitCommit,
    // Looked up in `hooks` at each call. Passing `hooks.verifyLease` itself would fix the refusing
    // default in place, and a hook set later would never be used.
    verifyLease: (caller, lease) => hooks.verifyLease(caller, lease),
    openLeaseSession: (caller, lease) => hooks.openLeaseSession(caller, lease),
    terminalLaunches: rights.terminalLaunches,
    nativeOutput: {
      // Asked per plugin at the time of a run, as is the projector, which may be undefined as long
      // as no feature has set one.
      bundled: (pluginId) => manager.isBuiltin(pluginId),
      outputCatalogue: catalogues.output,
      projector: () => hooks.projector(),
    },
    homeDirectory: host.homeDirectory,
    // The person's environment with nothing derived and no literal values added.
    entityEnvironment: () => environment(undefined, {}),
    reportFailure: host.reportFailure,
  };
  registerProcessIpc(host.channels, ports);
  // Only the text stream channels go through the resource refusal wrapper; the process channels
  // above are registered on the plain ones.
  registerTextStreamProducerIpc(withResourceRefusals(host.channels), ports);

  return {
    runner,
    processes,
    ports,
    // Jobs belong to a page, while native processes are kept by owner id, so a closing window
    // needs both this step and the release below.
    releaseWindow: (page) => jobs.cancelAll((job) => job.page === page),
    release: { nativeProcesses: ({ ownerId }) => processes.forget(ownerId) },
    revoke: {
      // Narrower than a release: processes go by owner and installation, jobs by page and plugin.
      // Another plugin in the same window, or the same plugin in another window, keeps running.
      nativeProcesses: ({ page, pluginId, ownerId, installationId }) =>
        Promise.all([
          processes.forget(ownerId, installationId),
          jobs.cancelAll((job) => job.page === page && job.pluginId === pluginId),
        ]),
    },
    shutdown: { serviceProcesses: () => Promise.all([processes.forget(), jobs.cancelAll()]) },
  };
}
