import type { ChildProcess } from 'node:child_process';
import { isRecord, membersOf } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type { Clock } from '#core/shared/lifecycle/clock.ts';
import { terminateProcessTree } from '../../../platform/process/process-tree.ts';
import type { PluginFileActor } from '../contract.ts';
import { PluginHolderRefusal } from '../errors.ts';

export class NotebookEffectError extends PluginHolderRefusal {
  override readonly name = 'NotebookEffectError';

  constructor(code: string) {
    super(code, code);
  }
}

/** A notebook server that the plugin may reach, with the headers that prove who asks. */
export interface NotebookRemote {
  readonly url: string;
  readonly headers: Readonly<Record<string, string>>;
  /** What the server's name was resolved to when it was judged. */
  readonly address: string;
  /** Throws once this plugin may no longer use the server, or its credential is another. */
  assertCurrent(actor: PluginFileActor): void;
  /** Throws for a text that holds one of its secrets. */
  guard(text: string): void;
  close(): void;
}

const MAX_UNREAD_BYTES = 512 * 1024;
const KEPT_ERROR_CHARS = 2048;
const MAX_CODE_CHARS = 128;
/** Of what cells printed. A secret may begin in one output and end in the next. */
const KEPT_OUTPUT_CHARS = 16 * 1024;
/** The bridge ends its kernel within this, or is ended. */
const GRACE_MS = 3000;
/** Longer than the bridge waits for a kernel to start. */
const REQUEST_TIMEOUT_MS = 90_000;

/** One bridge to a kernel, spoken to in lines of JSON. Anything that it should not have said ends it. */
export class NotebookSession {
  readonly remote: NotebookRemote | undefined;
  /** Begun, at the latest, by the bridge's own end. */
  readonly stopped: Promise<void>;
  readonly #child: ChildProcess;
  readonly #clock: Clock;
  readonly #requests = new Map<unknown, PromiseWithResolvers<unknown>>();
  readonly #stopAsked = Promise.withResolvers<void>();
  #sequence = 0;
  #buffer = '';
  #errors = '';
  #printed = '';
  #problem: string | undefined;
  #stopping = false;
  #remoteStarted = false;
  #remoteClosed = false;

  constructor(child: ChildProcess, clock: Clock, remote?: NotebookRemote) {
    this.remote = remote;
    this.#child = child;
    this.#clock = clock;
    const closed = new Promise<void>((resolve) => {
      child.on('error', () => resolve());
      child.once('close', () => resolve());
    });
    child.stdin?.on('error', () => undefined);
    child.stdout?.setEncoding('utf8').on('data', (text: string) => this.#read(text));
    child.stderr?.setEncoding('utf8').on('data', (text: string) => this.#readErrors(text));
    void closed.then(() => this.stop());
    this.stopped = this.#stopAsked.promise.then(() => this.#end(closed));
    // On its input alone: arguments and variables can be read by other processes.
    if (remote)
      this.#write({ sequence: 0, remote: { url: remote.url, headers: remote.headers, address: remote.address } });
  }

  get isStopping(): boolean {
    return this.#stopping;
  }

  /** A cancel or a time-out ends the session: nobody knows what the bridge is doing then. */
  async request(request: object, signal: AbortSignal): Promise<unknown> {
    if (signal.aborted) this.stop();
    if (this.#stopping) throw this.#closedError();
    const sequence = ++this.#sequence;
    const answer = Promise.withResolvers<unknown>();
    const stop = (): void => this.stop();
    const cancelTimer = this.#clock.after(REQUEST_TIMEOUT_MS, stop);
    this.#requests.set(sequence, answer);
    signal.addEventListener('abort', stop);
    this.#write({ ...request, sequence });
    return answer.promise.finally(() => {
      this.#requests.delete(sequence);
      cancelTimer();
      signal.removeEventListener('abort', stop);
    });
  }

  /** `stopped` tells how it went. */
  stop(): void {
    if (this.#stopping) return;
    this.#stopping = true;
    for (const { reject } of this.#requests.values()) reject(this.#closedError());
    this.#stopAsked.resolve();
  }

  #closedError(): NotebookEffectError {
    return new NotebookEffectError(this.#problem ?? 'notebook_session_closed');
  }

  #write(message: object): void {
    this.#child.stdin?.write(`${JSON.stringify(message)}\n`);
  }

  #read(text: string): void {
    this.#buffer += text;
    try {
      if (Buffer.byteLength(this.#buffer) > MAX_UNREAD_BYTES) throw new RangeError('the line is too long');
      const lines = this.#buffer.split('\n');
      this.#buffer = lines.pop()!;
      for (const line of lines) this.#readLine(line);
    } catch {
      // What was read may hold a secret, so it is not told.
      this.#buffer = '';
      this.stop();
    }
  }

  #readLine(line: string): void {
    this.remote?.guard(line);
    const { sequence, ok, value, code } = membersOf(JSON.parse(line));
    if (sequence === 0 && isRecord(value)) {
      this.#remoteStarted ||= value['remoteStarted'] === true;
      if (typeof value['remoteClosed'] === 'boolean') this.#remoteClosed = value['remoteClosed'];
      return;
    }
    this.#guardOutputs(value);
    const failure = typeof code === 'string' && code !== '' ? code.slice(0, MAX_CODE_CHARS) : 'notebook_failed';
    if (ok === true) this.#requests.get(sequence)?.resolve(value);
    else this.#requests.get(sequence)?.reject(new NotebookEffectError(failure));
  }

  #guardOutputs(value: unknown): void {
    const { outputs } = membersOf(value);
    if (!this.remote || !Array.isArray(outputs)) return;
    const texts = outputs.map((output) => membersOf(output)['text']).filter((text) => typeof text === 'string');
    this.#printed += texts.join('');
    this.remote.guard(this.#printed);
    this.#printed = this.#printed.slice(-KEPT_OUTPUT_CHARS);
  }

  #readErrors(text: string): void {
    this.#errors = (this.#errors + text).slice(-KEPT_ERROR_CHARS);
    for (const module of ['jupyter_client', 'ipykernel']) {
      const isMissing = new RegExp(`No module named ['"]${module}['"]`).test(this.#errors);
      if (isMissing) this.#problem = `notebook_install_${module}_in_selected_python`;
    }
  }

  async #end(closed: Promise<void>): Promise<void> {
    const late = Promise.withResolvers<'late'>();
    const cancelTimer = this.#clock.after(GRACE_MS, () => late.resolve('late'));
    try {
      this.#child.stdin?.end();
      if ((await Promise.race([closed, late.promise])) === 'late') await terminateProcessTree(this.#child, true);
      await closed;
      if (this.#remoteStarted && !this.#remoteClosed)
        throw new NotebookEffectError('notebook_remote_shutdown_unconfirmed');
    } finally {
      cancelTimer();
      this.remote?.close();
    }
  }
}
