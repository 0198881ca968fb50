import type { BulkChannel, OneWayChannel, RequestChannel, Signature } from '#contracts/shared/channels/channel.ts';
import type { Call, CallOwner, ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import { channelRows } from '#contracts/shared/channels/rows.ts';
import { handleTypedIpc, onTypedIpc } from './handle.ts';
import type { ChannelPort } from './port.ts';

/** The host's registrar. It knows which channels of the table still lack a handler. */
export class ChannelHandlers implements ChannelRegistrar {
  readonly #port: ChannelPort;
  readonly #owner: CallOwner;
  readonly #registered = new Set<string>();

  /**
   * The owner gives calls their rights when their handler brings none of its own, such as
   * `(event, run) => run(controlOf(event.sender))`.
   */
  constructor(port: ChannelPort, owner: CallOwner) {
    this.#port = port;
    this.#owner = owner;
  }

  handle<S extends Signature>(
    channel: RequestChannel<S> | BulkChannel<S>,
    handler: (call: Call, ...args: Parameters<S>) => unknown,
    owner = this.#owner,
  ): void {
    this.#claim(channel.name);
    handleTypedIpc(this.#port, channel, handler, owner);
  }

  on<S extends Signature>(channel: OneWayChannel<S>, handler: (call: Call, ...args: Parameters<S>) => void): void {
    this.#claim(channel.name);
    onTypedIpc(this.#port, channel, handler, this.#owner);
  }

  /** The names of the channels that a page could call in vain. */
  missing(automation: boolean): readonly string[] {
    return channelRows(automation)
      .filter(({ channel }) => channel.sort !== 'event' && !this.#registered.has(channel.name))
      .map(({ channel }) => channel.name);
  }

  #claim(name: string): void {
    if (this.#registered.has(name)) throw new Error(`${name} has a handler already`);
    this.#registered.add(name);
  }
}
