import type { CreatedPty, PtyCreateOptions } from '#contracts/shared/channels/terminal.ts';
import type { TerminalControlMessage } from '#contracts/shared/terminal/control-messages.ts';
import type {
  ResolvedTerminalLink,
  TerminalLinkCandidate,
  TerminalLinkEffect,
} from '#contracts/shared/terminal/locations.ts';
import type { TerminalRun } from '#contracts/shared/terminal/runs.ts';
import type { PtyHost } from '../contract.ts';
import { inputPieces } from './input-pieces.ts';
import { TerminalSessionMachine } from './session-machine.ts';
import { TerminalStream } from './terminal-stream.ts';

export interface TerminalProcessPorts {
  readonly host: PtyHost;
  readonly render: (data: string, done: () => void) => void;
  readonly created: (created: CreatedPty) => void;
  /** Sees a piece of output as it arrives, before it is drawn. */
  readonly output?: (data: string) => void;
  /** Told when the output before the message is drawn, and none after it: the cursor stands at its place. */
  readonly control?: (message: TerminalControlMessage) => void;
  /** The command that the end of the process has cut short; told before `exitDrained`. */
  readonly journal?: (run: TerminalRun) => void;
  /** The process has ended; the rest of its output is still being drawn. */
  readonly exitStarted?: (exitCode: number) => void;
  /** The process has ended and all its output is drawn. */
  readonly exitDrained: (exitCode: number) => void;
  readonly startFailed: (error: unknown) => void;
  /** The process takes no more input, since some of it was lost. */
  readonly inputFailed: () => void;
}

/** Starts one process in the host, and carries its input, output and end. A restart takes a new controller. */
export class TerminalProcessController {
  readonly #ports: TerminalProcessPorts;
  readonly #machine = new TerminalSessionMachine();
  readonly #stream: TerminalStream;
  readonly #settled = Promise.withResolvers<void>();
  /** The last argument of every call for a plugin's terminal. */
  #principal: readonly [principal?: PtyCreateOptions['principal']] = [];
  #pendingInput: string[] = [];
  /** A size that came before the process did. */
  #pendingSize: readonly [cols: number, rows: number] | undefined;
  #subscriptions: (() => void)[] = [];
  #stopRequested = false;
  #killedId: string | undefined;
  #disposal: Promise<void> | undefined;

  constructor(ports: TerminalProcessPorts) {
    this.#ports = ports;
    this.#stream = new TerminalStream({
      write: ports.render,
      ack: (chars) => {
        const id = this.#machine.ackPtyId;
        if (id !== undefined) ports.host.ptyAck(id, chars, ...this.#principal);
      },
    });
  }

  /** The pane tells it of prompts and typing; the process and its channel are followed here. */
  get machine(): TerminalSessionMachine {
    return this.#machine;
  }

  get ptyId(): string | undefined {
    return this.#machine.ptyId;
  }

  get hasEnded(): boolean {
    const { phase } = this.#machine.process;
    return phase === 'exited' || phase === 'failed';
  }

  /** Resolves once the process runs or could not be started. */
  async start(options: PtyCreateOptions): Promise<void> {
    const { host, created, output, control, startFailed, inputFailed } = this.#ports;
    if (options.principal !== undefined) this.#principal = [options.principal];
    const machine = this.#machine;
    this.#subscriptions = [
      host.onPtyData(({ id, data }) => {
        if (id !== machine.ackPtyId) return;
        output?.(data);
        this.#stream.push(data);
      }),
      host.onPtyControl((message) => {
        if (message.id !== machine.ptyId) return;
        this.#stream.drain(() => {
          if (message.type === 'status') machine.dispatch({ type: 'protocol.status', status: message });
          control?.(message);
        });
      }),
      host.onPtyExit(({ id, exitCode, journal }) => {
        if (id === machine.ptyId) this.#exited(exitCode, journal);
      }),
      host.onPtyInputFailed(({ id }) => {
        if (id === machine.ptyId) inputFailed();
      }),
    ];
    try {
      const result = await host.ptyCreate(options);
      if (!machine.dispatch({ type: 'process.created', ptyId: result.id, generation: result.controlGeneration })) {
        this.#kill(result.id);
        return;
      }
      created(result);
      host.ptyAttach(result.id, ...this.#principal);
      if (this.#pendingSize) host.ptyResize(result.id, ...this.#pendingSize, ...this.#principal);
      if (this.#stopRequested) this.#kill(result.id);
      else for (const text of this.#pendingInput.splice(0)) this.send(text);
    } catch (error) {
      if (machine.ptyId !== undefined) this.#kill(machine.ptyId);
      this.#unsubscribe();
      const isTold = machine.dispatch({ type: 'process.create-failed' });
      this.#settled.resolve();
      if (isTold) startFailed(error);
    }
  }

  /** Types a command and Enter. */
  run(command: string): void {
    this.send(`${command}\r`);
  }

  /** Gives the process input; before it runs the input waits for that. */
  send(text: string): void {
    const id = this.ptyId;
    if (id !== undefined)
      for (const piece of inputPieces(text)) this.#ports.host.ptyWrite(id, piece, ...this.#principal);
    else if (this.#machine.process.phase === 'starting' && !this.#stopRequested) this.#pendingInput.push(text);
  }

  /** Gives the process what is no text: each unit stands for a byte. */
  sendBytes(data: string): void {
    const id = this.ptyId;
    if (id !== undefined)
      this.#ports.host.ptyWriteBytes(
        id,
        Uint8Array.from(data, (unit) => unit.charCodeAt(0)),
        ...this.#principal,
      );
  }

  resize(cols: number, rows: number): void {
    if (this.ptyId !== undefined) this.#ports.host.ptyResize(this.ptyId, cols, rows, ...this.#principal);
    else this.#pendingSize = [cols, rows];
  }

  /** Whether the process runs others. */
  async isBusy(): Promise<boolean> {
    const id = this.ptyId;
    return id !== undefined && (await this.#ports.host.ptyIsBusy(id, ...this.#principal));
  }

  /** The file that a printed path names; null also once the process has ended. */
  async resolveLink(
    candidate: TerminalLinkCandidate,
    effect: TerminalLinkEffect,
  ): Promise<ResolvedTerminalLink | null> {
    const id = this.ptyId;
    return id === undefined ? null : await this.#ports.host.ptyResolveLink(id, candidate, effect, ...this.#principal);
  }

  /** Ends the process. Resolves when it is gone and all its output drawn. */
  stop(): Promise<void> {
    const { phase } = this.#machine.process;
    if (phase === 'starting' || phase === 'running' || phase === 'draining') {
      this.#stopRequested = true;
      this.#pendingInput = [];
      if (this.ptyId !== undefined) this.#kill(this.ptyId);
    }
    return this.#settled.promise;
  }

  /** Ends the process and lets go of everything. Always answers the same promise. */
  dispose(): Promise<void> {
    return (this.#disposal ??= this.#dispose());
  }

  async #dispose(): Promise<void> {
    // One that is still being created is ended as soon as its id is known.
    if (this.#machine.process.phase !== 'starting') await this.stop();
    this.#machine.dispatch({ type: 'process.dispose' });
    this.#pendingInput = [];
    this.#unsubscribe();
    this.#stream.dispose();
    this.#settled.resolve();
  }

  #exited(exitCode: number, interrupted: TerminalRun | undefined): void {
    this.#machine.dispatch({ type: 'process.exit' });
    this.#ports.exitStarted?.(exitCode);
    this.#stream.drain(() => {
      this.#unsubscribe();
      if (!this.#machine.dispatch({ type: 'process.drained' })) return;
      this.#settled.resolve();
      if (interrupted) this.#ports.journal?.(interrupted);
      this.#ports.exitDrained(exitCode);
    });
  }

  #kill(id: string): void {
    if (id === this.#killedId) return;
    this.#killedId = id;
    this.#ports.host.ptyKill(id, ...this.#principal);
  }

  #unsubscribe(): void {
    for (const unsubscribe of this.#subscriptions.splice(0)) unsubscribe();
  }
}
