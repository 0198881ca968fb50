/*
 * Checks how private listeners are judged, reserved, closed and shared. Descriptor rows vary one
 * valid sample, and the supervisor cases follow reservations from start to end. Two of those
 * listen on a real loopback port, so the default probe runs, while a third swaps in a clock that
 * it can move. The election cases pass stubs for starting and stopping, so they show only how
 * consumers, incarnations and the journal decide whether anything starts.
 */
import { once } from 'node:events';
import { createServer, type AddressInfo } from 'node:net';
import { expect, it, vi } from 'vitest';
import { SAMPLE_LISTENER } from '#contracts/plugin-api/native/testing.ts';
import { privateListenerDescriptorIssue } from './descriptor.ts';
import { ApplicationListenerElection, memoryApplicationListenerJournal } from './election.ts';
import { CEILINGS, TERMINAL_TTL_MS } from './limits.ts';
import { PluginPrivateListenerSupervisor } from './supervisor.ts';

const OWNER = { packageId: 'db', windowId: 1 };
/**
 * Lifetime and owner scope have to agree, so both are changed together. The supervisor refuses
 * this descriptor and the election takes it.
 */
const SHARED = {
  ...SAMPLE_LISTENER,
  exposure: 'semantic-config-targets',
  lifetime: 'application',
  ownerScope: 'application-service',
  configTargetIds: ['settings'],
  port: { mode: 'fixed', port: 4100 },
} as const;

/**
 * Throws the refusal's code, which lets a test match a refused reservation with `toThrow`.
 */
function reserved(supervisor: PluginPrivateListenerSupervisor) {
  const answer = supervisor.reserve(OWNER, SAMPLE_LISTENER);
  if (!answer.ok) throw new Error(answer.code);
  return answer.reservation;
}

// Each row is laid over a valid sample, so the empty change must yield null. The name `toString`
// is one that plain objects inherit, so a careless table lookup would find it.
it.each([
  [{}, null],
  [{ exposure: 'toString' }, 'unknown exposure'],
  [{ exposure: 'bound-consumers', consumerBindingIds: [] }, 'this exposure requires consumer bindings'],
  [{ ownerScope: 'application-service' }, 'lifetime and owner scope disagree'],
  [{ port: { mode: 'auto', min: 9000, max: 8000 } }, 'invalid port range'],
])('judges a listener with %j', (change, issue) => {
  expect(privateListenerDescriptorIssue({ ...SAMPLE_LISTENER, ...change })).toBe(issue);
});

it('holds a port that still accepts against its package until somebody has seen it closed', async () => {
  // Dropping each socket at once is enough, because the probe only asks whether a connection is
  // accepted.
  await using server = createServer((socket) => socket.destroy()).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const endpoint = { host: '127.0.0.1', port: (server.address() as AddressInfo).port };
  // A probe that times out counts as not accepting, so a short limit could turn a slow machine
  // into a false `closed`.
  const supervisor = new PluginPrivateListenerSupervisor({ probeTimeoutMs: 20_000 });
  const first = reserved(supervisor);
  expect(reserved(supervisor).ready({ ...endpoint, host: '10.0.0.1' })).toMatchObject({
    code: 'listener_endpoint_invalid',
  });
  first.ready(endpoint);
  // Both calls probe at the same time. The first to resume writes the record and the second finds
  // the state settled, hence the count of 1 below.
  expect(await Promise.all([first.close(true), first.close(true)])).toEqual(['closure-unknown', 'closure-unknown']);
  expect(reserved(supervisor).ready(endpoint)).toMatchObject({ code: 'listener_endpoint_reused' });
  expect(() => supervisor.assertUnattendedMutationAllowed('db')).toThrow('1 private listener(s) of db');
  const { id } = supervisor.closureUnknown('db')[0]!;
  expect([supervisor.acknowledgeClosureUnknown('other', id), supervisor.acknowledgeClosureUnknown('db', id)]).toEqual([
    false,
    true,
  ]);
  // The server still accepts here: an acknowledgement is taken at its word, and `ready` does not
  // probe.
  expect([first.state, reserved(supervisor).ready(endpoint)]).toEqual(['closed', { ok: true }]);
});

it('forgets what has closed meanwhile, but nothing that it can’t look at', async () => {
  const server = createServer((socket) => socket.destroy()).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const supervisor = new PluginPrivateListenerSupervisor({ probeTimeoutMs: 20_000 });
  const [ready, starting] = [reserved(supervisor), reserved(supervisor)];
  ready.ready({ host: '127.0.0.1', port: (server.address() as AddressInfo).port });
  await Promise.all([ready.close(true), starting.close(false)]);
  const isTunnelClosed = vi.fn(async () => false);
  supervisor.recordTunnelClosureUnknown('db', isTunnelClosed);
  supervisor.recordTunnelClosureUnknown('db');
  await supervisor.recheckClosures('db');
  // One record for the accepting socket, one for the process tree not joined, and two for tunnels.
  expect(supervisor.closureUnknown('db')).toHaveLength(4);
  isTunnelClosed.mockResolvedValue(true);
  // Awaited so that the port refuses connections before the second recheck looks at it.
  await server[Symbol.asyncDispose]();
  await supervisor.recheckClosures('db');
  expect(supervisor.closureUnknown('db').map(({ cause }) => cause)).toEqual(['tree-not-joined', 'tunnel-not-closed']);
  expect([ready.state, starting.state]).toEqual(['closed', 'closure-unknown']);
});

it('bounds the listeners that start, and forgets those that ended long ago', () => {
  let now = 0;
  const supervisor = new PluginPrivateListenerSupervisor({ now: () => now });
  const starting = Array.from({ length: CEILINGS.starting.perOwner }, () => reserved(supervisor));
  expect(() => reserved(supervisor)).toThrow('listener_capacity');
  // The ceiling for starting listeners is full for the first window, yet the answer names the
  // descriptor, because the scope is judged before capacity.
  expect(supervisor.reserve({ ...OWNER, windowId: 2 }, SHARED)).toMatchObject({ code: 'listener_descriptor_invalid' });
  for (const one of starting) one.fail();
  expect(supervisor.snapshot(OWNER)).toEqual({ live: 0, starting: 0, terminal: starting.length, closureUnknown: 0 });
  // These ended at 0 and are dropped only when their age exceeds the limit, hence the extra 1.
  now = TERMINAL_TTL_MS + 1;
  expect(supervisor.snapshot().terminal).toBe(0);
});

it('shares one incarnation, and starts no other while its end is unproven', async () => {
  const [start, stop] = [vi.fn(async () => undefined), vi.fn(async () => false)];
  const election = new ApplicationListenerElection({ start, stop });
  const answers = await Promise.all(['a', 'b'].map((consumer) => election.acquire('key', consumer, SHARED)));
  expect(answers).toMatchObject([
    { lease: { started: true, incarnation: 1 } },
    { lease: { started: false, incarnation: 1 } },
  ]);
  for (const [index, answer] of answers.entries()) {
    // Consumers go from 2 to 1 with no stop in between, so only the last release may stop the
    // listener.
    expect([stop.mock.calls.length, election.snapshot('key').consumers]).toEqual([0, 2 - index]);
    if (answer.ok) await answer.lease.release();
  }
  expect(await election.acquire('key', 'a', SHARED)).toEqual({ ok: false, code: 'listener_ownership_uncertain' });
  await election.acknowledgeUncertain('key');
  await election.acquire('key', 'a', SHARED);
  // The exit names incarnation 1 while 2 is running, so it must leave 2 admitted.
  await election.ownerExited('key', 1);
  expect([election.admits('key', 1), election.admits('key', 2), start.mock.calls.length]).toEqual([false, true, 2]);
});

// Neither row has a confirmed close. The `elsewhere` mark alone changes the code and leaves the
// state `stopped`.
it.each([
  [{ incarnation: 3, closeConfirmed: false }, 'listener_ownership_uncertain', 'uncertain'],
  [{ incarnation: 3, closeConfirmed: false, elsewhere: true }, 'listener_owned_elsewhere', 'stopped'],
])('starts nothing when the journal says %j', async (entry, code, state) => {
  const journal = memoryApplicationListenerJournal();
  journal.write('key', entry);
  const start = vi.fn();
  const election = new ApplicationListenerElection({ start, stop: async () => true, journal });
  expect(await election.acquire('key', 'a', SHARED)).toEqual({ ok: false, code });
  expect([election.snapshot('key').state, start.mock.calls]).toEqual([state, []]);
});
