import type { ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { FileAccess } from '../filesystem/access/file-access.ts';
import { registerTerminalChannels } from '../ipc/terminal/register-terminal-channels.ts';
import type { SettingsStore } from '../settings/settings-store.ts';
import { PtyBackendLifetime } from '../terminal/pty/backend-lifetime.ts';
import type { BackgroundFailure } from '../terminal/pty/contract.ts';
import { createPty, type PtyStartPorts } from '../terminal/pty/create-pty.ts';
import { forkPtyHelper, ptyHelperLaunch } from '../terminal/pty/fork-pty-helper.ts';
import { IsolatedNativePty } from '../terminal/pty/isolated-native-pty.ts';
import { PtyManager } from '../terminal/pty/pty-manager.ts';
import type { PersonEnvironment } from './person-environment.ts';

export interface TerminalCompositionPorts {
  readonly channels: ChannelRegistrar;
  readonly access: FileAccess;
  readonly settings: SettingsStore;
  readonly person: PersonEnvironment;
  readonly homeDirectory: string;
  readonly applicationVersion: string;
  /** The script that holds one pseudo-terminal on Windows. */
  readonly ptyHelper: URL;
}

export interface TerminalComposition {
  /** Ends the terminals of one life of a page. */
  readonly releasePage: (page: Page) => Promise<void>;
  /** Ends every terminal. */
  readonly dispose: () => Promise<void>;
}

function reportFailure({ ownerId, operationId, code, message, error }: BackgroundFailure): void {
  console.error(`[pty] ${message} (${code}, ${operationId}, ${ownerId}):`, error);
}

/** The windows' terminals. */
export function composeTerminals(ports: TerminalCompositionPorts): TerminalComposition {
  const { channels, access, settings, person, homeDirectory, applicationVersion, ptyHelper } = ports;
  const { loginShellEnvironmentAdditions, pathWithUserToolDirectories } = person.user;
  const startPorts: PtyStartPorts = {
    environment: person.variables,
    applicationVersion,
    loginShellEnvironmentAdditions,
    pathWithUserToolDirectories,
    startIsolated: (program) =>
      new IsolatedNativePty(ptyHelperLaunch(program), { fork: () => forkPtyHelper(ptyHelper) }),
  };
  const lifetime = new PtyBackendLifetime(async (launch, accept) => {
    // The person's shells read their start-up files themselves; other programs need what those say.
    if (launch.command !== undefined) await person.loginShellAsked();
    return await createPty(launch, startPorts, accept);
  });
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
    releasePage: (page) => manager.disposeWindow(page),
    async dispose() {
      const outcomes = await Promise.allSettled([manager.disposeAll('application-quit'), lifetime.dispose()]);
      for (const outcome of outcomes) {
        if (outcome.status === 'rejected') console.error('[pty] a terminal outlives the application:', outcome.reason);
      }
    },
  };
}
