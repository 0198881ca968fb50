/** A fake Quorvane service, and the package that describes it, with its codec running in the test. */
import { mkdirSync, writeFileSync } from 'node:fs';
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import path from 'node:path';
import { json } from 'node:stream/consumers';
import { onTestFinished } from 'vitest';

/**
 * It starts with 't' to fit the tokenPattern of the descriptor below.
 */
export const SERVICE_TOKEN = 't'.repeat(43);

export interface SeenRequest {
  readonly method: string;
  readonly url: string;
  readonly headers: IncomingMessage['headers'];
  /**
   * Null for a GET, else the parsed JSON.
   */
  readonly body: unknown;
}

/**
 * Gets the request as recorded and may leave out every part of the answer: the status is then 200
 * and the body empty.
 */
type Reply = (request: SeenRequest) => { readonly status?: number; readonly body?: unknown; readonly headers?: object };

/** Announces itself in the home directory, as the service does. `atEnd` is told how to end it. */
export async function startFakeQuorvane(
  homeDir: string,
  reply: Reply = () => ({ body: { ok: true } }),
  atEnd: (end: () => void) => void = onTestFinished,
) {
  const requests: SeenRequest[] = [];
  // Read anew for every request, so a test can swap reply while the server runs. waiting counts
  // the requests now held open without an answer.
  const state = { reply, waiting: 0 };
  const server = createServer((request, response) => {
    void (async () => {
      const { method = '', url = '', headers } = request;
      // A GET has no body, and parsing an empty one as JSON would throw.
      const body = method === 'GET' ? null : await json(request);
      const seen = { method, url, headers, body };
      // Recorded before the reply is chosen, so a request that never gets an answer can still be
      // seen by the test.
      requests.push(seen);
      const answer = state.reply(seen);
      // Compared by identity: another empty object would be answered with 200 and no body.
      if (answer === NO_ANSWER) {
        state.waiting += 1;
        // The count falls when the connection closes, which shows a test that the client has given
        // up.
        response.once('close', () => (state.waiting -= 1));
        return;
      }
      // The reply's headers are spread last, so they can replace the content type.
      response.writeHead(answer.status ?? 200, { 'content-type': 'application/json', ...answer.headers });
      // A string goes out as it is, which lets a test send broken JSON. Other values are
      // serialized.
      response.end(
        answer.body === undefined
          ? undefined
          : typeof answer.body === 'string'
            ? answer.body
            : JSON.stringify(answer.body),
      );
    })();
  });
  // Port 0 lets the system pick a free one, so that tests can run side by side. The port is known
  // only once listening has begun.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  atEnd(() => {
    // close alone would wait for open connections, and those left without an answer don't end by
    // themselves.
    server.closeAllConnections();
    server.close();
  });
  const { port } = server.address() as AddressInfo;
  const file = path.join(homeDir, '.quorvane/service.json');
  // Can be called again with another token to act out a service that has changed its own.
  const announce = (token = SERVICE_TOKEN, mode = 0o600): void => {
    mkdirSync(path.dirname(file), { recursive: true });
    writeFileSync(file, JSON.stringify({ port, token }), { mode });
  };
  // Written after listening has begun, so whoever reads the file finds a port that answers.
  announce();
  return { requests, state, port, file, announce };
}

/** The service never answers this request. */
export const NO_ANSWER = {};

/** Each task of a real codec takes a process, so a write needs more time then. */
export function quorvaneDescriptor(pluginId: string, writeTimeoutMs = 1000) {
  // Shared defaults of a plain read. login is a read by effect as well, but it is a POST with its
  // own shorter limit, so it doesn't use them.
  const read = { method: 'GET', effect: 'read', timeoutMs: 20_000 } as const;
  // The parts refer to each other by name, so rename them together: login in credentialDrafts must
  // match an operation's id, and each codecOperation must be known to the codec. A write refused
  // with 409 and error.code 'exists' is declared as an answer under 'conflict'. With redact
  // 'failures', a successful login answer stays whole.
  return {
    schema: 'product-host-contract@1',
    provider: { pluginId, descriptorId: 'host' },
    contract: {
      coordinate: 'vorn.services.quorvane',
      version: 1,
      discovery: { portFrom: 1024, portTo: 65_535, protocol: 3 },
      operations: [
        { id: 'search', path: '/v1/notes', storage: true, codecOperation: 'query', ...read },
        {
          id: 'write',
          method: 'POST',
          path: '/v1/notes',
          effect: 'write',
          timeoutMs: writeTimeoutMs,
          storage: true,
          codecOperation: 'body',
          envelopes: [{ status: 409, path: ['error', 'code'], equals: 'exists', envelope: 'conflict' }],
        },
        { id: 'login', method: 'POST', path: '/v1/login', effect: 'read', timeoutMs: 5000, codecOperation: 'body' },
      ],
    },
    adapter: {
      transport: {
        discoveryFile: '.quorvane/service.json',
        discoveryDomain: 'sample',
        discoveryOperation: 'discover',
        tokenPattern: '^t',
        protocolHeader: 'X-Quorvane-Protocol',
        storageHeader: 'X-Quorvane-Storage',
        displayName: 'Quorvane',
      },
      remote: {
        modeSetting: 'mode',
        endpointSetting: 'endpoint',
        credentialKey: 'token',
        originScopeId: 'team',
        protocol: 'https',
        auth: 'principal-bearer',
      },
      credentialDrafts: [{ operation: 'login', redact: 'failures' }],
      project: {
        primarySetting: 'storage',
        referencesSetting: 'references',
        codecOperation: 'bind',
        maxReferences: 4,
        maxSourceChars: 1000,
        namePattern: '^[a-z-]+$',
      },
      deployment: {
        request: { type: 'object', properties: {}, required: [] },
        actions: [
          { operation: 'deploy', action: 'acquire' },
          { operation: 'deployed', action: 'release' },
        ],
      },
    },
  };
}
