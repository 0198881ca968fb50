/*
 * Checks what happens to a service call around its provider: the refusals before it runs, the
 * reuse of answers by idempotency key, where a cancel signal is put among the arguments, what a
 * failure tells the consumer, and how nested calls depend on the outer one. The admission tests go
 * through `caller`, which joins one compiled contract with a cache and a run counter. The call
 * graph is tested by itself, with literal deadlines and no provider behind it.
 */
import { describe, expect, it } from 'vitest';
import { compileServiceWireContract } from '#contracts/plugin-api/services/wire/contract.ts';
import { pluginMainServiceRefused } from '#contracts/plugin-api/services/service-error.ts';
import { keyedMainServiceCall, prepareMainLegacyArguments } from './admission.ts';
import { PLUGIN_SERVICE_CALL_LIMITS, PluginServiceCallGraph } from '../call-graph.ts';
import { ServiceIdempotencyCache, type ServiceCallRecord } from './idempotency.ts';
import { isOutcomeUnknown, ProviderAnsweredFailure, providerFailure } from './refusals.ts';
import { legacyBoundaryForWire } from '../wire-adapter.ts';

/**
 * Matches on the code alone, so a refusal may be reworded without breaking these tests.
 */
const coded = (code: string) => expect.objectContaining({ code });
const bounds = {
  request: { type: 'string' },
  response: { type: 'string' },
  limits: { requestBytes: 8, responseBytes: 9 },
  timeoutMs: 5,
};
const wire = compileServiceWireContract({
  schemaVersion: 1,
  name: 'acme.tides',
  consumerVersion: 1,
  operations: {
    read: { ...bounds, effect: 'read' },
    write: { ...bounds, effect: 'mutating', idempotency: 'required-key', cancellation: 'cooperative' },
  },
});
const provider = { descriptor: { contract: legacyBoundaryForWire(wire), wire } };

/**
 * The default run answers with the number of runs so far, so an answer shows whether the provider
 * was entered again or an earlier answer was reused. Cache and counter belong to one `caller()`,
 * so tests that share keys such as `k` don't affect each other.
 */
function caller(cache = new ServiceIdempotencyCache()) {
  let runs = 0;
  return (
    operation: string,
    args: unknown[],
    control: object = {},
    run: (attempt: ServiceCallRecord) => Promise<unknown> = async () => ++runs,
  ) => keyedMainServiceCall({ provider, operation, args, control, cache, scope: 'a', run });
}

describe('a service call', () => {
  // `constructor` is here because a plain property lookup would find it on every object, though no
  // operation of that name is declared. `яяяя` has four characters but takes 8 bytes in UTF-8, so
  // it hits the limit only if bytes are counted. `read` declares no cancellation and no key, so
  // asking for either is an error and not ignored.
  it.each([
    ['gone', ['a'], {}, 'service_operation_undeclared'],
    ['constructor', ['a'], {}, 'service_operation_undeclared'],
    ['read', ['a'], { cancellable: true }, 'service_cancellation_invalid'],
    ['write', ['a'], { signalArgument: 0 }, 'service_cancellation_invalid'],
    ['read', ['a', 'b'], {}, 'service_request_invalid'],
    ['read', [1], {}, 'service_request_invalid'],
    ['read', ['яяяя'], {}, 'service_request_limit_exceeded'],
    ['read', ['a'], { idempotencyKey: 'k' }, 'service_idempotency_key_unexpected'],
    ['write', ['a'], {}, 'service_idempotency_key_required'],
    ['write', ['a'], { idempotencyKey: '' }, 'service_idempotency_key_invalid'],
  ])('%s %j with %j is refused before anybody hears of it: %s', async (operation, args, control, code) => {
    // The run fails the test if it is entered, and its error has no such code, so a refusal that
    // came too late would not pass here.
    await expect(caller()(operation, args, control, () => expect.fail())).rejects.toThrow(coded(code));
  });

  it('with a key is made once, and its answer given again', async () => {
    const call = caller();
    const key = { idempotencyKey: 'k', cancellable: true };
    // Both calls start before either has an answer, so the second has to join the run in progress.
    // Two runs would give 1 and 2.
    expect(await Promise.all([call('write', ['a'], key), call('write', ['a'], key)])).toEqual([1, 1]);
    // A key stands for its arguments too: the same key with `b` must not be given the answer for
    // `a`.
    await expect(call('write', ['b'], key)).rejects.toThrow(coded('service_idempotency_key_reused'));
    // The count is 2 and not 3, which shows that the refused call before it never ran.
    expect(await call('write', ['b'], { idempotencyKey: 'l' })).toBe(2);
  });

  it('with a key runs again only if it never reached its provider', async () => {
    const call = caller();
    // Sets the facts on the record before it throws, since the cache has to tell from them whether
    // the provider may already have acted.
    const failing = (dispatched: boolean, code: string) => async (record: ServiceCallRecord) => {
      Object.assign(record, { dispatched, readOnly: false });
      throw pluginMainServiceRefused(code);
    };
    const keyed = (key: string, run?: (record: ServiceCallRecord) => Promise<unknown>) =>
      call('write', ['a'], { idempotencyKey: key }, run);
    await expect(keyed('early', failing(false, 'plugin_revoked'))).rejects.toThrow(coded('plugin_revoked'));
    // The failed attempt was never dispatched, so the key is free again. The answer is 1 because
    // `failing` does not touch the counter.
    expect(await keyed('early')).toBe(1);
    await expect(keyed('late', failing(true, 'outcome_unknown'))).rejects.toThrow(coded('outcome_unknown'));
    // This call brings the default run, which would succeed. Getting the old failure back proves
    // that a dispatched write is not repeated under its key.
    await expect(keyed('late')).rejects.toThrow(coded('outcome_unknown'));
    // The assignment is also the answer, hence `true` below. An answer that carries refs is given
    // once; a repeat is refused and neither replayed nor run again.
    const withRefs = async (record: ServiceCallRecord) => (record.carriesRefs = true);
    expect(await keyed('refs', withRefs)).toBe(true);
    await expect(keyed('refs')).rejects.toThrow(coded('service_idempotency_answer_gone'));
  });

  it('of an older service gets its signal where the operation has it', () => {
    const { signal } = new AbortController();
    const none = () => undefined;
    const inRecord = { mode: 'abort-signal-property', argument: 1, property: 'signal', required: false } as const;
    const asArgument = { mode: 'abort-signal', argument: 1, required: false } as const;
    const prepare = (cancellation: never, args: unknown[], control: object) =>
      prepareMainLegacyArguments(args, { cancellation }, control, signal, none);
    expect(prepare(inRecord as never, [1, { a: 1 }], { signalArgument: 1 })).toEqual([1, { a: 1, signal }]);
    // The signal belongs at index 1 and no arguments were given, so index 0 is filled with
    // `undefined` to keep its position.
    expect(prepare(asArgument as never, [], { cancellable: true })).toEqual([undefined, signal]);
    // The consumer names position 0 while the operation declares 1, and the mismatch is refused.
    expect(() => prepare(inRecord as never, [1, {}], { signalArgument: 0 })).toThrow('position is undeclared');
    expect(() => prepare(inRecord as never, [1, []], { cancellable: true })).toThrow('not a record');
    expect(() => prepare({ mode: 'none' } as never, [], { cancellable: true })).toThrow('does not support');
  });

  // Only `tide_low` is listed. `tide_high` looks like a code but is not declared, so it counts as
  // a protocol error. A `service_` code from a provider, or free text such as a path, becomes the
  // general failure, so a provider can't pass its words off as the host's.
  it('that fails tells the consumer a listed code, and never the provider’s own text', () => {
    const told = (text: string) => providerFailure(new ProviderAnsweredFailure(text), ['tide_low'], true);
    expect(told('tide_low')).toMatchObject({ code: 'tide_low' });
    expect(told('tide_high')).toMatchObject({ code: 'provider_protocol_error' });
    for (const text of ['service_selection_stale', 'at /home/anna']) {
      expect(told(text)).toMatchObject({ code: 'service_operation_failed', message: 'Service operation failed' });
    }
  });

  // Each row changes at most one fact of a dispatched, keyed write. The outcome is unknown only
  // while all three hold and the code is not the provider's own answer, as `tide_low` is.
  it.each([
    ['plugin_revoked', {}, true],
    ['plugin_revoked', { dispatched: false }, false],
    ['plugin_revoked', { keyed: false }, false],
    ['plugin_revoked', { readOnly: true }, false],
    ['tide_low', {}, false],
  ])('that ended with %s, %j: nobody knows its outcome: %s', (code, change, isUnknown) => {
    const call = { dispatched: true, keyed: true, readOnly: false, ...change };
    expect(isOutcomeUnknown(pluginMainServiceRefused(code), call)).toBe(isUnknown);
  });
});

describe('calls inside calls', () => {
  // `parent` is the id of the outer call, and `consumer` must be the plugin that serves that call.
  const make = (graph: PluginServiceCallGraph, consumer: string, provider: string, parent?: string, deadline = 100) =>
    graph.begin({ consumer, provider, binding: `${provider}/x`, operation: 'read', parent, deadline });

  it('are made only by the plugin that serves the outer one, and end with it', () => {
    const graph = new PluginServiceCallGraph();
    const outer = make(graph, 'a', 'b', undefined, 50);
    expect(() => make(graph, 'c', 'd', outer.call.id)).toThrow(coded('service_call_parent_invalid'));
    expect(() => make(graph, 'b', 'd', 'scall:gone')).toThrow(coded('service_call_parent_invalid'));
    const inner = make(graph, 'b', 'c', outer.call.id);
    // The inner call asked for 100 but gets 50, because it can't outlast the outer one.
    expect(inner.call).toMatchObject({ depth: 2, parent: outer.call.id, deadline: 50 });
    outer.release();
    // Releasing a call leaves its own signal alone but aborts the calls made inside it, and both
    // leave the graph.
    expect([outer.signal.aborted, inner.signal.aborted, graph.size]).toEqual([false, true, 0]);
    // Already ended with its parent; a late release must do no harm.
    inner.release();
  });

  it('can’t go round in circles for ever', () => {
    const graph = new PluginServiceCallGraph();
    let parent: string | undefined;
    // Each call is the parent of the next, so the loop uses up exactly the permitted depth and the
    // call after it is refused.
    for (let depth = 1; depth <= PLUGIN_SERVICE_CALL_LIMITS.maxDepth; depth++) {
      parent = make(graph, 'a', 'a', parent).call.id;
    }
    expect(() => make(graph, 'a', 'a', parent)).toThrow(coded('service_call_depth_exceeded'));
    graph.clear();
    expect(graph.size).toBe(0);
  });
});
