/*
 * Checks the broker's promises from the outside: a refused call reaches neither host nor API,
 * waiting for the person is reported as a pause, a missing credential leads to one question, and
 * an abort cancels the id that was sent. The handlers run against stub APIs, with real registries,
 * scopes and action contexts. The last test covers the bounded tables that count calls and hold
 * early cancels.
 */
import { expect, test, vi } from 'vitest';
import { PLUGIN_CAPABILITIES } from '#contracts/plugin-api/packages/capabilities.ts';
import { PLUGIN_WORKER_METHOD_POLICY, type PluginBrokerMethod } from '#contracts/plugin-api/workers/methods/table.ts';
import { SAMPLE_CALLS } from '#contracts/plugin-api/workers/testing/sample-calls.ts';
import { createTestClock } from '#core/shared/lifecycle/testing/clock.ts';
import { PluginCallTokenLedger } from '#core/shared/plugin-api/failures/token-ledger.ts';
import { PluginActionContexts } from '../../api/action-contexts.ts';
import { PluginInvocationScopes } from '../../api/invocation-scopes.ts';
import { createPluginRefApplicationBudget } from '../../api/ref-budget.ts';
import { PluginRefRegistry } from '../../api/ref-registry.ts';
import { testManifest } from '../../testing.ts';
import { PluginWorkerBrokerCalls } from './broker-calls.ts';
import { bindBrokerEffect, createBrokerEffectPorts } from './broker-effect.ts';
import type { PluginBrokerHost } from './broker-host.ts';
import type { BrokerCall } from './contract.ts';
import { createPluginWorkerBroker, HANDWRITTEN_DISPATCH } from './broker.ts';

// Runs once for each handwritten method, so a new handler is covered as soon as it's in the
// dispatch table.
test.each(Object.keys(HANDWRITTEN_DISPATCH) as PluginBrokerMethod[])('a refused %s touches nothing', async (method) => {
  const scopes = new PluginInvocationScopes({ generation: 1, refs: { closeRetentionScope: () => 0 }, onLeak() {} });
  scopes.open('settled');
  await scopes.close('settled');
  const touched: unknown[] = [];
  // Records each key that is read but not there. `scopes`, `internals` and `api` exist and leave
  // no trace, whereas a handler that reached for a port or an API method would.
  const watched = <Known extends object>(known: Known): Known =>
    new Proxy(known, { get: (target, key) => Reflect.get(target, key) ?? void touched.push(key) });
  const host = watched({ scopes, internals: watched({ api: watched({}) }) }) as PluginBrokerHost;
  const brokerWith = (tier: 'product' | 'standard', capabilities = PLUGIN_CAPABILITIES.slice(), isDenied = false) => {
    const manifest = testManifest({ id: 'notes', manifest: { capabilities } });
    const workspaceAccess = isDenied ? 'denied' : 'allowed';
    return createPluginWorkerBroker({
      manifest,
      principal: 'bearer',
      tier,
      host,
      workspaceAccess,
      onSettingChanged() {},
    });
  };
  const broker = brokerWith('product');
  // As on the wire, where no record stands twice.
  const args: unknown = JSON.parse(JSON.stringify(SAMPLE_CALLS[method] ?? []));
  const { capability, also = [] } = PLUGIN_WORKER_METHOD_POLICY[method]!;
  // The calls start as they are listed, and nothing awaits before `Promise.all` below has taken up
  // their rejections. An await in between could leave one unhandled.
  const refusals: [Promise<unknown>, RegExp][] = [
    [
      broker.call(
        method,
        Array.from({ length: 20 }, () => true),
      ),
      /sent an invalid/,
    ],
    [broker.call(method, args, undefined, { requestId: '1', signal: AbortSignal.abort(new Error('late')) }), /late/],
  ];
  // This method skips the scope check, so a closed scope doesn't refuse it.
  if (method !== 'scope.detach.close')
    refusals.push([broker.call(method, args, 'settled'), /invocation_proxy_foreign/]);
  // A method that needs no capability has nothing to refuse here.
  if (capability !== null || also.length > 0) {
    refusals.push([brokerWith('standard', []).call(method, args), /did not declare|is not served to/]);
  }
  if (capability === 'files-workspace') {
    // `undefined` brings back the full default capabilities, so only the denied workspace can be
    // the reason.
    refusals.push([brokerWith('product', undefined, true).call(method, args), /files-workspace/]);
  }
  await Promise.all(refusals.map(([call, refusal]) => expect(call).rejects.toThrow(refusal)));
  expect(touched).toEqual([]);
});

test.each([
  'ui.pickFile',
  'ui.pickSaveTarget',
  'http.grantOrigin',
  'secrets.importDraft',
  'tools.relink',
  'configTargets.open',
  'configTargets.applyMany',
] as const)('while the person answers %s, the time of its dispatch stands still', async (method) => {
  // The clock is a test clock, so no real time passes.
  const refs = new PluginRefRegistry('notes', createPluginRefApplicationBudget(), () => undefined);
  const actions = new PluginActionContexts(refs, createTestClock());
  const scopes = new PluginInvocationScopes({ generation: 1, refs, onLeak() {} });
  scopes.open('h:1');
  actions.beginGesture(['dialog', 'picker']);
  actions.bind('h:1');
  const heard: unknown[] = [];
  actions.observeDialogWaits((...wait) => heard.push(wait));
  const answer = Promise.withResolvers<null>();
  // Whatever API method the handler picks, it gets the same pending promise, which stands for a
  // person who hasn't answered yet.
  const api = new Proxy({}, { get: () => () => answer.promise });
  const call = { method, api, host: { refs, actions, scopes }, invocation: 'h:1' } as unknown as BrokerCall;
  const answered = Promise.resolve(HANDWRITTEN_DISPATCH[method]?.(call, SAMPLE_CALLS[method] ?? []));
  // Checked without an await: the wait must be announced before the handler first yields.
  expect(heard).toEqual([['h:1', true]]);
  answer.resolve(null);
  // A null answer may not suit every handler. Only the end of the wait counts here, so a failure
  // is let go.
  await answered.catch(() => undefined);
  expect(heard).toEqual([
    ['h:1', true],
    ['h:1', false],
  ]);
});

// The last column is how many times the person is asked. Without a gesture that is 0, and the
// plugin gets the original error code.
test.each([
  ['allows it', true, 'authorized', 'the quota', 1],
  ['cancels', true, 'cancelled', 'host_service_credential_ungranted', 1],
  ['has done nothing in the plugin', false, 'authorized', 'host_service_credential_ungranted', 0],
])("a call that needs another application's credential asks for it: the person %s", async (...row) => {
  const [, hasActed, outcome, expected, questions] = row;
  const refs = new PluginRefRegistry('notes', createPluginRefApplicationBudget(), () => undefined);
  const actions = new PluginActionContexts(refs, createTestClock());
  if (hasActed) actions.beginGesture();
  actions.bind('h:1');
  let isAllowed = false;
  const authorize = vi.fn(async () => {
    isAllowed = outcome === 'authorized';
    return { outcome };
  });
  const api = {
    pluginHostServiceAuthorizeCredential: authorize,
    // Fails until consent is given, so 'the quota' can only come from a second attempt after the
    // question.
    async pluginHostServiceCall() {
      if (isAllowed) return 'the quota';
      throw Object.assign(new Error('no consent'), { code: 'host_service_credential_ungranted' });
    },
  };
  const call = { api, host: { refs, actions }, principal: 'bearer', invocation: 'h:1' } as unknown as BrokerCall;
  const answer = HANDWRITTEN_DISPATCH['hostservice.call']!(call, ['account', 'read', null]) as Promise<unknown>;
  expect(await answer.catch(({ code }) => code)).toBe(expected);
  expect(authorize.mock.calls).toEqual(Array.from({ length: questions }, () => ['bearer', 'account']));
});

// The columns are the method, the arguments given, the arguments sent on and the id cancelled.
// Request '7' becomes 'broker-7' unless the plugin named its own id, and `native.run` adds the
// plugin's prefix when cancelling. `git.run` gets an id too, but this host has no repository to
// cancel it with.
test.each([
  ['http.request', [{}], [{}, 'broker-7'], 'broker-7'],
  ['http.request', [{}, 'own'], [{}, 'own'], 'own'],
  ['native.run', [0, 1, 2, 3], [0, 1, 2, 3, 'broker-7'], 'notes-native-broker-7'],
  ['services.call', [0, 1, 2, 3], [0, 1, 2, 3, { callId: 'broker-7', cancellable: true }], 'broker-7'],
  ['git.run', [0, 1], [0, 1, 'broker-7'], undefined],
  ['textStream.read', [0], [0], undefined],
])('an abort of %s cancels the id that was sent, until the call has settled', (method, args, sent, cancelled) => {
  const cancel = vi.fn<(id: string) => void>();
  const api = { platform: 'linux', httpRequestCancel: cancel, nativeCancel: cancel };
  const ports = createBrokerEffectPorts(api, 'bearer', 'notes', { services: { cancel } as never });
  const controller = new AbortController();
  const effect = { requestId: '7', signal: controller.signal };
  // This binding is disposed before the abort, so it must add no second cancel to that of the next
  // line.
  bindBrokerEffect(effect, method, args, ports).dispose();
  expect(bindBrokerEffect(effect, method, args, ports).args).toEqual(sent);
  controller.abort();
  expect(cancel.mock.calls.map(([id]) => id)).toEqual(cancelled ? [cancelled] : []);
});

test('the call windows name what spent the minute, and stay bounded', () => {
  const tokens = new PluginCallTokenLedger();
  const calls = new PluginWorkerBrokerCalls({ tokens, options: () => ({}), clock: createTestClock() });
  expect(calls.topMethods()).toBe('unknown');
  for (const method of 'abbbcccddddd') calls.admitMethod(method);
  // Four names are in the table already, so the first 124 of these fill it to 128 and the last one
  // forces an eviction. 'a' has a count of 1 like the others, but it came first and a tie keeps
  // the earlier row, so 'a' goes.
  for (let index = 0; index < 125; index += 1) calls.admitMethod(`other${index}`);
  expect([calls.topMethods(), calls.callsByMethod.size]).toEqual(['d ×5, b ×3, c ×3', 128]);
  expect(calls.callsByMethod.has('a')).toBe(false);
  tokens.spend('settled');
  // 'settled' is spent already and is ignored. 'early' matches no call in flight, so it's kept for
  // a call still to come.
  for (const id of ['settled', 'early']) calls.cancel(id);
  expect([...calls.cancelledEarly]).toEqual(['early']);
});
