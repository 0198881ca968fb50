/*
 * Runs plugins' plain requests, snapshot requests and streams against small HTTP servers started
 * on this machine. The tests that send anything take their functions from start, which hands the
 * same ports to the plain requests and the streams, so that both register their work in the same
 * window rooms. What the plugin gets is compared with what the server heard. A server that does
 * not answer leaves a request to be ended by its deadline, a cancel, its caller or its window.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import type { HttpStreamNews } from '#contracts/plugin-api/http/answers.ts';
import { MAX_HTTP_REQUEST_BODY_BYTES } from '#contracts/plugin-api/http/limits.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { PageRooms } from '../../../../windows/page-rooms.ts';
import { pluginHttpFailureCode } from '../errors.ts';
import { MAX_HTTP_BODY } from '../limits.ts';
import { createPluginHttpStreams } from '../streams/streams.ts';
import { createLineRewriter } from '../streams/line-rewriter.ts';
import { createMainPluginHttpStreamSession } from '../streams/session.ts';
import { startTestServer, type TestServer } from '../testing.ts';
import { createPluginHttpRequests, type PluginHttpPorts } from './requests.ts';

/**
 * The start of an image is enough here: the type is told from these bytes, and the ports that
 * start makes answer for the decoding.
 */
const PNG = Buffer.from('89504e470d0a1a0a0000000d49484452', 'hex');
const PART = { ref: { handle: 'h', revision: 'r' }, mime: 'image/png' };
const page = { id: 1, documentId: 'life', destroyed: false } as unknown as Page;

/**
 * The targets of the given servers become the plugin's private grants, so the address policy
 * refuses a local server that is left out of the list. The changes are spread last and replace
 * single ports.
 */
function start(servers: readonly TestServer[] = [], changes: Partial<PluginHttpPorts> = {}) {
  const rooms = new PageRooms();
  const dispatched: string[] = [];
  const ports: PluginHttpPorts = {
    authorizeHttp: (_sender, principal) => ({ pluginId: principal, privateHttp: servers.map(({ target }) => target) }),
    // The principal is itself the plugin id, so cancelling as 'other' acts as a second plugin.
    authorizeIssued: (_sender, principal) => principal,
    resourcesFor: (sender) => rooms.resourcesFor(sender),
    streamsOf: (sender) => rooms.resourcesOf(sender),
    readOwnedResource: async () => PNG,
    verifyResourceImage: async () => ({ width: 2, height: 2, frames: 1 }),
    managedRuntime: { isManagedAgentRuntimeUrl: () => false },
    onDispatchedEffect: (pluginId) => dispatched.push(pluginId),
    ...changes,
  };
  return { ...createPluginHttpRequests(ports), streams: createPluginHttpStreams(ports), rooms, dispatched };
}

test('an answer comes with its headers, cut at the limit; what the network refuses is an answer too', async () => {
  const server = await startTestServer(({ url }, response) => {
    response.setHeader('set-cookie', 'a=1').setHeader('x-a', 'b');
    // A 'ж' is two bytes in UTF-8, so this body is 10 bytes over the limit. Cut at MAX_HTTP_BODY
    // bytes it keeps MAX_HTTP_BODY / 2 characters, which is the length expected below.
    response.end(url === '/long' ? 'ж'.repeat(MAX_HTTP_BODY / 2 + 5) : 'short');
  });
  const { request, dispatched } = start([server]);
  const short = await request(page, { url: server.origin }, 'notes');
  expect(short).toMatchObject({ status: 200, ok: true, body: 'short', headers: { 'x-a': 'b' } });
  expect([Object.keys(short.headers!), 'truncated' in short]).toEqual([
    expect.not.arrayContaining(['set-cookie']),
    false,
  ]);
  const long = await request(page, { url: `${server.origin}/long`, method: 'POST' }, 'notes');
  // One entry for two requests: the GET is not told to onDispatchedEffect, the POST is.
  expect([long.body.length, long.truncated, dispatched]).toEqual([MAX_HTTP_BODY / 2, true, ['notes']]);

  const errorOf = async (url: string) => (await request(page, { url }, 'notes')).error;
  // The port next to the server's is on the same host but is not itself granted. From 65535 it
  // goes round to 1, as there is no higher port.
  const port = Number(new URL(server.origin).port);
  expect(await errorOf(`http://127.0.0.1:${port === 65_535 ? 1 : port + 1}/`)).toBe(
    t('ipcErrors.httpPrivateNetworkDenied', { host: '127.0.0.1' }),
  );
  // The first two fail the scheme pattern. The last one passes it and fails as an address that
  // cannot be parsed.
  for (const url of ['ftp://a.test', 'a.test', 'http://'])
    expect(await errorOf(url)).toBe(t('ipcErrors.httpOnlyAddresses'));
});

test('a request ends by its deadline, by its id, with its caller and with its window', async () => {
  // It never answers, so whatever ends a request here comes from the flight.
  const server = await startTestServer(() => {});
  const { request, cancel, rooms } = start([server]);
  const send = (id?: string, timeoutMs = 50_000, control?: AbortController) =>
    request(
      page,
      { url: server.origin, timeoutMs },
      'notes',
      id,
      control && { signal: control.signal, assertCurrent() {} },
    );
  // 20 ms round up to the 1 second in the text. The id is free again once this has been answered,
  // as the flight is disposed before.
  expect((await send('a', 20)).error).toBe(t('ipcErrors.httpTimedOut', { seconds: 1 }));
  // Not awaited: the request runs as far as registering its id before send returns, so the calls
  // below find it.
  const first = send('a');
  expect(() => cancel(page, 'a', 'other')).toThrow(t('ipcErrors.pluginPrincipalDenied'));
  // The id is refused while the flight is being made, outside the part that turns errors into
  // answers, and so this rejects.
  await expect(send('a')).rejects.toThrow(t('ipcErrors.requestIdInUse', { id: 'a' }));
  cancel(page, 'unknown', 'notes');
  cancel(page, 'a', 'notes');
  expect((await first).error).toBe(t('ipcErrors.httpCancelled'));

  const caller = new AbortController();
  const called = send(undefined, undefined, caller);
  setTimeout(() => caller.abort(new Error('left')), 10);
  // When the caller itself has gone there is nobody to answer, so the call rejects with the
  // caller's own reason.
  await expect(called).rejects.toThrow('left');
  const last = send('a');
  // Clearing the window's room ends what is registered there, and any reason but 'timeout' reads
  // as cancelled.
  await rooms.clear(page);
  expect((await last).error).toBe(t('ipcErrors.httpCancelled'));
});

test('snapshots go to a declared program on this machine only, as the images that they are', async () => {
  const server = await startTestServer();
  const { requestResources } = start([server]);
  // The id is 2 ** 53 + 1, which a JavaScript number cannot hold. It would come out changed if the
  // body were parsed and written again, so the placeholder has to be replaced in the text.
  const body = '{"id":9007199254740993,"image":"vorn-resource-part:0"}';
  const send = (url: string, mime = 'image/png', text = body) =>
    requestResources(page, { url, method: 'POST', body: text }, [{ ...PART, mime }], 'notes');
  expect((await send(server.origin)).ok).toBe(true);
  expect(server.heard[0]!.body).toBe(
    `{"id":9007199254740993,"image":"data:image/png;base64,${PNG.toString('base64')}"}`,
  );

  // The plugin learns nothing but the code.
  const codeOf = (sent: Promise<unknown>) => sent.then(() => null, pluginHttpFailureCode);
  // Loopback alone is not enough: the protocol has to be http: as well.
  expect(await codeOf(send('https://127.0.0.1/'))).toBe('resource_destination_not_loopback');
  expect(await codeOf(send('http://a.test/'))).toBe('resource_destination_not_loopback');
  // The bytes are recognised as an image although none is declared, so the mismatch is refused.
  expect(await codeOf(send(server.origin, 'application/octet-stream'))).toBe('agent_image_format_unsupported');
  expect(await codeOf(send(server.origin, 'image/png', '{}'))).toBe('resource_placeholder_mismatch');
  // One byte over the limit, as 'x' is one byte. The body is measured before any snapshot is read.
  const long = 'x'.repeat(MAX_HTTP_REQUEST_BODY_BYTES + 1);
  expect(await codeOf(send(server.origin, 'image/png', long))).toBe('http_body_too_large');
  // The bytes pass the checks of size and type, so it is the decoder's report of 1048576 by 2
  // pixels and 9 frames that fails.
  const undecoded = start([server], { verifyResourceImage: async () => ({ width: 2 ** 20, height: 2, frames: 9 }) });
  const sent = undecoded.requestResources(page, { url: server.origin, body }, [PART], 'notes');
  expect(await codeOf(sent)).toBe('agent_image_decode_limit');
  // Only the first request arrived; the refusals above came before anything was sent.
  expect(server.heard).toHaveLength(1);
});

test('the managed runtime is reached by its route, whose headers win and whose text is rewritten', async () => {
  const server = await startTestServer((_request, response) => response.end('one\ntwo'));
  const rewrite = (text: string): string => text.toUpperCase();
  const route = { url: server.origin, headers: { 'x-a': 'host' }, prepare: async () => {}, rewrite };
  const managedRuntime = {
    isManagedAgentRuntimeUrl: (url: string) => url.startsWith('http://runtime.test'),
    routeManagedRuntime: async (_page: Page, _id: string, _method: string, url: string) => {
      if (url.endsWith('/no')) throw Object.assign(new Error('not now'), { code: 'busy' });
      return { ...route, stream: url.endsWith('/stream') };
    },
  };
  // No server is granted, yet the runtime is reached, because a routed request goes to the route's
  // url and not by the plugin's grants.
  const { request, streams } = start([], { managedRuntime });
  const send = (path: string) =>
    request(page, { url: `http://runtime.test${path}`, headers: { 'x-a': 'plugin' } }, 'notes');
  expect((await send('/')).body).toBe('ONE\nTWO');
  expect(server.heard[0]!.headers['x-a']).toBe('host');
  expect([(await send('/no')).error, (await send('/stream')).error]).toEqual([
    'busy: not now',
    'runtime_route_refused: a stream route is streamed',
  ]);
  const news: HttpStreamNews[] = [];
  const control = { signal: new AbortController().signal, assertCurrent() {} };
  await streams.stream(page, 's', { url: 'http://runtime.test/stream' }, 'notes', (one) => news.push(one), control);
  // The last line has no line break, so it is held back until the answer ends and is then
  // rewritten on its own.
  expect(news.flatMap((one) => (one.kind === 'chunk' ? one.text : one.kind))).toEqual(['open', 'ONE\n', 'TWO', 'done']);
});

test('a rewrite sees whole lines only', () => {
  const rewrite = vi.fn((text: string) => `<${text}>`);
  const lines = createLineRewriter(rewrite);
  // The 'a' waits for its line break, the second push completes that line and leaves 'c', and the
  // third completes 'c'. Nothing is left to flush, so rewrite is not called a third time.
  expect([lines.push('a'), lines.push('b\nc'), lines.push('\n'), lines.flush()]).toEqual(['', '<ab\n>', '<c\n>', '']);
  expect(rewrite).toHaveBeenCalledTimes(2);
});

test('streams are bounded, end once, and say nothing after their cancel', async () => {
  const server = await startTestServer(async ({ url }, response) => {
    response.write('😀'.slice(0));
    // Only this path ends. The others stay open and keep their places under the limit.
    if (url === '/short') response.end();
  });
  const { streams, rooms } = start([server]);
  const posted: Readonly<Record<string, unknown>>[] = [];
  const failures: unknown[] = [];
  const session = createMainPluginHttpStreamSession({
    generation: 'g',
    assertCurrent() {},
    start: (id, request, tell, control) => streams.stream(page, id, request, 'notes', tell, control),
    cancel: async (id) => streams.cancel(page, id, 'notes'),
    post: (message) => posted.push(message),
    reportFailure: (error) => failures.push(error),
  });
  const actor = { signal: new AbortController().signal, assertCurrent() {} } as never;
  const open = async (id: string, path = '') =>
    session.bind('http.streamStart')!(actor, [id, { url: server.origin + path }]);
  await open('a', '/short');
  await vi.waitFor(() => expect(session.active).toBe(0));
  expect(posted.map(({ event }) => event)).toEqual(['open', 'chunk', 'done']);
  // The finished stream 'a' no longer counts, so 16 more fit.
  for (let index = 0; index < 16; index += 1) await open(String(index));
  // A double id is told as such even when the limit is reached as well.
  await expect(open('0')).rejects.toThrow('Stream 0 is already open');
  await expect(open('17')).rejects.toThrow('limit 16');
  // The 16 open streams and the short one send one chunk each. Waiting for all 17 keeps late
  // chunks out of the count taken next.
  await vi.waitFor(() => expect(posted.filter(({ event }) => event === 'chunk')).toHaveLength(17));
  const before = posted.length;
  await session.bind('http.streamCancel')!(actor, ['0']);
  session.dispose();
  // Leaves time for a late message, which would raise the count.
  await pause(20);
  expect([posted.length, session.active, rooms.resourcesOf(page)?.streams.size, failures]).toEqual([before, 0, 0, []]);
  await expect(open('b')).rejects.toThrow('invocation_generation_fenced');
});

test('a stream that has run its time ends with an error', async () => {
  const server = await startTestServer((_request, response) => response.write('a'));
  const { streams } = start([server]);
  const news: HttpStreamNews[] = [];
  const control = { signal: new AbortController().signal, assertCurrent() {} };
  const request = { url: server.origin, timeoutMs: 50 };
  await streams.stream(page, 's', request, 'notes', (one) => news.push(one), control);
  // The deadline comes as the last news, after the text that had already arrived; 50 ms round up
  // to 1 second.
  expect(news.at(-1)).toEqual({ kind: 'error', error: t('ipcErrors.httpTimedOut', { seconds: 1 }) });
});
