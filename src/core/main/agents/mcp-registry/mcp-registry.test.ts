/*
 * Takes MCP servers from an edit in the registry to the configuration and secrets that an agent
 * gets, and covers the sign-in that yields a token. Tests of the registry itself build it with
 * `start`, then edit through `owner` and look at the document on disk and at `secrets.values`,
 * which are kept apart. An edit must name the digest that it builds on, so the digests of
 * `inspect` and of earlier answers run through the tests. Agent entries, sign-in, response reading
 * and the credential method are also called directly.
 */
import { readFileSync, statSync, writeFileSync } from 'node:fs';
import { expect, test, vi } from 'vitest';
import { SAMPLE_MCP_SERVER } from '#contracts/shared/agent-registries/testing.ts';
import { startOAuthServer } from '#test/agents/oauth-server.ts';
import { memorySecrets, PAGE, PRINCIPAL, registryWorld } from '../registries/testing.ts';
import { mcpRegistryAgentEntry } from './agent-entry.ts';
import { createMcpRegistryComposition, type McpRegistryPorts } from './composition.ts';
import { bindMcpRegistryCredential } from './credential-method.ts';
import { mcpRegistryFile } from './documents.ts';
import { readMcpOAuthResponse } from './sign-in/response.ts';
import { signInToMcpServer } from './sign-in/sign-in.ts';

const http = {
  ...SAMPLE_MCP_SERVER,
  id: 'web',
  name: 'web',
  transport: 'http',
  command: null,
  args: [],
  url: 'https://a.example/mcp',
} as const;

function start(signIn: McpRegistryPorts['signIn'] = () => Promise.reject(new Error('nobody'))) {
  const { world, contexts, ports } = registryWorld();
  const secrets = memorySecrets();
  const registry = createMcpRegistryComposition({
    ...ports,
    secrets,
    registries: { mcpCoordinates: { 'tool.mcp': 'claude' }, skillsCoordinates: {} },
    draftText: (_page, _plugin, value) => ('text' in value ? value.text : ''),
    signIn,
  });
  const owner = registry.capture(PAGE, PRINCIPAL);
  // Takes the current digest anew, so that one `put` can follow another without a conflict. The
  // token needs the digest of the saved document, because the save has just replaced the one
  // before it. `TOKEN` must be among the server's `credentialNames`, or `credential` throws.
  const put = async (server: typeof SAMPLE_MCP_SERVER, token?: string) => {
    const digest = owner.inspect().documents[0]!.digest;
    const saved = await owner.save('machine', digest, server);
    if (token) await owner.credential('machine', saved.digest, server.id, 'TOKEN', token, () => {});
    return saved;
  };
  return {
    world,
    contexts,
    registry,
    owner,
    secrets,
    put,
    machineFile: mcpRegistryFile(ports.dataDirectory, 'machine', null),
  };
}

test('a server is kept without its secret, and its agent gets both', async () => {
  const { owner, put, machineFile, registry, contexts } = start();
  // There are two documents because this caller has a project. Without one, `inspect` would list
  // the machine's alone.
  expect(owner.inspect()).toMatchObject({ documents: [{ status: 'absent' }, { status: 'absent' }], rows: [] });
  await put(SAMPLE_MCP_SERVER, 'geheim');
  expect(readFileSync(machineFile, 'utf8')).not.toContain('geheim');
  // The mask leaves only the permission bits: the file's owner may read and write, and nobody else
  // may do either.
  expect(statSync(machineFile).mode & 0o777).toBe(0o600);
  const { generation, rows } = owner.inspect();
  expect(rows).toEqual([{ ...SAMPLE_MCP_SERVER, scope: 'machine', storedCredentials: ['TOKEN'] }]);

  const ask = (change: object = {}, params: object = {}) =>
    contexts.run(PAGE, () =>
      registry.source.materialize({
        generation,
        catalogCoordinate: 'tool.mcp',
        operationId: 'replace-owned',
        params: { scope: 'machine', serverId: 'files', ...params },
        ...change,
      }),
    );
  const entry = { command: 'files-server', args: ['--quiet'], env: { TOKEN: 'geheim' } };
  expect(ask()).toEqual({ adapterInput: JSON.stringify({ name: 'files', entry }) });
  // The explicit `undefined` overrides the `serverId` that `ask` fills in, so the request names
  // its servers by list alone. The answer then wraps them in `entries`, even when there is just
  // one.
  const many = { serverId: undefined, serverIds: ['files'] };
  expect(ask({}, many)).toEqual({ adapterInput: JSON.stringify({ entries: [{ name: 'files', entry }] }) });
  // Each request departs from an accepted one: an old generation, another coordinate or operation,
  // a scope without this server, `serverId` along with `serverIds`, a repeated id, and a list of
  // 17.
  const refused = [
    ask({ generation: 'older' }),
    ask({ catalogCoordinate: 'other' }),
    ask({ operationId: 'remove-owned' }),
    ask({}, { scope: 'project' }),
    ask({}, { serverIds: ['files'] }),
    ask({}, { ...many, serverIds: ['files', 'files'] }),
    ask({}, { ...many, serverIds: Array.from({ length: 17 }, (_, index) => `s${index}`) }),
  ];
  // Comparing whole lists shows at which position a request was answered after all.
  expect(refused).toEqual(refused.map(() => null));
  // This call runs outside `contexts.run`, so there is no caller whose generation it could give.
  expect(registry.source.currentGeneration()).toBeNull();
});

test('every change of what agents get is another generation', async () => {
  const { owner, put, secrets } = start();
  // Five states are collected: no document, a server without a token, token "one", token "two",
  // and the server removed. Between the two tokens the document stays the same, so only the
  // credentials' revision can tell those generations apart.
  const generations = [owner.inspect().generation];
  const next = () => generations.push(owner.inspect().generation);
  const { digest } = await put(SAMPLE_MCP_SERVER);
  next();
  await owner.credential('machine', digest, 'files', 'TOKEN', 'one', () => {});
  next();
  // The digest from `put` is still good here and for the removal below, since storing a credential
  // doesn't write the document.
  await owner.credential('machine', digest, 'files', 'TOKEN', 'two', () => {});
  next();
  await owner.remove('machine', digest, 'files');
  next();
  expect(new Set(generations).size).toBe(generations.length);
  expect(secrets.values.size).toBe(0);
});

test('a token for one address is not sent to another', async () => {
  const { owner, put, secrets } = start();
  await put(http, 'geheim');
  await put({ ...http, url: 'https://a.example/other' });
  expect(secrets.values.size).toBe(1);
  await put({ ...http, url: 'https://b.example/mcp' });
  expect([secrets.values.size, owner.inspect().rows[0]?.storedCredentials]).toEqual([0, []]);
});

test.each(['save', 'remove'] as const)('%s leaves the token of a server that another instance adds', async (edit) => {
  const { owner, put, secrets, machineFile } = start();
  const { digest } = await put(SAMPLE_MCP_SERVER, 'old');
  const other = { ...SAMPLE_MCP_SERVER, id: 'other', name: 'other' };
  // The original function is taken out before it is replaced, so that the wrapper can call it
  // without calling itself.
  const { storedEntries } = secrets;
  const before = readFileSync(machineFile, 'utf8');
  let key = '';
  // Plays the other instance: at the first listing after the file has changed, it writes a
  // document with a server of its own and stores that server's token. The owner must list the
  // secrets to sweep before it publishes. A list taken afterwards would hold the new token too,
  // and the sweep would drop it as belonging to no server in `next`.
  secrets.storedEntries = (location, prefix) => {
    // The moment after the edit was published.
    if (key === '' && readFileSync(machineFile, 'utf8') !== before) {
      key = `${prefix}other:TOKEN`;
      writeFileSync(machineFile, JSON.stringify({ schemaVersion: 1, servers: [other] }));
      void secrets.set(key, 'new', 'machine');
    }
    return storedEntries(location, prefix);
  };
  if (edit === 'remove') await owner.remove('machine', digest, 'files');
  else await owner.save('machine', digest, { ...SAMPLE_MCP_SERVER, credentialNames: [] });
  // Checks both sides: "old" is gone and "new" is left. If no listing followed the change, `key`
  // would stay empty and this would fail.
  expect([...secrets.values]).toEqual([[key, 'new']]);
});

test('edits come only over what was seen, and a damaged document stays', async () => {
  const { owner, put, machineFile, world, registry } = start();
  await put(SAMPLE_MCP_SERVER);
  // `null` says that the editor saw no document, but `put` has already made one.
  expect(await owner.save('machine', null, http)).toMatchObject({ ok: false, code: 'document_concurrent_owner' });
  // The ids differ but the name is the same, which is enough to make the document damaged.
  const twice = JSON.stringify({ schemaVersion: 1, servers: [SAMPLE_MCP_SERVER, { ...SAMPLE_MCP_SERVER, id: 'b' }] });
  writeFileSync(machineFile, twice);
  const { status, digest } = owner.inspect().documents[0]!;
  // The digest is the damaged file's own, so the refusal comes from its content and not from a
  // conflict. Saving must not replace what a person might still repair.
  expect([status, await owner.save('machine', digest, http)]).toMatchObject([
    'damaged',
    { code: 'document_unreadable' },
  ]);
  expect(readFileSync(machineFile, 'utf8')).toBe(twice);
  // The owner was captured under the earlier installation, so from here on its edits are stale.
  // Another plugin, below, can't even capture an owner.
  world.installation = 'second';
  await expect(owner.save('project', null, http)).rejects.toThrow('mcp_registry_stale');
  world.plugin = 'other';
  expect(() => registry.capture(PAGE, PRINCIPAL)).toThrow('denied');
});

// No credential values are passed, so headers and environment stay empty and the rows show only
// how the agents' forms differ. For `vorn`, a local server's command and arguments become one
// list.
test.each([
  [SAMPLE_MCP_SERVER, 'vorn', { type: 'local', command: ['files-server', '--quiet'], environment: {}, enabled: true }],
  [http, 'opencode', { type: 'remote', url: http.url, headers: {}, enabled: true }],
  [http, 'gemini', { httpUrl: http.url, headers: {} }],
  [http, 'codex', { url: http.url, http_headers: {} }],
  [http, 'claude', { type: 'http', url: http.url, headers: {} }],
] as const)('%j stands in the configuration of %s', (server, agent, entry) => {
  expect(mcpRegistryAgentEntry(server, agent, {})).toEqual(entry);
});

test('an agent that the host starts gets secrets by its environment alone', async () => {
  const { registry, owner, put } = start();
  await put({ ...http, agents: ['vorn', 'claude', 'codex'] }, 'geheim');
  // `vorn` takes servers over HTTP only, so this one is missing from its projection below, though
  // it names that agent. `claude` takes both.
  await put({ ...SAMPLE_MCP_SERVER, agents: ['vorn', 'claude'] });
  const runtime = registry.runtime(PAGE, 'agents', 'vorn')!;
  const [name = ''] = runtime.environmentNames;
  // The 16 digits come from a hash of scope and id, so servers that both name a `TOKEN` get
  // variables of their own.
  expect(name).toMatch(/^VORN_MCP_[0-9A-F]{16}_TOKEN$/);
  expect(runtime.servers).toEqual({
    web: { type: 'remote', url: http.url, headers: { Authorization: `Bearer {env:${name}}` }, enabled: true },
  });
  expect(runtime.materializeEnvironment()).toEqual({ [name]: 'geheim' });
  const claude = registry.runtime(PAGE, 'agents', 'claude')!;
  // The escaped `$` stays in the text, so Claude gets a reference in braces to expand itself, and
  // the secret doesn't stand in its configuration. Codex, below, gets the bare variable name in a
  // field of its own.
  expect(claude.servers).toMatchObject({ web: { headers: { Authorization: `Bearer \${${name}}` } }, files: {} });
  expect(registry.runtime(PAGE, 'agents', 'codex')!.servers).toEqual({
    web: { url: http.url, bearer_token_env_var: name },
  });
  expect(registry.runtime(PAGE, 'agents', 'copilot')).toBeNull();
  // Removing the server changes the generation, so the projection made before must throw instead
  // of giving out secrets.
  await owner.remove('machine', owner.inspect().documents[0]!.digest, 'web');
  expect(() => runtime.materializeEnvironment()).toThrow('mcp_registry_stale');
});

test('a token that would add a header to requests is refused', async () => {
  await using server = await startOAuthServer();
  const ports = {
    confirm: async () => true,
    async openExternal(address: string) {
      await fetch(address);
    },
    // Only the token request gets a forged answer; everything before it goes to the test server,
    // so the sign-in gets as far as a token. JSON carries the line break escaped, and parsing
    // restores it, so the check has to be made on the parsed token.
    fetch: async (...request: Parameters<typeof fetch>) =>
      String(request[0]).endsWith('/token')
        ? Response.json({ access_token: 'a\r\nX-Other: 1', token_type: 'bearer' })
        : await fetch(...request),
  };
  const { signal } = new AbortController();
  await expect(signInToMcpServer(server.url, ports, signal)).rejects.toMatchObject({
    code: 'mcp_oauth_response_invalid',
  });
});

test('the person signs in at the server, and only the host learns the token', async () => {
  await using server = await startOAuthServer();
  const asked: string[] = [];
  const { owner, put, secrets } = start((_page, url, signal) =>
    signInToMcpServer(
      url,
      {
        fetch,
        // `push` answers the new length, so this notes the address and agrees in one step.
        confirm: async (endpoint) => asked.push(endpoint) > 0,
        // Stands for the browser in which the person signs in.
        async openExternal(page) {
          await fetch(page);
        },
      },
      signal,
    ),
  );
  await put({ ...http, url: server.url });
  const { signal } = new AbortController();
  expect(await owner.oauth('machine', 'web', 'TOKEN', signal)).toEqual({ ok: true });
  // The person is shown origin and path only. The query, which carries the state among other
  // things, is left out of the question.
  expect(asked).toEqual([`${server.url}authorize`]);
  expect([...secrets.values.values()]).toEqual(server.tokens());
});

test('without consent no page opens, and nothing is sent in the clear', async () => {
  await using server = await startOAuthServer();
  const openExternal = vi.fn();
  const ports = { fetch, openExternal, confirm: async () => false };
  const { signal } = new AbortController();
  await expect(signInToMcpServer(server.url, ports, signal)).rejects.toMatchObject({ code: 'mcp_oauth_declined' });
  // Plain HTTP is accepted for loopback hosts only. This address is refused before any request is
  // made.
  await expect(signInToMcpServer('http://a.example', ports, signal)).rejects.toMatchObject({
    code: 'mcp_oauth_address_refused',
  });
  expect(openExternal).not.toHaveBeenCalled();
});

// The budget is 7 bytes. `{"a":1}` has exactly 7 and passes, `{"a":12}` has 8 and fails. `[1]`
// fits and parses but isn't a record, and an answer without a body is refused even with status
// 200.
test.each([
  [new Response('{"a":1}'), { a: 1 }],
  [new Response('{"a":12}'), 'mcp_oauth_response_budget'],
  [new Response('[1]'), 'mcp_oauth_response_invalid'],
  [new Response('{}', { status: 401 }), 'mcp_oauth_response_refused'],
  [new Response(null), 'mcp_oauth_response_refused'],
])('an answer of the sign-in is read within its budget', async (response, expected) => {
  // A failure becomes its code, so that one comparison serves both kinds of row.
  const answer = await readMcpOAuthResponse(response, 7).catch((error: { code: string }) => error.code);
  expect(answer).toEqual(expected);
});

test('a credential comes only with a live action of the person', async () => {
  const credential = vi.fn(async () => ({ ok: true, digest: '' }) as const);
  const release = vi.fn();
  const bind = bindMcpRegistryCredential({
    assertCurrent() {},
    registry: () => ({ credential }),
    drafts: { wire: () => ({ text: 'geheim' }), release },
    sender: PAGE,
    principal: PRINCIPAL,
  });
  expect(bind('agents.mcpRegistry.save')).toBeNull();
  const run = bind('agents.mcpRegistry.credential')!;
  // This actor lacks `assertForeground` and `consumePermission`, which mark a live action, so the
  // call must stop before it reaches the registry.
  const actor = { signal: new AbortController().signal, assertCurrent() {} };
  const args = ['machine', null, 'files', 'TOKEN', { handle: 'field', generation: 1 }];
  await expect(run(actor as never, args)).rejects.toMatchObject({ code: 'consent_required' });
  expect(credential).not.toHaveBeenCalled();
  const live = { ...actor, assertForeground() {}, consumePermission() {} };
  // The first store fails, and the draft must outlive that so the person can try again without
  // typing the secret anew. It is released only once a store has succeeded.
  credential.mockRejectedValueOnce(new Error('full'));
  await expect(run(live as never, args)).rejects.toThrow('full');
  expect(release).not.toHaveBeenCalled();
  await run(live as never, args);
  // The handle in `args` has been exchanged for the draft's text by the time the registry is
  // called.
  expect(credential.mock.lastCall).toMatchObject([PAGE, PRINCIPAL, ...args.slice(0, 4), { text: 'geheim' }, {}]);
  expect(release).toHaveBeenCalledWith('field');
});
