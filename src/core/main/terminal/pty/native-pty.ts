import { ReadStream } from 'node:tty';
import { type Clock, systemClock } from '#core/shared/lifecycle/clock.ts';
import { signalProcessGroup } from '../../platform/process/process-group.ts';
import type { PtyBackend } from './contract.ts';
import { EXIT_PROBE_MS, PTY_FORCE_KILL_AFTER_MS, TRAILING_OUTPUT_UNITS, TRAILING_SILENCE_MS } from './limits.ts';
import type { PtyService } from './pty-service.ts';
import { Retirement } from './retirement.ts';
import { TerminalWriter } from './terminal-writer.ts';
import { isTerminalShared, killTerminalProcesses } from './terminal-session-processes.ts';

export interface NativePtyProgram {
  readonly file: string;
  readonly args: readonly string[];
  readonly cwd: string;
  readonly cols: number;
  readonly rows: number;
  readonly environment: Readonly<Record<string, string>>;
  readonly stopsAll?: boolean;
}

/** A program behind a pseudo-terminal of this process, on Linux and macOS. */
export class NativePty implements PtyBackend {
  readonly #service: PtyService;
  readonly #clock: Clock;
  readonly #pid: number;
  readonly #fd: number;
  readonly #stopsAll: boolean;
  readonly #terminal: ReadStream;
  readonly #writer: TerminalWriter;
  readonly #retirement: Retirement;
  readonly #dataListeners: ((text: string) => void)[] = [];
  readonly #exitListeners: ((exitCode: number) => void)[] = [];
  readonly whenRetired: PtyBackend['whenRetired'];
  readonly waitForExit: PtyBackend['waitForExit'];
  #exitCode: number | undefined;
  #closed = false;
  #killed = false;
  #forced = false;
  #trailingUnits = 0;
  #cancelSilence = (): void => {};
  #cancelForce = (): void => {};

  constructor(service: PtyService, program: NativePtyProgram, clock = systemClock) {
    this.#service = service;
    this.#clock = clock;
    this.#stopsAll = program.stopsAll ?? false;
    this.#retirement = new Retirement(clock);
    ({ whenRetired: this.whenRetired, waitForExit: this.waitForExit } = this.#retirement);
    const { fd, pid } = service.fork(
      program,
      program.environment,
      program,
      (exitCode, signal) => void this.#leaderEnded(signal > 0 ? 128 + signal : exitCode),
    );
    this.#fd = fd;
    this.#pid = pid;
    this.#writer = new TerminalWriter(fd, clock);
    this.#terminal = new ReadStream(fd);
    this.#terminal.setEncoding('utf8');
    this.#terminal.on('data', (text: string) => this.#received(text));
    // The system reports the end of the last program as a read error; "close" follows every error.
    this.#terminal.on('error', () => this.#writer.close());
    this.#terminal.once('close', () => {
      this.#writer.close();
      this.#closed = true;
      this.#finish();
    });
  }

  get programId(): number {
    return this.#pid;
  }

  /** The program runs from the moment the system answered its id. */
  readonly whenReady = async (): Promise<void> => {};

  write(input: string | Uint8Array): void {
    this.#writer.write(input);
  }

  resize(cols: number, rows: number): void {
    if (!this.#closed && !this.#terminal.destroyed) this.#service.resize(this.#fd, cols, rows);
  }

  pause(): void {
    this.#cancelSilence();
    this.#terminal.pause();
  }

  resume(): void {
    this.#terminal.resume();
    if (this.#exitCode !== undefined) this.#awaitSilence();
  }

  /**
   * Closes the terminal, whereupon the system hangs up its first program and, when that is gone, the
   * one in front; then kills what did not go.
   */
  kill(): void {
    if (this.#killed) {
      if (this.#exitCode === undefined) hangUp(this.#pid);
      return;
    }
    this.#killed = true;
    this.#close();
    if (this.#exitCode !== undefined) return;
    this.#cancelForce = this.#clock.after(PTY_FORCE_KILL_AFTER_MS, () => {
      this.#forced = true;
      killTerminalProcesses(this.#pid).catch((error: unknown) => {
        console.error(`[pty] the programs of terminal process ${this.#pid} could not be killed:`, error);
      });
    });
  }

  isBusy(): Promise<boolean> {
    return isTerminalShared(this.#pid);
  }

  onData(listener: (text: string) => void): void {
    this.#dataListeners.push(listener);
  }

  onExit(listener: (exitCode: number) => void): void {
    this.#exitListeners.push(listener);
  }

  #received(text: string): void {
    for (const listener of this.#dataListeners) listener(text);
    if (this.#exitCode === undefined) return;
    this.#trailingUnits += text.length;
    if (this.#trailingUnits >= TRAILING_OUTPUT_UNITS) this.#close();
    else if (!this.#terminal.isPaused()) this.#awaitSilence();
  }

  /** Where a stop is to end all, the program counts as running until those it started have gone or were killed. */
  async #leaderEnded(exitCode: number): Promise<void> {
    const waitsForOthers = this.#stopsAll && this.#killed && !this.#forced;
    if (waitsForOthers && (await isTerminalShared(this.#pid).catch(() => false))) {
      this.#clock.after(EXIT_PROBE_MS, () => void this.#leaderEnded(exitCode));
    } else this.#programEnded(exitCode);
  }

  #programEnded(exitCode: number): void {
    this.#exitCode = exitCode;
    this.#cancelForce();
    if (!this.#terminal.isPaused()) this.#awaitSilence();
    this.#finish();
  }

  #close(): void {
    this.#writer.close();
    this.#terminal.destroy();
  }

  /** Programs left behind can hold the terminal open for ever; what the ended one wrote comes at once. */
  #awaitSilence(): void {
    this.#cancelSilence();
    if (!this.#closed) this.#cancelSilence = this.#clock.after(TRAILING_SILENCE_MS, () => this.#close());
  }

  #finish(): void {
    if (!this.#closed || this.#exitCode === undefined || this.#retirement.done) return;
    this.#cancelSilence();
    this.#retirement.finish();
    for (const listener of this.#exitListeners) listener(this.#exitCode);
  }
}

function hangUp(group: number): void {
  try {
    signalProcessGroup(group, 'SIGHUP');
  } catch {
    // It has ended meanwhile.
  }
}
