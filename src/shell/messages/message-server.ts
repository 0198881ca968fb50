import { once } from 'node:events';
import type { IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { randomBytes } from 'node:crypto';
import { type WebSocket, WebSocketServer } from 'ws';
import { MESSAGE_BYTES } from '../wire/limits.ts';

const TOKEN_BYTES = 32;
/**
 * A page sends its token as soon as the host has told it, which takes a busy machine some seconds. Whoever takes far
 * longer is none. A page turned away would never speak to the host.
 */
const TOKEN_TIMEOUT_MS = 60_000;

/**
 * Where pages connect to the host: a port of this machine alone, since a page has no other fast road.
 * A connection counts only when it comes from the expected origin and begins with a token that the
 * host gave to one document; each token opens one connection.
 */
export interface MessageServer {
  readonly port: number;
  /** A token for one document. `connected` is called at most once. */
  expect(origin: string, connected: (socket: WebSocket) => void): Admission;
  close(): void;
}

export interface Admission {
  readonly token: string;
  withdraw(): void;
}

interface Expected {
  readonly origin: string;
  connected(socket: WebSocket): void;
}

/** `isOwnOrigin` tells which origins may connect at all. */
export async function startMessageServer(isOwnOrigin: (origin: string) => boolean): Promise<MessageServer> {
  const expected = new Map<string, Expected>();
  const server = new WebSocketServer({
    host: '127.0.0.1',
    port: 0,
    perMessageDeflate: false,
    maxPayload: MESSAGE_BYTES,
    verifyClient: ({ origin }: { origin: string }) => isOwnOrigin(origin),
  });
  await once(server, 'listening');

  server.on('connection', (socket: WebSocket, request: IncomingMessage) => {
    const refuse = (): void => socket.terminate();
    const timer = setTimeout(refuse, TOKEN_TIMEOUT_MS).unref();
    socket.on('error', refuse);
    socket.once('close', () => clearTimeout(timer));
    socket.once('message', (data, isBinary) => {
      clearTimeout(timer);
      const token = isBinary ? '' : String(data);
      const document = expected.get(token);
      if (!document || document.origin !== request.headers.origin) {
        refuse();
        return;
      }
      expected.delete(token);
      document.connected(socket);
    });
  });

  return {
    port: (server.address() as AddressInfo).port,
    expect(origin, connected) {
      const token = randomBytes(TOKEN_BYTES).toString('hex');
      expected.set(token, { origin, connected });
      return { token, withdraw: () => expected.delete(token) };
    },
    close() {
      for (const socket of server.clients) socket.terminate();
      server.close();
    },
  };
}
