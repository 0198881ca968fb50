/*
 * Runs a program over plain pipes and plays the line editor that a terminal would be. Typed text
 * gathers in one pending line and reaches the program at a line end or at end of input, while its
 * echo goes to the same listeners as the program's output. A kill asks first and forces after a
 * delay; the exit listeners are told once, when the child closes or could not be spawned.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { type Clock, systemClock } from '#core/shared/lifecycle/clock.ts';
import { watchProcessGroup } from '../../platform/process/process-group.ts';
import { killProcessTree, terminateProcessTreeSettled } from '../../platform/process/process-tree.ts';
import type { PtyBackend } from './contract.ts';
import { PTY_FORCE_KILL_AFTER_MS } from './limits.ts';
import type { NativePtyProgram } from './native-pty.ts';
import { Retirement } from './retirement.ts';

const BACKSPACE = '\u007F';
const INTERRUPT = '\u0003';
const END_OF_INPUT = '\u0004';

/**
 * A program without a terminal, for systems that have none to give. It gets whole lines, which are
 * echoed and can be corrected here, since nobody else does that.
 */
export class FallbackPty implements PtyBackend {
  readonly #child: ChildProcess;
  readonly #clock: Clock;
  readonly #retirement: Retirement;
  readonly #started = Promise.withResolvers<void>();
  readonly #dataListeners: ((text: string) => void)[] = [];
  readonly #exitListeners: ((exitCode: number) => void)[] = [];
  readonly whenRetired: PtyBackend['whenRetired'];
  readonly waitForExit: PtyBackend['waitForExit'];
  #line = '';
  #cancelForce = (): void => {};

  constructor({ file, args, cwd, environment }: Omit<NativePtyProgram, 'cols' | 'rows'>, clock = systemClock) {
    this.#clock = clock;
    this.#retirement = new Retirement(clock);
    ({ whenRetired: this.whenRetired, waitForExit: this.waitForExit } = this.#retirement);
    const child = spawn(file, args, {
      cwd,
      env: environment,
      detached: process.platform !== 'win32',
      windowsHide: true,
    });
    this.#child = child;
    watchProcessGroup(child);
    for (const stream of [child.stdout, child.stderr]) {
      // The decoder keeps a character whole when its bytes come in two chunks. A bare line feed
      // gains a carriage return, since an emulator would otherwise only move down.
      stream.setEncoding('utf8').on('data', (text: string) => this.#show(text.replaceAll(/\r?\n/g, '\r\n')));
    }
    // A write to a program that has gone raises an error here, which would be thrown as uncaught
    // without a listener.
    child.stdin.on('error', () => {});
    child.once('spawn', () => this.#started.resolve());
    child.once('error', (error) => {
      this.#started.reject(error);
      // A running child can raise `error` too, so only a missing pid means that nothing was
      // started.
      if (child.pid === undefined) this.#ended(-1);
    });
    // `close` comes after both output streams have ended, so the last output is shown before the
    // exit. A null code means death by signal and becomes -1.
    child.once('close', (code) => this.#ended(code ?? -1));
    // Whoever starts it awaits `whenReady`; a failure after that has no one left to tell.
    this.#started.promise.catch(() => {});
  }

  get programId(): number | undefined {
    return this.#child.pid;
  }

  readonly whenReady = (): Promise<void> => this.#started.promise;

  write(text: string | Uint8Array): void {
    // Without a terminal there are no reports either.
    if (typeof text !== 'string') return;
    const input = this.#child.stdin;
    if (!input?.writable) throw new Error('The program takes no more input');
    let echo = '';
    for (const character of text) {
      if (character === '\r' || character === '\n') {
        input.write(`${this.#line}\n`);
        this.#line = '';
        echo += '\r\n';
      } else if (character === BACKSPACE) {
        if (this.#line !== '') echo += '\b \b';
        // Whole code points are removed, so an emoji of two UTF-16 units goes in one step.
        this.#line = Array.from(this.#line).slice(0, -1).join('');
      } else if (character === INTERRUPT) {
        void killProcessTree(this.#child, 'SIGINT');
      } else if (character === END_OF_INPUT) {
        // An unfinished line is sent without a line feed, and with stdin ended the next `write`
        // throws.
        input.end(this.#line);
      } else if (character >= ' ') {
        this.#line += character;
        echo += character;
      }
    }
    if (echo !== '') this.#show(echo);
  }

  resize(): void {}

  pause(): void {
    this.#child.stdout?.pause();
    this.#child.stderr?.pause();
  }

  resume(): void {
    this.#child.stdout?.resume();
    this.#child.stderr?.resume();
  }

  kill(): void {
    if (this.#retirement.done) return;
    // A paused stream with unread output would never end, and without its end there is no `close`
    // and so no exit.
    this.resume();
    void killProcessTree(this.#child, 'SIGTERM');
    // A second kill starts the wait anew instead of leaving two timers.
    this.#cancelForce();
    this.#cancelForce = this.#clock.after(
      PTY_FORCE_KILL_AFTER_MS,
      () => void terminateProcessTreeSettled(this.#child, true),
    );
  }

  onData(listener: (text: string) => void): void {
    this.#dataListeners.push(listener);
  }

  onExit(listener: (exitCode: number) => void): void {
    this.#exitListeners.push(listener);
  }

  #show(text: string): void {
    for (const listener of this.#dataListeners) listener(text);
  }

  #ended(exitCode: number): void {
    if (this.#retirement.done) return;
    this.#cancelForce();
    this.#retirement.finish();
    for (const listener of this.#exitListeners) listener(exitCode);
  }
}
