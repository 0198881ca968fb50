import {
  ContentLengthFrames,
  decodeProtocolJson,
  type ProtocolFrame,
} from '../../../language-services/protocol/frames.ts';

export { encodeLspMessage as encodeDapMessage } from '../../../language-services/protocol/frames.ts';

/** Frames an adapter's output. What a message holds is for its reader to check. */
export class DapMessageParser extends ContentLengthFrames {
  constructor() {
    super('DAP');
  }

  nextFrame(): ProtocolFrame | undefined {
    return this.next();
  }

  adopt(value: unknown): unknown {
    return value;
  }

  /** Decodes on the calling thread. A session takes a receiver instead, which gives large messages to a worker. */
  push(chunk: Uint8Array): unknown[] {
    this.append(chunk);
    const messages: unknown[] = [];
    for (let frame = this.nextFrame(); frame; frame = this.nextFrame()) messages.push(decodeProtocolJson(frame));
    return messages;
  }
}
