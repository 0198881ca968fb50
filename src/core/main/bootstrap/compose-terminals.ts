import type { ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import type { FailureInput } from '#core/shared/diagnostics/diagnostic-event.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { FileAccess } from '../filesystem/access/file-access.ts';
import { registerTerminalChannels } from '../ipc/terminal/register-terminal-channels.ts';
import type { SettingsStore } from '../settings/settings-store.ts';
import { PtyBackendLifetime } from '../terminal/pty/backend-lifetime.ts';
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
  readonly reportFailure: (failure: FailureInput) => void;
  /** The script that holds one pseudo-terminal on Windows. */
  readonly ptyHelper: URL;
}

export interface TerminalComposition {
  /** Ends the terminals of one life of a page. */
  readonly releasePage: (page: Page) => Promise<void>;
  /** Ends every terminal. */
  readonly dispose: () => Promise<void>;
}

/** Waits for what may take longer than anyone wants it. */
async function unlessAborted(work: Promise<void>, signal: AbortSignal): Promise<void> {
  const aborted = Promise.withResolvers<void>();
  const abort = (): void => aborted.reject(signal.reason as Error);
  signal.throwIfAborted();
  signal.addEventListener('abort', abort);
  try {
    await Promise.race([work, aborted.promise]);
  } finally {
    signal.removeEventListener('abort', abort);
  }
}

/** The windows' terminals. */
export function composeTerminals(ports: TerminalCompositionPorts): TerminalComposition {
  const { channels, access, settings, person, homeDirectory, applicationVersion, reportFailure, ptyHelper } = ports;
  const { loginShellEnvironmentAdditions, pathWithUserToolDirectories } = person.user;
  const startPorts: PtyStartPorts = {
    environment: person.variables,
    applicationVersion,
    loginShellEnvironmentAdditions,
    pathWithUserToolDirectories,
    startIsolated: (program) =>
      new IsolatedNativePty(ptyHelperLaunch(program), { fork: () => forkPtyHelper(ptyHelper) }),
  };
  const lifetime = new PtyBackendLifetime(async (launch, control) => {
    // The person's shells read their start-up files themselves; other programs need what those say.
    if (launch.command !== undefined) await unlessAborted(person.loginShellAsked(), control.signal);
    return await createPty(launch, startPorts, control);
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
        if (outcome.status === 'fulfilled') continue;
        reportFailure({
          ownerId: 'main:application',
          operationId: 'terminal.dispose',
          code: 'terminal_outlived_application',
          message: 'A terminal did not end with the application',
          error: outcome.reason,
        });
      }
    },
  };
}
