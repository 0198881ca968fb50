import type {
  BulkChannel,
  CallChannel,
  ChannelFamily,
  OneWayChannel,
  RequestChannel,
  Signature,
} from '#contracts/shared/channels/channel.ts';
import type { Call, CallOwner, ChannelRegistrar } from '#contracts/shared/channels/host.ts';
import { familiesOf, rowsOf } from '#contracts/shared/channels/rows.ts';
import { deferChannels } from './deferred-channels.ts';
import { handleTypedIpc, onTypedIpc } from './handle.ts';
import type { ChannelPort } from './port.ts';

function callsOf(families: readonly ChannelFamily[]): CallChannel[] {
  return families.flatMap(rowsOf).flatMap(({ channel }) => (channel.sort === 'event' ? [] : [channel]));
}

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

  /**
   * Serves families whose handlers are loaded at the first call. Answers how to make the registrar for the code that
   * `load` brings; each attempt to load takes a new one.
   */
  defer(families: readonly ChannelFamily[], loading: Parameters<typeof deferChannels>[2]): () => ChannelHandlers {
    const calls = callsOf(families);
    for (const { name } of calls) this.#claim(name);
    const port = deferChannels(this.#port, calls, loading);
    return () => new ChannelHandlers(port, this.#owner);
  }

  /** The names of the channels that a page could call in vain. */
  missing(automation: boolean): readonly string[] {
    return this.unserved(familiesOf(automation));
  }

  unserved(families: readonly ChannelFamily[]): readonly string[] {
    return callsOf(families)
      .map(({ name }) => name)
      .filter((name) => !this.#registered.has(name));
  }

  #claim(name: string): void {
    if (this.#registered.has(name)) throw new Error(`${name} has a handler already`);
    this.#registered.add(name);
  }
}
