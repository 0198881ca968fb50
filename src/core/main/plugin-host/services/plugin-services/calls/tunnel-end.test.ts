/*
 * Checks that closing a service handle abandons the effect behind it, even if the provider rejects
 * the close or never settles it. The same test body drives two dispatchers, one for wire contracts
 * and one for objects of functions, each with both kinds of broken provider. Each run dispatches a
 * call, reports its answer as delivered, closes the resulting handle and waits for `abandon`.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { mintPluginRefHandle } from '#contracts/plugin-api/contracts/refs.ts';
import { compileServiceWireContract } from '#contracts/plugin-api/services/wire/contract.ts';
import { createTestClock } from '#core/shared/lifecycle/testing.ts';
import type { PluginServiceOwner } from '#core/shared/plugin-api/services/calls/parties.ts';
import type { ServiceDispatchPlan } from '#core/shared/plugin-api/services/calls/plan.ts';
import { createPluginMainServiceWireDispatcher } from '#core/shared/plugin-api/services/calls/wire-dispatcher.ts';
import { SERVICE_HANDLE_TOKEN } from '#core/shared/plugin-api/services/holdings/handle-values.ts';
import { PluginServiceHandles } from '#core/shared/plugin-api/services/holdings/handles.ts';
import { LEGACY_WORKER_CALLBACK_TOKEN } from '#core/shared/plugin-api/services/legacy-values.ts';
import { createPluginMainLegacyDispatcher } from './legacy-dispatcher.ts';

const limits = { requestBytes: 64, responseBytes: 1024 };
const LINE = { kind: 'line', operations: [], maxPerConsumer: 1, maxPerProvider: 1, idleMs: 1000, absoluteMs: 1000 };
/**
 * A contract with one operation, `open`, whose response is a reference to a handle of kind `line`.
 */
const wire = compileServiceWireContract({
  schemaVersion: 1,
  name: 'sample.lines',
  consumerVersion: 1,
  operations: {
    open: {
      effect: 'external',
      timeoutMs: 1000,
      request: { type: 'string' },
      response: {
        type: 'ref',
        kind: 'ServiceHandleRef',
        handleKind: 'line',
        delegation: 'identity-only',
        lifetime: 'receiver-scope',
      },
      limits: { ...limits, responseRefs: { ServiceHandleRef: 1 } },
    },
  },
  handles: [{ ...LINE, factoryOperation: 'open' }],
});
/**
 * The same operation in the form that the legacy dispatcher reads: `close` names the member that
 * becomes the handle.
 */
const plain = { handle: { close: 'close' }, events: [], limits, validateResponse: () => true };

const local = { handle: mintPluginRefHandle(), revision: mintPluginRefHandle() };

/**
 * Pairs each dispatcher with the raw answer its provider gives: a bare reference, or an object
 * whose `close` is a callback token.
 */
const DISPATCHERS = {
  'a contract file': [createPluginMainServiceWireDispatcher, local],
  'an object of functions': [createPluginMainLegacyDispatcher, { close: { [LEGACY_WORKER_CALLBACK_TOKEN]: 'close' } }],
} as const;
const ENDS = {
  fails: () => Promise.reject(new Error('the provider is broken')),
  'never answers': () => new Promise<never>(() => {}),
};

test.each([
  ['a contract file', 'fails'],
  ['a contract file', 'never answers'],
  ['an object of functions', 'fails'],
  ['an object of functions', 'never answers'],
] as const)('the tunnel behind a handle of %s ends with it, though its provider %s', async (made, ended) => {
  const [create, answer] = DISPATCHERS[made];
  const end = ENDS[ended];
  const handles = new PluginServiceHandles('consumer', createTestClock());
  onTestFinished(() => handles.dispose());
  const dispatcher = (create as typeof createPluginMainServiceWireDispatcher)({
    handles: () => handles,
    // The broken ending serves as the worker callback and as `closeLocalHandle`, so it is met
    // whichever of the two a dispatcher closes through.
    relay: () => ({ invoke: async () => answer, callback: end, adoptHandle() {} }),
    callbacks: () => ({ hold: () => 'token', forget() {}, keepWhileRoom() {} }),
    closeLocalHandle: end,
    dispatchOptions: () => ({}),
    reportFailure() {},
  } as never);
  const owner = (ownerId: string) => ({ ownerId, generation: '1', principal: ownerId }) as PluginServiceOwner;
  // Only `abandon` is a spy; the other members do just enough for the dispatch to pass.
  const effect = { endpoint: async () => null, commit() {}, abandon: vi.fn(), close() {} };
  const { value } = await dispatcher.dispatch({
    consumer: owner('consumer'),
    provider: owner('provider'),
    binding: { id: 'binding', name: 'sample.lines', version: 1 },
    lookup: {},
    descriptor: { wire, providerVersion: 1, contract: { operations: { open: plain } } },
    operation: 'open',
    args: ['there'],
    signal: new AbortController().signal,
    control: {},
    call: { id: 'call' },
    effect,
    beforeDispatch: async () => {},
    onDispatched() {},
    assertCurrent() {},
  } as unknown as ServiceDispatchPlan);
  // Settles the answer as delivered first, so that the call to `abandon` has to come from closing
  // the handle and not from a discarded result.
  await dispatcher.delivered(value);
  // An object of functions carries the reference inside its `close` member, while the other answer
  // is itself the reference.
  const { close } = value as { close?: { [SERVICE_HANDLE_TOKEN]: unknown } };
  // Not awaited, because one ending never settles. The empty catch takes the rejection of the
  // other, which would otherwise go unhandled.
  handles.close(close ? close[SERVICE_HANDLE_TOKEN] : value).catch(() => {});
  await vi.waitFor(() => expect(effect.abandon).toHaveBeenCalledOnce());
});
