/*
 * Answers the terminal channels of a page on top of the `PtyManager`, which holds the sessions.
 * Creation goes from `readyLaunch` through `admitPtyLaunch` to `manager.create`, and rights are
 * checked again along the way, since they can be lost during a wait. Calls for an existing
 * terminal look it up through `own`, which compares page and principal. A terminal that isn't the
 * caller's is treated as if it didn't exist: the call does nothing, or answers false or null.
 * Attaching is looser for a terminal that is gone or stopping.
 */
import type { ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import type { PluginPrincipal } from '#contracts/shared/channels/principal.ts';
import { type CreatedPty, terminalChannels } from '#contracts/shared/channels/terminal.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import type { FailureInput } from '#core/shared/diagnostics/diagnostic-event.ts';
import { admitPtyLaunch } from '../../terminal/pty/launch-admission.ts';
import type { PtyManager } from '../../terminal/pty/pty-manager.ts';
import type { PtySession } from '../../terminal/pty/pty-session.ts';
import { assertFolderExists, effectiveHistoryMode, type LaunchPorts, readyLaunch } from './terminal-launch.ts';
import { resolveTerminalLink, type TerminalLinkPorts } from './terminal-links.ts';

export interface TerminalChannelPorts extends LaunchPorts, Omit<TerminalLinkPorts, 'broker'> {
  readonly manager: PtyManager;
  readonly reportFailure: (failure: FailureInput) => void;
}

/** Serves the windows' terminals. Call `disposeWindow` of the manager when a page's life ends. */
export function registerTerminalChannels(channels: ChannelRegistrar, ports: TerminalChannelPorts): void {
  const { manager, plugins } = ports;

  channels.handle(terminalChannels.ptyCreate, async (call, options) => {
    const { page } = call;
    const { launch, prepared, pluginId, assertLaunchCurrent } = await readyLaunch(page, options, ports);
    const { terminalHistoryMode, terminalShellIntegration, terminalControlProtocol } = ports.settings();
    const historyMode = effectiveHistoryMode(options.historyMode, terminalHistoryMode);
    // Two things can lapse during the waits: the call itself, and the grounds on which
    // `readyLaunch` let the launch pass.
    const assertCurrent = (): void => {
      call.assertCurrent();
      assertLaunchCurrent();
    };
    // `prepared` may be undefined, and spreading that adds nothing. `assertCurrent` stands after
    // it and therefore wins over a member of the same name.
    const session = await admitPtyLaunch({
      ...prepared,
      assertCurrent,
      async create(processJoin) {
        await assertFolderExists(launch.cwd);
        // The folder check waits, so the rights are asked for again right before the process is
        // created.
        assertCurrent();
        // `control` is given only while shell integration isn't off and the protocol is switched
        // on.
        return await manager.create(page, launch, {
          processJoin,
          pluginId,
          observer: prepared?.observer,
          isPrepared: options.launch !== undefined,
          remote: options.remote,
          control: terminalShellIntegration !== 'off' && terminalControlProtocol ? { historyMode } : undefined,
        });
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
    // The page gets the history mode in force, which may keep less than it asked for.
    return { ...projectCreatedPty(session), historyMode };
  });

  /** The live terminal of that id, if the page has it under that plugin, or under none. */
  function own(page: Page, id: string, principal: PluginPrincipal | undefined): PtySession | undefined {
    const session = manager.session(page, id);
    // A missing session has no `pluginId` either, and this then returns that same undefined.
    if (principal === undefined) return session?.pluginId === undefined ? session : undefined;
    try {
      // Rights are asked for at each call, so a plugin that lost them can't reach its live
      // terminals any more. The refusal becomes undefined instead of an error.
      return session?.pluginId === plugins.authorizeTerminalLaunch(page, principal) ? session : undefined;
    } catch {
      return undefined;
    }
  }

  function inputOf(page: Page, id: string, principal: PluginPrincipal | undefined): PtySession['input'] | undefined {
    const session = own(page, id, principal);
    // Reported before the input is handed out, and only for a plugin's terminal.
    if (session?.pluginId !== undefined) manager.onPluginEffect(session.pluginId);
    return session?.input;
  }

  // A missing or stopping session passes without `own`, because neither undefined nor true equals
  // false. Only a live one, whose `stopping` is false, needs the right principal.
  channels.on(terminalChannels.ptyAttach, ({ page }, id, principal) => {
    // The window must hear of the end also when that came with the end of the plugin's rights.
    if (manager.session(page, id)?.stopping !== false || own(page, id, principal)) manager.attach(page, id);
  });
  channels.on(terminalChannels.ptyWrite, ({ page }, id, data, principal) => inputOf(page, id, principal)?.write(data));
  channels.on(terminalChannels.ptyWriteBytes, ({ page }, id, data, principal) =>
    inputOf(page, id, principal)?.writeBytes(data),
  );
  channels.on(terminalChannels.ptyResize, ({ page }, id, cols, rows, principal) =>
    own(page, id, principal)?.backend.pty.resize(cols, rows),
  );
  channels.on(terminalChannels.ptyAck, ({ page }, id, chars, principal) =>
    own(page, id, principal)?.output.acknowledge(chars),
  );
  channels.handle(terminalChannels.ptyIsBusy, async ({ page }, id, principal) => {
    // An unknown terminal counts as idle. A backend without `isBusy` counts as busy, through the
    // `?? true`.
    const session = own(page, id, principal);
    // Where the system can't tell, the person is asked. A failure would keep the tab open, and the window.
    return session !== undefined && ((await session.backend.pty.isBusy?.().catch(() => true)) ?? true);
  });
  channels.handle(terminalChannels.ptyResolveLink, async ({ page }, id, candidate, effect, principal) => {
    const session = own(page, id, principal);
    const links = { ...ports, broker: manager.locations.broker };
    return session ? await resolveTerminalLink(links, page, session, candidate, effect) : null;
  });
  channels.on(terminalChannels.ptyKill, ({ page }, id, principal) => {
    if (own(page, id, principal)) manager.kill(page, id);
  });
}

function projectCreatedPty({ id, backend, control, startLocation }: PtySession): Omit<CreatedPty, 'historyMode'> {
  // `controlGeneration` and `windowsPty` are left out of the answer when there is nothing to tell,
  // not sent as undefined.
  const { fallback, shell, windowsPty } = backend;
  return {
    id,
    fallback,
    shell,
    shellIntegration: control?.hasChannel ?? false,
    controlLocation: startLocation,
    ...(control && { controlGeneration: control.generation }),
    ...(windowsPty && { windowsPty }),
  };
}
