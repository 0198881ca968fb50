import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import type { IncomingMessage } from 'node:http';
import { type AddressInfo, createServer as createListener } from 'node:net';
import type { Duplex } from 'node:stream';
import { type WebSocket, WebSocketServer } from 'ws';
import { MESSAGE_BYTES } from '../wire/limits.ts';

// An import would also load what else the module has, a whole HTTP client, before the first window.
const { createServer } = process.getBuiltinModule('node:http');

const TOKEN_BYTES = 32;
/** Connections that have shown no token yet. A further one takes the place of the oldest, so none keeps a page out. */
export const MOST_STRANGERS = 32;
/** A browser sends its request as soon as it is connected, and a page that was turned away tries again. */
const STRANGER_MS = 5_000;
/** A browser's whole request has some 600 bytes. */
const REQUEST_BYTES = 8 * 1024;
const NAMED_TOKEN = /^sec-websocket-protocol: *(\w+)\r$/im;

/**
 * Where pages connect to the host: a port of this machine alone, since a page has no other fast road.
 * A connection counts only when its request comes from the expected origin and names, as its protocol, a token that
 * the host gave to one document; each token opens one connection. Of any other, nothing but the request's head is read.
 */
export interface MessageServer {
  readonly port: number;
  /** A token for one connection. `connected` is called at most once. */
  expect(origin: string, connected: (socket: WebSocket) => void, largestMessage?: number): Admission;
  close(): void;
}

export interface Admission {
  readonly token: string;
  withdraw(): void;
}

interface Expected {
  readonly origin: string;
  readonly largestMessage: number;
  connected(socket: WebSocket): void;
}

export async function startMessageServer(): Promise<MessageServer> {
  const expected = new Map<string, Expected>();
  const strangers = new Map<Duplex, NodeJS.Timeout>();
  const pages = new Set<WebSocket>();

  function forget(socket: Duplex): void {
    clearTimeout(strangers.get(socket));
    strangers.delete(socket);
  }

  function refuse(socket: Duplex): void {
    forget(socket);
    socket.destroy();
  }

  function meet(socket: Duplex): void {
    if (strangers.size >= MOST_STRANGERS) refuse(strangers.keys().next().value as Duplex);
    strangers.set(socket, setTimeout(refuse, STRANGER_MS, socket).unref());
    socket.once('close', () => forget(socket)).on('error', () => refuse(socket));
    let request = '';
    // A parser of HTTP would make thousands of requests of one packet, and answer some of them by itself.
    socket.on('data', function read(chunk: Buffer) {
      if (request.length + chunk.length > REQUEST_BYTES) return refuse(socket);
      request += chunk.toString('latin1');
      if (!request.includes('\r\n\r\n')) return;
      if (!expected.has(NAMED_TOKEN.exec(request)?.[1] ?? '')) return refuse(socket);
      socket.off('data', read).pause().unshift(request, 'latin1');
      http.emit('connection', socket);
      socket.resume();
    });
  }

  function upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void {
    const token = request.headers['sec-websocket-protocol'] ?? '';
    const page = expected.get(token);
    if (!page || page.origin !== request.headers.origin) {
      refuse(socket);
      return;
    }
    const options = { noServer: true, perMessageDeflate: false, maxPayload: page.largestMessage };
    new WebSocketServer(options).handleUpgrade(request, socket, head, (connection) => {
      expected.delete(token);
      forget(socket);
      pages.add(connection);
      connection.on('error', () => connection.terminate());
      connection.once('close', () => pages.delete(connection));
      page.connected(connection);
    });
  }

  const http = createServer((request) => refuse(request.socket)).on('upgrade', upgrade);
  const server = createListener({ noDelay: true }, meet);
  await once(server.listen(0, '127.0.0.1'), 'listening');

  return {
    port: (server.address() as AddressInfo).port,
    expect(origin, connected, largestMessage = MESSAGE_BYTES) {
      const token = randomBytes(TOKEN_BYTES).toString('hex');
      expected.set(token, { origin, connected, largestMessage });
      return { token, withdraw: () => expected.delete(token) };
    },
    close() {
      for (const socket of strangers.keys()) refuse(socket);
      for (const socket of pages) socket.terminate();
      server.close();
    },
  };
}
