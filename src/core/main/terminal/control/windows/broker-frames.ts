import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { FRAME_HEADER_BYTES, framed } from '../frames.ts';
import { MAX_TERMINAL_CONTROL_FRAME_BYTES } from '../limits.ts';

export const BROKER_PROTOCOL = 1;
export const CHANNEL_ID = /^[\w-]{22}$/;

/** A whole control frame. */
export const MAX_CHANNEL_DATA_BYTES = MAX_TERMINAL_CONTROL_FRAME_BYTES + FRAME_HEADER_BYTES;

/** That in base64, with room for what is around it. */
export const MAX_BROKER_FRAME_BYTES = 131_072;

/** A virus scanner looks at a new program for seconds before it may run. */
export const BROKER_START_TIMEOUT_MS = 10_000;

export const BROKER_SHUTDOWN_MS = 500;

export type HostToBroker =
  | { readonly type: 'hello'; readonly protocol: number }
  | { readonly type: 'create' | 'close'; readonly channelId: string }
  | { readonly type: 'write'; readonly channelId: string; readonly data: string }
  | { readonly type: 'shutdown' };

/**
 * The broker answers "ready" with `protocol`; and, each with `channelId`, "created" with `endpoint` or "refused",
 * "data" with `data` in base64, and "closed" or "failed".
 */
export type BrokerMessage = Readonly<Record<string, unknown>> & { readonly type: string };

const isFrameSize = (length: number): boolean => length >= 2 && length <= MAX_BROKER_FRAME_BYTES;

export function encodeBrokerMessage(message: HostToBroker): Buffer {
  const body = Buffer.from(JSON.stringify(message));
  if (!isFrameSize(body.length)) throw new Error('terminal-control broker frame is out of bounds');
  return framed(body);
}

export function parseBrokerMessage(body: Uint8Array): BrokerMessage {
  let message: unknown;
  try {
    message = JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(body));
  } catch (cause) {
    throw new Error('invalid terminal-control broker frame', { cause });
  }
  if (!isPlainRecord(message) || typeof message['type'] !== 'string')
    throw new Error('invalid terminal-control broker message');
  return message as BrokerMessage;
}

/** Reads what one broker process writes. It keeps less than one frame, since a size is judged as soon as it is read. */
export class BrokerFrameReader {
  #input: Buffer = Buffer.alloc(0);

  *push(chunk: Buffer): Generator<BrokerMessage> {
    this.#input = Buffer.concat([this.#input, chunk]);
    while (this.#input.length >= FRAME_HEADER_BYTES) {
      const length = this.#input.readUInt32BE();
      if (!isFrameSize(length)) throw new Error('invalid terminal-control broker frame size');
      const end = FRAME_HEADER_BYTES + length;
      if (this.#input.length < end) return;
      const body = this.#input.subarray(FRAME_HEADER_BYTES, end);
      this.#input = this.#input.subarray(end);
      yield parseBrokerMessage(body);
    }
  }
}
