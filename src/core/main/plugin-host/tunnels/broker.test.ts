import { expect, test, vi } from 'vitest';
import { createTestClock } from '#core/shared/lifecycle/testing/clock.ts';
import { PluginTunnelBroker, type TunnelBrokerPorts } from './broker.ts';
import { compileTunnelCatalogue, TUNNEL_TARGET_UNAVAILABLE } from './catalogue.ts';
import type { TunnelLaunch } from './launcher.ts';
import { START_DEADLINE_MS, TERMINAL_TUNNEL_MS, TUNNEL_CAPACITY, TUNNEL_WATCH } from './limits.ts';
import { SAMPLE_TUNNEL_PROVIDER, sampleTunnelRow } from './testing.ts';

const operation = compileTunnelCatalogue({
  tunnelOperationAssets: [{ format: 'vorn.tunnel-operation@1', operation: sampleTunnelRow() }],
  tunnelProviderAssets: [SAMPLE_TUNNEL_PROVIDER],
}).productTunnelOperation('open', () => 'digest', 'linux')!;
const REQUEST = { localToolId: 'ssh', operationId: 'open', targetId: 'saved' };
const SUBJECT = {
  packageId: 'ssh',
  installationId: 'inst',
  packageDigest: 'digest',
  generation: 1,
  windowId: 1,
  principalId: 'one',
};
const READY = { address: '127.0.0.1', port: 5432 };

function setUp(changes: Partial<TunnelBrokerPorts> = {}) {
  const clock = createTestClock();
  const exit = Promise.withResolvers<void>();
  const launch = {
    ready: Promise.resolve(READY) as TunnelLaunch['ready'],
    exited: exit.promise,
    stop: vi.fn<TunnelLaunch['stop']>(async () => 'closed'),
  };
  const target = {
    operation,
    route: { class: 'local-forward', bindScope: 'loopback', family: 'ipv4', localPort: null },
    description: {},
    variables: {},
    fingerprint: 'same',
    launch: vi.fn(async () => launch),
  } as const;
  const ports = {
    assertPlanned() {},
    resolveTarget: vi.fn(async () => target),
    spendDirectAction: vi.fn(async () => {}),
    spendDelegatedEffect: vi.fn(async () => {}),
    isOwnerCurrent: () => true,
    onClosureUnknown: vi.fn(),
  };
  return { clock, exit, launch, target, ports, broker: new PluginTunnelBroker({ ...ports, ...changes }, clock) };
}

test('a tunnel tells of every change, and ends with its program', async () => {
  const { broker, exit, launch } = setUp();
  const { tunnel, snapshot } = await broker.start(SUBJECT, REQUEST);
  expect(snapshot).toEqual({ revision: 1, state: 'ready', class: 'local-forward', ...READY });
  const next = broker.watch(SUBJECT, tunnel, 1);
  exit.resolve();
  expect(await next).toMatchObject({ revision: 2, state: 'stopping', port: null });
  expect(await broker.watch(SUBJECT, tunnel, 2)).toMatchObject({ state: 'closed' });
  expect(await broker.stop(SUBJECT, tunnel)).toMatchObject({ revision: 3, state: 'closed' });
  expect(launch.stop).toHaveBeenCalledTimes(1);
});

test('only its owner reaches a tunnel, also after another plugin was installed', async () => {
  const { broker } = setUp();
  const { tunnel } = await broker.start(SUBJECT, REQUEST);
  const later = { ...SUBJECT, generation: 2 };
  expect(broker.snapshot(later, tunnel).state).toBe('ready');
  for (const stranger of [{ windowId: 2 }, { principalId: 'two' }, { installationId: 'other' }]) {
    expect(() => broker.snapshot({ ...SUBJECT, ...stranger }, tunnel)).toThrow('tunnel_ref_invalid');
  }
  await broker.revoke(later);
  expect(broker.snapshot(SUBJECT, tunnel).state).toBe('closed');
  await expect(broker.start(SUBJECT, REQUEST)).rejects.toThrow('tunnel_owner_revoked');
});

test('the person agrees to one target, and to no other', async () => {
  const { broker, ports, target } = setUp();
  ports.resolveTarget.mockResolvedValueOnce({ ...target, fingerprint: 'was elsewhere' } as never);
  await expect(broker.start(SUBJECT, REQUEST)).rejects.toThrow('tunnel_target_changed');
  ports.spendDirectAction.mockRejectedValueOnce(new Error('tunnel_declined'));
  await expect(broker.start(SUBJECT, REQUEST)).rejects.toThrow('tunnel_declined');
  ports.resolveTarget.mockResolvedValueOnce(TUNNEL_TARGET_UNAVAILABLE as never);
  await expect(broker.start(SUBJECT, REQUEST)).rejects.toThrow('tunnel_target_unavailable');
  expect(target.launch).not.toHaveBeenCalled();
  expect(broker.counts(SUBJECT).installation).toBe(0);
});

test('starts that wait for the person count, so that no two take the last place', async () => {
  const answer = Promise.withResolvers<void>();
  const { broker } = setUp({ spendDirectAction: () => answer.promise });
  const starts = Array.from({ length: TUNNEL_CAPACITY.pendingInstallation + 1 }, () => broker.start(SUBJECT, REQUEST));
  await expect(starts.pop()).rejects.toThrow('tunnel_capacity_exhausted');
  answer.resolve();
  await Promise.all(starts);
  expect(broker.counts(SUBJECT)).toMatchObject({ installation: starts.length, pendingInstallation: 0 });
});

test('a start ends with its deadline, its call or its owner, and stops what it has started', async () => {
  const { broker, clock, launch, target } = setUp();
  launch.ready = new Promise(() => {});
  const started = () => vi.waitFor(() => expect(target.launch).toHaveBeenCalled());
  const slow = broker.start(SUBJECT, REQUEST);
  await started();
  await Promise.resolve();
  await vi.waitFor(() => expect(clock.pendingTimers).toBe(1));
  const refusal = expect(slow).rejects.toThrow('tunnel_start_timeout');
  await clock.advance(START_DEADLINE_MS);
  await refusal;
  expect(launch.stop).toHaveBeenCalledTimes(1);

  const call = new AbortController();
  const context = { deadlineAt: clock.now() + 1000, signal: call.signal, assertCurrent() {} };
  target.launch.mockClear();
  const cut = broker.start(SUBJECT, REQUEST, undefined, context);
  await started();
  call.abort();
  await expect(cut).rejects.toThrow('tunnel_start_aborted');
  await vi.waitFor(() => expect(launch.stop).toHaveBeenCalledTimes(2));
  await vi.waitFor(() => expect(broker.counts(SUBJECT).application).toBe(0));
  const late = { ...context, signal: new AbortController().signal, deadlineAt: clock.now() };
  await expect(broker.start(SUBJECT, REQUEST, undefined, late)).rejects.toThrow('tunnel_start_timeout');

  const given = new AbortController();
  target.launch.mockClear();
  const abandoned = broker.start(SUBJECT, REQUEST, undefined, undefined, given.signal);
  await started();
  given.abort();
  await expect(abandoned).rejects.toThrow('tunnel_start_aborted');
  await vi.waitFor(() => expect(launch.stop).toHaveBeenCalledTimes(3));

  target.launch.mockClear();
  const revoked = broker.start(SUBJECT, REQUEST);
  await started();
  void broker.revoke(SUBJECT);
  await expect(revoked).rejects.toThrow('tunnel_start_aborted');
  expect(clock.pendingTimers).toBe(0);
});

test('an end that nobody could see is reported once, and stays until the plugin closes the tunnel', async () => {
  const { broker, clock, launch, ports } = setUp();
  launch.stop.mockResolvedValue('closure-unknown');
  const { tunnel } = await broker.start(SUBJECT, REQUEST);
  const stops = [broker.stop(SUBJECT, tunnel), broker.stop(SUBJECT, tunnel)];
  expect((await Promise.all(stops)).map(({ state }) => state)).toEqual(['closure-unknown', 'closure-unknown']);
  expect(ports.onClosureUnknown).toHaveBeenCalledExactlyOnceWith(SUBJECT, operation, expect.any(Function));
  await clock.advance(TERMINAL_TUNNEL_MS * 2);
  broker.collect();
  expect(broker.snapshot(SUBJECT, tunnel).state).toBe('closure-unknown');
  await broker.close(SUBJECT, tunnel);
  expect(() => broker.snapshot(SUBJECT, tunnel)).toThrow('tunnel_ref_invalid');
});

test('a watch answers after a while without news, and there are only so many', async () => {
  const { broker, clock } = setUp();
  const { tunnel } = await broker.start(SUBJECT, REQUEST);
  const watches = Array.from({ length: TUNNEL_WATCH.perTunnel }, () => broker.watch(SUBJECT, tunnel, 1));
  await expect(broker.watch(SUBJECT, tunnel, 1)).rejects.toThrow('tunnel_watch_capacity');
  expect(await broker.watch(SUBJECT, tunnel, 0)).toMatchObject({ revision: 1 });
  await clock.advance(TUNNEL_WATCH.timeoutMs);
  expect((await Promise.all(watches)).every(({ revision }) => revision === 1)).toBe(true);
  await expect(broker.watch(SUBJECT, tunnel, -1)).rejects.toThrow('tunnel_revision_invalid');
  const gone = new AbortController();
  const watch = broker.watch(SUBJECT, tunnel, 1, gone.signal);
  gone.abort();
  await expect(watch).rejects.toThrow('tunnel_watch_aborted');
});

test('a tunnel for a consumer ends with the consumer, and tells only it where it stands', async () => {
  const { broker, ports } = setUp();
  const delegation = { consumer: { packageId: 'database' }, service: 's', contractDigest: 'd', operationId: 'dial' };
  const { tunnel } = await broker.start(SUBJECT, REQUEST, { ...delegation, selector: {} });
  expect([ports.spendDirectAction, ports.spendDelegatedEffect].map(({ mock }) => mock.calls.length)).toEqual([0, 1]);
  expect(broker.endpointFor(SUBJECT, tunnel, 'database')).toEqual({ host: '127.0.0.1', port: 5432 });
  expect(() => broker.endpointFor(SUBJECT, tunnel, 'other')).toThrow('tunnel_ref_invalid');
  await broker.revokeDelegatedTo('database', 2);
  expect(broker.snapshot(SUBJECT, tunnel).state).toBe('ready');
  await broker.revokeDelegatedTo('database');
  expect(() => broker.endpointFor(SUBJECT, tunnel, 'database')).toThrow('tunnel_not_ready');
});

test('a consumer that loses its permission while the tunnel starts gets none', async () => {
  const assertPlanned = vi.fn();
  const { broker, launch, target } = setUp({ assertPlanned });
  const ready = Promise.withResolvers<typeof READY>();
  launch.ready = ready.promise;
  const delegation = { consumer: { packageId: 'database' }, service: 's', contractDigest: 'd', operationId: 'dial' };
  const started = broker.start(SUBJECT, REQUEST, { ...delegation, selector: {} });
  await vi.waitFor(() => expect(target.launch).toHaveBeenCalled());
  assertPlanned.mockImplementation(() => {
    throw new Error('delegated_effect_not_permitted');
  });
  ready.resolve(READY);
  await expect(started).rejects.toThrow('delegated_effect_not_permitted');
  expect(launch.stop).toHaveBeenCalledOnce();
  expect(broker.counts(SUBJECT).application).toBe(0);
});

test('a plugin that never closes its tunnels can open them for weeks', async () => {
  const { broker } = setUp();
  const count = TUNNEL_CAPACITY.terminalApplication + 1;
  for (let index = 0; index < count; index += 1) {
    const subject = { ...SUBJECT, installationId: `inst-${index % 5}` };
    const { tunnel } = await broker.start(subject, REQUEST);
    await broker.stop(subject, tunnel);
    expect(broker.snapshot(subject, tunnel).state).toBe('closed');
  }
  expect(broker.counts(SUBJECT).terminalApplication).toBe(TUNNEL_CAPACITY.terminalApplication);
});
