/*
 * Keeps one document's conversation with the host going over successive sockets. Incoming frames
 * pass through the lasting stream, which hands port frames to the ports and the rest to the link;
 * the link yields notifications and requests, and a request is answered under its id. Both the
 * link and the ports send through the same stream. When a socket closes, the stream is detached
 * and a new admission is asked for, until the connection itself is closed or gets something
 * unreadable.
 */
import type { Clone } from '#contracts/shared/shell/index.ts';
import type { WebSocket } from 'ws';
import { PagePorts } from '../ports/page-ports.ts';
import { LastingStream } from '../wire/lasting-stream.ts';
import { Link } from '../wire/link.ts';
import { isPortFrame } from '../wire/port-table.ts';
import { bulkTexts } from './bulk-texts.ts';
import type { Admission, MessageServer } from './message-server.ts';

export interface PageConnectionPorts {
  readonly server: MessageServer;
  readonly origin: string;
  /** Hands the document the token for its next socket. */
  giveToken(token: string): void;
  request(channel: string, values: readonly Clone[]): unknown;
  notify(channel: string, values: readonly Clone[]): void;
  /** The page sent what can't be read. The connection has ended, since nothing can go on from there. */
  broken(): void;
}

/** The host's end of one document's connection. It outlives a lost socket, and ends with the document. */
export class PageConnection {
  readonly #page: PageConnectionPorts;
  readonly ports = new PagePorts();
  /**
   * The callback looks up the link only when a frame arrives, so the stream can exist before the
   * constructor has built the link.
   */
  readonly #stream = new LastingStream((frame) =>
    isPortFrame(frame) ? this.ports.accept(frame) : this.#link.accept(frame),
  );
  readonly #link: Link;
  #admission: Admission | null = null;
  #socket: WebSocket | null = null;
  #isClosed = false;
  /** Whether the document has ever had a socket. */
  hasSpoken = false;
  /** When the document last said something. */
  heardAt = Number.NEGATIVE_INFINITY;

  constructor(ports: PageConnectionPorts) {
    this.#page = ports;
    this.#link = new Link({
      texts: bulkTexts,
      transmit: (frame, as) => this.#stream.send(frame, as),
      receive: ([kind, channel, id], value) => this.#receive(kind, channel as string, id as number, value as Clone[]),
    });
    this.ports.connect((frame) => this.#stream.send(frame, 'bytes'));
    // Comes last, so that link and ports are wired up before a socket can arrive.
    this.#admit();
  }

  send(channel: string, values: readonly Clone[]): void {
    if (!this.#isClosed) this.#link.send(['event', channel], values, 'in turn');
  }

  close(): void {
    // Set first, because the terminated socket still emits 'close', and its handler would
    // otherwise ask for a new admission.
    this.#isClosed = true;
    this.#admission?.withdraw();
    this.#socket?.terminate();
    this.#stream.detach();
    this.#link.close();
    this.ports.close();
  }

  #admit(): void {
    this.#admission = this.#page.server.expect(this.#page.origin, (socket) => this.#adopt(socket));
    this.#page.giveToken(this.#admission.token);
  }

  #adopt(socket: WebSocket): void {
    this.#socket = socket;
    this.hasSpoken = true;
    // The ws library delivers text as a buffer too, and only the flag tells the two kinds apart.
    socket.on('message', (data: Buffer, isBinary) => this.#accept(isBinary ? data : data.toString()));
    // The next socket would bring the same frame again.
    socket.on('error', (error: NodeJS.ErrnoException) => error.code?.startsWith('WS_ERR_') && this.#break(error));
    // Other socket errors, such as a reset connection, also end in 'close', so they lead to a new
    // admission and not to the end.
    socket.once('close', () => {
      this.#stream.detach();
      if (!this.#isClosed) this.#admit();
    });
    this.#stream.attach((frame, as) => socket.send(frame, { binary: as === 'bytes' }));
  }

  #accept(frame: string | Uint8Array): void {
    this.heardAt = performance.now();
    try {
      // Frames that arrive after closing still count as heard but are dropped.
      if (!this.#isClosed) this.#stream.accept(frame);
    } catch (error) {
      this.#break(error);
    }
  }

  /**
   * Reports only the first failure, and closes before telling the owner, who then finds the
   * connection already ended.
   */
  #break(error: unknown): void {
    if (this.#isClosed) return;
    console.error('[shell] a page sent a message that can’t be read:', error);
    this.close();
    this.#page.broken();
  }

  #receive(kind: string | number | undefined, channel: string, id: number, values: readonly Clone[]): void {
    // Nothing waits for the answer, so a slow request doesn't hold up later ones. The id matches
    // answers that leave in another order.
    if (kind === 'request') void this.#answer(channel, id, values);
    else this.#page.notify(channel, values);
  }

  async #answer(channel: string, id: number, values: readonly Clone[]): Promise<void> {
    try {
      // Awaiting inside the try turns a plain value, a promise and a synchronous throw into one
      // path. An error thrown while sending the answer also becomes a failure for the page.
      const value = await this.#page.request(channel, values);
      if (!this.#isClosed) this.#link.send(['answer', id], value, 'in pieces');
    } catch (error) {
      if (!this.#isClosed) this.#link.send(['failure', id], failureOf(error), 'in pieces');
    }
  }
}

/** What the page needs to build the same error again. */
function failureOf(error: unknown): Clone {
  // Anything can be thrown: a bare 'x' arrives as an Error with the message 'x'. A code is kept
  // only as a string or number, such as ENOENT.
  if (!(error instanceof Error)) return { name: 'Error', message: String(error) };
  const { code } = error as NodeJS.ErrnoException;
  const known = typeof code === 'string' || typeof code === 'number';
  return { name: error.name, message: error.message, ...(known ? { code } : {}) };
}
