/** Where the person's browser comes back to after a sign-in: a port of this machine that takes one answer. */
import { timingSafeEqual } from 'node:crypto';
import type { AddressInfo } from 'node:net';
import { createServer } from '../../../platform/http.ts';
import { codedError } from '../../../plugin-host/services/contract.ts';

const PATH = '/callback';
const PAGE = '<!doctype html><meta charset="utf-8"><title>Vorn</title><p>You can close this page and return to Vorn.';

export interface OAuthRedirect extends AsyncDisposable {
  readonly url: string;
  /** The code of the one answer that carries this sign-in's state. */
  readonly code: Promise<string>;
}

function isSame(given: string, expected: string): boolean {
  const [one, other] = [Buffer.from(given), Buffer.from(expected)];
  return one.length === other.length && timingSafeEqual(one, other);
}

export async function openOAuthRedirect(state: string, signal: AbortSignal): Promise<OAuthRedirect> {
  const code = Promise.withResolvers<string>();
  // Whoever gave up early no longer waits for it.
  code.promise.catch(() => {});
  const abort = (): void => code.reject(codedError('mcp_oauth_cancelled'));
  signal.addEventListener('abort', abort, { once: true });
  const server = createServer((request, response) => {
    const { pathname, searchParams } = new URL(request.url ?? '/', 'http://localhost');
    // Any page can send the browser here; only the server that was asked knows the state.
    if (pathname !== PATH || !isSame(searchParams.get('state') ?? '', state)) return void response.writeHead(404).end();
    response.writeHead(200, { 'content-type': 'text/html; charset=utf-8', connection: 'close' }).end(PAGE);
    const given = searchParams.get('code');
    if (given) code.resolve(given);
    else code.reject(codedError('mcp_oauth_declined'));
  });
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject).listen(0, '127.0.0.1', resolve);
  });
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}${PATH}`,
    code: code.promise,
    async [Symbol.asyncDispose]() {
      signal.removeEventListener('abort', abort);
      const closed = new Promise((resolve) => server.close(resolve));
      server.closeIdleConnections();
      await closed;
    },
  };
}
