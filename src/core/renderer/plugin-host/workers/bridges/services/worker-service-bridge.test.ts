/*
 * Drives a WorkerServiceBridge through a stub facade and a test clock, and checks what is left
 * over when calls, providers or workers end early. Most tests build their bridge with bridgeWith
 * and override just the facade methods that matter to them; the last one goes through
 * createLegacyWorkerServiceBridge. Timeouts are reached by moving the test clock, while promises
 * settle in real turns of the event loop, so the order of the awaits matters.
 */
import { expect, test, vi } from 'vitest';
import type { PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import type { PluginManifest } from '#contracts/plugin-api/packages/manifest.ts';
import { definePluginServiceContract } from '#contracts/plugin-api/services/contract.ts';
import { compileServiceWireContract } from '#contracts/plugin-api/services/wire/contract.ts';
import type { PluginWorkerValue } from '#contracts/plugin-api/workers/values.ts';
import { createTestClock } from '#core/shared/lifecycle/testing.ts';
import { declaredServices } from '#core/shared/plugin-api/services/testing/road-worker.ts';
import { serviceBindings } from '../../../services/consumer-apis.ts';
import type { PluginServiceApi, PluginServicesFacade, ServiceWatcher } from '../../../services/contract.ts';
import type { BridgeServicesFacade } from './contract.ts';
import { createLegacyWorkerServiceBridge } from './legacy-bridge.ts';
import { WorkerServiceBridge } from './worker-service-bridge.ts';

/**
 * The manifest requires sample.notes once, under the id notes and without a version, so calls have
 * to name version 1. Unless a test adds them, the facade has no ensureService, serviceStatus or
 * beginServiceCall, and the bridge then admits calls by itself.
 */
function bridgeWith(facade: Partial<BridgeServicesFacade>) {
  const clock = createTestClock();
  const posted: { readonly type: string }[] = [];
  const manifest = { id: 'reader', services: { requires: [{ id: 'notes', name: 'sample.notes' }] } };
  const bridge = new WorkerServiceBridge({
    pluginId: 'reader',
    manifest: manifest as unknown as PluginManifest,
    tier: 'product',
    clock,
    post: (message) => posted.push(message),
    facade: {
      getService: () => null,
      watchService: () => ({ dispose: () => undefined }),
      provideService: () => ({ dispose: () => undefined }),
      ...facade,
    },
  });
  return { bridge, clock, posted };
}

test('a call does not outlast its time or its caller while its provider starts', async () => {
  // The start never settles and getService answers null, so both calls wait in pull until
  // something else ends them.
  const { bridge, clock } = bridgeWith({ ensureService: () => new Promise(() => undefined) });
  // Turns a refusal into its code, so one comparison shows both that the call failed and why.
  const code = (callId: string) =>
    bridge.call('notes', 1, 'read', [], { callId }).catch((error: { readonly code?: string }) => error.code);
  const [given, slow] = [code('given'), code('slow')];
  // Ends only the call with this id; the other one runs on to its deadline.
  bridge.cancel('given');
  expect(await given).toBe('service_call_cancelled');
  // Ten minutes have to reach the total time that a call is allowed, counted from the clock's time
  // when it was made. The count of timers below also shows that the cancelled call left none
  // behind.
  await clock.advance(10 * 60_000);
  expect(await slow).toBe('service_operation_timeout');
  expect(clock.pendingTimers).toBe(0);
});

test('of two providers that were followed in haste, only the present one is heard', async () => {
  let changed: ServiceWatcher = () => undefined;
  const { bridge, posted } = bridgeWith({
    watchService(_plugin, _key, callback) {
      // Keeps the watcher, so the test can announce providers in the facade's place.
      changed = callback;
      return { dispose: () => undefined };
    },
  });
  const notices: (() => void)[] = [];
  const ended: number[] = [];
  const provider = (id: number) =>
    ({
      // Being async, it answers only after both providers have been announced. The bridge gets the
      // first subscription when it already follows the second, and still has to end it.
      async onDidChange(notice: () => void) {
        notices.push(notice);
        return { dispose: () => ended.push(id) };
      },
    }) as unknown as PluginServiceApi;
  bridge.start();
  changed(provider(1));
  changed(provider(2));
  await Promise.resolve().then(() => undefined);
  // A timer fires only after the waiting promise callbacks have run, so both subscriptions are
  // settled before a notice is given.
  await new Promise((resolve) => setTimeout(resolve));
  // The replaced provider gives its notice as well, yet only one event may be posted.
  for (const notice of notices) notice();
  expect([ended, posted.filter(({ type }) => type === 'service-event').length]).toEqual([[1], 1]);
  await bridge.dispose();
  expect(ended).toEqual([1, 2]);
});

test('what a call has opened is closed when its result does not reach the worker', async () => {
  const yes = () => true;
  const open = {
    validateRequest: yes,
    validateResponse: yes,
    limits: { requestBytes: 64, responseBytes: 64 },
    timeoutMs: 1000,
    handle: { close: 'dispose' },
  };
  // The handle entry of the operation names dispose as the member that closes what open answers.
  const contract = definePluginServiceContract({
    name: 'sample.notes',
    version: 1,
    compatibility: { from: 1, to: 1 },
    validateApi: yes,
    operations: { open },
  });
  const ended: string[] = [];
  const api = { open: async () => ({ dispose: () => void ended.push('notes') }) } as unknown as PluginServiceApi;
  // Ties the plain object to a binding that carries the contract, so the bridge can treat it as a
  // provider's API.
  serviceBindings.set(api, {
    pluginId: 'notes',
    coordinate: 'notes@1',
    generation: 1,
    contract,
    lifetime: { isActive: yes },
  } as unknown as Parameters<typeof serviceBindings.set>[1]);
  const { bridge, clock } = bridgeWith({ getService: () => api });
  // Watched from here on, so only timers that the call sets are counted.
  const timers = vi.spyOn(clock, 'after');
  const opened = (await bridge.call('notes', 1, 'open', [])) as PluginWorkerValue;
  // The answer is still open: one handle is held and nothing has been ended.
  expect([bridge.capacityHolds(), ended]).toEqual([['handle'], []]);
  // The call's own: its provider has nothing to start.
  expect(timers).toHaveBeenCalledOnce();
  // This callback returns no promise for the closing, so the outcome has to be polled for.
  bridge.runtimeOptions.onUndeliveredServiceResult(opened);
  await expect.poll(() => [bridge.capacityHolds(), ended]).toEqual([[], ['notes']]);
});

test('a worker has a bridge only where it needs one, and one that is gone serves nobody', async () => {
  const text = { type: 'string' };
  const asset = compileServiceWireContract({
    schemaVersion: 1,
    name: 'sample.notes',
    consumerVersion: 1,
    operations: {
      read: {
        effect: 'read',
        request: text,
        response: text,
        limits: { requestBytes: 64, responseBytes: 64 },
        timeoutMs: 1000,
      },
    },
  });
  const provideServices = vi.fn<PluginServicesFacade['provideServices']>((_plugin, all) =>
    all.map(() => ({ dispose: () => undefined })),
  );
  const facade = { provideServices } as unknown as PluginServicesFacade;
  const bridgeOf = (isNative: boolean, provides: Parameters<typeof declaredServices>[0]['provides'] = []) => {
    const options = { pluginId: 'notes', tier: 'standard', ...declaredServices({ id: 'notes', provides }) } as const;
    return createLegacyWorkerServiceBridge(isNative, options, facade, () => null);
  };
  const notes = [{ asset, operations: {} }];
  // A worker that provides nothing gets no bridge, and neither does a native one that does
  // provide.
  expect([bridgeOf(false), bridgeOf(true, notes)]).toEqual([null, null]);

  const { provided } = bridgeOf(false, notes)!;
  provided.provide('sample.notes', 1, ['read']);
  provided.commit();
  // Commit hands over the provided services in one call, whose second argument is their list.
  const [service] = provideServices.mock.lastCall![1];
  const gone = 'Plugin worker is not active';
  // The last argument of the factory answers null here, so the service has no worker behind it. A
  // call rejects, while adopting a handle throws at once.
  await expect((service!.api as { read(text: string): Promise<string> }).read('a')).rejects.toThrow(gone);
  expect(() => service!.adoptLocalHandle!({ handle: 'h', revision: 'r' } as PluginRef)).toThrow(gone);
});
