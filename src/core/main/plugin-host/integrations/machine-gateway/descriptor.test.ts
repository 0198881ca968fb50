/*
 * Tests the gateway from its pinned package descriptor to the tokens that a launch is given.
 * `sound` is the valid descriptor that the cases alter or pin against, and `packagesWith` offers a
 * descriptor in the way the package host does. The token tests work first on plain records, where
 * every change answers a new record, and then on the owner over a store in memory, where the order
 * of the awaited calls matters. The last test covers which tools are offered with and without a
 * project.
 */
import { expect, test } from 'vitest';
import { sampleNativeProfile } from '#contracts/plugin-api/native/testing.ts';
import { resolveMachineGatewayConfiguration, resolveMachineGatewayPort } from './configuration.ts';
import { AgentGatewayCredentialOwner } from './credentials/credential-owner.ts';
import {
  createGatewayTokenRecord,
  gatewayTokenRecordText,
  readGatewayTokenRecord,
  rotateGatewayTokens,
  updateGatewayProject,
} from './credentials/token-record.ts';
import {
  captureMachineGatewayDescriptor,
  compileMachineGatewayDescriptor,
  type MachineGatewayDescriptor,
} from './descriptor.ts';
import { AGENT_GATEWAY_MAX_PROJECT_SETS } from './limits.ts';
import { agentGatewayProjectKey } from './project-key.ts';
import { gatewayDescriptor, gatewayProfiles, memoryRecord } from './testing.ts';
import { projectToolSnapshot } from './tool-snapshot.ts';

const sound = gatewayDescriptor();
const key = (name: string): string => agentGatewayProjectKey(`/${name}`)!;

test.each<[string, unknown]>([
  ['two variables of one name', { ...sound, environment: { ...sound.environment, read: 'GATEWAY_FULL' } }],
  ['its address in one of them', { ...sound, urlEnv: 'GATEWAY_FULL' }],
  ['another consumer', { ...sound, source: { ...sound.source, consumerPluginId: 'other' } }],
  ['a longer lease', { ...sound, timings: { ...sound.timings, leaseMs: 60_000 } }],
  ['a member too many', { ...sound, more: 1 }],
])('a descriptor with %s is refused', (_fault, document) => {
  // Shows first that the unaltered descriptor compiles, so that the refusal below can only come
  // from the one altered member.
  expect(compileMachineGatewayDescriptor(structuredClone(sound))).toEqual(sound);
  expect(() => compileMachineGatewayDescriptor(document)).toThrow('machine_gateway_descriptor_invalid');
});

/**
 * The product's own pin stays `sound` whatever descriptor is passed, so the two can be made to
 * differ.
 */
function packagesWith(descriptor: MachineGatewayDescriptor, schema = 'machine-gateway@1') {
  return {
    composition: { gateway: sound },
    captureHostDescriptor: () => ({
      pluginId: 'gate',
      descriptor: { schema },
      bytes: Buffer.from(JSON.stringify(descriptor)),
      assertCurrent() {},
    }),
  };
}

test('a package is taken only as the product has pinned it', () => {
  expect(captureMachineGatewayDescriptor(packagesWith(sound)).asset).toEqual(sound);
  // Another digest of the same document stands in for the pin, so the value is still a digest and
  // only the comparison with the product's identity fails.
  const repinned = { ...sound, profilePins: { ...sound.profilePins, win32: sound.protocolDigest } };
  expect(() => captureMachineGatewayDescriptor(packagesWith(repinned))).toThrow('identity_changed');
  expect(() => captureMachineGatewayDescriptor(packagesWith(sound, 'native-usage@1'))).toThrow('unavailable');
  expect(() => captureMachineGatewayDescriptor({ ...packagesWith(sound), composition: {} })).toThrow('unavailable');
});

test.each([
  [undefined, 4100],
  [null, 4100],
  ['', 4100],
  [1024, 1024],
  [65_535, 65_535],
  [1023, 'port_outside_signed_range'],
  [5000.5, 'port_outside_signed_range'],
  ['5000', 'port_outside_signed_range'],
])('the setting %j answers the port %j', (value, expected) => {
  // The port 4100 is the signed one, used when nothing is set. The numeric rows try both ends of
  // the range and the first value below it.
  const answer = resolveMachineGatewayPort({ nativeProfiles: gatewayProfiles() }, 'linux', () => value);
  expect(answer.ok ? answer.port : answer.code).toBe(expected);
});

test('no endpoint is told of a profile that was changed', () => {
  const endpointOf = (nativeProfiles: readonly object[]) =>
    resolveMachineGatewayConfiguration({
      descriptor: () => captureMachineGatewayDescriptor(packagesWith(sound)),
      manifest: () => ({ nativeProfiles }),
      platform: 'linux',
      identity: sound,
      setting: () => 5000,
    })?.endpoint;
  const [profile] = gatewayProfiles().filter(({ platform }) => platform === 'linux');
  expect(endpointOf([profile!])).toBe('http://127.0.0.1:5000/mcp');
  const wider = { ...profile!.profile, osInteractions: ['clipboard'] as const };
  // The spread keeps the row's stated digest, which still equals the pin. Only the digest computed
  // from the widened profile gives the change away.
  expect(endpointOf([{ ...profile!, profile: wider }])).toBeUndefined();
  expect(endpointOf([sampleNativeProfile({ ...profile!, platform: 'linux' }, wider)])).toBeUndefined();
});

test('a project moves to the newest place, and the oldest loses its tokens', () => {
  const names = Array.from({ length: AGENT_GATEWAY_MAX_PROJECT_SETS }, (_, index) => key(String(index)));
  const full = names.reduce((record, name) => updateGatewayProject(record, name), createGatewayTokenRecord());
  // The record is full, but the project is already in it: it is taken out and put last, so the
  // size stays the same and nobody is dropped.
  const used = updateGatewayProject(full, names[0]!);
  expect(used.projects.get(names[0]!)).toEqual(full.projects.get(names[0]!));
  const next = updateGatewayProject(used, key('new'));
  // Project 0 has just moved to the end, so project 1 is the oldest when the new one goes over the
  // limit.
  expect([next.projects.has(names[0]!), next.projects.has(names[1]!)]).toEqual([true, false]);
  expect(readGatewayTokenRecord(JSON.parse(gatewayTokenRecordText(next)))).toEqual(next);
});

test('a stored record is taken whole or not at all', () => {
  const record = updateGatewayProject(createGatewayTokenRecord(), key('a'));
  const stored = JSON.parse(gatewayTokenRecordText(record)) as Record<string, unknown>;
  // Each pair is well formed by itself, but the machine's read token is also the project's full
  // one: four tokens, three different, so the record is refused.
  const doubled = { [key('a')]: { full: record.machine.read, read: record.projects.get(key('a'))!.read } };
  // The other changes break the shape: an unknown version, a generation below 1, and a bare 'a'
  // that is no project key.
  for (const change of [
    { schemaVersion: 1 },
    { generation: 0 },
    { projects: doubled },
    { projects: { a: record.machine } },
  ]) {
    expect(readGatewayTokenRecord({ ...stored, ...change })).toBeNull();
  }
  const rotated = rotateGatewayTokens(record);
  // Rotation raises the generation from 1 to 2 and keeps the project's place, but gives it a fresh
  // pair.
  expect([rotated.generation, [...rotated.projects.keys()]]).toEqual([2, [key('a')]]);
  expect(rotated.projects.get(key('a'))).not.toEqual(record.projects.get(key('a')));
});

test('tokens are made at the first use, and a record that cannot be read stays as it is', async () => {
  const secrets = memoryRecord();
  const owner = new AgentGatewayCredentialOwner(secrets, sound.launchSlots);
  // Peeking and listing create nothing, so before the first `current` there is no record to answer
  // from.
  expect([owner.peek(), owner.list(), owner.peekLaunchSecret('host:gateway.full', null)]).toEqual([null, [], null]);
  const { machine } = await owner.current();
  const set = await owner.ensure(key('a'));
  expect(owner.peekLaunchSecret('host:gateway.full', null)).toBe(machine.full);
  expect(owner.peekLaunchSecret('host:gateway.read', key('a'))).toBe(set.read);
  // The endpoint is a launch slot too, but not one that holds a token, so the owner answers null.
  expect(owner.peekLaunchSecret('host:gateway.endpoint', null)).toBeNull();
  // The members of the array are evaluated in order: the rotation is finished before the peek and
  // the list read the record again.
  expect([await owner.rotate(), owner.peek(), owner.list()[0]?.full === set.full]).toEqual([
    2,
    { sourceGeneration: 2 },
    false,
  ]);

  const corrupt = memoryRecord('{"generation":');
  const locked = new AgentGatewayCredentialOwner(corrupt, sound.launchSlots);
  await expect(locked.current()).rejects.toThrow('corrupt');
  // The change throws before it answers a new text, so the broken one is still stored, while a
  // peek merely finds nothing.
  expect([locked.peek(), corrupt.get()]).toEqual([null, '{"generation":']);
});

test('without a project only the tools of machine packages are offered', () => {
  // Only 'clock' is contributed as an agent tool. 'open' comes from the same provider but has no
  // such entry, and so isn't offered without a project.
  const contributes = { agentContributions: [{ kind: 'agent.tool@1', id: 'clock' }] };
  const tools = [
    { name: 'clock', provider: 'a' },
    { name: 'open', provider: 'a' },
    null,
    [],
    { description: 'unnamed' },
  ];
  const snapshot = (project: string | null) =>
    projectToolSnapshot(project, tools, ['clock', 'open'], () => ({ dataScope: 'machine', contributes }));
  // The provider serves to find the package and is gone from the tool that is answered.
  expect(snapshot(null)).toEqual({ tools: [{ name: 'clock' }], mutating: ['clock'], machine: ['clock'] });
  expect(snapshot('p')).toMatchObject({ mutating: ['clock', 'open'], machine: ['clock'] });
  // Three of the five entries remain for a project, where only one remained without it.
  expect(snapshot('p').tools).toHaveLength(3);
});
