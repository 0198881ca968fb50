import { type CancelTimer, type Clock, systemClock } from '#core/shared/lifecycle/clock.ts';
import { isProcessAlive } from '../../platform/process/process-alive.ts';
import { type KillableChild, terminateProcessTreeSettled } from '../../platform/process/process-tree.ts';
import { ADMISSION_RETIRED, NeverStartedError, type PtyBackend } from './contract.ts';
import {
  type PtyHelperLaunch,
  type PtyHelperReply,
  type PtyHelperRequest,
  ptyHelperTextChunks,
  readPtyHelperReply,
} from './helper-protocol.ts';
import { EXIT_PROBE_MS, PTY_STOP_DEADLINE_MS } from './limits.ts';
import type { NativePtyProgram } from './native-pty.ts';
import { Retirement } from './retirement.ts';

/** The helper's process; Node's `ChildProcess` is one. */
export interface PtyHelperProcess extends KillableChild {
  send(message: PtyHelperRequest, done: (error: Error | null) => void): unknown;
  on(event: 'message', listener: (message: unknown) => void): unknown;
  once(event: 'exit', listener: () => void): unknown;
  once(event: 'error', listener: (error: Error) => void): unknown;
}

export interface IsolatedPtyProgram extends NativePtyProgram {
  readonly useConptyDll: boolean;
  readonly conptyInheritCursor: boolean;
  /** When the program must run, on the monotonic clock. */
  readonly startBy: number;
}

export interface IsolatedPtyPorts {
  readonly fork: () => PtyHelperProcess;
  /** When the program must run. By default a whole deadline is left for it. */
  readonly startBy?: number;
  readonly isAlive?: (pid: number) => boolean;
  readonly endTree?: (child: KillableChild) => Promise<void>;
  readonly clock?: Clock;
}

type Exit = Extract<PtyHelperReply, { type: 'exit' }>;

/**
 * A program behind the Windows pseudo-terminal, which runs in a process of its own: should it crash or
 * hang, one terminal is lost and not the application. Every message out of order, and every step that
 * takes too long, ends in a kill; the end is told only when program and helper are both gone.
 */
export class IsolatedNativePty implements PtyBackend {
  readonly #helper: PtyHelperProcess;
  readonly #launch: PtyHelperLaunch;
  readonly #isAlive: (pid: number) => boolean;
  readonly #endTree: (child: KillableChild) => Promise<void>;
  readonly #clock: Clock;
  readonly #ready = Promise.withResolvers<void>();
  readonly #retirement: Retirement;
  readonly #timers = new Set<CancelTimer>();
  readonly #cancelStart: CancelTimer;
  readonly #dataListeners: ((text: string) => void)[] = [];
  readonly #exitListeners: ((exitCode: number) => void)[] = [];
  readonly whenRetired: PtyBackend['whenRetired'];
  readonly waitForExit: PtyBackend['waitForExit'];
  #greeted = false;
  #programId: number | undefined;
  #lastSequence = 0;
  #exit: Exit | undefined;
  #stopping = false;
  #treeEnded = false;
  #helperExited = false;
  #paused = false;
  #owed: number[] = [];
  readonly #early: string[] = [];

  constructor(launch: PtyHelperLaunch, ports: IsolatedPtyPorts) {
    this.#launch = launch;
    this.#clock = ports.clock ?? systemClock;
    this.#isAlive = ports.isAlive ?? isProcessAlive;
    this.#endTree = ports.endTree ?? ((child) => terminateProcessTreeSettled(child, true));
    this.#retirement = new Retirement(this.#clock);
    ({ whenRetired: this.whenRetired, waitForExit: this.waitForExit } = this.#retirement);
    // Whoever starts it awaits `whenReady`; later failures of it have no one left to tell.
    this.#ready.promise.catch(() => {});
    this.#helper = ports.fork();
    this.#helper.on('message', (message) => this.#received(message));
    this.#helper.once('exit', () => this.#helperEnded());
    this.#helper.once('error', (error) => {
      this.#fail(error.message);
      if (this.#helper.pid === undefined) this.#helperEnded();
    });
    const startWithin = (ports.startBy ?? Infinity) - this.#clock.monotonic();
    this.#cancelStart = this.#after(Math.max(0, Math.min(startWithin, PTY_STOP_DEADLINE_MS)), () =>
      this.#fail('pty_backend_birth_unconfirmed'),
    );
  }

  get programId(): number | undefined {
    return this.#programId;
  }

  readonly whenReady = (): Promise<void> => this.#ready.promise;

  write(input: string | Uint8Array): void {
    if (this.#stopping || this.#exit || this.#helperExited) throw new Error('The terminal is closed');
    for (const data of ptyHelperTextChunks(textOf(input))) this.#send({ type: 'write', data });
  }

  resize(cols: number, rows: number): void {
    if (!this.#exit) this.#send({ type: 'resize', cols, rows });
  }

  /** The helper holds the program back when its output is not acknowledged. */
  pause(): void {
    this.#paused = true;
  }

  resume(): void {
    this.#paused = false;
    for (const sequence of this.#owed.splice(0)) this.#send({ type: 'ack', sequence });
  }

  kill(): void {
    if (this.#stopping || this.#helperExited) return;
    this.#stopping = true;
    this.#ready.reject(new Error(ADMISSION_RETIRED));
    this.#send({ type: 'write', data: '\u0003' });
    this.#send({ type: 'stop' });
    this.#stopProgram();
    this.#after(PTY_STOP_DEADLINE_MS, () => {
      if (!this.#helperExited) void this.#endTree(this.#helper);
    });
  }

  onData(listener: (text: string) => void): void {
    this.#dataListeners.push(listener);
    for (const text of this.#early.splice(0)) listener(text);
  }

  onExit(listener: (exitCode: number) => void): void {
    this.#exitListeners.push(listener);
  }

  #received(message: unknown): void {
    const reply = readPtyHelperReply(message);
    if (reply?.type === 'hello' && !this.#greeted) this.#greet();
    else if (reply?.type === 'ready' && this.#programId === undefined && !this.#exit) this.#programStarted(reply.pid);
    else if (reply?.type === 'data' && reply.sequence === this.#lastSequence + 1 && !this.#exit) this.#show(reply);
    else if (reply?.type === 'exit' && !this.#exit && (this.#programId ?? reply.pid) === reply.pid) this.#ended(reply);
    else this.#fail(reply?.type === 'failure' ? reply.code : 'pty_helper_protocol');
  }

  #greet(): void {
    this.#greeted = true;
    this.#send(this.#stopping ? { type: 'retire' } : { type: 'start', launch: this.#launch });
  }

  #programStarted(pid: number): void {
    this.#programId = pid;
    this.#cancelStart();
    if (this.#stopping) this.#stopProgram();
    else this.#ready.resolve();
  }

  #show({ data, sequence }: Extract<PtyHelperReply, { type: 'data' }>): void {
    this.#lastSequence = sequence;
    // The first output can come in the same turn as the news that the program runs.
    if (this.#dataListeners.length === 0) this.#early.push(data);
    else if (!this.#stopping) this.#tell(data);
    if (this.#paused && !this.#stopping) this.#owed.push(sequence);
    else this.#send({ type: 'ack', sequence });
  }

  #tell(data: string): void {
    try {
      for (const listener of this.#dataListeners) listener(data);
    } catch (error) {
      console.error('[pty] helper output observer failed:', error);
      this.kill();
    }
  }

  #ended(exit: Exit): void {
    this.#exit = exit;
    this.#programId ??= exit.pid ?? undefined;
    this.#cancelStart();
    this.#send({ type: 'retire' });
    this.#finish();
  }

  #helperEnded(): void {
    this.#helperExited = true;
    this.#cancelStart();
    if (!this.#exit) {
      this.#ready.reject(new Error('pty_helper_exit_unconfirmed'));
      this.#stopProgram();
    }
    this.#finish();
  }

  #fail(code: string): void {
    // Nobody awaits the start of a program that runs already.
    if (this.#programId !== undefined && !this.#stopping) console.warn(`[pty] a terminal is ended: ${code}`);
    this.#ready.reject(new Error(code));
    this.kill();
  }

  /** Ends the program itself when its helper can't be trusted to. */
  #stopProgram(): void {
    const pid = this.#programId;
    if (pid === undefined || this.#exit || this.#treeEnded) return;
    this.#treeEnded = true;
    const kill = (): void => {
      if (!this.#exit) process.kill(pid, 'SIGKILL');
    };
    void this.#endTree({ pid, kill }).then(() => this.#finish());
  }

  /** The end is told once both processes are seen to be gone. */
  #finish(): void {
    if (this.#retirement.done) return;
    const helperId = this.#helper.pid;
    const programRuns = !this.#exit && this.#programId !== undefined && this.#isAlive(this.#programId);
    const helperRuns = !this.#helperExited || (helperId !== undefined && this.#isAlive(helperId));
    if (!programRuns && !this.#helperExited && this.#treeEnded) void this.#endTree(this.#helper);
    if (programRuns || helperRuns) {
      if (this.#helperExited || this.#treeEnded) this.#after(EXIT_PROBE_MS, () => this.#finish());
      return;
    }
    for (const cancel of this.#timers) cancel();
    this.#ready.reject(this.#startFailure());
    this.#retirement.finish();
    for (const listener of this.#exitListeners) listener(this.#exit?.code ?? -1);
  }

  #startFailure(): Error {
    if (this.#exit?.reason === 'conpty-unavailable') return new NeverStartedError('pty_backend_conpty_unavailable');
    const message = 'pty_backend_exited_before_admission';
    return this.#exit?.noChild ? new NeverStartedError(message) : new Error(message);
  }

  #send(message: PtyHelperRequest): void {
    if (this.#helperExited) return;
    // A helper that takes no message ends, which is told on its own.
    this.#helper.send(message, () => {});
  }

  #after(delayMs: number, run: () => void): CancelTimer {
    const stop = this.#clock.after(
      delayMs,
      () => {
        this.#timers.delete(cancel);
        run();
      },
      { background: true },
    );
    const cancel = (): void => {
      this.#timers.delete(cancel);
      stop();
    };
    this.#timers.add(cancel);
    return cancel;
  }
}

/** The Windows pseudo-terminal takes text only, in which a byte is a character. */
function textOf(input: string | Uint8Array): string {
  return typeof input === 'string' ? input : Buffer.from(input).toString('latin1');
}
