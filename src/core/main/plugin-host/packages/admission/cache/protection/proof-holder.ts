/*
 * Talks to the launcher process over its standard streams to pin and release files. start spawns
 * it once; send then writes one JSON line and waits until #receive has matched a full reply line
 * to the pending request. Errors, unexpected output and the end of the process lead to fail, which
 * rejects the pending request, reports once and kills the child. Callers must call start before
 * send and let one request finish before the next. stop is the orderly end and reports nothing.
 */
import { spawn, type ChildProcessWithoutNullStreams } from 'node:child_process';

import { isRecord } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import {
  LAUNCHER_KILL_AFTER_MS,
  LAUNCHER_OUTPUT_MAX_BYTES,
  PACKAGE_INVENTORY_MAX_BYTES,
  PHYSICAL_CLOSE_MS,
} from '../limits.ts';
import { isRunnableLauncher } from './native-launcher.ts';

/**
 * A pin names the directory and its files with their hashes; a release needs only the id of the
 * earlier pin.
 */
export interface ProofRequest {
  readonly id: number;
  readonly operation: 'pin' | 'release';
  readonly directory?: string;
  readonly artifacts?: readonly { readonly path: string; readonly sha256: string }[];
}

/** What the member "artifacts" and the line's end add to a request, at most. */
const REQUEST_FRAME_BYTES = 20;

/**
 * The one launcher process that pins files on Windows: one JSON line to it, one back. Its first failure ends it for
 * good, and is reported once.
 */
export class PackageProofHolder {
  readonly #launcher: () => string;
  readonly #report: (error: unknown) => void;
  /**
   * Settles when the child has exited and its streams are closed, or is rejected when stop has
   * waited too long.
   */
  readonly #closed = Promise.withResolvers<void>();
  #child: ChildProcessWithoutNullStreams | undefined;
  #pending: (PromiseWithResolvers<boolean> & { readonly id: number }) | undefined;
  #output = '';
  #healthy = true;

  constructor(launcher: () => string, report: (error: unknown) => void) {
    this.#launcher = launcher;
    this.#report = report;
  }

  get healthy(): boolean {
    return this.#healthy;
  }

  /** Asks the process's own handle, since its id could be another's by now. */
  isRunning(): boolean {
    const child = this.#child;
    if (!this.#healthy || child === undefined) return false;
    try {
      if (child.exitCode === null && child.signalCode === null && child.kill(0)) return this.#healthy;
    } catch (error) {
      this.fail(error);
    }
    // Also reached after the catch above, where it changes nothing, since fail reports only the
    // first error.
    this.fail(new Error('generation protection process ended'));
    return false;
  }

  /** Harmless when it was started already. */
  start(): void {
    if (this.#child !== undefined) return;
    const executable = this.#launcher();
    if (!isRunnableLauncher(executable)) throw new Error('generation protection executable is unavailable');
    // Checked right before the spawn: stop doesn't wait when there is no child, so a process
    // started after it would be left running.
    if (!this.#healthy) throw new Error('generation protection is retired');
    const child = spawn(executable, ['--hold-package-proofs'], { windowsHide: true });
    this.#child = child;
    child.once('close', () => {
      // Comes before fail so that the waiting caller gets this message, while the report says that
      // the process ended. After stop, fail reports nothing.
      this.#pending?.reject(new Error('generation protection physically closed'));
      this.fail(new Error('generation protection ended'));
      this.#closed.resolve();
    });
    child.on('error', (error) => this.fail(error));
    child.stdin.on('error', (error) => this.fail(error));
    child.stderr.on('data', () => this.fail(new Error('generation protection reported a failure')));
    child.stdout.setEncoding('utf8').on('data', (chunk: string) => this.#receive(chunk));
  }

  /** One request at a time. Answers the reply's `ok`. */
  async send(request: ProofRequest): Promise<boolean> {
    const child = this.#child;
    // A second request is refused, not queued; the order is kept by the queue in
    // PluginGenerationProtection.
    if (child === undefined || !this.#healthy || this.#pending !== undefined) {
      throw new Error('generation protection is unavailable');
    }
    // Built before #pending is set, so a request over the budget throws without leaving a pending
    // one behind.
    const line = requestLine(request);
    const pending = { ...Promise.withResolvers<boolean>(), id: request.id };
    this.#pending = pending;
    const timedOut = (): void => pending.reject(new Error('generation protection request timed out'));
    const timer = setTimeout(timedOut, PHYSICAL_CLOSE_MS);
    try {
      // A finished write is not yet an answer; only a failed one settles the request here.
      child.stdin.write(line, (error) => error && pending.reject(error));
      return await pending.promise;
    } finally {
      clearTimeout(timer);
      this.#pending = undefined;
    }
  }

  #receive(chunk: string): void {
    if (Buffer.byteLength(this.#output + chunk) > LAUNCHER_OUTPUT_MAX_BYTES) {
      return this.fail(new Error('generation protection response exceeds budget'));
    }
    this.#output += chunk;
    const end = this.#output.indexOf('\n');
    // A chunk may end in the middle of a line, so the text is kept until the newline arrives.
    if (end < 0) return;
    let reply: unknown;
    try {
      reply = JSON.parse(this.#output.slice(0, end));
    } catch (error) {
      return this.fail(error);
    }
    // A reply that isn't an object becomes an empty one, whose missing id fails the check below.
    const { id, ok, ...others } = isRecord(reply) ? reply : {};
    const pending = this.#pending;
    // The newline must be the last character. The reply {"id":1,"ok":true} has 18 characters, so
    // the newline is at 18 and the length is 19. Further text or further members make the reply
    // invalid.
    const isAlone = end === this.#output.length - 1 && Object.keys(others).length === 0;
    if (pending === undefined || id !== pending.id || typeof ok !== 'boolean' || !isAlone) {
      return this.fail(new Error('generation protection response is invalid'));
    }
    this.#output = '';
    pending.resolve(ok);
  }

  fail(error: unknown): void {
    this.#pending?.reject(error instanceof Error ? error : new Error('generation protection failed'));
    if (!this.#healthy) return;
    // Cleared before the report and the kill, so that errors which these cause return early and
    // aren't reported again.
    this.#healthy = false;
    this.#report(error);
    this.#kill();
  }

  async stop(): Promise<void> {
    // Comes first, so that the close event that follows isn't taken for a failure.
    this.#healthy = false;
    this.#pending?.reject(new Error('generation protection is closing'));
    if (this.#child === undefined) return;
    // The end of its input tells the process to finish. If it doesn't, the first timer kills it
    // and the second stops the waiting with an error.
    this.#child.stdin.end();
    const timedOut = (): void => this.#closed.reject(new Error('generation protection close timed out'));
    const timers = [setTimeout(() => this.#kill(), LAUNCHER_KILL_AFTER_MS), setTimeout(timedOut, PHYSICAL_CLOSE_MS)];
    try {
      await this.#closed.promise;
    } finally {
      for (const timer of timers) clearTimeout(timer);
    }
  }

  #kill(): void {
    try {
      this.#child?.kill();
    } catch {
      // Its pins no longer count, whether it runs or not.
    }
  }
}

/** The size is added up first, so that a request over the budget costs no large text. */
function requestLine(request: ProofRequest): string {
  const { artifacts = [], ...head } = request;
  let bytes = Buffer.byteLength(JSON.stringify(head)) + REQUEST_FRAME_BYTES;
  for (const artifact of artifacts) {
    // The extra byte is for the comma. For the head
    // {"id":1,"operation":"pin","directory":"/first"} and the one file {"path":"a","sha256":"f"}
    // the sum is 47 + 20 + 25 + 1 = 93, a little above the 88 bytes of the real line. Once the
    // budget is reached, further files are no longer turned into text.
    if (bytes < PACKAGE_INVENTORY_MAX_BYTES) bytes += Buffer.byteLength(JSON.stringify(artifact)) + 1;
  }
  if (bytes >= PACKAGE_INVENTORY_MAX_BYTES) throw new Error('generation protection request exceeds budget');
  return `${JSON.stringify(request)}\n`;
}
