import { decodeProtocolJson, type ProtocolFrame } from './frames.ts';
import type { ProtocolJsonHandle, ProtocolJsonPool } from './json-pool.ts';
import { INLINE_DECODE_BYTES } from './limits.ts';

/** What a receiver needs of a protocol's parser. */
export interface FrameParser<Message> {
  append(bytes: Uint8Array): void;
  nextFrame(): ProtocolFrame | undefined;
  clear(): void;
  /** Throws for a value that is no message of the protocol. */
  adopt(value: unknown, bytes: number): Message;
}

export interface ReceiverPorts<Message> {
  message(message: Message): void;
  /** The stream can't be decoded any further. Called once at most. */
  fail(error: Error): void;
  pause(): void;
  resume(): void;
  /** By when the next frame must be decoded. */
  deadlineAt(): number;
}

/**
 * A missed decode deadline ends the whole connection, so it is never earlier than an ordinary
 * time-out from now, nor than the deadline of any request whose answer the frame may be.
 */
export function protocolJsonDeadline(
  pending: Iterable<{ readonly deadlineAt: number }>,
  ordinaryMs: number,
  now: number,
): number {
  let deadline = now + ordinaryMs;
  for (const { deadlineAt } of pending) deadline = Math.max(deadline, deadlineAt);
  return deadline;
}

/**
 * Turns one byte stream into messages, in order. Small frames are parsed in place. For a large one
 * the source pauses while the frame waits for room in the pool and is parsed there, so a receiver
 * holds one job at most and a full pool fails nobody.
 */
export class ProtocolJsonReceiver<Message> {
  readonly #handle: ProtocolJsonHandle;
  readonly #parser: FrameParser<Message>;
  readonly #ports: ReceiverPorts<Message>;
  readonly #stop = new AbortController();
  #isDraining = false;

  constructor(pool: Pick<ProtocolJsonPool, 'retain'>, parser: FrameParser<Message>, ports: ReceiverPorts<Message>) {
    this.#handle = pool.retain();
    this.#parser = parser;
    this.#ports = ports;
  }

  /** The chunk's memory belongs to the receiver from then on. */
  push(chunk: Uint8Array): void {
    if (this.#stop.signal.aborted) return;
    this.#parser.append(chunk);
    if (!this.#isDraining) void this.#drain();
  }

  close(): Promise<void> {
    this.#stopDecoding();
    return this.#handle.release();
  }

  #stopDecoding(): void {
    this.#stop.abort(new Error('Protocol decoder is closed'));
    this.#parser.clear();
  }

  async #drain(): Promise<void> {
    const { signal } = this.#stop;
    let isPaused = false;
    this.#isDraining = true;
    try {
      for (let frame = this.#parser.nextFrame(); frame; frame = this.#parser.nextFrame()) {
        const isSmall = frame.bytes <= INLINE_DECODE_BYTES;
        if (!isSmall && !isPaused) {
          isPaused = true;
          this.#ports.pause();
        }
        const value = isSmall ? decodeProtocolJson(frame) : await this.#decodeInPool(frame);
        if (signal.aborted) return;
        this.#ports.message(this.#parser.adopt(value, frame.bytes));
      }
      if (isPaused && !signal.aborted) this.#ports.resume();
    } catch (error) {
      if (signal.aborted) return;
      this.#stopDecoding();
      this.#ports.fail(error instanceof Error ? error : new Error(String(error)));
    } finally {
      this.#isDraining = false;
    }
  }

  async #decodeInPool(frame: ProtocolFrame): Promise<unknown> {
    const { signal } = this.#stop;
    for (let wait = this.#handle.vacancy(); wait && !signal.aborted; wait = this.#handle.vacancy()) await wait;
    return await this.#handle.decode(frame, signal, this.#ports.deadlineAt());
  }
}
