/*
 * Tests requests that carry secrets against real servers on this machine, from the placing of a
 * secret to the reading of the answer. The start helper builds a server, a secret store with one
 * token, a manifest and the effects, and most tests then call send and look at both ends: what the
 * plugin gets, and what the server heard. Others take single functions, such as the header limits,
 * the cookie description, the origin grants and the client key. Servers, folders and stores are
 * made anew in each test that needs them, so no test rests on another.
 */
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import path from 'node:path';
import { getCACertificates, setDefaultCACertificates, type TLSSocket } from 'node:tls';
import { expect, onTestFinished, test } from 'vitest';
import type { PluginScopedHttpOptions } from '#contracts/plugin-api/http/request-options.ts';
import type { PluginHttpOriginScope } from '#contracts/plugin-api/http/scopes.ts';
import type { Page } from '#contracts/shared/shell/index.ts';
import { systemClock as clock } from '#core/shared/lifecycle/clock.ts';
import { program } from '#test/program.ts';
import { PageRooms } from '../../../../windows/page-rooms.ts';
import { temporaryFolder } from '../../../../filesystem/testing/temporary-folder.ts';
import { startStorage } from '../../../storage/testing.ts';
import { refusalOf } from '../../../resources/testing.ts';
import { createPluginHttpEffects, type PluginHttpCall } from '../effects.ts';
import type { PluginHttpTransfers } from '../downloads/transfers.ts';
import { createPluginOriginGrantState } from '../origins/grants.ts';
import { requestPinned } from '../network/pinned-transport.ts';
import { startTestServer, type TestServer } from '../testing.ts';
import { prepareScopedRequest } from './prepare.ts';
import { assertPluginResponseEnvelope, responseCookieMetadata } from './answers.ts';

/**
 * The quote makes the JSON form differ from the plain one, so a search for the plain text alone
 * would miss the escaped secret.
 */
const SECRET = 'pass/word"1';
const slot = (id: string, placement: object) => ({ id, kind: 'utf8-text' as const, placement: placement as never });
const header = (scheme: string) => ({ type: 'header', name: 'authorization', scheme });

/**
 * The optional handler decides what the server answers, and other servers join the scope as
 * further allowed origins.
 */
async function start(answer?: Parameters<typeof startTestServer>[0], others: readonly TestServer[] = []) {
  const server = await startTestServer(answer);
  const { secrets, actor } = startStorage(temporaryFolder());
  const { results } = await secrets.applyMany(actor, [
    { slotId: 'token', selector: {}, expected: 'absent', value: { text: SECRET } },
  ]);
  // A ref to the stored token. Tests bind this and not the text, as a plugin would.
  const secret = results[0]!.ref!;
  // One slot for each placement but the client key, which has a test of its own. The capture is
  // limited to POST, and its ref may be used in the bearer slot of this scope alone.
  const scope: PluginHttpOriginScope = {
    id: 'api',
    fixed: [server.origin, ...others.map(({ origin }) => origin)],
    requestSecretSlots: [
      slot('bearer', header('bearer')),
      slot('basic', header('basic')),
      slot('json', { type: 'json-string', pointer: '/login/password' }),
      slot('items', { type: 'json-string-items', pointer: '/list', member: 'key', maxItems: 2 }),
      slot('members', { type: 'json-object-members', pointer: '/map', maxItems: 2 }),
    ],
    responseCaptures: [
      {
        id: 'session',
        methods: ['POST'],
        maxBytes: 64,
        jsonPointer: '/token',
        allowedHttpBindings: [{ originScopeId: 'api', slotId: 'bearer' }],
      },
    ],
  };
  // The second scope has the id and the slot name that the notebook binding looks for, and
  // otherwise equals the first.
  const manifest = {
    capabilities: ['http', 'secrets'],
    permissionScopes: {
      http: { origins: [scope, { ...scope, id: 'jupyter', requestSecretSlots: [slot('token', header('bearer'))] }] },
    },
  };
  const rooms = new PageRooms();
  const page = { id: 1, documentId: 'life', destroyed: false } as unknown as Page;
  // A signal that nobody aborts and a check that never throws, so calls end by themselves, by
  // their time or through their own controller.
  const control = { signal: new AbortController().signal, assertCurrent() {} };
  const call: PluginHttpCall = {
    ownerId: actor.ownerId,
    pluginId: actor.pluginId,
    ...control,
    assertCapability() {},
    room: rooms.resourcesFor(page),
    persistent: control,
  };
  // The manifest, the tier and the grants are passed as functions, which the effects can ask at
  // the time of a call.
  const effects = createPluginHttpEffects({
    secrets,
    scoped: { clock, leases: secrets.leases, captured: secrets.captured, onDispatchedEffect() {} },
    transfers: {} as PluginHttpTransfers,
    manifest: () => manifest,
    tier: () => 'standard',
    // The test servers run on this machine, so their targets are handed over as private ones.
    privateHttp: () => [server, ...others].map(({ target }) => target),
    originGrantPartition: () => 'machine',
    // With no granted origins, the scope's fixed list alone decides where a call may go.
    granted: () => [],
    authorizeWrite: (file) => file,
  });
  // Goes to the main server unless another address is given, and always under the scope "api".
  const send = (options: PluginScopedHttpOptions, url = server.origin) => effects.scoped(call, 'api', url, options);
  return { server, secrets, secret, call, effects, send };
}

test('secrets go where the manifest says, and numbers stay as the plugin wrote them', async () => {
  const { server, secret, send } = await start();
  const one = { secret };
  // The id is 2 to the power of 53 plus 1, which a double cannot hold: a plain parse would turn it
  // into 9007199254740992. The null in the second item is there to be overwritten.
  const body = '{"id":9007199254740993,"login":{},"list":[{},{"key":null}]}';
  const answer = await send({
    method: 'POST',
    body,
    headers: { Authorization: 'mine' },
    bindings: {
      bearer: one,
      json: one,
      items: { items: [{ index: 1, binding: one }] },
      members: { members: [{ key: 'a', binding: { text: 'typed-secret' } }] },
    },
  });
  expect(answer.ok).toBe(true);
  const text = JSON.stringify(SECRET);
  // The plugin's own "Authorization: mine" is gone, although its name is written in another case
  // than the slot's.
  expect(server.heard[0]!.headers.authorization).toBe(`Bearer ${SECRET}`);
  // The order of the members stays, the first item is left alone and "map" is new at the end. The
  // quote in the secret is escaped, as it goes in as a JSON value.
  expect(server.heard[0]!.body).toBe(
    `{"id":9007199254740993,"login":{"password":${text}},"list":[{},{"key":${text}}],"map":{"a":"typed-secret"}}`,
  );
});

// In order: no body, a body that is a list, a parent that is a list, Basic without a colon, a line
// break in a header, an undeclared slot, and a capture with GET, the method if none is given.
test.each([
  ['http_placement_invalid', { method: 'POST', bindings: { json: { text: 'a' } } }],
  ['http_placement_invalid', { method: 'POST', body: '[]', bindings: { json: { text: 'a' } } }],
  ['http_placement_invalid', { method: 'POST', body: '{"login":[]}', bindings: { json: { text: 'a' } } }],
  ['http_placement_invalid', { bindings: { basic: { text: 'no colon' } } }],
  ['http_placement_invalid', { bindings: { bearer: { text: 'a\r\nHost: inner' } } }],
  ['secret_slot_unknown', { bindings: { other: { text: 'a' } } }],
  ['response_capture_method_mismatch', { responseCaptureIds: ['session'] }],
] as const)('%s: nothing is sent for %j', async (code, options) => {
  const { server, send } = await start();
  // The empty list proves that the refusal came before anything was sent.
  expect([await refusalOf(() => send(options)), server.heard]).toEqual([code, []]);
});

// The pieces are written one after the other. In the first case they are "apass" and the rest of
// the secret, so neither holds the whole of it.
test.each([
  ['itself, in two pieces', (secret: string) => ['a' + secret.slice(0, 4), secret.slice(4)]],
  ['escaped as JSON', (secret: string) => [JSON.stringify({ secret })]],
  ['as the header had it', (secret: string) => [Buffer.from(`user:${secret}`).toString('base64')]],
])('an answer with the secret %s never reaches the plugin', async (_name, pieces) => {
  const { send } = await start(async (_request, response) => {
    for (const piece of pieces(SECRET)) {
      response.write(piece);
      // The pause lets the pieces arrive as chunks of their own; written at once, they could come
      // joined.
      await new Promise((resolve) => setTimeout(resolve, 10));
    }
    response.end();
  });
  // The json slot puts the bare secret among the values to look for, and the basic slot adds the
  // pair, its base64 form and the whole header.
  const bindings = { basic: { text: `user:${SECRET}` }, json: { text: SECRET } };
  const options = { method: 'POST', body: '{"login":{}}', bindings } as const;
  expect(await refusalOf(() => send(options))).toBe('secret_echo_detected');
});

// The body here is harmless, so the refusal can only come from the search of the headers.
test('nor does one with the secret in a header', async () => {
  const { secret, send } = await start((_request, response) => response.setHeader('x-echo', SECRET).end('a'));
  expect(await refusalOf(() => send({ bindings: { bearer: { secret } } }))).toBe('secret_echo_detected');
});

test('a credential is taken out of an answer, and serves where its declaration says', async () => {
  // Paths choose the case: "/twice" repeats the credential, "/none" lacks it, "/refused" answers
  // 401, and the others get the full body.
  const { server, secret, send, secrets, call } = await start(({ url, headers }, response) => {
    response.setHeader('content-type', 'application/json; charset=utf-8');
    response.setHeader('set-cookie', 'sid=hidden; HttpOnly; Path=/');
    if (url === '/refused') response.statusCode = 401;
    const answer = { '/twice': '{"token":"captured-1","again":"captured-1"}', '/none': '{}' }[url!];
    // "n" is written as 1.10 to show that the rest of the answer keeps the server's own spelling
    // of numbers.
    response.end(answer ?? `{"n":1.10,"token":"captured-1","seen":${JSON.stringify(headers['x-a'] ?? null)}}`);
  });
  const login = (path: string) =>
    send({ method: 'POST', responseCaptureIds: ['session'], bindings: { bearer: { secret } } }, server.origin + path);
  const { body, captures, cookies } = await login('/');
  // The token is gone from the body, 1.10 has not become 1.1, and the cookie's value "hidden"
  // appears nowhere.
  expect([body, cookies]).toEqual([
    '{"n":1.10,"seen":null}',
    [{ name: 'sid', domain: '', path: '/', secure: false, httpOnly: true, sameSite: '', expires: '' }],
  ]);
  const captured = captures![0]!.ref;
  // The ref works in the bearer slot, which its declaration names, and the server hears the
  // captured text.
  await send({ bindings: { bearer: { captured } } }, `${server.origin}/none`);
  expect(server.heard.at(-1)!.headers.authorization).toBe('Bearer captured-1');
  // The basic slot belongs to the same scope but is not in allowedHttpBindings, so the ref is
  // refused there.
  expect(await refusalOf(() => send({ bindings: { basic: { captured } } }))).toBe('captured_secret_target_not_allowed');

  // A 401 comes back as an answer without a body, while a 2xx answer that lacks the credential
  // throws, as the next line shows.
  expect(await login('/refused')).toMatchObject({ ok: false, body: '', errorCode: 'response_secret_capture_invalid' });
  expect(await refusalOf(() => login('/none'))).toBe('response_secret_capture_invalid');
  // Taking out "token" leaves the same text under "again", which counts as an echo.
  expect(await refusalOf(() => login('/twice'))).toBe('secret_echo_detected');
  // Four logins ran and one ref is held: the three that failed kept nothing.
  expect(secrets.captured.held(call.pluginId).refs).toBe(1);
});

// The server handler reads the count in the middle of the request, when the reservation alone can
// account for it.
test('the room of a capture is taken while its request is under way', async () => {
  const held: number[] = [];
  const { send, secrets, call } = await start((_request, response) => {
    held.push(secrets.captured.held(call.pluginId).refs);
    response.end();
  });
  // The empty body is no JSON, so the capture fails, and the room must be free again afterwards.
  await refusalOf(() => send({ method: 'POST', responseCaptureIds: ['session'] }));
  expect([...held, secrets.captured.held(call.pluginId).refs]).toEqual([1, 0]);
});

test('a call with a secret leaves its scope by no redirect', async () => {
  const inner = await startTestServer();
  const { server, secret, send } = await start(({ url }, response) => {
    // "/out" leads to a server outside the scope, any other path to one on the same origin.
    response.writeHead(302, { location: url === '/out' ? inner.origin : '/end' });
    response.end();
  });
  const bindings = { bearer: { secret } };
  expect(await refusalOf(() => send({ bindings }, `${server.origin}/out`))).toBe('redirect_requires_new_call');
  // The guard refused the hop before the other server was asked, so it heard nothing.
  expect(inner.heard).toEqual([]);
  expect(await refusalOf(() => send({ bindings }, inner.origin))).toBe('http_origin_not_granted');
  // This redirect stays on the same origin and is refused all the same, since a capturing call may
  // follow none.
  const capturing = { method: 'POST', responseCaptureIds: ['session'] } as const;
  expect(await refusalOf(() => send(capturing, `${server.origin}/in`))).toBe('redirect_requires_new_call');
});

// The other server is in the scope's fixed list, so the guard lets the hop pass. What counts is
// that the header stays behind.
test('within its scope a redirect to another origin takes no credential along', async () => {
  const other = await startTestServer();
  const { secret, send } = await start(
    (_request, response) => response.writeHead(302, { location: other.origin }).end(),
    [other],
  );
  expect((await send({ bindings: { bearer: { secret } } })).ok).toBe(true);
  expect(other.heard[0]!.headers.authorization).toBeUndefined();
});

test('a request is cancelled by its id, ends by its time, and gives its place back', async () => {
  // The handler never answers, so these calls can end only by being cancelled, by their time or by
  // being refused a place.
  const { server, call, effects, send } = await start(() => {});
  const pending = refusalOf(() => effects.scoped(call, 'api', server.origin, {}, 'a'));
  // Read with no await after the call, so the request must be entered under its id at once.
  expect(call.room.requests.size).toBe(1);
  call.room.requests.get('a')!.controller.abort('cancelled');
  // The reason is not "timeout", so the code is the one for cancelled, and the entry has left the
  // room.
  expect([await pending, call.room.requests.size]).toEqual(['plugin_broker_cancelled', 0]);
  // Of 33 calls at once one finds no place, so 32 fit. The others hold theirs until their 200 ms
  // are over.
  const many = await Promise.all(Array.from({ length: 33 }, () => refusalOf(() => send({ timeoutMs: 200 }))));
  expect(many.filter((code) => code === 'ref_capacity_exhausted')).toHaveLength(1);
  // This call gets as far as its timeout and not the capacity error, so the places of the 32 are
  // free again.
  expect(await refusalOf(() => send({ timeoutMs: 20 }))).toBe('plugin_broker_timeout');
});

// Needs no server, as the function takes nothing but headers. A null from refusalOf means that
// nothing was thrown.
test('the headers of an answer are bounded, and it must come as it is', () => {
  const judge = (headers: Record<string, string>) =>
    refusalOf(() => assertPluginResponseEnvelope({ headers: new Headers(headers) }));
  // 65 short headers break the limit on their number, while the single value of 8193 characters
  // breaks the one on length.
  const many = Object.fromEntries(Array.from({ length: 65 }, (_, index) => [`x-${index}`, 'a']));
  return expect(
    Promise.all([
      judge(many),
      judge({ a: 'b'.repeat(8193) }),
      judge({ 'content-encoding': 'gzip' }),
      judge({ 'content-encoding': ' Identity ' }),
    ]),
  ).resolves.toEqual(['response_header_limit', 'response_header_limit', 'response_decompression_limit', null]);
});

test('a cookie is described and never told', () => {
  const headers = new Headers();
  headers.append('set-cookie', 'a=1; Secure; HttpOnly; SameSite=Lax; Path=/');
  // Flags and values are swapped here on purpose: "Secure=yes" is not a bare flag and reads as
  // false, and "Domain" without a value reads as "true".
  headers.append('set-cookie', 'b; Secure=yes; Domain');
  // Makes 35 cookies in all. The 30 left after the first two show that 32 are kept.
  for (let index = 0; index < 33; index += 1) headers.append('set-cookie', 'c=1');
  const [first, second, ...rest] = responseCookieMetadata(headers);
  const plain = { domain: '', path: '', secure: false, httpOnly: false, sameSite: '', expires: '' };
  expect(first).toEqual({ ...plain, name: 'a', secure: true, httpOnly: true, sameSite: 'Lax', path: '/' });
  expect([second, rest.length]).toEqual([{ ...plain, name: 'b', domain: 'true' }, 30]);
});

// Follows a binding through its life: made, checked, guarding texts, outdated by a new token, and
// closed.
test('a notebook server is bound with its token until that changes', async () => {
  const { server, secrets, secret, call, effects } = await start();
  const actor = { ...call, installationId: 'i' };
  const bind = (url: string) => effects.bindNotebook(actor, { url, secret }, () => call);
  const remote = await bind(`${server.origin}/lab/`);
  // The slash at the end of the address is dropped, and the name is already resolved to the
  // address to connect to.
  expect(remote).toMatchObject({
    url: `${server.origin}/lab`,
    address: '127.0.0.1',
    headers: { accept: 'application/json', authorization: `Bearer ${SECRET}` },
  });
  remote.assertCurrent(actor);
  // "me:" is three bytes, which base64 turns into four characters of their own, so the encoded
  // secret follows them unshifted. The binding sent the token as Bearer, yet this form has to be
  // caught too.
  const header = `Basic ${Buffer.from(`me:${SECRET}`).toString('base64')}`;
  for (const said of [SECRET, header]) expect(() => remote.guard(`a ${said}`)).toThrow('secret_echo_detected');
  // Replaces the token, naming the old ref as the one expected to be there.
  await secrets.applyMany({ ...actor, senderId: 1 }, [
    { slotId: 'token', selector: {}, expected: secret, value: { text: 'another' } },
  ]);
  // The headers are prepared anew and compared with those of the binding, so the new token shows
  // although the binding is still open.
  expect(() => remote.assertCurrent(actor)).toThrow('changed');
  remote.close();
  // An address with a query is refused, since paths could not simply be added to it.
  expect(await refusalOf(() => bind(`${server.origin}/?a`))).toBe('notebook_server_url_invalid');
});

// Two states over the same folder play two instances of the program, so what one writes the other
// must see.
test('an origin that a person allows holds in its project, in every instance, until it is given up', () => {
  const userData = temporaryFolder();
  const projects = { current: 'one' };
  // A small stand for the plugin host. The cleanup hook starts out undefined and is set when the
  // states are made.
  const plugins = {
    admittedManifest: (id: string) => ({ dataScope: id === 'global' ? 'machine' : 'project' }),
    locations: { projectKey: () => projects.current },
    onUninstallStateCleanup: undefined as ((id: string) => void) | undefined,
  };
  const [first, second] = [0, 1].map(() => createPluginOriginGrantState(userData, plugins, () => {}).originGrants) as [
    ReturnType<typeof createPluginOriginGrantState>['originGrants'],
    ReturnType<typeof createPluginOriginGrantState>['originGrants'],
  ];
  first.grant('notes', 'one', 'api', 'https://a.test');
  second.grant('notes', 'one', 'api', 'https://b.test');
  // The second origin was granted through the other state, so the list does not come from this
  // one's memory alone.
  expect(first.list('notes', 'one', 'api')).toEqual(['https://a.test', 'https://b.test']);
  expect(first.has('notes', 'two', 'api', 'https://a.test')).toBe(false);
  // The first revoke removes the origin and says so. The other state then finds it gone and
  // answers false.
  expect([
    second.revoke('notes', 'one', 'api', 'https://a.test'),
    first.revoke('notes', 'one', 'api', 'https://a.test'),
  ]).toEqual([true, false]);
  first.grant('other', 'one', 'api', 'https://c.test');
  // Called by hand, as an uninstall would. The grants of "notes" go, and those of "other" stay.
  plugins.onUninstallStateCleanup!('notes');
  expect([first.list('notes', 'one', 'api'), first.list('other', 'one', 'api')]).toEqual([[], ['https://c.test']]);
});

// One self-signed certificate serves both sides: the server shows it as its own, and the client
// presents it as proof of who asks.
test('a client key proves who asks, over TLS only', async () => {
  const folder = temporaryFolder();
  const [key, cert] = [path.join(folder, 'key.pem'), path.join(folder, 'cert.pem')];
  const subject = ['-subj', '/CN=tide', '-addext', 'subjectAltName=IP:127.0.0.1'];
  const made = [
    'req',
    '-x509',
    '-newkey',
    'rsa:2048',
    '-nodes',
    '-days',
    '2',
    '-keyout',
    key,
    '-out',
    cert,
    ...subject,
  ];
  execFileSync(program('openssl'), made, { stdio: 'ignore' });
  // Key and certificate in one text, the PEM form that certificateOf recognises by its opening
  // mark.
  const pem = readFileSync(key, 'utf8') + readFileSync(cert, 'utf8');
  const trusted = getCACertificates('default');
  // Makes the client accept the self-signed server. The list holds for the whole process, so it is
  // put back when the test is over.
  setDefaultCACertificates([...trusted, readFileSync(cert, 'utf8')]);
  onTestFinished(() => setDefaultCACertificates(trusted));
  // The server asks for a client certificate but leaves it unverified, so the handler can simply
  // report whose it was.
  const options = { key: readFileSync(key), cert: readFileSync(cert), requestCert: true, rejectUnauthorized: false };
  const server = createServer(options, ({ socket }, response) =>
    response.end((socket as TLSSocket).getPeerCertificate().subject.CN),
  );
  // Port 0 lets the system choose a free one, which is known once the server listens.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => server.close().closeAllConnections());
  const origin = `https://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const placement = { type: 'client-private-key' } as const;
  // The plain http origin is listed too, so that the last check fails for its missing TLS and not
  // for a foreign origin.
  const scope = {
    id: 'api',
    fixed: [origin, 'http://127.0.0.1'],
    clientAuth: true,
    requestSecretSlots: [{ id: 'key', kind: 'opaque-bytes' as const, placement }],
  };
  const target = { scope, tier: 'standard' as const, grantedOrigins: () => [] };
  const bindings = { key: { text: '' } };
  // The resolver ignores the binding and always gives the PEM as base64, the form in which bytes
  // are expected from it.
  const prepare = (url: string) =>
    prepareScopedRequest(target, url, { bindings }, () => Buffer.from(pem).toString('base64'));
  const { url, request } = prepare(origin);
  // Sent straight through the pinned transport with the address given, so no name is looked up.
  const response = await requestPinned(url, request, [{ address: '127.0.0.1', family: 4 }]);
  // The name can only come from the certificate that the client presented in the handshake.
  expect(await response.text()).toBe('tide');
  expect(() => prepare('http://127.0.0.1')).toThrow('needs an https address');
});
