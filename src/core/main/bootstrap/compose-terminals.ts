/*
 * Builds the terminal manager and the ports through which it starts shells, controls them and
 * finds their location, then registers the terminal channels on it. A start passes through the
 * backend lifetime, which may first wait for the login shell's variables and then creates the pty.
 * Other features reach the manager through the hooks for released windows, revoked plugins and
 * exec locations. Shutdown ends terminals and backends in separate steps.
 */
import { fileURLToPath } from 'node:url';
import { registerTerminalChannels } from '../ipc/terminal/register-terminal-channels.ts';
import { ShellControl, type ShellControlPorts } from '../terminal/control/shell-control.ts';
import {
  defaultWindowsTerminalControlBrokerPath,
  WindowsTerminalControlBroker,
  windowsTerminalControlBrokerHolder,
} from '../terminal/control/windows/control-broker.ts';
import { terminalRuntimeDirectory } from '../terminal/integration/private-directory.ts';
import { shellIntegrationResourcesPath, verifiedShellIntegrationRoot } from '../terminal/integration/verification.ts';
import { createTerminalRemoteTextReader } from '../terminal/locations/remote-text.ts';
import { TerminalLocations } from '../terminal/locations/terminal-locations.ts';
import { PtyBackendLifetime } from '../terminal/pty/backend-lifetime.ts';
import { createPty, type PtyStartPorts } from '../terminal/pty/create-pty.ts';
import { startIsolatedPty } from '../terminal/pty/fork-pty-helper.ts';
import { PtyManager } from '../terminal/pty/pty-manager.ts';
import type { DeveloperWorkflowFeature } from './developer/compose-developer-workflow.ts';
import type { HostFeature, HostServices } from './feature.ts';

/** Waits for what may take longer than anyone wants it. */
async function unlessAborted(work: Promise<void>, signal: AbortSignal): Promise<void> {
  // A promise that can only reject. Racing it against the work ends the wait on abort, but the
  // work itself goes on.
  const aborted = Promise.withResolvers<void>();
  const abort = (): void => aborted.reject(signal.reason as Error);
  // A signal that has already aborted fires no further event, so the listener alone would miss it.
  signal.throwIfAborted();
  signal.addEventListener('abort', abort);
  try {
    await Promise.race([work, aborted.promise]);
  } finally {
    // The signal can outlive this wait; without the removal, each finished wait would leave a
    // listener on it.
    signal.removeEventListener('abort', abort);
  }
}

/** The windows' terminals. */
export function composeTerminals(
  host: HostServices,
  workflow: Pick<DeveloperWorkflowFeature, 'terminalEnvironment'>,
): HostFeature {
  const { channels, access, settings, person, homeDirectory, plugins, reportFailure } = host;
  const { loginShellEnvironmentAdditions, pathWithUserToolDirectories } = person.user;
  const startPorts: PtyStartPorts = {
    environment: person.variables,
    applicationVersion: host.shell.info.version,
    loginShellEnvironmentAdditions,
    pathWithUserToolDirectories,
    startIsolated: (program) => startIsolatedPty(host.worker('pty-helper'), program),
  };
  // A launch without a command is a shell and starts at once. One with a command waits for the
  // login shell's answer, and an abort during the wait rejects before any pty is created.
  const lifetime = new PtyBackendLifetime(async (launch, control) => {
    // The person's shells read their start-up files themselves; other programs need what those say.
    if (launch.command !== undefined) await unlessAborted(person.loginShellAsked(), control.signal);
    return await createPty(launch, startPorts, control);
  });
  const places = { packaged: host.shell.info.packaged, built: host.built, applicationRoot: host.shell.getPath('app') };
  // Takes a function, so that the holder decides whether and when a broker is made. The platform
  // is passed in for that choice.
  const windowsControl = windowsTerminalControlBrokerHolder(
    process.platform,
    () => new WindowsTerminalControlBroker(defaultWindowsTerminalControlBrokerPath(places)),
  );
  const controlPorts: ShellControlPorts = {
    verifiedRoot: () => verifiedShellIntegrationRoot(shellIntegrationResourcesPath(host.built)),
    runtimeDirectory: terminalRuntimeDirectory(person.variables),
    bridge: fileURLToPath(host.worker('terminal-bridge')),
    environment: person.variables,
    // Undefined where the holder has no broker.
    windowsTransport: () => windowsControl.broker()?.transportFactory(),
  };
  // Asks the plugins at each use, not once at composition, and serves both the manager and the
  // remote text reader.
  const terminalLocations = () => plugins.terminalLocations();
  const manager = new PtyManager({
    start: lifetime.start,
    reportFailure,
    locations: new TerminalLocations(terminalLocations),
    createControl: (terminal) => new ShellControl(terminal, controlPorts),
  });
  manager.onPluginEffect = (pluginId) => plugins.onDispatchedEffect(pluginId);
  registerTerminalChannels(channels, {
    manager,
    reportFailure,
    settings: () => settings.get(),
    // The two checks differ in how they fail: assert is asked on behalf of a plugin and refuses by
    // throwing, while allows answers yes or no.
    authorizeFolder: (folder, pluginId) => access.assert(folder, 'read', pluginId),
    mayRead: (file) => access.allows(file, 'read'),
    // The home directory stands in only when no workspace is active.
    defaultFolder: () => settings.activeWorkspace ?? homeDirectory,
    redeemLaunch: (request) => host.terminalLaunches.redeemLaunch(request),
    developerEnvironment: workflow.terminalEnvironment,
    plugins,
    ownerOf: host.windowOwnerId,
    remoteText: createTerminalRemoteTextReader({
      terminalLocations,
      ownExec(page, pluginId) {
        // Registers the run under the page's resources together with its plugin, so that it can be
        // aborted from there. For a page already disposed, the signal is aborted from the start
        // and nothing is registered, as no later disposal would clear it. Calling release is
        // harmless in both cases, since deleting an absent key does nothing.
        const { execJobs, disposed } = host.rooms.resourcesFor(page);
        const controller = new AbortController();
        if (disposed) controller.abort();
        else execJobs.set(controller, { pluginId });
        return { signal: controller.signal, release: () => void execJobs.delete(controller) };
      },
      runProcess: host.processes.executeProcess,
      // Computed at each call from the person's current PATH, with the user's tool directories
      // added.
      execPath: () => pathWithUserToolDirectories(person.variables['PATH']),
      environment: person.variables,
    }),
  });
  return {
    // Three scopes of ending terminals: here those of one window, under revoke those of one plugin
    // in a page, and at shutdown all of them.
    releaseWindow: (page) => manager.disposeWindow(page),
    revoke: { terminals: ({ page, pluginId }) => manager.killPlugin(page, pluginId) },
    provides: {
      resolveExecLocation: (page, location) => manager.resolveExecLocation(page, location),
      terminalPrograms: (page, pluginId) => manager.programsOf(page, pluginId),
    },
    shutdown: {
      // The broker goes last, because terminals may need it while they close. With finally it is
      // disposed of even if closing them fails.
      terminals: (reason) => manager.disposeAll(reason).finally(() => windowsControl.dispose()),
      terminalBackends: () => lifetime.dispose(),
    },
  };
}
