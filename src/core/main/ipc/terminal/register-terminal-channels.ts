import type { ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import { terminalChannels } from '#contracts/shared/channels/terminal.ts';
import type { FailureInput } from '#core/shared/diagnostics/diagnostic-event.ts';
import { admitPtyLaunch } from '../../terminal/pty/launch-admission.ts';
import type { PtyManager } from '../../terminal/pty/pty-manager.ts';
import { assertFolderExists, effectiveHistoryMode, type LaunchPorts, readyLaunch } from './terminal-launch.ts';

export interface TerminalChannelPorts extends LaunchPorts {
  readonly manager: PtyManager;
  readonly reportFailure: (failure: FailureInput) => void;
}

/** Serves the windows' terminals. Call `disposeWindow` of the manager when a page's life ends. */
export function registerTerminalChannels(channels: ChannelRegistrar, ports: TerminalChannelPorts): void {
  const { manager } = ports;

  channels.handle(terminalChannels.ptyCreate, async (call, options) => {
    const { page } = call;
    const { launch, prepared } = readyLaunch(page, options, ports);
    const created = await admitPtyLaunch({
      ...prepared,
      assertCurrent() {
        call.assertCurrent();
        if (options.cwd !== undefined) ports.authorizeFolder(options.cwd);
      },
      async create(join) {
        await assertFolderExists(launch.cwd);
        call.assertCurrent();
        return await manager.create(page, launch, join);
      },
      stop: (id) => manager.kill(page, id),
      reportCleanupFailure: (error) =>
        ports.reportFailure({
          ownerId: `main:pty-launch:${page.id}`,
          operationId: 'terminal.creation.cleanup',
          code: 'pty_launch_cleanup_failed',
          message: 'Terminal launch cleanup could not be confirmed',
          error,
        }),
    });
    const { fallback, shell, windowsPty } = created.backend;
    return {
      id: created.id,
      fallback,
      shell,
      shellIntegration: false,
      ...(windowsPty && { windowsPty }),
      historyMode: effectiveHistoryMode(options.historyMode, ports.settings().terminalHistoryMode),
    };
  });

  channels.on(terminalChannels.ptyAttach, ({ page }, id) => manager.attach(page, id));
  channels.on(terminalChannels.ptyWrite, ({ page }, id, data) => manager.session(page, id)?.input.write(data));
  channels.on(terminalChannels.ptyWriteBytes, ({ page }, id, data) =>
    manager.session(page, id)?.input.writeBytes(data),
  );
  channels.on(terminalChannels.ptyResize, ({ page }, id, cols, rows) =>
    manager.session(page, id)?.backend.pty.resize(cols, rows),
  );
  channels.on(terminalChannels.ptyAck, ({ page }, id, chars) => manager.session(page, id)?.output.acknowledge(chars));
  channels.handle(terminalChannels.ptyIsBusy, async ({ page }, id) => {
    const session = manager.session(page, id);
    return session !== undefined && ((await session.backend.pty.isBusy?.()) ?? true);
  });
  channels.handle(terminalChannels.ptyResolveLink, () => null);
  channels.on(terminalChannels.ptyKill, ({ page }, id) => manager.kill(page, id));
}
