/*
 * Runs one helper process and carries many channels over its stdin and stdout. Opening a channel
 * waits for the answer to the hello, sends a create under a random id and keeps a pending entry
 * until a reply, a timeout or the loss of the process settles it. A created channel then calls
 * back here to write, to close and to be forgotten. Whatever ends the current process goes through
 * `#lose`, which rejects what waits and fails what is open; the next opening spawns a new process,
 * unless the broker was disposed.
 */
import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import path from 'node:path';
import { type CancelTimer, type Clock, systemClock } from '#core/shared/lifecycle/clock.ts';
import type { TransportFactory, TransportHandlers } from '../transport.ts';
import { BrokerChannel, type ChannelOwner } from './broker-channel.ts';
import {
  BROKER_PROTOCOL,
  BROKER_SHUTDOWN_MS,
  BROKER_START_TIMEOUT_MS,
  BrokerFrameReader,
  type BrokerMessage,
  CHANNEL_ID,
  encodeBrokerMessage,
  type HostToBroker,
} from './broker-frames.ts';

const UNAVAILABLE = 'terminal-control broker is unavailable';
const DISPOSED = 'terminal-control broker is disposed';

interface BrokerProcess {
  readonly child: ChildProcessWithoutNullStreams;
  readonly started: PromiseWithResolvers<void>;
  cancelTimer: CancelTimer;
  ready: boolean;
}

interface PendingChannel {
  readonly created: PromiseWithResolvers<BrokerChannel>;
  readonly handlers: TransportHandlers;
  readonly cancelTimer: CancelTimer;
}

/**
 * The program that gives each shell on Windows a named pipe which only this user can open: the runtime can't set
 * the rights of a pipe. It starts with the first channel, and again with the first one after it died.
 */
export class WindowsTerminalControlBroker implements ChannelOwner {
  readonly #executable: string;
  readonly #clock: Clock;
  /**
   * An id is either here or in `#channels`, not in both: `#created` takes it out of this map
   * before it enters the other.
   */
  readonly #pending = new Map<string, PendingChannel>();
  readonly #channels = new Map<string, BrokerChannel>();
  #process: BrokerProcess | undefined;
  #disposed = false;

  constructor(executable: string, clock = systemClock) {
    if (!path.isAbsolute(executable) || !/\.exe$/i.test(executable)) {
      throw new Error('terminal-control broker path must be an absolute executable path');
    }
    this.#executable = executable;
    this.#clock = clock;
  }

  transportFactory(): TransportFactory {
    return (handlers) => this.createTransport(handlers);
  }

  async createTransport(handlers: TransportHandlers): Promise<BrokerChannel> {
    await this.start();
    // 16 random bytes make 22 characters of base64url without padding, the length that
    // `CHANNEL_ID` demands.
    const channelId = randomBytes(16).toString('base64url');
    this.#send({ type: 'create', channelId });
    const created = Promise.withResolvers<BrokerChannel>();
    const cancelTimer = this.#after(BROKER_START_TIMEOUT_MS, () =>
      this.#takePending(channelId)?.created.reject(new Error('terminal-control broker channel timed out')),
    );
    // There is no await between the sending and this line, so the reply, which comes in a later
    // event, finds the entry.
    this.#pending.set(channelId, { created, handlers, cancelTimer });
    return await created.promise;
  }

  /** Resolves when the broker has answered the hello. */
  async start(): Promise<void> {
    if (this.#disposed) throw new Error(DISPOSED);
    // A process that is still starting is already in `#process`, so simultaneous callers await one
    // promise instead of spawning several.
    await (this.#process ?? this.#spawn()).started.promise;
  }

  writeChannel(channelId: string, bytes: Uint8Array): void {
    if (!CHANNEL_ID.test(channelId) || !this.#channels.has(channelId))
      throw new Error('unknown terminal-control broker channel');
    this.#send({ type: 'write', channelId, data: Buffer.from(bytes).toString('base64') });
  }

  closeChannel(channelId: string): void {
    this.#sendIfReady({ type: 'close', channelId });
  }

  forgetChannel(channelId: string, channel: BrokerChannel): void {
    // Compares the channel itself, so that one can't remove another that is held under the same
    // id.
    if (this.#channels.get(channelId) === channel) this.#channels.delete(channelId);
  }

  dispose(): void {
    if (this.#disposed) return;
    this.#disposed = true;
    const running = this.#process;
    if (!running) return;
    // Must precede `#lose`, which clears the process that the sending needs. A process that hasn't
    // answered the hello gets no shutdown message, and is killed after the delay if it still runs.
    this.#sendIfReady({ type: 'shutdown' });
    this.#lose(running, new Error(DISPOSED));
    // The listener is the function that cancels the timer, so an exit within the 500 ms calls off
    // the kill.
    running.child.once(
      'exit',
      this.#after(BROKER_SHUTDOWN_MS, () => running.child.kill()),
    );
  }

  /**
   * Returns before it is known whether the program runs: a missing file arrives later as an
   * `error` event and rejects `started`.
   */
  #spawn(): BrokerProcess {
    // The child gets this one variable and inherits none of the host's.
    const env = { SystemRoot: process.env['SystemRoot'] ?? 'C:\\Windows' };
    const child = spawn(this.#executable, [], { env, windowsHide: true });
    const giveUp = (message: string, cause?: unknown): void => {
      // Does nothing if the process was already let go, so the first cause is the one reported.
      // The kill below happens either way.
      this.#lose(running, new Error(message, { cause }));
      child.kill();
    };
    const lost = (cause: unknown): void => giveUp('terminal-control broker could not start', cause);
    const running: BrokerProcess = {
      child,
      started: Promise.withResolvers(),
      cancelTimer: this.#after(BROKER_START_TIMEOUT_MS, () => giveUp('terminal-control broker bootstrap timed out')),
      ready: false,
    };
    this.#process = running;
    const reader = new BrokerFrameReader();
    // An `error` event without a listener would be thrown in the host, so these listeners stay on
    // instead of firing once.
    child.on('error', lost).once('exit', lost);
    child.stdin.on('error', lost);
    // Discards the output: left unread, it could fill the pipe and block the child.
    child.stderr.resume();
    child.stdout.on('data', (chunk: Buffer) => {
      try {
        // Checked for each message, because an earlier one in the same chunk may have led to a
        // disposal; the rest is then dropped.
        for (const message of reader.push(chunk)) if (this.#process === running) this.#dispatch(running, message);
      } catch (error) {
        // Bad frames, unexpected messages and whatever a channel's handler throws during the
        // dispatch all end the process here.
        lost(error);
      }
    });
    child.stdin.write(encodeBrokerMessage({ type: 'hello', protocol: BROKER_PROTOCOL }));
    return running;
  }

  #dispatch(running: BrokerProcess, { type, protocol, channelId, endpoint, data }: BrokerMessage): void {
    if (type === 'ready' && protocol === BROKER_PROTOCOL) {
      running.ready = true;
      running.cancelTimer();
      running.started.resolve();
      return;
    }
    // A "ready" with another protocol number ends in an error too, here or in the last branch.
    if (typeof channelId !== 'string') throw new Error('invalid terminal-control broker message');
    if (type === 'created' && typeof endpoint === 'string') return this.#created(channelId, endpoint);
    // May be undefined when the host closed the channel while the message was on its way, so data
    // and endings for an unknown id are ignored.
    const channel = this.#channels.get(channelId);
    if (type === 'refused')
      this.#takePending(channelId)?.created.reject(new Error('terminal-control broker refused the channel'));
    else if (type === 'data' && typeof data === 'string') channel?.receive(Buffer.from(data, 'base64'));
    else if (type === 'closed') channel?.remoteClose();
    else if (type === 'failed') channel?.fail();
    else throw new Error('invalid terminal-control broker message');
  }

  #created(channelId: string, endpoint: string): void {
    const pending = this.#takePending(channelId);
    // It has come too late, and nobody would ever close it.
    if (!pending) return this.closeChannel(channelId);
    const channel = new BrokerChannel(this, channelId, endpoint, pending.handlers);
    // Registered at once, so data that follows in the same chunk reaches the handlers, even before
    // the awaiting caller has its channel.
    this.#channels.set(channelId, channel);
    pending.created.resolve(channel);
  }

  /**
   * Taking an entry also cancels its timer, so a reply, a timeout and a loss can't settle it
   * twice: the later ones get undefined.
   */
  #takePending(channelId: string): PendingChannel | undefined {
    const pending = this.#pending.get(channelId);
    this.#pending.delete(channelId);
    pending?.cancelTimer();
    return pending;
  }

  /** All that hangs on a process fails with it. */
  #lose(running: BrokerProcess, reason: Error): void {
    if (this.#process !== running) return;
    // Cleared before anyone is told, so a handler that opens a channel in response starts a new
    // process.
    this.#process = undefined;
    running.cancelTimer();
    running.started.reject(reason);
    for (const channelId of this.#pending.keys()) this.#takePending(channelId)?.created.reject(new Error(UNAVAILABLE));
    // Each failing channel removes itself from the map during this loop, which a Map's iteration
    // allows.
    for (const channel of this.#channels.values()) channel.fail();
  }

  #send(message: HostToBroker): void {
    const input = this.#process?.child.stdin;
    if (!input?.writable) throw new Error(UNAVAILABLE);
    input.write(encodeBrokerMessage(message));
  }

  /** For what needs no telling to a broker that is gone. */
  #sendIfReady(message: HostToBroker): void {
    if (this.#process?.ready && this.#process.child.stdin.writable) this.#send(message);
  }

  #after(delayMs: number, run: () => void): CancelTimer {
    return this.#clock.after(delayMs, run, { background: true });
  }
}

export interface BrokerPlaces {
  readonly packaged: boolean;
  /** The folder of the bundles, and of what a package puts beside them. */
  readonly built: string;
  readonly applicationRoot: string;
}

export function defaultWindowsTerminalControlBrokerPath(
  { packaged, built, applicationRoot }: BrokerPlaces,
  platform = process.platform,
  architecture = process.arch,
): string {
  if (platform !== 'win32') throw new Error('Windows terminal-control broker requested off Windows');
  // Unpackaged, the folder depends on the architecture, such as `win32-x64` for x64; a packaged
  // path names none.
  const folder = packaged
    ? path.join(built, 'terminal-control')
    : path.join(applicationRoot, 'src/core/native/terminal-control-broker/bin', `win32-${architecture}`);
  return path.join(folder, 'vorn-terminal-control.exe');
}

/** The host's one broker, made at its first use. Other systems have none. */
export function windowsTerminalControlBrokerHolder(
  platform: NodeJS.Platform,
  create: () => WindowsTerminalControlBroker,
): { broker(): WindowsTerminalControlBroker | undefined; dispose(): void } {
  let held: WindowsTerminalControlBroker | undefined;
  return {
    broker: () => (platform === 'win32' ? (held ??= create()) : undefined),
    dispose() {
      held?.dispose();
      // Forgotten after its disposal, so a later `broker()` on Windows makes a new one rather than
      // handing out one that refuses to start.
      held = undefined;
    },
  };
}
