import type { WindowsPty } from '#contracts/shared/channels/terminal.ts';
import type { Environment } from '../../platform/process/environment.ts';

/** One program behind a pseudo-terminal, or behind what the system has in its place. */
export interface PtyBackend {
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
}

/** What started a terminal. */
export interface StartAttempt {
  readonly pty: PtyBackend;
  /** The program runs without a terminal. */
  readonly fallback: boolean;
  /** The name of the program, without its folder. */
  readonly shell: string;
  readonly windowsPty?: WindowsPty;
}

/** Follows the life of one launched process, for the owner of what the process needs. */
export interface ProcessJoin {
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
