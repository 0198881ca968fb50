/*
 * Tests the way of a plugin's request from the judgement of an address to the reading of the
 * answer. The first cases hand addresses and URLs straight to the judging functions, then a
 * made-up resolver shows which hosts are refused before any connection. Sending is tried against
 * real servers on the loopback interface, while redirects run through a scripted transport, so no
 * case needs the outside network. Refusals are compared with the translated message for their
 * host, which tells one reason from another.
 */
import { once } from 'node:events';
import { createServer } from 'node:net';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { t } from '#contracts/shared/i18n/translation.ts';
import { startTestServer } from '../testing.ts';
import { allowsPrivateDestination, blockedAddress, embeddedIpv4, ipv6Bytes, nonPublicAddress } from './addresses.ts';
import { fetchNoBlockedHops, MAX_REDIRECTS } from './guarded-fetch.ts';
import { pinnedAddresses } from './pinned-addresses.ts';
import { type PinnedRequest, requestPinned } from './pinned-transport.ts';
import { readBoundedResponseBytes, responseMetadata } from './reading.ts';

test.each([
  ['169.254.169.254', 'blocked'],
  ['::ffff:169.254.1.1', 'blocked'],
  ['fe80::1', 'blocked'],
  ['fe80::1%eth0', 'blocked'],
  ['fd00:ec2::254', 'blocked'],
  ['168.63.129.16', 'blocked'],
  ['127.0.0.1', 'private'],
  ['::1', 'private'],
  ['::ffff:0a00:0001', 'private'],
  ['172.31.255.255', 'private'],
  ['100.127.0.1', 'private'],
  ['224.0.0.1', 'private'],
  ['fc00::1', 'private'],
  ['2001:db8::1', 'private'],
  ['::', 'private'],
  ['172.32.0.1', 'public'],
  ['100.128.0.1', 'public'],
  ['2606:4700::1', 'public'],
])('the address %s is %s', (address, kind) => {
  expect(blockedAddress(address) ? 'blocked' : nonPublicAddress(address) ? 'private' : 'public').toBe(kind);
});

test('an address reads the same in each of its spellings, and no other text is one', () => {
  expect(ipv6Bytes('::ffff:0a00:0001')).toEqual(ipv6Bytes('::ffff:10.0.0.1'));
  expect(embeddedIpv4(ipv6Bytes('::10.0.0.1')!)).toBe('10.0.0.1');
  // Both have twelve leading zero bytes like a compatible address, but the first byte of their
  // last four is 0, so they stay IPv6. Otherwise "::1" would be read as 0.0.0.1.
  expect(['::1', '::'].map((text) => embeddedIpv4(ipv6Bytes(text)!))).toEqual([null, null]);
  // "FE80::1" is a valid address, yet the groups are matched in lower case only: callers must
  // lower the text first, as readAddress does.
  expect(['1::2::3', 'FE80::1', '10.0.0.1', '::1.2.3.256', ''].map(ipv6Bytes)).toEqual(Array(5).fill(null));
});

const target = { protocol: 'http:', hostname: '10.0.0.5', port: { from: 8000, to: 8010 } } as const;

test.each([
  ['http://10.0.0.5:8010/', true],
  ['http://10.0.0.5:8011/', false],
  ['https://10.0.0.5:8010/', false],
  ['http://10.0.0.5/', false],
])('a declaration for ports 8000 to 8010 opens %s: %s', (url, isOpen) => {
  // Both ends of the port range count. The URL without a port means 80 for http, which lies
  // outside 8000 to 8010.
  expect(allowsPrivateDestination(new URL(url), { privateHttp: [target] })).toBe(isOpen);
});

test.each([
  ['http://example.test/', ['8.8.8.8', '10.0.0.1'], 'httpPrivateNetworkDenied'],
  ['http://example.test/', ['8.8.8.8', '169.254.0.1'], 'httpBlockedHost'],
  ['http://localhost/', ['8.8.8.8'], 'httpPrivateNetworkDenied'],
  ['http://localhost./', ['8.8.8.8'], 'httpPrivateNetworkDenied'],
  ['http://metadata.google.internal/', ['8.8.8.8'], 'httpBlockedHost'],
  ['http://0x7f.1/', [], 'httpPrivateNetworkDenied'],
] as const)('%s at %j is refused as a whole', async (url, addresses, key) => {
  const resolve = async () => addresses.map((address) => ({ address, family: 4 }));
  const policy = { privateHttp: [{ protocol: 'http:', hostname: 'localhost', port: 80 } as const] };
  await expect(pinnedAddresses(new URL(url), policy, resolve)).rejects.toThrow(
    t(`ipcErrors.${key}`, { host: new URL(url).hostname.replace(/\.$/, '') }),
  );
});

test('a request goes to the address that was judged for it, whatever answered before', async () => {
  const [one, other] = [await startTestServer(), await startTestServer((_request, response) => response.end('other'))];
  const port = Number(new URL(one.origin).port);
  const url = new URL(`http://one.test:${port}/`);
  const at = (address: string) => requestPinned(url, {}, [{ address, family: 4 }]);
  expect(await (await at('127.0.0.1')).text()).toBe('{}');
  // Same name and port as the request before, but another address. A connection kept from the
  // first request would answer here instead of being refused.
  await expect(at('127.0.0.2')).rejects.toThrow('ECONNREFUSED');
  expect([one.heard[0]!.headers.host, other.heard]).toEqual([`one.test:${port}`, []]);
});

test('the body of any method has its length, and no header of the connection is the plugin’s', async () => {
  const server = await startTestServer();
  const smuggled = 'GET /admin HTTP/1.1\r\nHost: inner\r\n\r\n';
  for (const method of ['GET', 'DELETE', 'POST']) {
    // Names are compared in lower case, so this spelling must not get them past the filter. A
    // Content-Length of 0 that got through would contradict the length computed from the body.
    const headers = { Host: 'inner', 'Transfer-Encoding': 'chunked', 'Content-Length': '0', 'Sec-X': 'a', 'X-A': 'b' };
    const response = await fetchNoBlockedHops(
      server.origin,
      { method, headers, body: smuggled },
      { policy: { privateHttp: [server.target] } },
    );
    await response.text();
  }
  // Exactly three requests may be heard. A body sent without its length could show up as a further
  // one for /admin.
  expect(server.heard.map(({ method, url, body }) => [method, url, body])).toEqual(
    ['GET', 'DELETE', 'POST'].map((method) => [method, '/', smuggled]),
  );
  const { host, 'sec-x': fetchHeader, 'x-a': own } = server.heard[0]!.headers;
  expect([host, fetchHeader, own]).toEqual([new URL(server.origin).host, undefined, 'b']);
});

// The first two never reach the response callback, so only the close of the connection ends them.
// Status 999 does reach it, and the Response constructor throws a RangeError.
test.each([
  ['HTTP/1.1 101 Switching Protocols\r\nConnection: upgrade\r\nUpgrade: x\r\n\r\n', 'GET', 'no HTTP answer'],
  ['HTTP/1.1 200 OK\r\n\r\n', 'CONNECT', 'no HTTP answer'],
  ['HTTP/1.1 999 Odd\r\nContent-Length: 0\r\n\r\n', 'GET', /status/],
])('an answer that is none ends the request: %j', async (answer, method, words) => {
  const server = createServer((socket) => {
    // The client may drop the connection, and an error event without a listener would be thrown in
    // the test process.
    socket.on('error', () => {});
    socket.once('data', () => socket.write(answer));
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void server.close());
  const url = new URL(`http://127.0.0.1:${(server.address() as AddressInfo).port}`);
  await expect(requestPinned(url, { method }, [{ address: '127.0.0.1', family: 4 }])).rejects.toThrow(words);
});

/** Redirects by a script: each address answers a status and the next address. */
async function follow(request: PinnedRequest, start: string, ...hops: readonly (readonly [number, string?])[]) {
  const sent: { url: string; method?: string; body?: unknown; headers: readonly string[] }[] = [];
  const response = await fetchNoBlockedHops(start, request, {
    resolve: async () => [{ address: '8.8.8.8', family: 4 }],
    async transport(url, { method, body, headers = {} }) {
      // The number of requests sent so far picks the step, so it is read before the push. Past the
      // end of the script the answer is a plain 200.
      const [status, location] = hops[sent.length] ?? [200];
      sent.push({ url: url.href, ...(method && { method }), body, headers: Object.keys(headers) });
      return new Response(null, { status, ...(location !== undefined && { headers: { location } }) });
    },
  });
  return { sent, status: response.status };
}

const POST = { method: 'POST', body: 'secret', headers: { 'Content-Type': 'a/b', 'X-Mine': 'token', Accept: '*/*' } };

test('what a redirect takes along', async () => {
  const moved = await follow(POST, 'https://a.test/', [302, 'https://b.test/x']);
  // Two filters work here: the change of origin drops X-Mine, and the change from POST to GET
  // drops Content-Type, which the first one would let through.
  expect(moved.sent[1]).toEqual({ url: 'https://b.test/x', method: 'GET', body: undefined, headers: ['Accept'] });
  const same = await follow(POST, 'https://a.test/', [307, '/x']);
  expect(same.sent[1]).toMatchObject({ url: 'https://a.test/x', method: 'POST', body: 'secret' });
  expect(same.sent[1]!.headers).toContain('X-Mine');
  const denied = (host: string) => t('ipcErrors.httpRedirectBodyDenied', { host });
  // 307 keeps the method and therefore the body, which must not reach another origin.
  await expect(follow(POST, 'https://a.test/', [307, 'https://b.test/'])).rejects.toThrow(denied('b.test'));
  // There is no body here; the step from https down to http is refused by itself.
  await expect(follow({}, 'https://a.test/', [302, 'http://a.test/'])).rejects.toThrow(denied('a.test'));
  await expect(follow({}, 'http://a.test/', [302, 'http://169.254.169.254/'])).rejects.toThrow(
    t('ipcErrors.httpBlockedHost', { host: '169.254.169.254' }),
  );
  await expect(follow({}, 'http://a.test/', [302, 'http://127.0.0.1:1/'])).rejects.toThrow(
    t('ipcErrors.httpPrivateNetworkDenied', { host: '127.0.0.1' }),
  );
  // Ten redirects are followed and the eleventh request gets the 200. One redirect more arrives
  // when hop is 10, which is the limit.
  const chain = Array.from({ length: MAX_REDIRECTS }, () => [302, '/'] as const);
  expect((await follow({}, 'http://a.test/', ...chain)).status).toBe(200);
  await expect(follow({}, 'http://a.test/', ...chain, [302, '/'])).rejects.toThrow(
    t('ipcErrors.httpTooManyRedirects', { max: MAX_REDIRECTS }),
  );
});

test('an answer is read up to its limit, and its cookies stay with the host', async () => {
  const read = async (length: number) => {
    const { bytes, truncated } = await readBoundedResponseBytes(new Response('a'.repeat(length)), 4);
    return [bytes.length, truncated];
  };
  // Exactly 4 bytes count as truncated too: reading stops once the room is used up, without
  // waiting to learn whether more would come.
  expect([await read(3), await read(4), await read(9)]).toEqual([
    [3, false],
    [4, true],
    [4, true],
  ]);
  // Each header but etag fails for its own reason: a cookie, a value of 9000 characters where 8192
  // fit, and a name that is a forbidden key.
  const headers = new Headers({ 'set-cookie': 'a=1', 'x-long': 'a'.repeat(9000), constructor: 'a', etag: 'b' });
  expect(responseMetadata(headers)).toEqual({ etag: 'b' });
});
