import { chmodSync, linkSync, rmSync } from 'node:fs';
import { expect, onTestFinished, test, vi } from 'vitest';
import { temporaryFolder } from '#core/main/filesystem/testing/temporary-folder.ts';
import type { HostServiceGrant } from '#core/main/plugin-host/services/authority/host-service-broker.ts';
import { PluginHostServiceEffectJournal } from '#core/main/plugin-host/services/calls/effect-journal.ts';
import type { HostCodecPool } from '#core/main/plugin-host/services/contract.ts';
import { quorvaneCodec } from '#test/plugins/companion/operations.ts';
import { PluginHostDeploymentLock } from './deployment-lock.ts';
import { compileProductHostContract, productHostEntries } from './descriptor.ts';
import { quorvaneDiscoveryFileIssue } from './discovery.ts';
import { projectCredentialErrorProse, projectHostServiceCallResult } from './requests.ts';
import { createProductHostServices } from './services.ts';
import { NO_ANSWER, quorvaneDescriptor, SERVICE_TOKEN, startFakeQuorvane } from './testing.ts';

const KEY = 'k'.repeat(43);
/**
 * The first entry carries the digest of the current contract, since admittedContractDigests puts
 * it before the former ones.
 */
const [entry] = productHostEntries(quorvaneDescriptor('product'));

async function start() {
  const homeDir = temporaryFolder();
  const service = await startFakeQuorvane(homeDir);
  const config: Record<string, Record<string, unknown>> = {
    notes: { storage: 'garden', references: '["shed","garden"]' },
    product: {},
  };
  const state = { generation: 1, retired: false, caller: 'notes', duringCodec: (): void => {} };
  // Collects the input and the answer of each codec run by reference, so that a test can see later
  // whether they were overwritten.
  const buffers: Uint8Array[] = [];
  const pool: HostCodecPool = () => ({
    async run({ operation, bytes }) {
      const { facts, text } = quorvaneCodec(operation, new TextDecoder().decode(bytes));
      const answer = new TextEncoder().encode(text);
      buffers.push(bytes, answer);
      // Runs after the answer is made but before it is returned, which is the moment at which a
      // test can change the world under a waiting call.
      state.duringCodec();
      return { ok: true, facts, bytes: answer };
    },
  });
  const journal = new PluginHostServiceEffectJournal({
    instances: { claim: (record: object) => record, abandoned: () => [] } as never,
  });
  const grantOf = (operationId: string): HostServiceGrant =>
    ({
      ok: true,
      pluginId: 'notes',
      generation: 1,
      localId: 'memory',
      operationId,
      catalog: entry!.coordinate,
      contractDigest: entry!.contractDigest,
      catalogueDigest: `sha256:${'0'.repeat(64)}`,
    }) as never;
  const onDispatchedEffect = vi.fn();
  // Really fetches unless a test replaces it, while recording the arguments.
  const send = vi.fn(fetch);
  const services = createProductHostServices({
    plugins: {
      composition: {
        productHost: {
          provider: { pluginId: 'product', descriptorId: 'host' },
          identities: [{ coordinate: entry!.coordinate }],
        },
      },
      captureHostDescriptor: (pluginId) => ({
        pluginId,
        descriptor: { schema: 'product-host-contract@1', codecId: 'codec' },
        bytes: Buffer.from(JSON.stringify(quorvaneDescriptor('product'))),
        // Throws as soon as a test sets retired, as a capture of a replaced package would.
        assertCurrent() {
          if (state.retired) throw new Error('retired');
        },
      }),
      captureHostCodec: () => null,
      consent: { generation: () => state.generation },
      hostServiceEffectSubject: () => ({ installationId: 'i', packageDigest: `sha256:${'1'.repeat(64)}` }),
      resolveHostService: (_id, _localId, operationId) => grantOf(operationId),
    },
    hostSourceParser: pool,
    readConfig: (pluginId) => config[pluginId]!,
    hostServiceEffects: () => journal,
    readProductRemoteCredential: () => new TextEncoder().encode(SERVICE_TOKEN),
    homeDir,
    onDispatchedEffect,
    fetch: send,
  });
  onTestFinished(() => services.dispose());
  // The caller is passed as a function, so a change of state.caller during the call is noticed.
  const call = async (operationId: string, input: unknown = {}, idempotencyKey?: string) =>
    await services.prepare(grantOf(operationId), 'notes')!.call(input, () => state.caller, { idempotencyKey });
  const inspect = () => services.prepare(grantOf('search'), 'notes')!.inspect();
  return {
    homeDir,
    service,
    services,
    config,
    state,
    buffers,
    grantOf,
    call,
    inspect,
    journal,
    onDispatchedEffect,
    send,
  };
}

test("a plugin reads from and writes to the project's storage", async () => {
  const { service, services, config, buffers, grantOf, call, inspect, onDispatchedEffect } = await start();
  service.state.reply = ({ url }) => ({ body: { found: url } });
  const read = await call('search', { text: 'a b' });
  // For GET the input ends up in the query, where the space in "a b" becomes a plus.
  expect(read).toMatchObject({ outcome: 'ok', value: { found: '/v1/notes?text=a+b' } });
  expect(service.requests[0]!.headers).toMatchObject({
    authorization: `Bearer ${SERVICE_TOKEN}`,
    'x-quorvane-protocol': '3',
    'x-quorvane-storage': 'garden',
  });
  expect(await inspect()).toEqual({
    label: 'Quorvane',
    state: 'ready',
    sourceRevision: (read as { sourceRevision: string }).sourceRevision,
  });

  // Both calls start before either has an answer, so the second meets the effect of the first
  // while it is under way.
  const writes = [call('write', { note: 'x' }, KEY), call('write', { note: 'x' }, KEY)];
  const [first, second] = await Promise.all(writes);
  expect(second).toEqual(first);
  // The setting lists shed and garden, but garden is the primary storage and so is not sent among
  // the references.
  expect(service.requests.at(-1)!.body).toEqual({ input: { note: 'x' }, references: ['shed'] });
  // One read and one write reached the service, although write was called twice. The callback ran
  // for the write alone.
  expect([service.requests.length, onDispatchedEffect.mock.calls]).toEqual([2, [['notes']]]);
  // The same key with another input is a conflict and does not get the earlier answer.
  expect(await call('write', { note: 'y' }, KEY)).toMatchObject({ code: 'idempotency_key_conflict' });
  expect(services.get('i', 'memory', KEY)).toMatchObject({ found: true, result: { outcome: 'ok' } });
  // Settings, announcement and token passed through these buffers, and all of them must be zero by
  // now.
  expect(buffers.every((bytes) => bytes.every((byte) => byte === 0))).toBe(true);

  // A 409 with an error code fits an envelope of the contract and reaches the plugin as a value.
  // Without the code, the same status is an ordinary refusal.
  service.state.reply = () => ({ status: 409, body: { error: { code: 'exists' } } });
  expect(await call('write')).toMatchObject({ outcome: 'ok', value: { conflict: { status: 409 } } });
  service.state.reply = () => ({ status: 409, body: { error: {} } });
  expect(await call('write')).toMatchObject({ code: 'http_409', retriable: false });
  config['notes'] = {};
  expect(await call('search')).toMatchObject({ code: 'project_storage_unset' });
  // Three different misfits: a foreign owner throws, another catalogue name gives null, and an
  // unknown digest of the right name throws.
  expect(() => services.prepare(grantOf('search'), 'other')).toThrow('product_host_service_owner_mismatch');
  expect(services.prepare({ ...grantOf('search'), catalog: 'other.service' }, 'notes')).toBeNull();
  expect(() => services.prepare({ ...grantOf('search'), contractDigest: 'sha256:0' }, 'notes')).toThrow(
    'contract_refused',
  );
});

// A long error in a plain refusal is still repeated the same, whereas a long value is not kept, be
// it a success or an envelope.
test.each([
  { reply: { body: { id: 7 } }, again: 'the same' },
  { reply: { status: 409, body: { error: { code: 'exists' } } }, again: 'the same' },
  { reply: { status: 409, body: { error: {} } }, again: 'the same' },
  { reply: { status: 400, body: { error: 'x'.repeat(20_000) } }, again: 'the same' },
  { reply: { body: { text: 'x'.repeat(20_000) } }, again: 'host_service_answer_not_kept' },
  {
    reply: { status: 409, body: { error: { code: 'exists' }, text: 'x'.repeat(20_000) } },
    again: 'host_service_answer_not_kept',
  },
])('a retry and a look-up get the first answer, or learn that it was too long: $again', async ({ reply, again }) => {
  const { service, services, call } = await start();
  service.state.reply = () => reply;
  const first = await call('write', {}, KEY);
  // The first call gets its full answer in each case. Only the repetition differs when that answer
  // was too long to keep.
  const second = again === 'the same' ? first : expect.objectContaining({ outcome: 'rejected', code: again });
  expect(await call('write', {}, KEY)).toEqual(second);
  expect(services.get('i', 'memory', KEY)).toEqual({ found: true, result: second });
  // Even when the answer was not kept, the write is not sent a second time.
  expect(service.requests).toHaveLength(1);
});

// The service takes the request but gives no answer, so nobody can tell whether the write
// happened.
test('a write whose answer is lost is never sent again', async () => {
  const { service, services, call } = await start();
  service.state.reply = () => NO_ANSWER;
  const lost = await call('write', {}, KEY);
  expect(lost).toMatchObject({ outcome: 'outcome-unknown', idempotencyKey: KEY });
  // The service would answer now, yet the same key must return the recorded unknown outcome
  // without a new request.
  service.state.reply = () => ({ body: {} });
  expect(await call('write', {}, KEY)).toEqual(lost);
  expect(services.get('i', 'memory', KEY)).toEqual({ found: true, result: lost });
  expect(service.requests).toHaveLength(1);
});

test('a call ends with its consent, its settings, its provider or its caller', async () => {
  const { service, config, state, call } = await start();
  // Each pair ends one condition and restores it: the consent generation, the caller, the provider
  // package and the project's settings.
  const ends: [() => void, () => void][] = [
    [() => (state.generation = 2), () => (state.generation = 1)],
    [() => (state.caller = 'other'), () => (state.caller = 'notes')],
    [() => (state.retired = true), () => (state.retired = false)],
    [() => (config['notes'] = { storage: 'house' }), () => (config['notes'] = { storage: 'garden' })],
  ];
  for (const [end, restore] of ends) {
    // The change comes while the codec runs, after the call has begun, so it is the checks after
    // the wait that have to catch it.
    state.duringCodec = end;
    await expect(call('search')).rejects.toThrow(/revoked|retired|refused/);
    state.duringCodec = () => {};
    restore();
  }
  // Each call was stopped before a request went out, not merely before its answer was returned.
  expect(service.requests).toEqual([]);
});

test('only a private announcement of a fitting service is believed', async () => {
  const { service, call, inspect } = await start();
  const state = async () => (await inspect()).state;
  // Mode 0o640 lets the group read the token, which is enough for refusal.
  chmodSync(service.file, 0o640);
  expect([await state(), await call('search')]).toMatchObject(['unavailable', { code: 'service_unreachable' }]);
  chmodSync(service.file, 0o600);
  // The second hard link raises the link count to 2 while owner and mode stay right.
  linkSync(service.file, `${service.file}.2`);
  expect(await state()).toBe('unavailable');
  rmSync(`${service.file}.2`);
  // One character too short, one too long, and one with a sign outside the alphabet. The last, 43
  // times x, fits the fixed token pattern, so its refusal has to come from another check.
  for (const token of ['t'.repeat(42), 't'.repeat(129), `+${'t'.repeat(50)}`, 'x'.repeat(43)]) {
    service.announce(token);
    expect(await state()).toBe('malformed');
  }
  // A missing file is told apart from a refused one: the service is offline, and trying again may
  // help.
  rmSync(service.file);
  expect([await state(), await call('search')]).toMatchObject([
    'not-running',
    { code: 'service_offline', retriable: true },
  ]);
  const file = { nlink: 1, uid: 1, mode: 0o644 };
  // Owner 2 and mode 0o644 would both fail elsewhere, but Windows is judged by the link count
  // alone. On Linux the owner is tested before the mode, so the wrong owner is what gets reported.
  expect(quorvaneDiscoveryFileIssue(file, 'win32', 2)).toBeNull();
  expect(quorvaneDiscoveryFileIssue({ ...file, nlink: 2 }, 'win32')).toBe('discovery_not_single_link');
  expect(quorvaneDiscoveryFileIssue(file, 'linux', 2)).toBe('discovery_wrong_owner');
});

test('a service elsewhere gets the token of its own address, and no redirect is followed', async () => {
  const { service, config, call, send } = await start();
  // The redirect points back at the same service, so following it would show up as a second
  // request.
  service.state.reply = () => ({ status: 302, headers: { location: '/elsewhere' } });
  expect(await call('search')).toMatchObject({ code: 'service_unreachable' });
  expect(service.requests).toHaveLength(1);

  config['product'] = { mode: 'remote', endpoint: 'https://team.example' };
  // Answers without a network, and the recorded address shows that the remote origin was used
  // instead of the announced port.
  send.mockImplementation(async () => Response.json({ far: true }));
  expect(await call('search')).toMatchObject({ outcome: 'ok', value: { far: true } });
  expect(send.mock.lastCall![0]).toBe('https://team.example/v1/notes');
  // The endpoint changes while the answer is on its way. That answer belongs to an address no
  // longer set, so it is withheld as revoked.
  send.mockImplementation(async () => {
    config['product'] = { mode: 'remote', endpoint: 'https://other.example' };
    return Response.json({});
  });
  expect(await call('search')).toMatchObject({ code: 'host_service_revoked' });
  // The same host without TLS is not accepted as an endpoint.
  config['product'] = { mode: 'remote', endpoint: 'http://team.example' };
  expect(await call('search')).toMatchObject({ outcome: 'rejected' });
});

test('a typed secret reaches the service alone', async () => {
  const { service, services, state } = await start();
  // Sends the secret as an argument apart from the input, which stays empty here.
  const login = (secret: string) => services.draft(() => state.caller, 'memory', 'login', {}, secret);
  // The service echoes the whole body and repeats the secret in one of its messages, as a careless
  // one might.
  service.state.reply = ({ body }) => ({
    status: 403,
    body: { echo: body, error: { message: 'no entry', message_ru: 'пароль hunter2', code: 1 } },
  });
  expect(await login('hunter2')).toMatchObject({ code: 'http_403' });
  expect(service.requests[0]!.body).toMatchObject({ credential: 'hunter2' });
  // Just the first message may survive: the second contains the secret, the third is one character
  // over 4096, and the names "other" and "more" are not among those passed on.
  const error = { message: 'no entry', message_ru: 'hunter2', message_en: 'x'.repeat(4097), other: 'y' };
  expect(projectCredentialErrorProse({ error, more: 1 }, { value: 'hunter2' })).toEqual({
    error: { message: 'no entry' },
  });
  // An operation that is not declared for drafts takes no secret, whoever calls.
  await expect(services.draft(() => 'notes', 'memory', 'search', {}, 'x')).rejects.toThrow('no SecretDraft sink');
});

test('one installation at a time deploys', async () => {
  const { homeDir, service, call } = await start();
  expect(await call('deploy')).toMatchObject({ value: { held: true } });
  await expect(call('deploy', { extra: 1 })).rejects.toThrow('Product deployment lease input is invalid');
  // A second lock on the same home directory stands for another running instance, so the two meet
  // only through the lease file.
  const other = new PluginHostDeploymentLock(homeDir);
  const acquire = () => other.acquire('another', quorvaneDescriptor('product').adapter.deployment as never, () => {});
  // Retriable, because the holder can release the lease at any time, as the next step does.
  expect(await acquire()).toMatchObject({ code: 'deployment_lease_held', retriable: true });
  expect(await call('deployed')).toMatchObject({ value: { held: false } });
  expect(await acquire()).toMatchObject({ value: { held: true } });
  other.dispose();
  // Both operations are answered by the lock, so the service hears nothing of them.
  expect(service.requests).toEqual([]);
});

// An error text that is itself a code is kept, even with status 429. Otherwise a failing status
// gives its http code, and a 200 with an error the general one. Of these rows, 500 and 429 may be
// tried again.
test.each([
  [{ status: 500, data: null }, 'http_500', true],
  [{ status: 200, error: 'Bad' }, 'host_service_rejected', false],
  [{ status: 429, error: 'effect_call_capacity' }, 'effect_call_capacity', true],
  [{ status: 404, error: 'Bad' }, 'http_404', false],
])('a refusal of %o has the code %s', (result, code, retriable) => {
  expect(projectHostServiceCallResult({ sourceRevision: 'r', ...result })).toMatchObject({ code, retriable });
});

test('a contract that could send the token elsewhere is refused', () => {
  const good = quorvaneDescriptor('product');
  // The unchanged document must compile first, so that each refusal below is due to its one
  // change.
  compileProductHostContract(good);
  const { contract, adapter } = good;
  // In turn: a path that a URL parser would read as another host, an operation id used twice, a
  // storage header that would replace the authorization, a discovery file outside the home
  // directory, and a remote protocol without TLS.
  for (const bad of [
    { contract: { ...contract, operations: contract.operations.map((row) => ({ ...row, path: '//a.example' })) } },
    { contract: { ...contract, operations: [contract.operations[0], contract.operations[0]] } },
    { adapter: { ...adapter, transport: { ...adapter.transport, storageHeader: 'Authorization' } } },
    { adapter: { ...adapter, transport: { ...adapter.transport, discoveryFile: '../x' } } },
    { adapter: { ...adapter, remote: { ...adapter.remote, protocol: 'http' } } },
  ]) {
    expect(() => compileProductHostContract({ ...good, ...bad })).toThrow();
  }
});
