import type { Clone } from '#contracts/shared/shell/index.ts';
import type { WebSocket } from 'ws';
import { Link } from '../wire/link.ts';
import { bulkTexts } from './bulk-texts.ts';

export interface PageMessages {
  request(channel: string, values: readonly Clone[]): unknown;
  notify(channel: string, values: readonly Clone[]): void;
  closed(): void;
}

/** The host's end of one document's connection. It ends with the document. */
export class PageConnection {
  readonly #socket: WebSocket;
  readonly #link: Link;
  readonly #messages: PageMessages;

  constructor(socket: WebSocket, messages: PageMessages) {
    this.#socket = socket;
    this.#messages = messages;
    this.#link = new Link({
      texts: bulkTexts,
      transmit: (frame, as) => socket.send(frame, { binary: as === 'bytes' }),
      receive: ([kind, channel, id], value) => this.#receive(kind, channel as string, id as number, value as Clone[]),
    });
    socket.on('message', (data: Buffer, isBinary) => this.#accept(isBinary ? data : data.toString()));
    socket.once('close', () => {
      this.#link.close();
      messages.closed();
    });
  }

  send(channel: string, values: readonly Clone[]): void {
    if (this.#isOpen()) this.#link.send(['event', channel], values, 'in turn');
  }

  close(): void {
    this.#socket.terminate();
  }

  #isOpen(): boolean {
    return this.#socket.readyState === this.#socket.OPEN;
  }

  #accept(frame: string | Uint8Array): void {
    try {
      this.#link.accept(frame);
    } catch (error) {
      console.error('[shell] a page sent a message that can’t be read:', error);
      this.close();
    }
  }

  #receive(kind: string | number | undefined, channel: string, id: number, values: readonly Clone[]): void {
    if (kind === 'request') void this.#answer(channel, id, values);
    else this.#messages.notify(channel, values);
  }

  async #answer(channel: string, id: number, values: readonly Clone[]): Promise<void> {
    try {
      const value = await this.#messages.request(channel, values);
      if (this.#isOpen()) this.#link.send(['answer', id], value, 'in pieces');
    } catch (error) {
      if (this.#isOpen()) this.#link.send(['failure', id], failureOf(error), 'in pieces');
    }
  }
}

/** What the page needs to build the same error again. */
function failureOf(error: unknown): Clone {
  if (!(error instanceof Error)) return { name: 'Error', message: String(error) };
  const { code } = error as NodeJS.ErrnoException;
  const known = typeof code === 'string' || typeof code === 'number';
  return { name: error.name, message: error.message, ...(known ? { code } : {}) };
}
