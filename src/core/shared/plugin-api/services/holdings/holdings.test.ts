/*
 * Checks that handles, call reservations and delegated children end when they should, and that the
 * counts kept for them stay exact. Most tests open registries under the one provider binding
 * `binding`, through shared fixtures, then use, close or revoke what those hold. The tallies, the
 * set of registries and the set of adopted refs belong to the whole module, so a test that left
 * something held would disturb the next. The random-step test keeps a plain model beside the real
 * objects and compares the two, while the other tests follow fixed scenes.
 */
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { mintPluginRefHandle, type PluginRef } from '#contracts/plugin-api/contracts/refs.ts';
import { settlePluginServiceReservation } from '#contracts/plugin-api/services/reservation.ts';
import type { ServiceSchemaNode } from '#contracts/plugin-api/services/wire/schema.ts';
import { createTestClock } from '../../../lifecycle/testing.ts';
import { runRandomSteps } from '../../../testing/random-steps.ts';
import {
  reserveServiceCall,
  SERVICE_RESPONSE_BYTES_IN_FLIGHT,
  type ServiceCallReservation,
  type ServiceCallReservationRequest,
} from './call-reservation.ts';
import { serviceRefChildLedger as ledger } from './child-ledger.ts';
import { deriveServiceRefChildren, forgetClosedServiceRefChild, ServiceRefChildSet } from './children.ts';
import { builtinServiceApiValue, SERVICE_HANDLE_TOKEN } from './handle-values.ts';
import { PluginServiceHandles } from './handles.ts';
import { localHandlesIn, mapServiceRefNodes, wireHandleKindUse } from './wire-refs.ts';

/**
 * The registry refuses with this one message whatever is wrong with a ref, so a match shows that a
 * ref was refused but not which check did it.
 */
const NOT_OPEN = 'That service handle is not open';
/**
 * Serves as the origin of a handle, as the lookup for an adopted one and as a reservation row.
 * `open` is not among the follow-ups below, so a resolve with it unchanged is refused.
 */
const LEASE = { service: 's', operation: 'open', provider: 'binding', kind: 'lease' };
/**
 * The idle time is shorter than the whole life, so a clock test can tell a renewed use from the
 * fixed end at 250.
 */
const ADOPTION = {
  ...LEASE,
  followups: ['use'],
  maxPerConsumer: 64,
  maxPerProvider: 256,
  idleMs: 100,
  absoluteMs: 250,
};
const RESOURCE = { type: 'ref', kind: 'ResourceRef', delegation: 'read', lifetime: 'call' } as const;
/**
 * Fresh random parts matter: a provider's ref that is still adopted anywhere in the process cannot
 * be adopted again.
 */
const newRef = (prefix = ''): PluginRef => ({
  handle: prefix + mintPluginRefHandle(),
  revision: mintPluginRefHandle(),
});
const nothing = (): void => undefined;

/**
 * Disposal takes the registry out of the module-wide set and its handles out of the provider's
 * count, even when the test fails halfway.
 */
function registry(clock = createTestClock()): PluginServiceHandles {
  const handles = new PluginServiceHandles('consumer', clock);
  onTestFinished(() => handles.dispose());
  return handles;
}

/**
 * The binding equals the provider of `LEASE`, so reserved slots and adopted handles are counted
 * under the same key. `more` is spread last and can replace even the parties.
 */
function reserve(
  handles: PluginServiceHandles,
  more: Partial<ServiceCallReservationRequest> = {},
): ServiceCallReservation {
  const parties = { consumer: 'consumer', provider: 'provider', binding: 'binding', handles };
  return reserveServiceCall({
    ...parties,
    responseBytes: 10,
    responseRefs: {},
    handleRows: [LEASE],
    requestChildren: {},
    ...more,
  });
}

// Vitest runs this before the `onTestFinished` callbacks, so disposing a registry cannot hide a
// reservation that the test itself left behind.
afterEach(() => {
  expect([PluginServiceHandles.applicationReservations, ledger.applicationHeld('ResourceRef')]).toEqual([0, 0]);
});

test('a closing function stays behind its token, and runs once however it ends', async () => {
  const [handles, stranger] = [registry(), registry()];
  const stop = vi.fn(() => Promise.reject(new Error('provider')));
  const answer = handles.mint({ stop, port: 1 }, 'stop', LEASE) as { stop: Record<string, PluginRef> };
  const ref = answer.stop[SERVICE_HANDLE_TOKEN]!;
  // The token is added after the other members are spread, so `stop` moves behind `port`.
  expect(Object.keys(answer)).toEqual(['port', 'stop']);
  await expect(stranger.close(ref)).rejects.toThrow(NOT_OPEN);
  await expect(handles.close({ ...ref, revision: mintPluginRefHandle() })).rejects.toThrow(NOT_OPEN);
  // The provider's failure reaches whoever closes, but the record has left the table by then, so
  // the disposal below finds nothing to close again.
  await expect(handles.close(ref)).rejects.toThrow('provider');
  await handles.dispose();
  expect(stop).toHaveBeenCalledOnce();
  expect(() => handles.mint({ stop }, 'stop', LEASE)).toThrow('no longer running');
  expect(() => stranger.mint({ stop: 1 }, 'stop', LEASE)).toThrow('declares a handle at stop');
});

test("a builtin's object is reached only by its own methods", () => {
  const [handles, local] = [registry(), newRef('cb:')];
  const { ref } = builtinServiceApiValue(
    handles.mintApi(local, { ...LEASE, version: 1 }, ['watch'], nothing, { watch: 'off' }),
  )!;
  expect(handles.resolveApi(ref, 's', undefined, 'watch')).toEqual({ local, provider: 'binding' });
  // The methods are kept in a Set, so a name that every object inherits is no match.
  expect(() => handles.resolveApi(ref, 's', undefined, 'constructor')).toThrow(NOT_OPEN);
  expect(() => handles.resolveApi(ref, 's', 'other', 'watch')).toThrow(NOT_OPEN);
});

test('an adopted handle serves only its own follow-ups, and no use carries it past its life', async () => {
  const clock = createTestClock();
  const [handles, other, local, close] = [registry(clock), registry(), newRef('cb:'), vi.fn()];
  const ref = handles.adoptWire(local, ADOPTION, close, nothing);
  const use = (change = {}) => handles.resolveWire(ref, { ...LEASE, operation: 'use', ...change });
  // Each change breaks one condition. A refusal comes before the handle is touched, so none of
  // these restarts the idle time.
  for (const change of [{ operation: 'open' }, { provider: 'x' }, { service: 'x' }, { kind: 'x' }])
    expect(() => use(change)).toThrow(NOT_OPEN);
  expect(() => other.adoptWire(local, ADOPTION, close, nothing)).toThrow(NOT_OPEN);
  expect(() => other.consumerRefFor(local, LEASE)).toThrow(NOT_OPEN);
  // The provider's limit counts handles of this kind across all registries, so the one held by
  // `handles` already fills a limit of 1.
  expect(() => other.adoptWire(newRef(), { ...ADOPTION, maxPerProvider: 1 }, close, nothing)).toThrow('exhausted');
  expect(handles.consumerRefFor(local, LEASE)).toBe(ref);
  // The uses fall at 90, 180 and 240, each less than 100 after the last. At 240 the timer is set
  // to min(100, 250 - 240) = 10, so the next advance ends the handle at 250.
  for (const ms of [90, 90, 60]) {
    await clock.advance(ms);
    expect(use()).toEqual(local);
  }
  await clock.advance(10);
  expect(use).toThrow(NOT_OPEN);
  expect(close).toHaveBeenCalledOnce();
});

// The endpoint revokes its own provider while it is awaited. The registry looks the ref up again
// afterwards, and the answer is dropped because the record is gone.
test('an endpoint that arrives after its handle was revoked is dropped', async () => {
  const handles = registry();
  const ref = handles.adoptWire(newRef(), ADOPTION, nothing, nothing, async () =>
    PluginServiceHandles.revokeProvider('binding'),
  );
  await expect(handles.endpointOf(ref)).rejects.toThrow(NOT_OPEN);
});

// The last column is how often `closeChild` must run. The first derivation succeeds in every row
// and its child has to be closed again; a forwarded ref adds a second close.
test.each([
  ['fails', () => Promise.reject(new Error('owner')), 'owner', 1],
  ['forwards the ref', async (ref: PluginRef) => ref, 'forwarded', 2],
  ['answers no ref', async () => null, 'forwarded', 1],
])('an owner that %s leaves no child of the value', async (_, second, reason, closed) => {
  const deriveChild = vi.fn(({ ref }): Promise<unknown> => second(ref)).mockResolvedValueOnce(newRef());
  const port = { deriveChild, closeChild: vi.fn(async () => undefined) };
  const [slots, into] = [ledger.reserve('consumer', { ResourceRef: 2 }), new ServiceRefChildSet(port)];
  const sites = [newRef(), newRef()].map((ref) => [RESOURCE, ref] as const);
  await expect(
    deriveServiceRefChildren({ sites, source: 'provider', receiver: 'consumer', port, slots, into }),
  ).rejects.toThrow(reason);
  expect([into.size, port.closeChild.mock.calls.length]).toEqual([0, closed]);
});

test('a call that does not fit holds nothing, and one that is released makes room', () => {
  const handles = registry();
  // With the consumer as its own provider, the request's children and the response's refs weigh on
  // one holder.
  const crowded = {
    provider: 'consumer',
    requestChildren: { ResourceRef: 64 },
    responseRefs: { ResourceRef: 1, ServiceHandleRef: 2 },
  };
  expect(() => reserve(handles, crowded)).toThrow('No room for 1 delegated ResourceRef');
  const whole = reserve(handles, { responseBytes: SERVICE_RESPONSE_BYTES_IN_FLIGHT });
  expect(() => reserve(handles)).toThrow('cannot be held');
  whole.release();
  whole.release();
  // Had the second release given the bytes back twice, this one byte over the limit would fit.
  expect(() => reserve(handles, { responseBytes: SERVICE_RESPONSE_BYTES_IN_FLIGHT + 1 })).toThrow('cannot be held');
  reserve(handles).release();
  const reserved = { refs: { RootRef: 2, DocumentRef: 1 }, handles: 1, bytes: 10 };
  expect(settlePluginServiceReservation(reserved, { refs: { DocumentRef: 1 }, bytes: 4 }).released).toEqual({
    refs: { RootRef: 2 },
    handles: 1,
    bytes: 6,
  });
  expect(settlePluginServiceReservation(reserved, { refs: { ResourceRef: 1 } }).kind).toBe('ResourceRef');
});

test('whatever happens to calls, handles and children, the tallies count just what is held', () => {
  const port = { deriveChild: async () => newRef(), closeChild: async () => undefined };
  const fresh = () => ({
    handles: new PluginServiceHandles('consumer', createTestClock()),
    scope: new ServiceRefChildSet(port),
    calls: [] as { call: ServiceCallReservation; children: number; slots: number }[],
    open: [] as PluginRef[],
    children: [] as PluginRef[],
  });
  async function end(world: ReturnType<typeof fresh>): Promise<void> {
    await Promise.all([world.handles.dispose(), world.scope.close()]);
    for (const { call } of world.calls) call.release();
  }
  const sum = (counts: readonly number[]): number => counts.reduce((left, right) => left + right, 0);
  return runRandomSteps({
    start: fresh,
    steps: {
      call({ handles, calls, children, open }) {
        // A call adds two slots of each sort, so at most 62 are held or reserved, below the 64
        // leases that `ADOPTION` allows one consumer.
        if (calls.length * 2 + Math.max(children.length, open.length) > 60) return;
        calls.push({
          call: reserve(handles, { responseRefs: { ResourceRef: 2, ServiceHandleRef: 2 } }),
          children: 2,
          slots: 2,
        });
      },
      async derive({ calls, scope: into, children }) {
        const entry = calls.find((each) => each.children > 0);
        if (!entry) return;
        entry.children -= 1;
        const parties = { source: 'provider', receiver: 'consumer', port, into };
        children.push(
          ...(await deriveServiceRefChildren({
            ...parties,
            sites: [[RESOURCE, newRef()]],
            slots: entry.call.responseSlots,
          })),
        );
      },
      adopt({ calls, handles, open }) {
        const entry = calls.findLast((each) => each.slots > 0);
        if (!entry) return;
        entry.slots -= 1;
        // Adoption consumes the call's slot just before it stores the handle, so one unit moves
        // from the reserved tally to the open one.
        open.push(handles.adoptWire(newRef(), ADOPTION, nothing, () => entry.call.consumeHandle('lease')));
      },
      endCall: ({ calls }, random) =>
        calls.length > 0 && calls.splice(random.below(calls.length), 1)[0]!.call.release(),
      closeHandle: ({ handles, open }) => open.length > 0 && handles.close(open.shift()),
      closeChild: ({ children }) => children.length > 0 && forgetClosedServiceRefChild(children.pop()!),
      async lose(world, random) {
        if (random.chance(0.2)) PluginServiceHandles.revokeProvider('binding');
        // Revoking removes the records before it returns, so the model can ask at once which refs
        // are still owned.
        world.open = world.open.filter((ref) => world.handles.owns(ref));
        if (random.chance(0.1)) await end(world).then(() => Object.assign(world, fresh()));
      },
    },
    check({ calls, children, open, scope }) {
      expect([scope.size, PluginServiceHandles.providerCount('binding')]).toEqual([children.length, open.length]);
      // Deriving a child turns a reserved slot into a held ref and leaves this sum alone: a call
      // with 2 slots and one derived child still gives 1 + 1.
      expect(ledger.held('consumer', 'ResourceRef')).toBe(children.length + sum(calls.map((each) => each.children)));
      expect(PluginServiceHandles.reservedFor('binding')).toBe(sum(calls.map(({ slots }) => slots)));
    },
    end,
  });
});

test('handles are counted and replaced along a schema, and found without one', () => {
  const handle = { ...RESOURCE, kind: 'ServiceHandleRef', handleKind: 'lease' } as const;
  const variant = (properties: Record<string, ServiceSchemaNode>) =>
    ({ type: 'object', properties: { tag: { type: 'string' }, ...properties }, required: [] }) as const;
  const variants = { one: variant({ a: handle }), two: variant({ b: handle, a: handle, c: RESOURCE }) };
  const schema = { type: 'array', maxItems: 3, items: { type: 'taggedUnion', tag: 'tag', variants } } as const;
  const [local, other] = [newRef('cb:'), newRef()];
  const value = [{ tag: 'two', stray: local, b: local, c: other }];
  // Members of an object add up and variants of a union take the larger: max(1, 2) = 2, times 3
  // items makes 6. `c` has no handle kind and does not count.
  expect([...wireHandleKindUse(schema)]).toEqual([['lease', 6]]);
  const rebuilt = mapServiceRefNodes(
    value,
    schema,
    ({ kind }) => kind === 'ServiceHandleRef',
    () => 'adopted',
  );
  // Compared as text because the order of keys matters: they come out sorted. The undeclared
  // `stray` is dropped, and the absent `a` is not made up.
  expect(JSON.stringify(rebuilt)).toBe(JSON.stringify([{ b: 'adopted', c: other, tag: 'two' }]));
  // The array holds itself, so only the limit on visited items ends the search. `local` is met
  // many times but kept once by its key, and `other` lacks the provider's prefix.
  const cycle: unknown[] = [];
  cycle.push(cycle, value);
  expect(localHandlesIn(cycle)).toEqual([local]);
});
