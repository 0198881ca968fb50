import type { ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { FileAccess } from '../filesystem/access/file-access.ts';
import { registerTerminalChannels } from '../ipc/terminal/register-terminal-channels.ts';
import type { Environment } from '../platform/process/environment.ts';
import { probeLoginShellEnvironment } from '../platform/process/login-shell.ts';
import { UserEnvironment } from '../platform/process/search-path.ts';
import type { SettingsStore } from '../settings/settings-store.ts';
import { PtyBackendLifetime } from '../terminal/pty/backend-lifetime.ts';
import type { BackgroundFailure } from '../terminal/pty/contract.ts';
import { createPty, type PtyStartPorts } from '../terminal/pty/create-pty.ts';
import { forkPtyHelper, ptyHelperLaunch } from '../terminal/pty/fork-pty-helper.ts';
import { IsolatedNativePty } from '../terminal/pty/isolated-native-pty.ts';
import { PtyManager } from '../terminal/pty/pty-manager.ts';
import { personEnvironment } from './person-environment.ts';

export interface TerminalCompositionPorts {
  readonly channels: ChannelRegistrar;
  readonly access: FileAccess;
  readonly settings: SettingsStore;
  readonly environment: Environment;
  readonly homeDirectory: string;
  readonly applicationVersion: string;
  /** The script that holds one pseudo-terminal on Windows. */
  readonly ptyHelper: URL;
}

export interface TerminalComposition {
  /** Where the person's tools are found. */
  readonly userEnvironment: UserEnvironment;
  /** Asks the person's login shell for its variables, once; call it when the first window is open. */
  readonly askLoginShell: () => Promise<void>;
  /** Ends the terminals of one life of a page. */
  readonly releasePage: (page: Page) => Promise<void>;
  /** Ends every terminal. */
  readonly dispose: () => Promise<void>;
}

function reportFailure({ ownerId, operationId, code, message, error }: BackgroundFailure): void {
  console.error(`[pty] ${message} (${code}, ${operationId}, ${ownerId}):`, error);
}

/** The windows' terminals, and the environment that the person's programs get. */
export function composeTerminals(ports: TerminalCompositionPorts): TerminalComposition {
  const { channels, access, settings, homeDirectory, applicationVersion, ptyHelper } = ports;
  const environment = personEnvironment(ports.environment);
  const userEnvironment = new UserEnvironment({ environment, homeDirectory });
  const { loginShellEnvironmentAdditions, pathWithUserToolDirectories } = userEnvironment;
  const startPorts: PtyStartPorts = {
    environment,
    applicationVersion,
    loginShellEnvironmentAdditions,
    pathWithUserToolDirectories,
    startIsolated: (program) =>
      new IsolatedNativePty(ptyHelperLaunch(program), { fork: () => forkPtyHelper(ptyHelper) }),
  };
  const lifetime = new PtyBackendLifetime((launch, accept) => createPty(launch, startPorts, accept));
  const manager = new PtyManager({ start: lifetime.start, reportFailure });
  registerTerminalChannels(channels, {
    manager,
    reportFailure,
    settings: () => settings.get(),
    authorizeFolder: (folder) => access.assert(folder, 'read'),
    defaultFolder: () => settings.activeWorkspace ?? homeDirectory,
    redeemLaunch: () => null,
  });
  return {
    userEnvironment,
    askLoginShell: async () =>
      userEnvironment.storeLoginShellEnvironment(await probeLoginShellEnvironment({ environment })),
    releasePage: (page) => manager.disposeWindow(page),
    async dispose() {
      const outcomes = await Promise.allSettled([manager.disposeAll('application-quit'), lifetime.dispose()]);
      for (const outcome of outcomes) {
        if (outcome.status === 'rejected') console.error('[pty] a terminal outlives the application:', outcome.reason);
      }
    },
  };
}
