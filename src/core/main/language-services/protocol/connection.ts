/*
 * Speaks JSON-RPC with a language server process: it numbers requests, pairs answers with them,
 * answers the server's own requests and passes on notifications and logs. Output goes from
 * `stdout` through the receiver to `#handleMessage`, which sorts each message by its `id` and
 * `method`. Input goes through `#write` to a bounded queue. Stream errors, an exit, an overflow
 * and protocol errors all meet in `#fail`, which closes the connection once and rejects what is
 * pending. `shutdown` goes further and waits for the process, the hooks and the decoder.
 */
import { basename } from 'node:path';
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { LSP_REQUEST_CANCELLED } from '#contracts/shared/lsp/records.ts';
import { systemClock, type CancelTimer, type Clock } from '#core/shared/lifecycle/clock.ts';
import { backpressuredWrite } from './backpressure.ts';
import { encodeLspMessage } from './frames.ts';
import type { ProtocolJsonPool } from './json-pool.ts';
import { protocolJsonDeadline, ProtocolJsonReceiver } from './json-receiver.ts';
import { CLOSE_TIMEOUT_MS, LOG_PERIOD_MS, MAX_LOG_CHARS, MAX_LOGS_PER_PERIOD, REQUEST_TIMEOUT_MS } from './limits.ts';
import { LspMessageParser, type LspMessage } from './message-parser.ts';
import { ProcessEnding, type ServerProcess } from './server-process.ts';
import { handleServerRequest, type ServerRequestHooks } from './server-requests.ts';

export interface ConnectionHooks extends ServerRequestHooks {
  /** Called once, at the end of construction. */
  onConnection?(connection: { readonly identity: JsonRpcConnection; readonly fail: (error: Error) => void }): void;
  /** With the size of the frame that carried the notification. */
  onNotification?(method: string, params: unknown, bytes: number): void;
  /**
   * Gets the text after it was cut to `MAX_LOG_CHARS`, even when the console has reached its limit
   * for the period.
   */
  onLog?(text: string, isError: boolean): void;
  /** Called once. A failure is reported by `shutdown`. */
  onClose?(): unknown;
}

interface PendingRequest extends Pick<PromiseWithResolvers<unknown>, 'resolve' | 'reject'> {
  readonly method: string;
  /**
   * Kept beside the timer, because an answer can be handled after this time but before the timer
   * has run.
   */
  readonly deadlineAt: number;
  readonly disarm: CancelTimer;
}

const CLOSED = 'Language server is closed';

export function requestCancelled(method: string): Error {
  return Object.assign(new Error(`Language server request cancelled: ${method}`), { code: LSP_REQUEST_CANCELLED });
}

function requestTimedOut(method: string): Error {
  return new Error(`Language server request timed out: ${method}`);
}

/**
 * JSON-RPC with one language server over its standard streams. Whatever the server does wrong closes
 * this connection and nothing else. Closed is final; `shutdown` must follow even then, since only it
 * makes sure that the process is gone.
 */
export class JsonRpcConnection {
  readonly #process: ServerProcess;
  readonly #workspaceFolders: readonly string[];
  readonly #hooks: ConnectionHooks;
  readonly #clock: Clock;
  readonly #parser = new LspMessageParser();
  /**
   * Entries leave only through `#forget`, which also disarms their timers.
   */
  readonly #pending = new Map<number, PendingRequest>();
  readonly #writeToStdin: (chunk: Uint8Array) => void;
  readonly #ending: ProcessEnding;
  readonly #receiver: ProtocolJsonReceiver<LspMessage>;
  #nextId = 1;
  #closed = false;
  #hooksClosed: Promise<unknown> | undefined;
  #parserClosed: Promise<void> | undefined;
  #shutdown: Promise<void> | undefined;
  /**
   * The infinite past makes the first log line open a new period.
   */
  #logs = { since: -Infinity, count: 0 };

  constructor(
    pool: Pick<ProtocolJsonPool, 'retain'>,
    process: ServerProcess,
    workspaceFolders: readonly string[],
    hooks: ConnectionHooks = {},
    clock: Clock = systemClock,
  ) {
    const { stdin, stdout, stderr, spawnfile = 'server' } = process;
    const fail = (error: Error): void => this.#fail(error);
    this.#process = process;
    this.#workspaceFolders = workspaceFolders;
    this.#hooks = hooks;
    this.#clock = clock;
    // The writer drops its queue when it overflows, so the message stream has a gap and the
    // connection cannot go on.
    this.#writeToStdin = backpressuredWrite(stdin, (bytes) =>
      fail(new Error(`Language server stopped reading its input (${bytes} bytes queued)`)),
    );
    this.#ending = new ProcessEnding(process);
    // The receiver can stop and restart `stdout`, so the server's output waits in the pipe while
    // earlier messages are being decoded.
    this.#receiver = new ProtocolJsonReceiver(pool, this.#parser, {
      message: (message) => this.#handleMessage(message),
      fail,
      pause: () => stdout.pause(),
      resume: () => stdout.resume(),
      deadlineAt: () => protocolJsonDeadline(this.#pending.values(), REQUEST_TIMEOUT_MS, clock.now()),
    });
    // Node throws an "error" event that has no listener, so without these a broken pipe would be
    // an uncaught exception in the host.
    for (const stream of [stdin, stdout, stderr]) stream.on('error', fail);
    stdout.once('close', () => fail(new Error('Language server output closed')));
    stdout.on('data', (chunk: Buffer) => this.#receiver.push(chunk));
    stderr.on('data', (chunk: Buffer) => this.#log(`[lsp:${basename(spawnfile)}]`, chunk.toString().trim(), true));
    process.on('error', fail);
    // A signal wins over a code: null and "SIGKILL" give "exited (SIGKILL)", while 0 and null give
    // "exited (0)".
    process.once('exit', (code, signal) => fail(new Error(`Language server exited (${signal ?? code ?? 'unknown'})`)));
    // Comes last because `fail` may be called at once, and it needs the receiver and the ending.
    hooks.onConnection?.({ identity: this, fail });
  }

  get isClosed(): boolean {
    return this.#closed;
  }

  /** The size of the frame that carried a received message, its parameters or its result. */
  receivedMessageBytes(value: unknown): number | undefined {
    return this.#parser.messageBytes(value);
  }

  /**
   * Never throws for a request that cannot be sent: the failure comes through the promise. The id
   * is for `cancel`.
   */
  request(method: string, params?: unknown, timeoutMs = REQUEST_TIMEOUT_MS): { id: number; promise: Promise<unknown> } {
    // Real ids start at 1, so cancelling -1 does nothing.
    if (this.#closed) return { id: -1, promise: Promise.reject(new Error(CLOSED)) };
    const id = this.#nextId++;
    const { promise, resolve, reject } = Promise.withResolvers<unknown>();
    const disarm = this.#clock.after(Math.max(0, timeoutMs), () => this.#giveUp(id, requestTimedOut));
    // Must come before the write: an overflow fails the connection during the write, and then
    // rejects only the requests it finds here.
    this.#pending.set(id, { method, resolve, reject, disarm, deadlineAt: this.#clock.now() + timeoutMs });
    try {
      this.#write({ id, method, params });
    } catch (error) {
      this.#forget(id)?.reject(error);
    }
    return { id, promise };
  }

  /** Does nothing once the connection is closed; throws when only its input has ended so far. */
  notify(method: string, params?: unknown): void {
    if (!this.#closed) this.#write({ method, params });
  }

  cancel(id: number): void {
    this.#giveUp(id, requestCancelled);
  }

  /** Ends the server politely, then by force. Always settles within a few seconds. */
  shutdown(): Promise<void> {
    // All callers share one run and its outcome, a failure included.
    return (this.#shutdown ??= this.#shutDown());
  }

  async #shutDown(): Promise<void> {
    // The hooks close first, while the server can still be spoken to.
    this.#closeHooks();
    if (!this.#closed) {
      await this.request('shutdown', undefined, CLOSE_TIMEOUT_MS)
        .promise.then(() => this.notify('exit'))
        .catch(() => undefined);
    }
    await this.#ending.closes();
    // Does nothing if the connection has failed already. Otherwise it rejects what is pending and
    // asks the process to end, which is why a second wait follows.
    this.#fail(new Error(CLOSED));
    await this.#ending.closes();
    const failures = await this.#ending.force();
    // Both are awaited even if one fails, so that the error at the end names every failure.
    for (const outcome of await Promise.allSettled([this.#hooksClosed, this.#parserClosed]))
      if (outcome.status === 'rejected') failures.push(outcome.reason);
    if (failures.length > 0) throw new AggregateError(failures, 'Language server cleanup failed');
  }

  /**
   * Whoever gets the request back must settle it. A second caller gets undefined, so an answer, a
   * timeout and a cancel cannot settle it twice.
   */
  #forget(id: number): PendingRequest | undefined {
    const request = this.#pending.get(id);
    this.#pending.delete(id);
    request?.disarm();
    return request;
  }

  #giveUp(id: number, reason: (method: string) => Error): void {
    const request = this.#forget(id);
    if (request === undefined) return;
    // The caller is answered before the server is told, so a failing write cannot leave the
    // promise open.
    request.reject(reason(request.method));
    try {
      this.notify('$/cancelRequest', { id });
    } catch (error) {
      this.#fail(error as Error);
    }
  }

  #write(message: object): void {
    if (this.#closed || !this.#process.stdin.writable) throw new Error('Language server stdin is closed');
    this.#writeToStdin(encodeLspMessage({ jsonrpc: '2.0', ...message }));
  }

  #handleMessage(message: LspMessage): void {
    const { id, method, params } = message;
    if (typeof method !== 'string') {
      // Requests carry numbers, so an answer with a text id, such as "1", belongs to none of them.
      if (typeof id === 'number') this.#settle(id, message);
    } else if (id !== undefined) {
      // Not awaited, so a slow hook does not hold up the messages behind it.
      void this.#answer(id, method, params);
    } else if (isLogNotification(method) && isPlainRecord(params) && typeof params['message'] === 'string') {
      this.#log('[lsp]', params['message'], params['type'] === 1);
    } else {
      this.#hooks.onNotification?.(method, params, this.#parser.messageBytes(message) ?? 0);
    }
  }

  #settle(id: number, { result, error }: LspMessage): void {
    const request = this.#forget(id);
    if (request === undefined) return;
    // An answer that is handled at or after the deadline counts as late, even if the timer has not
    // fired yet.
    if (this.#clock.now() >= request.deadlineAt) return request.reject(requestTimedOut(request.method));
    if (error == null) return request.resolve(result);
    const { message, code, data } = isPlainRecord(error) ? error : {};
    const text = typeof message === 'string' ? message : 'unknown error';
    // An error with message "no" for method "b" becomes "b: no", with the server's `code` and
    // `data` attached.
    request.reject(Object.assign(new Error(`${request.method}: ${text}`), { code, data }));
  }

  async #answer(id: unknown, method: string, params: unknown): Promise<void> {
    const reply = await handleServerRequest(method, params, this.#hooks, this.#workspaceFolders);
    try {
      this.#write({ id, ...reply });
    } catch {
      // The server has gone, and waits for nothing any more.
    }
  }

  #log(prefix: string, whole: string, isError: boolean): void {
    if (whole === '') return;
    const text = whole.slice(0, MAX_LOG_CHARS);
    const now = this.#clock.monotonic();
    if (now - this.#logs.since >= LOG_PERIOD_MS) this.#logs = { since: now, count: 0 };
    // Lines beyond the limit are still counted but not printed, until a line comes at least
    // `LOG_PERIOD_MS` after the period began.
    if (++this.#logs.count <= MAX_LOGS_PER_PERIOD) console[isError ? 'warn' : 'info'](`${prefix} ${text}`);
    this.#hooks.onLog?.(text, isError);
  }

  #fail(error: Error): void {
    if (this.#closed) return;
    // Set before anything else, so that a hook or a callback that fails again returns at once and
    // the first error stands.
    this.#closed = true;
    this.#parserClosed = this.#receiver.close();
    // Keeps a failure from becoming an unhandled rejection. `shutdown` still sees it, since it
    // waits for the original promise.
    this.#parserClosed.catch((failure) => console.error('[lsp] protocol decoder cleanup failed', failure));
    // A Map allows its entries to be deleted while its keys are being walked.
    for (const id of this.#pending.keys()) this.#forget(id)?.reject(error);
    this.#closeHooks();
    this.#ending.ask();
  }

  #closeHooks(): void {
    if (this.#hooksClosed) return;
    const closed = Promise.withResolvers<unknown>();
    // Stored before the hook runs, so a hook that calls back into the connection is not run a
    // second time.
    this.#hooksClosed = closed.promise;
    closed.promise.catch(() => undefined);
    // `Promise.try` turns a hook that throws into a rejection, just like one that returns a
    // rejected promise.
    closed.resolve(Promise.try(() => this.#hooks.onClose?.()));
  }
}

function isLogNotification(method: string): boolean {
  return method === 'window/logMessage' || method === 'window/showMessage';
}
