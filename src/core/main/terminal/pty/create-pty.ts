/*
 * Turns a launch into a running back end. It works through the candidate commands and tries those
 * it finds behind a pseudo-terminal, through the service or, on Windows, through startIsolated; if
 * none starts, the last step may run a command without a terminal. Every attempt passes through
 * begin, which hands the back end to its owner at once and ties it to the abort signal until it is
 * ready. Which errors lead to the next attempt differs between Windows and the other systems.
 */
import { existsSync } from 'node:fs';
import { release } from 'node:os';
import type { WindowsPty } from '#contracts/shared/channels/terminal.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { type Clock, systemClock } from '#core/shared/lifecycle/clock.ts';
import { resolveProcessExecutable } from '../../platform/process/tools/executable.ts';
import { windowsCommandCandidates } from '../../platform/process/windows-command.ts';
import { withoutTerminalControlBootstrap } from '../control/bootstrap-variables.ts';
import { withoutShellIntegrationMarkers } from '../integration/shell-launch.ts';
import { NeverStartedError, type PtyBackend, type PtyLaunch, type ShellStart, type StartAttempt } from './contract.ts';
import { defaultShellCandidates, loginArguments } from './default-shells.ts';
import { terminalEnvironment, type TerminalEnvironmentPorts } from './environment.ts';
import { FallbackPty } from './fallback-pty.ts';
import type { IsolatedPtyProgram } from './isolated-native-pty.ts';
import { PTY_STOP_DEADLINE_MS } from './limits.ts';
import { NativePty, type NativePtyProgram } from './native-pty.ts';
import { ptyService } from './pty-service.ts';

export interface PtyStartPorts extends TerminalEnvironmentPorts {
  /** Starts a program behind the Windows pseudo-terminal. */
  readonly startIsolated: (program: IsolatedPtyProgram) => PtyBackend;
  readonly clock?: Clock;
  readonly service?: typeof ptyService;
}

export interface StartControl {
  /** Told of every back end in the statement that makes it, so that none is ever without an owner. */
  readonly accept: (pty: PtyBackend) => void;
  /** Ends a start that nobody waits for any more. */
  readonly signal: AbortSignal;
}

/**
 * Starts a launch's command, or the best of the person's shells. Another way is tried only as long as
 * nothing ran: a command is never started twice.
 */
export async function createPty(
  launch: PtyLaunch,
  ports: PtyStartPorts,
  { accept, signal }: StartControl,
): Promise<StartAttempt> {
  const { platform = process.platform, service = ptyService, clock = systemClock } = ports;
  const own = withoutTerminalControlBootstrap(withoutShellIntegrationMarkers(launch.env));
  const environment = terminalEnvironment(own, ports);
  const search = { cwd: launch.cwd, env: environment };
  const candidates =
    launch.command === undefined
      ? defaultShellCandidates(platform, (command) => findShell(command, platform, environment), environment)
      : [launch.command];
  // An empty argument list counts as given, so only a launch without args gets login arguments,
  // such as -l for zsh on macOS.
  const loginOf = (command: string): readonly string[] => (launch.args ? [] : loginArguments(command, platform));
  const plain = (command: string): ShellStart => ({ command, args: launch.args ?? loginOf(command), env: own });
  // The environment is built again here, because the integrator may have added variables that the
  // one used for the look-up lacks.
  const programOf = ({ command, args, env }: ShellStart): NativePtyProgram => ({
    file: command,
    args,
    cwd: launch.cwd,
    cols: launch.cols,
    rows: launch.rows,
    ...(launch.stopsAll && { stopsAll: true }),
    // A shell keeps this spelling of its folder when links lead there.
    environment: { ...terminalEnvironment(env, ports), ...(platform !== 'win32' && { PWD: launch.cwd }) },
  });
  const begin = async (make: () => PtyBackend): Promise<PtyBackend> => {
    signal.throwIfAborted();
    const pty = make();
    // Comes before the first await, so that the owner can end a program that is still starting.
    accept(pty);
    const kill = (): void => pty.kill();
    signal.addEventListener('abort', kill);
    try {
      await pty.whenReady();
      return pty;
    } finally {
      // Once the program is ready, an abort no longer kills it; from then on its owner ends it.
      signal.removeEventListener('abort', kill);
    }
  };

  /** All attempts have one deadline together: whoever waits for a terminal waits for the first that comes. */
  let startBy: number | undefined;
  const beginIsolated = async (program: NativePtyProgram): Promise<PtyBackend> => {
    // Set once for the whole call, so a second candidate or the second ConPTY attempt gets only
    // what is left of the time.
    startBy ??= clock.monotonic() + PTY_STOP_DEADLINE_MS;
    const { useConptyDll = true, conptyInheritCursor = true } = launch;
    const isolated = { ...program, useConptyDll, conptyInheritCursor, startBy };
    try {
      return await begin(() => ports.startIsolated(isolated));
    } catch (error) {
      // An abort kills the back end, which can surface here as a failed start; the caller gets the
      // abort's reason instead.
      signal.throwIfAborted();
      // A second attempt needs all three: the first used the application's own ConPTY, nothing
      // ran, and the message names it, as pty_backend_conpty_unavailable does.
      if (!useConptyDll || !(error instanceof NeverStartedError) || !/conpty/i.test(error.message)) throw error;
      console.warn(`[pty] the system's ConPTY is used for ${program.file}, since the application's own failed:`, error);
    }
    try {
      return await begin(() => ports.startIsolated({ ...isolated, useConptyDll: false }));
    } catch (error) {
      console.warn(`[pty] the system's ConPTY did not start ${program.file} either`);
      throw error;
    }
  };

  const binary = platform === 'win32' ? null : service();
  let usable: string | undefined;
  for (const command of candidates) {
    if ((await resolveProcessExecutable(command, search)) === null) continue;
    usable = command;
    // Without the service no candidate is started here; the loop goes on only to learn which
    // commands exist, for the fallback below.
    if (platform !== 'win32' && !binary) continue;
    // Outside the try: an integrator that throws ends the whole start, while one that answers null
    // leads to the plain start.
    const integrated = await launch.shellIntegration?.(
      { command, args: launch.args ?? [], env: own },
      loginOf(command),
    );
    const program = programOf(integrated ?? plain(command));
    const attempt = { fallback: false, shell: nameOf(command), shellIntegration: Boolean(integrated) };
    try {
      if (binary) return { ...attempt, pty: await begin(() => new NativePty(binary, program)) };
      return { ...attempt, pty: await beginIsolated(program), windowsPty: windowsPty() };
    } catch (error) {
      signal.throwIfAborted();
      // Any other error on Windows leaves it open whether the program ran, so neither the next
      // candidate nor the fallback may follow.
      if (platform === 'win32' && !(error instanceof NeverStartedError)) throw error;
      console.warn(`[pty] the pseudo-terminal service could not start ${command}:`, error);
    }
  }
  if (usable === undefined) {
    throw Object.assign(new Error(t('terminal.programMissing', { command: candidates.join(', ') })), {
      code: 'ENOENT',
    });
  }
  const command = usable;
  return { pty: await begin(() => new FallbackPty(programOf(plain(command)))), fallback: true, shell: nameOf(command) };
}

function findShell(command: string, platform: NodeJS.Platform, environment: Record<string, string>): string | null {
  if (platform !== 'win32') return existsSync(command) ? command : null;
  return windowsCommandCandidates(command, environment).find((file) => existsSync(file)) ?? null;
}

const nameOf = (command: string): string => command.split(/[\\/]/).at(-1) ?? '';

/** The emulator reflows lines as the pseudo-terminal of this system version does. */
function windowsPty(): WindowsPty {
  // A release such as 10.0.22631 gives 22631; without a third part the number is 0.
  return { backend: 'conpty', buildNumber: Number(release().split('.')[2] ?? 0) };
}
