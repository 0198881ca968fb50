import { randomUUID } from 'node:crypto';
import type { TerminalControlFailure, TerminalControlStatus } from '#contracts/shared/terminal/control-messages.ts';
import type { TerminalRun } from '#contracts/shared/terminal/runs.ts';
import type { Environment } from '../../platform/process/environment.ts';
import { detectShell, shellIntegrationLaunch, withLoginArguments } from '../integration/shell-launch.ts';
import { stagedZshDirectory } from '../integration/zsh-directory.ts';
import type { ControlOutlet, ControlRequest, SessionControl, ShellIntegrator, StartAttempt } from '../pty/contract.ts';
import { TerminalControlBarrierFilter } from './barrier-filter.ts';
import {
  TERMINAL_CONTROL_CLIENT_ENV,
  TERMINAL_CONTROL_NODE_ENV,
  TERMINAL_CONTROL_POSIX_ENV,
} from './bootstrap-variables.ts';
import { type ControlServerOptions, TerminalControlServer } from './control-server.ts';
import { ControlEventProjection } from './event-projection.ts';
import type { ControlEnvelope } from './protocol.ts';
import type { TransportFactory } from './transport.ts';

export interface ShellControlPorts extends Omit<ControlServerOptions, 'generation' | 'transportFactory'> {
  /** The directory of the shells' scripts, if they are now what this build has shipped. */
  readonly verifiedRoot: () => Promise<string | null>;
  /** The file of the bridge's script. */
  readonly bridge: string;
  /** The variables that the host has inherited. */
  readonly environment: Environment;
  /** Asked only on Windows. */
  readonly windowsTransport?: () => TransportFactory | undefined;
}

/** Hooks of the scripts, which `set -v` has a shell print as it reads them, each in one piece. */
const HOOK_ECHO = /\{ (?:\(\{ |for )?__vorn_[^\r\n\\]*>\/dev\/null 2>&1\r?\n/g;

/** Joins one terminal with its shell's control channel, from the shell's arguments to the window's messages. */
export class ShellControl implements SessionControl {
  readonly generation = randomUUID();
  readonly #terminal: ControlRequest;
  readonly #ports: ShellControlPorts;
  readonly #filter = new TerminalControlBarrierFilter({
    canAccept: (token) => this.#server?.canAcceptBarrier(token) ?? false,
    accept: (token) => this.#server?.acceptBarrier(token) ?? false,
    beforeBarrier: (text) => this.#show(text),
  });
  #server: TerminalControlServer | undefined;
  /** Why a shell that could report has no channel. */
  #unavailable: TerminalControlFailure | undefined;
  /** Dropped when the channel fails: nothing would end its command any more. */
  #projection: ControlEventProjection | undefined;
  #outlet: ControlOutlet | undefined;
  #hasEnded = false;

  constructor(terminal: ControlRequest, ports: ShellControlPorts) {
    this.#terminal = terminal;
    this.#ports = ports;
  }

  get hasChannel(): boolean {
    return this.#server !== undefined;
  }

  readonly integrate: ShellIntegrator = async (start, loginArguments) => {
    const { platform = process.platform, runtimeDirectory, environment, bridge } = this.#ports;
    const kind = detectShell(start.command);
    if (kind === null || start.args.length > 0) return null;
    // Only PowerShell can do without FIFOs.
    if (platform === 'win32' && kind !== 'powershell') {
      this.#unavailable = 'unsupported_platform';
      return null;
    }
    const root = await this.#ports.verifiedRoot();
    if (root === null) return null;
    const zshDirectory = kind === 'zsh' ? await stagedZshDirectory(root, { platform, runtimeDirectory }) : null;
    const { launch, integrated } = shellIntegrationLaunch(start, { root, zshDirectory }, environment);
    if (!integrated) return null;
    try {
      const transportFactory = platform === 'win32' ? this.#ports.windowsTransport?.() : undefined;
      this.#server ??= await TerminalControlServer.create({
        ...this.#ports,
        generation: this.generation,
        transportFactory,
      });
      const { directory } = this.#server;
      const env = {
        ...launch.env,
        ...this.#server.environment(),
        ...(directory !== undefined && {
          [TERMINAL_CONTROL_NODE_ENV]: process.execPath,
          [TERMINAL_CONTROL_CLIENT_ENV]: bridge,
          [TERMINAL_CONTROL_POSIX_ENV]: directory,
        }),
      };
      return withLoginArguments({ ...launch, env }, loginArguments);
    } catch (error) {
      console.warn('[shell-integration] no control channel could be made, the terminal runs without marks:', error);
      this.#unavailable = 'transport_unavailable';
      return null;
    }
  };

  concerns({ shellIntegration = false, fallback }: StartAttempt): boolean {
    return this.#server ? shellIntegration : this.#unavailable !== undefined && !fallback;
  }

  connect(outlet: ControlOutlet): void {
    this.#outlet = outlet;
    const server = this.#server;
    if (!server) return this.#publishStatus({ state: 'failed', reason: this.#unavailable ?? 'transport_unavailable' });
    this.#projection = new ControlEventProjection(this.#terminal);
    this.#publishStatus(server.lifecycle());
    server.onState((status) => this.#publishStatus(status));
    server.onEvent((event) => this.#publishEvent(server, event));
  }

  type(input: string): void {
    this.#projection?.type(input);
  }

  push(text: string): void {
    this.#show(this.#filter.push(text.includes('__vorn_') ? text.replace(HOOK_ECHO, '') : text));
  }

  setOutputPaused(paused: boolean): void {
    this.#server?.setOutputPaused(paused);
  }

  finish(exitCode: number): TerminalRun | undefined {
    this.#show(this.#filter.flush());
    const interrupted = this.#projection?.journal.interrupt({ kind: 'pty_exit', code: exitCode });
    this.#publishStatus({ state: 'closed' });
    // The window may take its time with the rest of the output. The terminal's release hears of a failure.
    this.dispose().catch(() => {});
    return interrupted;
  }

  async dispose(): Promise<void> {
    await this.#server?.dispose();
  }

  #show(text: string): void {
    this.#projection?.journal.append(text);
    this.#outlet?.show(text);
  }

  #publishEvent(server: TerminalControlServer, envelope: ControlEnvelope): void {
    const event = this.#projection?.project(envelope);
    const address = { id: this.#terminal.id, generation: this.generation };
    if (!event) server.fail('projection_invalid');
    else if (!this.#outlet?.publish({ type: 'event', ...address, ...event })) server.fail('attach_buffer_overflow');
  }

  #publishStatus(status: TerminalControlStatus): void {
    if (this.#hasEnded) return;
    this.#hasEnded = status.state === 'failed' || status.state === 'closed';
    if (status.state === 'failed') {
      console.warn(`[shell-integration] terminal ${this.#terminal.id} goes on without marks: ${status.reason}`);
      this.#projection = undefined;
    }
    this.#outlet?.publish({ type: 'status', id: this.#terminal.id, generation: this.generation, ...status });
  }
}
