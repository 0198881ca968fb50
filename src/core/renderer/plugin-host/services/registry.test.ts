/*
 * Exercises PluginServiceRegistry through its public methods, with a test clock in place of real
 * time. setUp builds a registry over a set of live owners and a list of failures, which tests use
 * to stop a consumer or to see what a watcher threw. Services come in two forms: plain contracts,
 * whose api may hold any value here, and wire contracts, which carry an effect, schemas and an
 * event. The cases run from attribution and version choice through watching and waiting to
 * callbacks and events.
 */
import { describe, expect, it } from 'vitest';
import { definePluginServiceContract } from '#contracts/plugin-api/services/contract.ts';
import { definePluginServiceRequirement } from '#contracts/plugin-api/services/requirement.ts';
import { compileServiceWireContract } from '#contracts/plugin-api/services/wire/contract.ts';
import { createTestClock } from '#core/shared/lifecycle/testing.ts';
import { legacyBoundaryForWire } from '#core/shared/plugin-api/services/wire-adapter.ts';
import { pluginServiceInvocation, serviceBindings } from './consumer-apis.ts';
import type { PluginServiceApi, PluginServiceAnswer, PluginServiceOwner, SelectedPluginService } from './contract.ts';
import { PluginServiceRegistry } from './registry.ts';

/**
 * Matches by code alone, so the wording of a message can change without breaking a test.
 */
const coded = (code: string) => expect.objectContaining({ code });
const bounds = { limits: { requestBytes: 64, responseBytes: 64 }, timeoutMs: 1000 };

/**
 * With from at 1, a version 3 contract still serves a requirement for version 1. validateApi
 * accepts anything, which lets tests use a plain value as the member high.
 */
const contract = (version = 1, from = 1) =>
  definePluginServiceContract({
    name: 'acme.tides',
    version,
    compatibility: { from, to: version },
    validateApi: () => true,
    operations: {
      high: { ...bounds, validateRequest: () => true, validateResponse: () => true, cancellation: { mode: 'none' } },
    },
  });
const wireOf = (effect: 'read' | 'mutating') =>
  compileServiceWireContract({
    schemaVersion: 1,
    name: 'acme.tides',
    consumerVersion: 1,
    operations: {
      high: {
        ...bounds,
        effect,
        request: { type: 'string' },
        response: { type: 'string' },
        events: [{ name: 'turned', schema: { type: 'string' }, maxBytes: 8 }],
      },
    },
  });
const tides = definePluginServiceRequirement('acme.tides', 1);
const single = (answer: PluginServiceAnswer | null): PluginServiceApi => answer as PluginServiceApi;

/**
 * Deleting an owner from live is what stops it for the registry, since ownerLive looks it up by
 * identity.
 */
function setUp() {
  const clock = createTestClock();
  const live = new Set<PluginServiceOwner>();
  // Holds two sorts of entry: errors thrown by watchers and code strings from boundary reports.
  const failures: unknown[] = [];
  const registry = new PluginServiceRegistry({
    clock,
    ownerLive: (owner) => live.has(owner),
    duplicate: (name, plugin) => new Error(`${plugin} provides ${name} already`),
    watcherFailed: (error) => failures.push(error),
    boundaryFailed: (_plugin, report) => failures.push(report.envelope.code),
  });
  const owner = (pluginId: string): PluginServiceOwner => {
    const created = { pluginId, generation: live.size + 1 };
    live.add(created);
    return created;
  };
  const provideWire = (pluginId: string, effect: 'read' | 'mutating' = 'read') => {
    const wire = wireOf(effect);
    const api = { high: async () => `high of ${pluginId}` };
    return registry.provideBatch(pluginId, [{ contract: legacyBoundaryForWire(wire), api, wire, providerVersion: 1 }]);
  };
  return { registry, clock, live, failures, owner, provideWire };
}

describe('a window’s services', () => {
  it('tell the provider who calls, and end with either side', async () => {
    const { registry, owner, live } = setUp();
    const calls: unknown[] = [];
    const api = {
      async high(this: unknown) {
        // push returns the new length, so the first call answers 1 and records its entrypoint as
        // well.
        return calls.push(pluginServiceInvocation(this)?.entrypoint);
      },
      sub: { name: () => 'sub' },
    };
    registry.provide('moon', contract(), api);
    const consumer = owner('boat');
    const view = single(registry.get(tides, consumer)) as typeof api;
    // Asking again must give the same view with the same methods, so a consumer can keep and
    // compare them.
    expect(registry.get(tides, consumer)).toBe(view);
    expect(view.high).toBe(view.high);
    expect([await view.high(), calls, view.sub.name()]).toEqual([1, ['acme.tides.high'], 'sub']);
    expect(serviceBindings.get(view)).toMatchObject({ providerId: 'moon', coordinate: 'moon/acme.tides@1:1' });
    // Each side is ended in its own step: first the consumer is no longer live, then the provider
    // is dropped.
    live.delete(consumer);
    expect(() => view.high()).toThrow('Plugin boat service access was revoked');
    registry.dropProvider('moon');
    expect(() => view.sub).toThrow(coded('plugin_revoked'));
    expect(registry.size).toBe(0);
  });

  it('give each plugin’s newest version, and refuse one that is provided twice', () => {
    const { registry } = setUp();
    // Provided in the order 1, 3, 2, so the newest has to be found by rank and not by arrival.
    registry.provide('moon', contract(1), { high: 1 });
    registry.provide('moon', contract(3), { high: 3 });
    registry.provide('moon', contract(2), { high: 2 });
    expect(single(registry.get(tides))['high']).toBe(3);
    expect(() => registry.provide('moon', contract(2), {})).toThrow('moon provides acme.tides already');
    expect(registry.availableContracts()).toEqual(new Map([['acme.tides', { from: 1, to: 1 }]]));
  });

  it('show a watcher what it can use: none when there are two, until one goes', () => {
    const { registry, owner } = setUp();
    const seen: unknown[] = [];
    const watching = registry.watch(tides, (answer) => seen.push(answer && single(answer)['high']), owner('boat'));
    registry.provide('moon', contract(), { high: 'moon' });
    const sun = registry.provide('sun', contract(), { high: 'sun' });
    sun.dispose();
    // The second dispose finds nothing registered, so it adds no entry to seen.
    sun.dispose();
    watching.dispose();
    registry.clear();
    // null before there is a provider, moon alone, null while moon and sun compete, and moon again
    // once sun has gone.
    expect(seen).toEqual([null, 'moon', null, 'moon']);
  });

  it('wait for a provider, two minutes and no longer than their consumer', async () => {
    const { registry, clock, owner } = setUp();
    const [boat, ship] = [owner('boat'), owner('ship')];
    const waits = [registry.when(tides, boat), registry.when(tides, ship), registry.when(tides)];
    // Taken before ship is dropped, so its rejection has a handler from the start.
    const ends = Promise.allSettled(waits);
    registry.dropOwner('ship');
    // Boat and the waiter without an owner remain, and the name is counted whatever its case.
    expect(registry.pendingCount('ACME.tides')).toBe(2);
    registry.provide('moon', contract(), { high: 'moon' });
    expect(registry.pendingCount('acme.tides')).toBe(0);
    expect(await ends).toMatchObject([
      { status: 'fulfilled' },
      { reason: { reason: 'owner-stopped', code: 'plugin_service_wait_cancelled' } },
      { status: 'fulfilled' },
    ]);
    // The expectation is attached before the clock moves, so the rejection at 120,000 ms is
    // handled when it comes.
    const late = expect(registry.when(definePluginServiceRequirement('acme.sun', 1))).rejects.toThrow(
      coded('service_wait_timeout'),
    );
    await clock.advance(120_000);
    await late;
    registry.provide('sun', contract(), { high: 'sun' });
    // Moon and sun both fit by now, and a wait then fails at once instead of holding out for one
    // of them to go.
    await expect(registry.when(tides)).rejects.toThrow(coded('provider_ambiguous'));
  });

  it('go to every provider only where nothing is changed', async () => {
    const { registry, owner, provideWire } = setUp();
    provideWire('moon');
    provideWire('sun');
    // Selecting all needs the digest of a wire contract; the last expectation leaves it out and
    // gets null.
    const all = { selection: 'all', contractDigest: wireOf('read').digest } as const;
    const answers = registry.get(definePluginServiceRequirement('acme.tides', 1, all), owner('boat'));
    type Tides = { readonly high: (word: string) => Promise<string> };
    const high = (answers as readonly SelectedPluginService[]).map(({ api }) => (api as Tides).high('a'));
    expect(await Promise.all(high)).toEqual(['high of moon', 'high of sun']);
    provideWire('tug', 'mutating');
    const writing = { selection: 'all', contractDigest: wireOf('mutating').digest } as const;
    // The digest is the one tug provides, yet its effect is mutating, so no candidate is left.
    expect(registry.get(definePluginServiceRequirement('acme.tides', 1, writing))).toBeNull();
    expect(registry.get(definePluginServiceRequirement('acme.tides', 1, { selection: 'all' }))).toBeNull();
  });

  it('call back no consumer whose call has failed, also when the provider failed at once', async () => {
    const { registry, owner } = setUp();
    // Argument 0 of high is declared as an event callback, so the provider receives a guarded
    // function in place of the consumer's own.
    const events = [{ argument: 0, validate: () => true, maxBytes: 16 }];
    const { high } = contract().operations;
    const watched = definePluginServiceContract({ ...contract(), operations: { high: { ...high!, events } } });
    const heard: unknown[] = [];
    let emit = (_value: string): unknown => undefined;
    registry.provide('moon', watched, {
      high(callback: typeof emit) {
        emit = callback;
        // The operation is still open, so this value arrives. The throw after it closes the
        // operation, and the later emit is refused.
        emit('first');
        throw new Error('no tides');
      },
    });
    const view = single(registry.get(tides, owner('boat'))) as { high(callback: unknown): Promise<unknown> };
    await expect(view.high((value: unknown) => heard.push(value))).rejects.toThrow('no tides');
    expect(() => emit('late')).toThrow(coded('service_operation_closed'));
    expect(heard).toEqual(['first']);
  });

  it('bring an event to whoever has selected its provider, and only if it is as declared', () => {
    const { registry, provideWire, failures } = setUp();
    const heard: unknown[] = [];
    provideWire('moon');
    // Registered first, to show that a failing watcher doesn't keep boat from its event.
    registry.watchEvents(tides, 'fails', () => {
      throw new Error('watcher');
    });
    registry.watchEvents(tides, 'boat', ({ providerId }, event, value) => heard.push([providerId, event, value]));
    const publish = (event: string, value: unknown, plugin = 'moon') =>
      registry.publishWireEvent(plugin, 'Acme.Tides', 1, event, value);
    publish('turned', 'now');
    expect([heard, failures]).toEqual([[['moon', 'turned', 'now']], [new Error('watcher')]]);
    // Schema, size, event name and publisher are broken in turn. As JSON, the long text takes 15
    // bytes with its quotes, over the limit of 8.
    expect(() => publish('turned', 5)).toThrow(coded('service_event_invalid'));
    expect(() => publish('turned', 'much too long')).toThrow(coded('service_event_limit_exceeded'));
    expect(() => publish('other', 'now')).toThrow(coded('service_event_undeclared'));
    expect(() => publish('turned', 'now', 'sun')).toThrow(coded('service_event_undeclared'));
    // Event watchers are removed by plugin id, so the next publish is accepted but boat hears
    // nothing.
    registry.dropOwner('boat');
    publish('turned', 'now');
    expect(heard).toHaveLength(1);
  });
});
