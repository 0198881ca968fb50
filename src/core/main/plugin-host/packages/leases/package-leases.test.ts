/*
 * Exercises package leases from reservation to the filled request of a sidecar, on a real
 * temporary bundle with real digests. The helper builds the bundle, records its digest, publishes
 * one lease and returns functions to reserve again and to make a call with one thing altered. The
 * tests then change the payload, holder, manifest, files or users, and look at which refusal
 * follows and whether the lease survived.
 */
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { pluginNativeAuthorityDigest } from '#contracts/plugin-api/native/authority-digest.ts';
import { temporaryFolder } from '../../../filesystem/testing/temporary-folder.ts';
import { PLUGIN_BUNDLE_MARKER, pluginPackageClosureDigest } from '../bundle-closure.ts';
import { packageAuthorityBindings } from './package-authority.ts';
import { PluginPackageLeases } from './package-leases.ts';
import { fillSidecarPackageRoots } from './sidecar-package-roots.ts';

const profile = { id: 'service.start', platform: process.platform, surface: 'sidecar', profile: {} };
const slot = { kind: 'package-root', id: 'library', package: 'tools', subpath: 'lib' };
const sidecar = {
  id: 'server',
  entry: 'server.js',
  transport: 'framed-stdio',
  operations: [{ id: 'load', mode: 'call', bindingSlots: [slot] }],
};
/**
 * The digest must be computed from the profile without the digest field being there yet, and has
 * to match, or the bindings are refused before any lease exists.
 */
const MANIFEST = {
  nativeProfiles: [{ ...profile, authorityDigest: pluginNativeAuthorityDigest(profile) }],
  sidecars: [sidecar],
};

async function leased(leases = new PluginPackageLeases()) {
  const root = temporaryFolder();
  mkdirSync(join(root, 'lib'));
  writeFileSync(join(root, 'lib/index.js'), 'one');
  // A link inside the bundle, so that the digest is also taken over something other than plain
  // files.
  symlinkSync('lib/index.js', join(root, 'main'));
  const closureDigest = await pluginPackageClosureDigest(root);
  // The recorded digest must equal the lease's: resolving compares the lease with this marker as
  // well as with a fresh hash.
  writeFileSync(join(root, PLUGIN_BUNDLE_MARKER), JSON.stringify({ closureDigest }));
  const reserve = () =>
    leases.reserve('window', 'own', 'tools', packageAuthorityBindings(MANIFEST, 'tools', process.platform));
  // Both digests are passed on purpose. Without either one the lease would carry no authorities,
  // and every call for a sidecar would be refused.
  const lease = reserve().publish(root, '1', closureDigest, `sha256:${'0'.repeat(64)}`);
  const call = ({ payload = {}, manifest = MANIFEST as object, holder = 'own', field = 'library' } = {}): unknown => {
    const { body } = fillSidecarPackageRoots({
      bindings: { [field]: { lease } },
      request: { method: 'POST', body: JSON.stringify({ operation: 'load', payload }) },
      sidecarId: 'server',
      manifest,
      // The binding comes from the manifest given to this call, while the lease keeps what was
      // reviewed at reservation. That difference is what the altered manifests test.
      resolve: (ref, binding) => leases.resolveForSidecar('window', holder, ref, binding),
    });
    return JSON.parse(body);
  };
  return { root, leases, lease, reserve, call };
}

test('a root reaches a sidecar only at its slot, for its holder, under the authority that was reviewed', async () => {
  const { root, call } = await leased();
  // The slot's subpath is joined to the root, and the payload's own field stays beside it.
  expect(call({ payload: { a: 1 } })).toEqual({ operation: 'load', payload: { a: 1, library: join(root, 'lib') } });
  expect(() => call({ payload: { library: '/etc' } })).toThrow('the payload already contains library');
  expect(() => call({ field: 'other' })).toThrow('a lease names an undeclared field');
  expect(() => call({ holder: 'another' })).toThrow('not held here');
  // The coordinate is unchanged here, but the entry is part of the sidecar's contract digest, so
  // the recomputed authority differs.
  expect(() => call({ manifest: { ...MANIFEST, sidecars: [{ ...sidecar, entry: 'other.js' }] } })).toThrow(
    'authority changed',
  );
  expect(() => call({ manifest: { ...MANIFEST, nativeProfiles: [] } })).toThrow('no exact sidecar native profile');
});

test('a number that no double holds reaches the sidecar as the plugin wrote it, beside a root', async () => {
  const { leases, lease } = await leased();
  const { body } = fillSidecarPackageRoots({
    bindings: { library: { lease } },
    request: { method: 'POST', body: '{"operation":"load","payload":{"id":9007199254740993}}' },
    sidecarId: 'server',
    manifest: MANIFEST,
    resolve: (ref, binding) => leases.resolveForSidecar('window', 'own', ref, binding),
  });
  // The number is 2^53 + 1, which a double would round to 9007199254740992. The comma at the end
  // shows that another field, the root, follows it.
  expect(body).toContain('"id":9007199254740993,');
});

test('one changed byte of the bundle ends the lease', async () => {
  const { root, call } = await leased();
  // One letter changes case, so the length stays the same and only the content can give it away.
  writeFileSync(join(root, 'lib/index.js'), 'onE');
  expect(() => call()).toThrow('the package bundle changed since it was leased');
  // The first refusal already removed the lease, hence the different words the second time.
  expect(() => call()).toThrow('not held here');
});

test('a drain ends the leases, also when a process does not stop', async () => {
  const { leases, lease, call } = await leased();
  // Resolving with a user registers it for the package, here one whose drain always fails.
  leases.resolve('window', 'own', lease, { key: 'process', drain: () => Promise.reject(new Error('stuck')) });
  await expect(leases.drainPackage('tools')).rejects.toMatchObject({ code: 'package_drain_failed' });
  expect(() => call()).toThrow('not held here');
  // Passes because the first drain took the stuck user off the list before waiting for it.
  await leases.drainPackage('tools');
});

test('reservations count, and one whose plugin was revoked publishes nothing', async () => {
  // Of the limit of two, the published lease takes one place and the reservation the other, so a
  // third is refused.
  const { root, leases, reserve } = await leased(new PluginPackageLeases(2));
  const reservation = reserve();
  expect(reserve).toThrow('too many');
  leases.forgetPlugin('window', 'own');
  // Forgetting the plugin removed the reservation too, and publishing checks that it is still
  // there.
  expect(() => reservation.publish(root, '1')).toThrow('not held here');
});
