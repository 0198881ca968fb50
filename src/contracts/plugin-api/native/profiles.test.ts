/*
 * Pins down how a native profile's digest, graph, disclosure and launch check behave on the shared
 * sample rows. The digest tests change or reorder one row and compare the result with the digest
 * that the row already carries. The other tests take a profile and read what the rest of the code
 * makes of it: graph nodes and edges, English sentences, or the reason why a start is refused.
 */
import { createHash } from 'node:crypto';
import { expect, test } from 'vitest';
import { setLanguage, t } from '../../shared/i18n/translation.ts';
import { withMember } from '../packages/testing.ts';
import { authorityPreimage, pluginNativeAuthorityDigest } from './authority-digest.ts';
import { describePluginNativeAuthority, describePluginNativeNetwork } from './disclosure.ts';
import { extractNativeProfileGraph } from './profile-graph.ts';
import { nativeProfileLaunchIssue } from './profile-launch.ts';
import { NATIVE_MANIFEST, QUIET_AUTHORITY, SAMPLE_LISTENER, sampleNativeProfile } from './testing.ts';

/**
 * The sidecar row "service.start" for linux, the richest profile of the sample manifest.
 */
const ROW = NATIVE_MANIFEST.nativeProfiles![0]!;

/**
 * Gives the dotted path of each plain value below a member, such as
 * "profile.network.targets.0.id". An empty list or object gives no path, so a row needs filled
 * members to be covered.
 */
function leafPaths(value: unknown, path: string): string[] {
  return typeof value === 'object'
    ? Object.entries(value!).flatMap(([name, member]) => leafPaths(member, `${path}.${name}`))
    : [path];
}

/**
 * Turns round list items and object keys at every depth, so the result says the same as the input
 * in another order.
 */
function reversed(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(reversed).toReversed();
  return typeof value === 'object'
    ? Object.fromEntries(
        Object.entries(value!)
          .map(([name, member]) => [name, reversed(member)])
          .toReversed(),
      )
    : value;
}

test('a change to any member changes the digest; the order of lists and the id do not', () => {
  for (const row of [
    ROW,
    sampleNativeProfile({}, { listener: SAMPLE_LISTENER, sessionProtocol: 'AgentSessionEvent@1' }),
  ]) {
    // The id is left out because the digest does not cover it, and authorityDigest because it is
    // the result.
    const paths = ['platform', 'surface', ...leafPaths(row.profile, 'profile')];
    // Collecting the paths whose change went unnoticed makes a failure name the members that the
    // digest misses.
    expect(
      paths.filter((path) => pluginNativeAuthorityDigest(withMember(row, path, 'changed')) === row.authorityDigest),
    ).toEqual([]);
    expect(pluginNativeAuthorityDigest(reversed({ ...row, id: 'other' }))).toBe(row.authorityDigest);
  }
});

test('the preimage, which published digests depend on, stays as it is', () => {
  // The literal below covers this default row, so a changed default in the fixtures breaks this
  // test too.
  const row = sampleNativeProfile();
  const preimage =
    '{"childProcesses":"none","format":"vorn-native-profile@1","helperClasses":[],"launchEnvironment":"minimal-headless",' +
    '"listener":{"mode":"none"},"network":{"mode":"none"},"osInteractions":[],"output":{"stderr":"discard","stdout":"domain-text"},' +
    '"platform":"linux","sourceUses":[],"surface":"tool","workingDirectory":"private","writeUses":[]}';
  expect(authorityPreimage(row)).toBe(preimage);
  expect(row.authorityDigest).toBe(`sha256:${createHash('sha256').update(preimage).digest('hex')}`);
});

test('two profiles share the placeholder of what they both name; a configuration target gets none', () => {
  // Both rows keep the id "service.start", so only the platform tells their targets apart in the
  // edges.
  const { nodes, edges } = extractNativeProfileGraph([ROW, { ...ROW, platform: 'darwin' }]);
  expect(nodes.filter(({ label }) => label === 'git-remote-url')).toMatchObject([{ kind: null, external: true }]);
  expect(edges.filter(({ reference }) => reference === 'git-remote-url').map(({ from }) => from)).toEqual([
    'native-target:service.start/linux:remote',
    'native-target:service.start/darwin:remote',
  ]);
  expect(nodes.some(({ label }) => label === 'settings')).toBe(false);
  // Consumer bindings of a listener leave no edge either.
  expect(
    extractNativeProfileGraph([withMember(sampleNativeProfile(), 'profile.listener.consumerBindingIds', ['a'])]).edges,
  ).toEqual([]);
});

test('a person is told what a profile allows, and which targets the host does not bound', () => {
  setLanguage('en');
  const sentences = describePluginNativeAuthority(ROW.profile).lines.map(({ key, vars }) => t(key, vars));
  // Neither an unfilled variable nor a bare translation key may reach the reader.
  expect(sentences.join('\n')).not.toMatch(/\{\{|nativeAuthority/);
  expect(sentences).toContain('Network, helper: addresses chosen by ssh-client; the application does not limit them');
  expect(sentences).toContain('Listens on this machine only, port 4100 (4000–4999)');
  // The helper's sources come from its sourceUseIds: "config" is found by native discovery,
  // "agent" through a host binding.
  expect(describePluginNativeNetwork(ROW.profile).rows).toMatchObject([
    { hostBounded: true },
    { hostBounded: false, sources: [{ resolution: 'native-discovery' }, { resolution: 'host-binding' }] },
  ]);
});

test('a start is held against its profile', () => {
  const quiet = { surface: 'sidecar', authority: QUIET_AUTHORITY };
  // SAMPLE_LISTENER can also serve as the handshake below because both carry a
  // protocolContractDigest, and the two must be equal.
  const listening = { ...quiet, authority: { ...QUIET_AUTHORITY, listener: SAMPLE_LISTENER } };
  expect(nativeProfileLaunchIssue(listening, { sidecarHandshake: SAMPLE_LISTENER }, false)).toBeNull();
  expect(nativeProfileLaunchIssue(listening, { sidecarHandshake: { protocolContractDigest: 'other' } }, false)).toMatch(
    /another protocol/,
  );
  expect(nativeProfileLaunchIssue(quiet, { sidecarHandshake: SAMPLE_LISTENER }, false)).toMatch(/listener/);
  expect(nativeProfileLaunchIssue(quiet, {}, true)).toMatch(/framed/);
  expect(nativeProfileLaunchIssue(quiet, { cwd: '/work' }, false)).toMatch(/private directory/);
  expect(nativeProfileLaunchIssue({ ...quiet, surface: 'terminal' }, {}, false)).toMatch(/starts no service/);
});
