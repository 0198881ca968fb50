/*
 * Serves HTTP on the local machine for the courier sample, and bundles the sample to talk to it. A
 * request is read to its end, recorded in `heard` and answered by its path. Some answers stay open
 * until the client leaves, and `/large` stops part of the way until `finish` is called, so a test
 * can act in between. The servers have to run before the sample is bundled, since their origins go
 * into its manifest.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import { createServer } from 'node:http';
import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import { onTestFinished } from 'vitest';
import type { PluginHttpOriginScope } from '#contracts/plugin-api/http/scopes.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { bundleSamplePlugin } from '../bundle.ts';
import { makeProject } from '../../driver/fixture.ts';

/**
 * One MiB isn't a multiple of the five bytes of `tide\n`: 1048576 is 5 × 209715 + 1, so each piece
 * ends with a lone `t`.
 */
const PIECE = Buffer.alloc(1024 * 1024, 'tide\n');
/** More than a plugin could write into a file by itself. */
export const LARGE_BYTES = 136 * PIECE.length;

interface Heard {
  readonly path: string;
  readonly authorization: string | undefined;
  readonly body: string;
}

export interface CourierServer {
  readonly origin: string;
  readonly heard: Heard[];
  /** How many answers of "/long" somebody still listens to. */
  listeners(): number;
  /** Lets "/large" be finished. */
  finish(): void;
}

/** What the sample talks to. A path that it doesn't know gets "{}". `atEnd` is told how to end it. */
export async function startCourierServer(atEnd: (end: () => void) => void = onTestFinished): Promise<CourierServer> {
  const heard: Heard[] = [];
  // Shared by all answers of `/large`. If `finish` is called before one is asked for, that answer
  // doesn't stop at all.
  const finished = Promise.withResolvers<void>();
  let listeners = 0;

  async function* large(): AsyncGenerator<Buffer> {
    for (let piece = 0; piece < LARGE_BYTES / PIECE.length; piece += 1) {
      // Eight pieces, 8 MiB, go out at once, and the other 128 wait for `finish`. Until then a
      // transfer can't be complete.
      if (piece === 8) await finished.promise;
      yield PIECE;
    }
  }

  async function answer({ path, body }: Heard, response: ServerResponse): Promise<void> {
    // The base is there only because a bare path can't be parsed. Its host isn't used.
    const url = new URL(path, 'http://a');
    const json = (value: unknown) => response.setHeader('content-type', 'application/json').end(JSON.stringify(value));
    switch (url.pathname) {
      case '/never':
        // Returns without ending the response, so the client waits until it gives up or the
        // connection is closed.
        return;
      case '/plain':
        return void response.setHeader('set-cookie', 'sid=hidden').end(`heard ${body}`);
      case '/short':
      case '/long':
        response.write('first');
        if (url.pathname === '/short') return void response.end();
        // The server doesn't end this answer, so `close` comes when the connection goes, and the
        // count falls with it.
        listeners += 1;
        return void response.once('close', () => (listeners -= 1));
      case '/redirect':
        return void response.writeHead(302, { location: url.searchParams.get('to')! }).end();
      case '/login':
        return void json({ user: 'ada', token: 'session-token-1' });
      case '/echo':
        return void json({ said: JSON.parse(body) });
      case '/me':
        return void json({ name: 'Ada' });
      case '/large':
        response.setHeader('content-length', LARGE_BYTES);
        // Rejects when the client leaves early. The `catch` of the request handler takes that and
        // destroys the response.
        return await pipeline(large(), response);
      default:
        return void json({});
    }
  }

  const server = createServer((request: IncomingMessage, response) => {
    text(request)
      .then((body) => {
        const one = { path: request.url!, authorization: request.headers.authorization, body };
        // Recorded before the answer is given, so whoever has the answer finds the request in
        // `heard`.
        heard.push(one);
        return answer(one, response);
      })
      .catch(() => response.destroy());
  });
  // Port 0 lets the system choose a free one, which is known only once the server listens.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  // `close` alone would wait for the answers that `/never` and `/long` leave open, so their
  // connections are closed as well.
  atEnd(() => server.close().closeAllConnections());
  return {
    origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    heard,
    listeners: () => listeners,
    finish: finished.resolve,
  };
}

/** The sample, declared for one of the servers and told of both. */
export async function bundleCourier(
  { origin }: Pick<CourierServer, 'origin'>,
  other: Pick<CourierServer, 'origin'>,
  changes: Partial<PluginManifest> = {},
  moreScopes: readonly PluginHttpOriginScope[] = [],
): Promise<string> {
  const settings = Object.entries({ server: origin, other: other.origin }).map(([key, value]) => ({
    key,
    title: key,
    type: 'string' as const,
    default: value,
  }));
  const header = { type: 'header', name: 'authorization', scheme: 'bearer' } as const;
  // The token at `/token` of a POST's answer may go back only through the slot `session` of this
  // same scope.
  const api = {
    id: 'api',
    fixed: [origin],
    requestSecretSlots: [
      { id: 'password', kind: 'utf8-text', placement: { type: 'json-string', pointer: '/password' } },
      { id: 'session', kind: 'utf8-text', placement: header },
    ],
    responseCaptures: [
      {
        id: 'session',
        methods: ['POST'],
        maxBytes: 256,
        jsonPointer: '/token',
        allowedHttpBindings: [{ originScopeId: 'api', slotId: 'session' }],
      },
    ],
    largeDownload: { maxBytes: LARGE_BYTES, idleTimeoutMs: 60_000, totalTimeoutMs: 600_000 },
  } as const;
  // `changes` comes last and replaces whole keys, so `permissionScopes` given there would drop
  // `api`. `moreScopes` adds to the list instead.
  const { folder } = await bundleSamplePlugin('courier', makeProject(), {
    privateHttp: [{ protocol: 'http:', hostname: '127.0.0.1', port: Number(new URL(origin).port) }],
    permissionScopes: { http: { origins: [api, { id: 'added', allowUserOrigins: true }, ...moreScopes] } },
    contributes: {
      views: [{ id: 'courier', surface: 'panel', title: 'Courier', icon: 'search' }],
      settings,
    },
    ...changes,
  });
  return folder;
}
