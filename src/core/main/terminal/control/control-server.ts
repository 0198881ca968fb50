/*
 * Opens an endpoint for one shell, checks the frames that arrive there and hands accepted events
 * to a listener. Bytes go from the transport through `receive` and the decoder to `#take`, which
 * passes them to the handshake, the command grant or the event path, while the session object
 * decides what is allowed. An event with a barrier is held until the caller reports its marker
 * through `acceptBarrier`, so it is delivered in step with the terminal output. Broken rules and
 * timeouts meet in `fail`, which publishes the state and then disposes. `environment` has to be
 * read while the handshake is still open.
 */
import { randomBytes } from 'node:crypto';
import { chmod, mkdtemp } from 'node:fs/promises';
import path from 'node:path';
import type { TerminalControlFailure, TerminalControlStatus } from '#contracts/shared/terminal/control-messages.ts';
import { type CancelTimer, type Clock, systemClock } from '#core/shared/lifecycle/clock.ts';
import { TERMINAL_POLICY } from '#core/shared/terminal/policy.ts';
import { FILE_MODE, privateDirectory } from '../integration/private-directory.ts';
import { TerminalControlAttachBuffer } from './attach-buffer.ts';
import {
  TERMINAL_CONTROL_CAPABILITY_ENV,
  TERMINAL_CONTROL_ENDPOINT_ENV,
  TERMINAL_CONTROL_GENERATION_ENV,
} from './bootstrap-variables.ts';
import { TerminalControlSession } from './control-session.ts';
import { encodeTerminalControlFrame, TerminalControlFrameDecoder } from './frames.ts';
import { MAX_CONTROL_TIMEOUT_MS, MAX_UNIX_SOCKET_PATH_BYTES } from './limits.ts';
import { parseChannelLeave, parseTerminalControlCommandOpen, parseTerminalControlEnvelope } from './messages.ts';
import {
  type BarrierAnswer,
  type CommandOpen,
  type ControlEnvelope,
  type HostMessage,
  TERMINAL_CONTROL_PROTOCOL,
} from './protocol.ts';
import {
  collectAbandonedControlDirectories,
  removeSessionDirectory,
  SESSION_DIRECTORY_PREFIX,
  SOCKET_NAME,
} from './session-directory.ts';
import { type ControlTransport, createNodeTransport, type TransportFactory } from './transport.ts';

export interface ControlServerOptions {
  /** Holds the session directories of all hosts of this user. Not used on Windows. */
  readonly runtimeDirectory: string;
  readonly generation: string;
  readonly platform?: NodeJS.Platform;
  readonly supportedFeatures?: readonly string[];
  /** Windows has no channel without it. */
  readonly transportFactory?: TransportFactory | undefined;
  readonly handshakeTimeoutMs?: number;
  readonly barrierTimeoutMs?: number;
  readonly clock?: Clock;
}

/**
 * The argument counts random bytes, not characters: base64url without padding turns 32 bytes into
 * 43 characters and 16 bytes into 22.
 */
const randomToken = (bytes: number): string => randomBytes(bytes).toString('base64url');
/**
 * Zero, fractions, NaN and anything above the maximum are refused.
 */
const isTimeout = (ms: number): boolean => Number.isInteger(ms) && ms >= 1 && ms <= MAX_CONTROL_TIMEOUT_MS;

/** The host's end of one shell's control channel. Whatever goes wrong ends the channel, and nothing else. */
export class TerminalControlServer {
  /** Absent on Windows. */
  readonly directory: string | undefined;
  readonly #options: ControlServerOptions;
  readonly #clock: Clock;
  readonly #session: TerminalControlSession;
  readonly #decoder = new TerminalControlFrameDecoder();
  readonly #events = new TerminalControlAttachBuffer<ControlEnvelope>();
  readonly #stateListeners = new Set<(status: TerminalControlStatus) => void>();
  #transport: ControlTransport | undefined;
  #capability: string;
  /**
   * The id that was granted but not yet used by a `command.accepted`. While it is set, no second
   * grant is given.
   */
  #pendingCommandId: string | null = null;
  /**
   * True from the arrival of an event with a barrier until its marker is accepted or the channel
   * ends.
   */
  #awaitsMarker = false;
  #outputPaused = false;
  /** That of the handshake, later that of a barrier. */
  #cancelTimer: CancelTimer | undefined;
  /**
   * Set by the first `dispose` and from then on the sign that the channel has ended. Later calls
   * get the same promise.
   */
  #disposal: Promise<void> | undefined;

  /** A server that waits for its shell's hello. When this fails it leaves nothing behind. */
  static async create(options: ControlServerOptions): Promise<TerminalControlServer> {
    const { platform = process.platform, runtimeDirectory, supportedFeatures } = options;
    const { handshakeTimeoutMs = TERMINAL_POLICY.timeouts.controlHandshakeMs } = options;
    // Checked before the directory is made, so this refusal has nothing to clean up.
    if (!isTimeout(handshakeTimeoutMs)) throw new RangeError('invalid terminal control handshake timeout');
    const capability = randomToken(32);
    const session = new TerminalControlSession(randomToken(16), capability, supportedFeatures);
    const directory = platform === 'win32' ? undefined : await makeSessionDirectory(runtimeDirectory, platform);
    const server = new TerminalControlServer(session, capability, directory, options);
    try {
      await server.#listen();
    } catch (error) {
      await server.dispose();
      throw error;
    }
    server.#failAfter(handshakeTimeoutMs, 'handshake_timeout');
    return server;
  }

  private constructor(
    session: TerminalControlSession,
    capability: string,
    directory: string | undefined,
    options: ControlServerOptions,
  ) {
    this.#session = session;
    this.#capability = capability;
    this.directory = directory;
    this.#options = options;
    this.#clock = options.clock ?? systemClock;
    // Moves the session to `handshaking` before a transport exists, so the first message that
    // arrives is already taken as a hello.
    session.begin();
  }

  /** The variables that lead one shell here, once. */
  environment(): Record<string, string> {
    if (this.#disposal || !this.#transport) throw new Error('terminal control server is disposed');
    if (this.#session.state !== 'handshaking') throw new Error('terminal control bootstrap is no longer available');
    return {
      [TERMINAL_CONTROL_ENDPOINT_ENV]: this.#transport.endpoint,
      [TERMINAL_CONTROL_CAPABILITY_ENV]: this.#capability,
      [TERMINAL_CONTROL_GENERATION_ENV]: this.#options.generation,
    };
  }

  lifecycle(): TerminalControlStatus {
    const { state, features, failureCode } = this.#session;
    if (state === 'active') return { state, protocol: TERMINAL_CONTROL_PROTOCOL, features };
    return state === 'failed' ? { state, reason: failureCode ?? 'channel_closed' } : { state };
  }

  /** For one listener, which also gets the events that came before it. Answers the end of listening. */
  onEvent(listener: (event: ControlEnvelope) => void): () => void {
    return this.#disposal ? () => {} : this.#events.attach(listener);
  }

  /**
   * Does not call the listener with the present state; a caller that needs it reads `lifecycle`.
   * Listeners hear of the change to active and of a failure, not of a plain `dispose`.
   */
  onState(listener: (status: TerminalControlStatus) => void): () => void {
    this.#stateListeners.add(listener);
    return () => void this.#stateListeners.delete(listener);
  }

  receive(bytes: Uint8Array): void {
    if (this.#disposal) return;
    let messages: unknown[];
    try {
      messages = this.#decoder.push(bytes);
    } catch {
      this.fail('invalid_frame');
      return;
    }
    // One chunk can hold several messages, and an earlier one can end the channel. If the second
    // of three fails, the third is dropped.
    for (const message of messages) if (!this.#disposal) this.#take(message);
  }

  /**
   * Asks without changing anything, while `acceptBarrier` uses the token up.
   */
  canAcceptBarrier(token: string): boolean {
    return this.#session.canAcceptBarrier(token);
  }

  /** The output has reached a marker. Answers whether an event waited for it. */
  acceptBarrier(token: string): boolean {
    const outcome = this.#session.acceptBarrier(token);
    if (outcome.status === 'ordinary') return false;
    this.#awaitsMarker = false;
    this.#cancelTimer?.();
    // The second answer for this token. The first was `ready`, sent when the event arrived.
    this.#answerBarrier(token, 'consumed');
    this.#deliver(outcome.event);
    return true;
  }

  /** No marker can come while the output is held back for a slow window, so the time for it stands. */
  setOutputPaused(paused: boolean): void {
    this.#outputPaused = paused;
    // Pausing cancels the time and resuming starts it anew in full. With a limit of 1000 ms, 900
    // ms used before a pause do not count afterwards.
    if (this.#awaitsMarker) this.#awaitMarker();
  }

  /** Ends the channel and tells why. `dispose` answers when all of it is gone. */
  fail(code: TerminalControlFailure): void {
    if (this.#disposal) return;
    this.#session.fail(code);
    // Listeners have to hear of it before `dispose`, which clears them.
    this.#publishState();
    this.dispose().catch((error: unknown) => console.warn('[pty] a failed control channel left something:', error));
  }

  /** Ends the channel without a word to the listeners. */
  dispose(): Promise<void> {
    this.#session.close();
    this.#capability = '';
    this.#awaitsMarker = false;
    this.#cancelTimer?.();
    this.#events.dispose();
    this.#stateListeners.clear();
    // Only on the next turn: a transport may tell of its close at once.
    return (this.#disposal ??= Promise.resolve().then(() => this.#disposeTransport()));
  }

  async #disposeTransport(): Promise<void> {
    try {
      await this.#transport?.dispose();
    } finally {
      // Runs after the transport has been disposed of, and also when that throws, so a transport
      // error does not keep the directory.
      if (this.directory !== undefined) await removeSessionDirectory(this.directory);
    }
  }

  async #listen(): Promise<void> {
    const { transportFactory } = this.#options;
    const lost = (): void => {
      // Does nothing before the transport is assigned: a start that rejects is handled in
      // `create`.
      if (this.#transport) this.fail('channel_closed');
    };
    const handlers = { onData: (bytes: Uint8Array) => this.receive(bytes), onError: lost, onClose: lost };
    // A supplied factory takes precedence on all platforms. The path check and the mode change
    // below are then passed over.
    if (transportFactory) {
      this.#transport = await transportFactory(handlers);
      return;
    }
    if (this.directory === undefined) throw new Error('secure Windows terminal-control transport is required');
    const endpoint = path.join(this.directory, SOCKET_NAME);
    // Counted in bytes, as the system's limit on socket paths is: an `é` in a folder name takes
    // two.
    if (Buffer.byteLength(endpoint) > MAX_UNIX_SOCKET_PATH_BYTES)
      throw new Error('terminal control socket path is too long');
    this.#transport = await createNodeTransport(endpoint, handlers);
    // The socket file must exist before its mode can be changed, so this follows the start of the
    // transport.
    await chmod(endpoint, FILE_MODE);
  }

  #take(message: unknown): void {
    // Until the handshake is done each message is judged as a hello, even a leave or a command
    // request that was sent early.
    if (this.#session.state === 'handshaking') return this.#takeHello(message);
    const leave = parseChannelLeave(message);
    if (leave) return this.fail(leave.sessionId === this.#session.sessionId ? leave.reason : 'wrong_session');
    const request = parseTerminalControlCommandOpen(message);
    return request ? this.#grant(request) : this.#takeEvent(message);
  }

  #takeHello(message: unknown): void {
    const outcome = this.#session.acceptHello(message);
    if (!outcome.ok) return this.fail(outcome.code);
    this.#cancelTimer?.();
    this.#capability = '';
    // The welcome is sent before listeners hear of `active`. If the write fails, `fail` has
    // already cleared the listeners and the publishing below reaches nobody.
    this.#write(outcome.welcome);
    this.#publishState();
  }

  #grant(request: CommandOpen): void {
    if (request.sessionId !== this.#session.sessionId) return this.fail('wrong_session');
    // A grant needs a prompt that is ready and no other grant still open. It uses up no sequence
    // number; `acceptFrame` alone advances that.
    if (this.#session.phase !== 'prompt' || this.#pendingCommandId !== null) return this.fail('invalid_transition');
    this.#pendingCommandId = randomToken(16);
    this.#write({ ...request, commandId: this.#pendingCommandId });
  }

  #takeEvent(message: unknown): void {
    // A grant is used at once, and no command has another id than a granted one.
    const claimed = parseTerminalControlEnvelope(message);
    const claimedId = claimed?.kind === 'command.accepted' ? claimed.payload.commandId : null;
    // In the ordinary case both are null. After a grant of id `A` the next event has to be a
    // `command.accepted` with `A`: a `location.changed` gives null against `A` and fails, and so
    // does an acceptance without a grant.
    if (claimedId !== this.#pendingCommandId) return this.fail('invalid_transition');
    this.#pendingCommandId = null;
    const outcome = this.#session.acceptFrame(message);
    if (!outcome.ok) return this.fail(outcome.code);
    const { event } = outcome;
    if (event.barrier === undefined) return this.#deliver(event);
    // Set up before `ready` is sent, so that the wait is already in force when the shell learns
    // that it may go on.
    this.#awaitsMarker = true;
    this.#awaitMarker();
    this.#answerBarrier(event.barrier, 'ready');
  }

  #awaitMarker(): void {
    const { barrierTimeoutMs = TERMINAL_POLICY.timeouts.controlBarrierMs } = this.#options;
    // An invalid option fails the channel at the first event with a barrier, not in `create`. The
    // `ready` that `#takeEvent` tries to send next is then stopped by the disposal check in
    // `#write`.
    if (!isTimeout(barrierTimeoutMs)) this.fail('barrier_timeout');
    else if (this.#outputPaused) this.#cancelTimer?.();
    else this.#failAfter(barrierTimeoutMs, 'barrier_timeout');
  }

  #failAfter(timeoutMs: number, code: TerminalControlFailure): void {
    // The handshake and the barriers share one timer. This may cancel one that has already run out
    // or been cancelled, so a `CancelTimer` must bear repeated calls.
    this.#cancelTimer?.();
    if (!this.#disposal) this.#cancelTimer = this.#clock.after(timeoutMs, () => this.fail(code), { background: true });
  }

  #deliver(event: ControlEnvelope): void {
    if (!this.#events.push(event)) this.fail('attach_buffer_overflow');
  }

  #answerBarrier(barrier: string, status: BarrierAnswer['status']): void {
    this.#write({ protocol: TERMINAL_CONTROL_PROTOCOL, sessionId: this.#session.sessionId, barrier, status });
  }

  #write(message: HostMessage): void {
    try {
      if (!this.#disposal) this.#transport?.write(encodeTerminalControlFrame(message));
    } catch {
      // A message that cannot be encoded ends up here too, with the same code as a failed write.
      this.fail('channel_closed');
    }
  }

  #publishState(): void {
    for (const listener of this.#stateListeners) listener(this.lifecycle());
  }
}

async function makeSessionDirectory(runtimeDirectory: string, platform: NodeJS.Platform): Promise<string> {
  // In a shared temporary folder another user may have made it first.
  await privateDirectory(runtimeDirectory, platform);
  // Runs before the new directory exists, so the search for abandoned ones cannot come upon it.
  await collectAbandonedControlDirectories(runtimeDirectory);
  return await mkdtemp(path.join(runtimeDirectory, SESSION_DIRECTORY_PREFIX));
}
