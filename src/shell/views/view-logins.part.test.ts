/*
 * Runs a view against a small HTTP server that wants a login, once by Basic and once by Digest,
 * and checks who is asked and who gets the password. The server notes requests in `seen`, the
 * view's `loginWanted` calls gather in `wanted`, and the test compares both with what it expects.
 * Server and test both raise `nonce`, which makes earlier Digest answers stale. The steps build on
 * one another: no login, a wrong one, the right one, a stale challenge, then another host.
 */
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { sharedDesktop } from '../testing/shared-desktop.ts';

const md5 = (text: string): string => createHash('md5').update(text).digest('hex');
const HOST = { basic: 'localhost', digest: '127.0.0.1' };

let server: Server;
let port: number;
let seen: string[];
let nonce = 1;

/** As a server does that knows "me" with the password "päss:word", and gives each nonce for ten requests. */
function isIn({ headers: { authorization = '' }, method, url }: IncomingMessage): boolean {
  const [, basic] = /^Basic (.*)$/.exec(authorization) ?? [];
  if (basic !== undefined) return Buffer.from(basic, 'base64').toString() === 'me:päss:word';
  const {
    uri,
    nc,
    cnonce,
    response,
    nonce: used,
  } = Object.fromEntries(
    Array.from(authorization.matchAll(/(\w+)="?([^",]*)/g), ([, name, value]) => [name, value]),
  ) as Record<string, string>;
  // Raised before the comparison below, so the request that reaches the limit is itself refused
  // and has to come again with the new nonce.
  if (Number(nc) >= 10) nonce += 1;
  // The realm is hashed with plain quotes, though the header sends them escaped, so the client has
  // to unescape it first.
  const secret = md5(`me:"here":päss:word`);
  return (
    used === `n${nonce}` &&
    uri === url &&
    response === md5(`${secret}:${used}:${nc}:${cnonce}:auth:${md5(`${method}:${uri}`)}`)
  );
}

beforeAll(async () => {
  server = createServer((request, response) => {
    const { url = '', headers } = request;
    const [host] = headers.host!.split(':');
    seen.push(`${host} ${url} ${/^\w*/.exec(headers.authorization ?? '')![0]}`);
    if (url === '/open') return void response.end('open');
    if (!isIn(request)) {
      // A wrong password under the current nonce gives `stale=false`, and the person is asked
      // again. An older nonce gives `stale=true`, and `ViewLogins` keeps the login for another
      // try.
      const isStale = headers.authorization?.includes('Digest') && !headers.authorization.includes(`"n${nonce}"`);
      const digest = `Digest realm="\\"here\\"", nonce="n${nonce}", qop="auth,auth-int", stale=${isStale}`;
      const ways = host === HOST.basic ? ['Negotiate', 'Basic realm="here"'] : [digest, 'Basic realm="here"'];
      return void response.writeHead(401, { 'www-authenticate': ways, 'content-type': 'text/html' }).end('denied');
    }
    if (url === '/away') return void response.writeHead(302, { location: `http://127.0.0.2:${port}/open` }).end();
    response.writeHead(200, { 'content-type': url.endsWith('.js') ? 'text/javascript' : 'text/html' });
    response.end(url.endsWith('.js') ? 'document.title = "script"' : '<title>in</title><script src="/a.js"></script>');
  });
  await once(server.listen(0), 'listening');
  port = (server.address() as AddressInfo).port;
});
afterAll(() => {
  server.closeAllConnections();
  server.close();
});

test.each(['basic', 'digest'] as const)(
  'a %s login is asked for by the window alone, and only its server gets it',
  async (way) => {
    seen = [];
    const { opened } = await sharedDesktop();
    const wanted: string[] = [];
    const view = opened.window.createView({
      label: 'View',
      mayNavigate: () => true,
      loginWanted: (origin, isRefused) => wanted.push(`${origin} ${isRefused}`),
    });
    const origin = `http://${HOST[way]}:${port}`;
    await view.load(`${origin}/`);
    const fetched = (url = '/data') =>
      view.run(`fetch('${url}', { mode: 'no-cors' }).then(({ status }) => status, String)`);
    expect(await fetched()).toBe(401);
    expect(await fetched()).toBe(401);
    // One for the page and two for the fetches.
    expect(wanted.splice(0)).toEqual(Array(3).fill(`${origin} false`));

    view.signIn(origin, { name: 'me', password: 'wrong' });
    await expect.poll(() => wanted.at(-1)).toBe(`${origin} true`);
    wanted.length = 0;
    view.signIn(origin, { name: 'me', password: 'päss:word' });
    // The page's own title is `in`; only /a.js makes it `script`, so the script's request must
    // have been signed too.
    await expect.poll(() => view.state().title).toBe('script');
    for (let count = 0; count < 5; count++) expect(await fetched(`/data?${count}`)).toBe(200);
    expect(seen.some((line) => line.endsWith(way === 'basic' ? 'Digest' : 'Basic'))).toBe(false);
    expect(wanted).toEqual([]);

    // The server forgets what it has said, and no one is asked again.
    nonce += 1;
    await view.load(`${origin}/later`);
    await expect.poll(() => view.state().title).toBe('script');
    expect(wanted).toEqual([]);

    await fetched('/away');
    await fetched(`http://127.0.0.2:${port}/open`);
    await view.load(`${origin}/away`);
    // The scheme after the last space is empty: the redirected fetch, the direct one and the
    // redirected load all came without the login.
    expect(seen.filter((line) => line.startsWith('127.0.0.2'))).toEqual(Array(3).fill('127.0.0.2 /open '));
    view.close();
  },
);
