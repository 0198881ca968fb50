import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { ContentLengthFrames, decodeProtocolJson, type ProtocolFrame } from './frames.ts';

/** A request, an answer or a notification; none of its members has been checked. */
export type LspMessage = Readonly<Record<string, unknown>>;

/** Frames a language server's output, and remembers how large each message was so that nobody encodes it again. */
export class LspMessageParser extends ContentLengthFrames {
  readonly #frameBytes = new WeakMap<object, number>();

  constructor() {
    super('LSP');
  }

  nextFrame(): ProtocolFrame | undefined {
    return this.next();
  }

  adopt(value: unknown, bytes: number): LspMessage {
    if (!isPlainRecord(value)) throw new Error('Invalid LSP JSON-RPC message');
    for (const part of [value, value['params'], value['result']]) if (isObject(part)) this.#frameBytes.set(part, bytes);
    return value;
  }

  /** The size of the frame that carried a message, its parameters or its result. */
  messageBytes(value: unknown): number | undefined {
    return isObject(value) ? this.#frameBytes.get(value) : undefined;
  }

  /** Decodes on the calling thread, whatever the size. Connections use a `ProtocolJsonReceiver` instead. */
  push(chunk: Uint8Array | string): LspMessage[] {
    this.append(typeof chunk === 'string' ? Buffer.from(chunk) : chunk);
    const messages: LspMessage[] = [];
    for (let frame = this.nextFrame(); frame; frame = this.nextFrame())
      messages.push(this.adopt(decodeProtocolJson(frame), frame.bytes));
    return messages;
  }
}

function isObject(value: unknown): value is object {
  return typeof value === 'object' && value !== null;
}
