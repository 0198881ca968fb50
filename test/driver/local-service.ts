/*
 * Runs an HTTP server for a test and records what it receives. A request is read to its end, added
 * to the list and only then handed to `answer`, which has to end the response itself. A failure on
 * the way cuts the connection.
 */
import { once } from 'node:events';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { onTestFinished } from 'vitest';

interface ServedRequest {
  readonly path: string;
  readonly body: string;
  readonly authorization: string | undefined;
  readonly cookie: string | undefined;
}

export interface LocalService {
  /** Without a final slash. */
  readonly origin: string;
  readonly requests: readonly ServedRequest[];
  /**
   * A function, since a number would stay as it was at the start. Three requests over one kept
   * connection count as 1.
   */
  readonly connections: () => number;
}

/** A web service on loopback that remembers what it was sent. `atEnd` is told how to end it. */
export async function startLocalService(
  answer: (path: string, response: ServerResponse) => unknown = (_path, response) => response.end('{}'),
  host = '127.0.0.1',
  atEnd: (end: () => void) => void = onTestFinished,
): Promise<LocalService> {
  const requests: ServedRequest[] = [];
  let connections = 0;
  const server = createServer((request, response) => {
    const path = request.url ?? '';
    text(request)
      .then((body) => {
        const { authorization, cookie } = request.headers;
        // Comes before the answer, so a client that has its response finds its request in the
        // list.
        requests.push({ path, body, authorization, cookie });
        return answer(path, response);
      })
      .catch(() => response.destroy());
  });
  server.on('connection', () => (connections += 1));
  await once(server.listen(0, host), 'listening');
  // close() alone would wait for a response that never ends.
  atEnd(() => server.close().closeAllConnections());
  const { port } = server.address() as AddressInfo;
  return { origin: `http://${host}:${port}`, requests, connections: () => connections };
}
