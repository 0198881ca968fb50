/*
 * Runs a provider and its consumers in one test world and follows a built-in service through the
 * host. `board` starts the provider, whose handlers answer with recognisable values, so that a
 * test can tell whether the host translated a handle, asked the provider or answered from the
 * mirror. The tests read both sides' `heard` messages after `settle`, since the messages travel
 * asynchronously. Worlds are registered in `ends` and disposed after the test, when no service
 * handle may be left in the application.
 */
import { afterEach, expect, test } from 'vitest';
import { compileBuiltinServiceAsset } from '#contracts/plugin-api/services/builtin/contract.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { failOnLeaks } from '#core/shared/lifecycle/testing.ts';
import { BUILTIN_SERVICE_API, SERVICE_HANDLE_TOKEN } from '#core/shared/plugin-api/services/holdings/handle-values.ts';
import { PluginServiceHandles } from '#core/shared/plugin-api/services/holdings/handles.ts';
import type { PluginServiceOwner } from './contract.ts';
import { createServiceWorld, settle } from './testing.ts';

const text = { type: 'string' };
const nothing = { type: 'tuple', items: [] };
/**
 * The provider is at version 2 and the consumers ask for version 1, which the range from 1 to 2
 * allows. `open` returns an API with `title` and `subscribe` alone, while `state` can be mirrored.
 * Events of a subscription may take 64 bytes.
 */
const BOARD = compileBuiltinServiceAsset({
  schemaVersion: 1,
  profile: 'builtin-v3',
  name: 'product.board',
  providerVersion: 2,
  consumerVersion: 1,
  compatibility: { from: 1, to: 2 },
  requiredApiMethods: ['open', 'state'],
  mirror: ['state'],
  operationDefaults: { timeoutMs: 30_000, limits: { requestBytes: 1024, responseBytes: 1024 } },
  operations: {
    open: { request: { type: 'tuple', items: [text] }, response: { type: 'api', methods: ['title', 'subscribe'] } },
    title: { request: nothing, response: text },
    subscribe: {
      request: { type: 'tuple', items: [{ type: 'function' }] },
      response: { type: 'object', properties: { dispose: { type: 'function' } }, required: ['dispose'] },
      responseHandle: { close: 'dispose' },
      events: [{ argument: 0, schema: { type: 'tuple', items: [text] }, maxBytes: 64 }],
    },
    state: { request: nothing, response: text },
  },
});
const REQUIRES = [{ id: 'board', name: 'product.board', version: 1 }];
/**
 * The provider's own name for the API that `open` returns. The consumer gets a `ref` in its place
 * and calls with that.
 */
const local = { handle: `cb:${'b'.repeat(43)}`, revision: 'r'.repeat(43) };

failOnLeaks();
const ends: (() => void)[] = [];
afterEach(async () => {
  // `splice(0)` empties the list while disposing, so the next test doesn't dispose these worlds
  // again. The count is read after `settle`, because handles are let go asynchronously.
  for (const end of ends.splice(0)) end();
  await settle();
  expect(PluginServiceHandles.applicationCount).toBe(0);
});

async function board() {
  const world = createServiceWorld();
  ends.push(() => world.root.dispose());
  // Filled when `subscribe` runs; until then there is no callback id to send events with.
  const given: { callback?: string } = {};
  const provider = await world.run({
    id: 'board',
    product: true,
    provides: [
      {
        asset: BOARD,
        operations: {
          open: () => ({ [BUILTIN_SERVICE_API]: local }),
          // Says "title of true" only if the host turned the consumer's `ref` back into the
          // provider's local handle.
          title: (_request, { apiHandle }) => `title of ${apiHandle.handle === local.handle}`,
          subscribe(callback) {
            given.callback = callback['@hostCallback'];
            return { dispose: { '@workerCallback': 'stop' } };
          },
          state: () => 'asked',
        },
      },
    ],
  });
  return { ...world, provider, given };
}

test('a returned API is called, subscribed to with a callback, and let go', async () => {
  const { run, provider, given } = await board();
  const consumer = await run({ id: 'consumer', product: true, requires: REQUIRES });
  const call = async (operation: string, args: unknown[], control?: object) => {
    const value = await consumer.call('services.call', ['board', 1, operation, args, ...(control ? [control] : [])]);
    consumer.delivered(value);
    return value;
  };
  // `ref` is set apart because the host chooses it; the rest is fixed by the contract and can be
  // compared whole.
  const { ref, ...api } = (await call('open', ['today']))[BUILTIN_SERVICE_API];
  expect(api).toEqual({
    name: 'board',
    version: 1,
    methods: ['title', 'subscribe'],
    subscriptions: { subscribe: 'dispose' },
  });
  expect(await call('title', [], { apiHandle: ref })).toBe('title of true');
  // The service has `state`, but the API from `open` doesn't list it, so the handle doesn't reach
  // it.
  await expect(call('state', [], { apiHandle: ref })).rejects.toMatchObject({ code: 'service_handle_invalid' });

  const subscription = await call('subscribe', [{ '@workerCallback': 'listen' }], { apiHandle: ref });
  const notify = async (event: string) => {
    // The event's text doubles as request id, by which the provider's reply is found below.
    // `notify` thus gives true for an accepted event and the error text for a refused one.
    provider.send({ type: 'service-callback', requestId: event, callbackId: given.callback, args: [event] });
    await settle();
    const { ok, error } = provider.heard.find(({ requestId }) => requestId === event);
    return error ?? ok;
  };
  // 65 characters exceed the 64 bytes of the event's limit: the provider gets an error, and the
  // consumer hears of "moved" alone.
  expect([await notify('moved'), await notify('x'.repeat(65))]).toEqual([true, 'service_callback_failed']);
  const called = consumer.heard.filter(({ type }) => type === 'invoke-callback');
  expect(called.map(({ callbackId, args }) => [callbackId, args])).toEqual([['listen', ['moved']]]);

  await consumer.call('services.closeHandle', [subscription.dispose[SERVICE_HANDLE_TOKEN]]);
  expect(await notify('late')).toBe('The subscription is no longer held');
  consumer.end();
  await settle();
  // Closing the subscription invokes its `dispose` callback, "stop"; the end of the consumer then
  // lets go of the API by invoking its local handle. The order shows that the subscription went
  // first.
  const closed = provider.heard.filter(({ type }) => type === 'invoke-callback').map(({ callbackId }) => callbackId);
  expect(closed).toEqual(['stop', local.handle]);
});

test('what a provider has sent ahead answers in its place', async () => {
  const { run, provider, failures } = await board();
  const consumer = await run({ id: 'consumer', product: true, requires: REQUIRES });
  const state = () => consumer.call('services.call', ['board', 1, 'state', []]);
  expect(await state()).toBe('asked');
  await provider.call('services.revoke', ['product.board']);
  // The service is provided again, this time naming `state` as mirrored. From then on a value sent
  // ahead answers, and the handler's "asked" is no longer seen.
  await provider.call('services.provide', ['product.board', 2, ['open', 'state'], ['state']]);
  provider.send({ type: 'service-mirror', name: 'product.board', version: 2, values: { state: 'ahead' } });
  expect(await state()).toBe('ahead');
  // A number breaks the response schema, which wants a string. The earlier value stays in place
  // and one failure is recorded.
  provider.send({ type: 'service-mirror', name: 'product.board', version: 2, values: { state: 7 } });
  expect([await state(), failures.length]).toEqual(['ahead', 1]);
});

test('the application uses a plugin’s service for plain data alone', async () => {
  const { root, provider } = await board();
  const owner: PluginServiceOwner = {
    kind: 'application',
    pluginId: 'application.home',
    installationId: 'application',
    ownerId: 'one',
    generation: '1',
    principal: 'application',
    projectBinding: 'project',
    signal: new AbortController().signal,
    assertCurrent() {},
  };
  const manifest = { services: { requires: REQUIRES } } as unknown as PluginManifest;
  const consumer = root.host.openApplicationConsumer(owner, manifest, [BOARD]);
  expect(await consumer.call({ id: 'board' }, 'state', [])).toBe('asked');
  const refused = async (operation: string, args: unknown[]) =>
    consumer.call({ id: 'board' }, operation, args).catch(({ code }) => code);
  expect(await refused('subscribe', [{ '@workerCallback': 'listen' }])).toBe('service_scope_refused');
  // Here the provider does run and returns an API, but the application can't hold one. The answer
  // is refused, and the provider is told to let go of its local handle, as the next check shows.
  expect(await refused('open', ['today'])).toBe('service_response_invalid');
  await settle();
  expect(provider.heard.at(-1)).toMatchObject({ type: 'invoke-callback', callbackId: local.handle });
  // The same owner can't open a second consumer while the first is still there.
  expect(() => root.host.openApplicationConsumer(owner, manifest, [BOARD])).toThrow('not current');
  consumer.dispose();
  await expect(consumer.call({ id: 'board' }, 'state', [])).rejects.toMatchObject({ code: 'plugin_revoked' });
});
