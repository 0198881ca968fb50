/*
 * Starts a real HTTP server for a test, reads each request's body to its end, appends the request
 * to the returned list and only then lets the test's callback answer it.
 */
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { onTestFinished } from 'vitest';
import type { PluginPrivateHttpTarget } from '#contracts/plugin-api/packages/manifest.ts';

export interface HeardRequest extends Pick<IncomingMessage, 'method' | 'url' | 'headers'> {
  readonly body: string;
}

export interface TestServer {
  /** Without a final slash. */
  readonly origin: string;
  readonly heard: HeardRequest[];
  /** The declaration with which a plugin may reach it. */
  readonly target: PluginPrivateHttpTarget;
}

/** A web server on loopback. It ends with the test. */
export async function startTestServer(
  answer: (request: HeardRequest, response: ServerResponse) => unknown = (_request, response) => response.end('{}'),
): Promise<TestServer> {
  const heard: HeardRequest[] = [];
  const server = createServer((request, response) => {
    const { method, url, headers } = request;
    text(request)
      .then((body) => {
        const received = { method, url, headers, body };
        heard.push(received);
        // A callback that throws or rejects lands in the catch, which cuts the connection, so the
        // client sees an error and does not wait for an answer.
        return answer(received, response);
      })
      .catch(() => response.destroy());
  });
  // Port 0 makes the system choose a free port, so the address can be read only after 'listening'.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  // Closing alone would wait for connections that clients keep alive.
  onTestFinished(() => server.close().closeAllConnections());
  const { port } = server.address() as AddressInfo;
  return {
    origin: `http://127.0.0.1:${port}`,
    heard,
    target: { protocol: 'http:', hostname: '127.0.0.1', port },
  };
}
