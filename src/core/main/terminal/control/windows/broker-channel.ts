/*
 * Carries the bytes of one control server to the owner of the pipe, and that owner's reports back
 * to the server's handlers. A local close, a failure and a remote close all pass through `#end`,
 * so the first of them wins and later ones do nothing.
 */
import type { ControlTransport, TransportHandlers } from '../transport.ts';
import { MAX_CHANNEL_DATA_BYTES } from './broker-frames.ts';

export interface ChannelOwner {
  writeChannel(channelId: string, bytes: Uint8Array): void;
  closeChannel(channelId: string): void;
  forgetChannel(channelId: string, channel: BrokerChannel): void;
}

/** One named pipe of the broker, as the transport of one control server. It ends once, from either side. */
export class BrokerChannel implements ControlTransport {
  readonly endpoint: string;
  readonly #owner: ChannelOwner;
  readonly #channelId: string;
  readonly #handlers: TransportHandlers;
  #closed = false;

  constructor(owner: ChannelOwner, channelId: string, endpoint: string, handlers: TransportHandlers) {
    this.#owner = owner;
    this.#channelId = channelId;
    this.endpoint = endpoint;
    this.#handlers = handlers;
  }

  write(bytes: Uint8Array): void {
    // An empty or oversized write throws just as one after the end does, so callers must split
    // larger data.
    if (this.#closed || bytes.length === 0 || bytes.length > MAX_CHANNEL_DATA_BYTES) {
      throw new Error('terminal-control broker channel write is unavailable');
    }
    this.#owner.writeChannel(this.#channelId, bytes);
  }

  destroy(): void {
    if (this.#end()) this.#owner.closeChannel(this.#channelId);
  }

  async dispose(): Promise<void> {
    this.destroy();
  }

  receive(bytes: Uint8Array): void {
    if (!this.#closed) this.#handlers.onData(bytes);
  }

  fail(): void {
    if (this.#end()) this.#handlers.onError();
  }

  remoteClose(): void {
    if (this.#end()) this.#handlers.onClose();
  }

  #end(): boolean {
    if (this.#closed) return false;
    // Set before anyone is told, so a handler that calls `destroy` in response finds the channel
    // ended and sends no close.
    this.#closed = true;
    this.#owner.forgetChannel(this.#channelId, this);
    return true;
  }
}
