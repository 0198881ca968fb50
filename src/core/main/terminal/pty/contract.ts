import type { TerminalHistoryMode, WindowsPty } from '#contracts/shared/channels/terminal.ts';
import type { TerminalControlMessage } from '#contracts/shared/terminal/control-messages.ts';
import type { TerminalRun } from '#contracts/shared/terminal/runs.ts';
import type { Environment } from '../../platform/process/environment.ts';
import type { SessionLocation } from '../locations/contract.ts';

/** One program behind a pseudo-terminal, or behind what the system has in its place. */
export interface PtyBackend {
  /** Of the program, once it runs. */
  readonly programId?: number | undefined;
  /** Throws when the program takes no input any more. */
  write(input: string | Uint8Array): void;
  resize(cols: number, rows: number): void;
  /** Stops reading the program's output, so that it waits as soon as the system's buffer is full. */
  pause(): void;
  resume(): void;
  /** Begins to stop the program and all it started; calling it again asks again. */
  kill(): void;
  onData(listener: (text: string) => void): void;
  /** Told once, after all output. The code is -1 when it is not known. */
  onExit(listener: (exitCode: number) => void): void;
  /** Settles when the program is known to run, or fails with the reason why it does not. */
  whenReady(): Promise<void>;
  /** Whether the program has started others that still run. Absent where the system can't tell. */
  isBusy?(): Promise<boolean>;
  /** Resolves once the program is gone. */
  whenRetired(): Promise<void>;
  /** Resolves when the program goes within the time given, else fails with `EXIT_UNCONFIRMED`. */
  waitForExit(timeoutMs: number): Promise<void>;
}

/** The first program of a terminal. */
export interface TerminalProgram {
  readonly pid: number;
  /** In milliseconds since the epoch. */
  readonly startedAt: number;
}

/** The message of the failure when a program is not known to have ended in time. */
export const EXIT_UNCONFIRMED = 'pty_backend_exit_unconfirmed';

/** The message of the failure when a terminal was ended before its program was known to run. */
export const ADMISSION_RETIRED = 'pty_backend_admission_retired';

/** A back end's failure that proves that its program never ran, so that another may be tried. */
export class NeverStartedError extends Error {
  override readonly name = 'NeverStartedError';
}

export interface PtyLaunch {
  /** The program; without it the person's shell. */
  readonly command?: string;
  readonly args?: readonly string[];
  readonly cwd: string;
  readonly cols: number;
  readonly rows: number;
  /** The launch's own variables. */
  readonly env?: Environment;
  readonly shellIntegration?: ShellIntegrator;
  /** On Windows: false takes the system's pseudo-terminal in place of the one that comes with the application. */
  readonly useConptyDll?: boolean;
  /** On Windows: false when the program begins on an empty screen, and need not wait for the emulator's cursor. */
  readonly conptyInheritCursor?: boolean;
  /** A stop also ends what ignores the hang-up and outlives the program. A person's `nohup` is meant to stay. */
  readonly stopsAll?: boolean;
}

export interface ShellStart {
  readonly command: string;
  readonly args: readonly string[];
  readonly env: Environment;
}

/**
 * Makes a shell that is about to start report its commands: answers its arguments and own variables for that, or null
 * where it runs plain. `loginArguments` are those that it would get in that case.
 */
export type ShellIntegrator = (start: ShellStart, loginArguments: readonly string[]) => Promise<ShellStart | null>;

/** Where a shell's output and messages go, in one order. */
export interface ControlOutlet {
  readonly show: (text: string) => void;
  /** False when the window has too many waiting for it. */
  readonly publish: (message: TerminalControlMessage) => boolean;
}

/** What a terminal knows of the channel through which its shell reports. */
export interface SessionControl {
  readonly generation: string;
  /** False when all that the window will hear is why there is none. */
  readonly hasChannel: boolean;
  readonly integrate: ShellIntegrator;
  /** Whether the window has anything to hear about the program that started. */
  concerns(backend: StartAttempt): boolean;
  connect(outlet: ControlOutlet): void;
  /** Sees all input on its way to the program. */
  type(input: string): void;
  /** Takes all output, and shows it without the markers. */
  push(text: string): void;
  /** While output is held back, so are the markers in it. */
  setOutputPaused(paused: boolean): void;
  /** The program has ended. Answers the command that this has cut short. */
  finish(exitCode: number): TerminalRun | undefined;
  dispose(): Promise<void>;
}

export interface ControlRequest {
  readonly id: string;
  readonly location: SessionLocation;
  readonly historyMode: TerminalHistoryMode;
}

/** Sees all that a launched program writes, and its end. What it throws is logged and changes nothing. */
export interface LaunchObserver {
  onData?(chunk: string): void;
  onExit?(exitCode: number): void;
}

/** What started a terminal. */
export interface StartAttempt {
  readonly pty: PtyBackend;
  /** The program runs without a terminal. */
  readonly fallback: boolean;
  /** The name of the program, without its folder. */
  readonly shell: string;
  /** It was started as the launch's `shellIntegration` said. */
  readonly shellIntegration?: boolean;
  readonly windowsPty?: WindowsPty;
}

/** Follows the life of one launched process, for the owner of what the process needs. */
export interface ProcessJoin {
  /** Whether a process was ever started under it. */
  readonly claimed?: boolean;
  /** Right before the start; `stop` ends the terminal. */
  beforeSpawn?(stop: () => void): void;
  backendStarted?(): void;
  /** The launch failed before the window got its terminal. */
  spawnFailed?(error: unknown): void;
  exited?(): void;
  /**
   * The terminal's resources were released, with the failures of that. When only the program's end was
   * not confirmed in time, a second call without an error follows as soon as it is.
   */
  disposed?(error?: unknown): unknown;
}
