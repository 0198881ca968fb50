/*
 * Maps channel names to the host's code: one handler for requests, or a number of listeners for
 * messages without an answer. Both kinds are kept apart, so a channel may have either or both.
 */
import type { Clone, HostMessages, MessageEvent, Remove } from '#contracts/shared/shell/index.ts';
import { NOTE_PREFIX } from '../wire/notes.ts';

type Handler = (event: MessageEvent, ...values: Clone[]) => unknown;

/** The host's handlers and listeners by channel, shared by all pages. */
export class ChannelTable implements HostMessages {
  readonly #handlers = new Map<string, Handler>();
  readonly #listeners = new Map<string, Set<Handler>>();

  /**
   * A request has one answer, so a second handler is an error and not a replacement.
   */
  handle(channel: string, handler: Handler): Remove {
    if (channel.startsWith(NOTE_PREFIX)) throw new Error(`«${channel}» belongs to the shell`);
    if (this.#handlers.has(channel)) throw new Error(`«${channel}» has a handler already`);
    this.#handlers.set(channel, handler);
    return () => {
      // An old remover called late must not take away a handler registered since.
      if (this.#handlers.get(channel) === handler) this.#handlers.delete(channel);
    };
  }

  on(channel: string, listener: (event: MessageEvent, ...values: Clone[]) => void): Remove {
    // A function of its own, so that the same listener can be added twice and taken back singly.
    const own: Handler = (event, ...values) => listener(event, ...values);
    const listeners = this.#listeners.get(channel) ?? new Set();
    this.#listeners.set(channel, listeners.add(own));
    return () => listeners.delete(own);
  }

  /** Starts the handler at once. */
  request(event: MessageEvent, channel: string, values: readonly Clone[]): unknown {
    const handler = this.#handlers.get(channel);
    if (!handler) throw new Error(`No handler registered for «${channel}»`);
    // Whatever the handler returns or throws goes to the caller unchanged, a promise included.
    return handler(event, ...values);
  }

  notify(event: MessageEvent, channel: string, values: readonly Clone[]): void {
    // Iterates over a copy, so listeners added or removed by a listener don't change the round
    // under way.
    for (const listener of Array.from(this.#listeners.get(channel) ?? [])) {
      // One listener that throws doesn't keep the message from the next.
      try {
        listener(event, ...values);
      } catch (error) {
        console.error(`[shell] a listener of «${channel}» failed:`, error);
      }
    }
  }
}
