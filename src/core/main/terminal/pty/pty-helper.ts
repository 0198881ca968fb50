import { type Clock, systemClock } from '#core/shared/lifecycle/clock.ts';
import {
  type PtyHelperLaunch,
  type PtyHelperReply,
  type PtyHelperRequest,
  ptyHelperTextChunks,
} from './helper-protocol.ts';
import {
  EXIT_PROBE_MS,
  PTY_FORCE_KILL_AFTER_MS,
  PTY_HELPER_AHEAD_CHARS,
  PTY_HELPER_BUDGET_CHARS,
  PTY_STOP_DEADLINE_MS,
} from './limits.ts';

/** A program behind a pseudo-terminal, as the package gives it. */
export interface HelperTerminal {
  /** 0 until the program runs. */
  readonly pid: number;
  write(data: string): void;
  resize(cols: number, rows: number): void;
  kill(): void;
  pause(): void;
  resume(): void;
  onData(listener: (text: string) => void): unknown;
  onExit(listener: (end: { readonly exitCode: number }) => void): unknown;
}

export interface PtyHelperPorts {
  readonly spawn: (launch: PtyHelperLaunch) => HelperTerminal;
  readonly reply: (message: PtyHelperReply) => void;
  readonly clock?: Clock;
}

type FailureCode = Extract<PtyHelperReply, { type: 'failure' }>['code'];
type NoChildReason = Exclude<Extract<PtyHelperReply, { type: 'exit' }>['reason'], 'process-exit'>;

/** The helper's side of its talk with the host: one program, whose end is told exactly once. */
export class PtyHelper {
  readonly #ports: PtyHelperPorts;
  readonly #clock: Clock;
  /** Lengths of the frames that the host has not handled yet, by their sequence. */
  readonly #unacknowledged = new Map<number, number>();
  #terminal: HelperTerminal | undefined;
  #sequence = 0;
  #ahead = 0;
  #running = false;
  #stopping = false;
  #ended = false;
  #failed = false;
  #cancelProbe = (): void => {};
  #cancelDeadline = (): void => {};

  constructor(ports: PtyHelperPorts) {
    this.#ports = ports;
    this.#clock = ports.clock ?? systemClock;
    ports.reply({ type: 'hello' });
  }

  receive(request: Exclude<PtyHelperRequest, { type: 'retire' }>): void {
    if (request.type === 'ack') this.#acknowledge(request.sequence);
    else if (this.#ended) return;
    else if (request.type === 'start') this.#start(request.launch);
    else if (request.type === 'stop') this.#stop();
    else if (request.type === 'write') this.#terminal?.write(request.data);
    else this.#resize(request.cols, request.rows);
  }

  /** Ends the program when nobody could use or end it any more. */
  abandon(): void {
    if (!this.#ended) this.#terminal?.kill();
  }

  #start(launch: PtyHelperLaunch): void {
    if (this.#terminal) return this.#fail('pty_helper_protocol');
    let terminal: HelperTerminal;
    try {
      terminal = this.#terminal = this.#ports.spawn(launch);
    } catch (error) {
      return this.#endWithoutChild(/conpty/i.test(String(error)) ? 'conpty-unavailable' : 'spawn-failed');
    }
    this.#failAfter(PTY_STOP_DEADLINE_MS, 'pty_helper_startup_unconfirmed');
    terminal.onData((text) => this.#show(terminal, text));
    terminal.onExit(({ exitCode }) => this.#exited(terminal, exitCode));
    this.#confirmStart(terminal);
  }

  /** Windows tells the program's id only once its pipes are joined, and no event says so. */
  #confirmStart(terminal: HelperTerminal): void {
    if (this.#running || this.#ended) return;
    this.#cancelProbe();
    if (terminal.pid <= 0) {
      this.#cancelProbe = this.#clock.after(EXIT_PROBE_MS, () => this.#confirmStart(terminal));
      return;
    }
    this.#running = true;
    // A program that was stopped before it ran must still end in time.
    if (!this.#stopping) this.#cancelDeadline();
    this.#ports.reply({ type: 'ready', pid: terminal.pid });
  }

  #show(terminal: HelperTerminal, text: string): void {
    this.#confirmStart(terminal);
    if (this.#ended || this.#failed) return;
    for (const data of ptyHelperTextChunks(text)) {
      this.#sequence += 1;
      this.#unacknowledged.set(this.#sequence, data.length);
      this.#ahead += data.length;
      this.#ports.reply({ type: 'data', data, sequence: this.#sequence });
    }
    if (this.#ahead >= PTY_HELPER_BUDGET_CHARS) this.#fail('pty_helper_output_budget');
    else if (this.#ahead >= PTY_HELPER_AHEAD_CHARS) terminal.pause();
  }

  #acknowledge(frame: number): void {
    const length = this.#unacknowledged.get(frame);
    if (length === undefined) return this.#fail('pty_helper_protocol');
    this.#unacknowledged.delete(frame);
    this.#ahead -= length;
    if (!this.#ended && this.#ahead < PTY_HELPER_AHEAD_CHARS) this.#terminal?.resume();
  }

  #resize(cols: number, rows: number): void {
    try {
      this.#terminal?.resize(cols, rows);
    } catch {
      // The program has ended, which is told after the rest of its output.
    }
  }

  #stop(): void {
    if (!this.#terminal) return this.#endWithoutChild('cancelled-before-start');
    this.#stopping = true;
    this.#failAfter(PTY_FORCE_KILL_AFTER_MS, 'pty_helper_stop_unconfirmed');
    this.#terminal.kill();
  }

  #exited({ pid }: HelperTerminal, code: number): void {
    if (this.#ended) return;
    // The package gives the system's error code where it could not start the program, and -1 without a connection.
    if (pid <= 0) return this.#endWithoutChild(code === -1 ? 'connection-failed' : 'spawn-failed');
    this.#end();
    this.#ports.reply({ type: 'exit', code, pid, noChild: false, reason: 'process-exit' });
  }

  #endWithoutChild(reason: NoChildReason): void {
    this.#end();
    this.#ports.reply({ type: 'exit', code: -1, pid: null, noChild: true, reason });
  }

  #end(): void {
    this.#ended = true;
    this.#cancelProbe();
    this.#cancelDeadline();
  }

  #failAfter(delayMs: number, code: FailureCode): void {
    this.#cancelDeadline();
    this.#cancelDeadline = this.#clock.after(delayMs, () => this.#fail(code));
  }

  /** The host ends what has failed, this process included. */
  #fail(code: FailureCode): void {
    if (this.#failed) return;
    this.#failed = true;
    this.#ports.reply({ type: 'failure', code });
  }
}
