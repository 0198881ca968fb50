/*
 * Runs two package features through a test host and the window's API, with real files and, for the
 * agent runtime, a real program. The first test follows a library bundle from install through
 * reuse and damage to rebuild, while mocked leases record what is reserved, published, cancelled
 * and drained. The second follows the agent runtime from absent to installed and verified, and
 * counts the program's starts to show when an earlier probe is reused. Both depend on the order of
 * their steps, since files and call counts carry over from one step to the next.
 */
import { chmodSync, linkSync, readFileSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { writeFiles } from '#test/driver/fixture.ts';
import { apiOf, startTestHost } from '../../../bootstrap/testing.ts';
import { temporaryFolder } from '../../../filesystem/testing/temporary-folder.ts';
import { pluginPackageCatalogDigest } from '../../../language-services/packages/catalog/generations.ts';
import { serving, tarFixture, targetOf } from '../../../language-services/packages/testing.ts';
import { startLanguageHost } from '../../../language-services/testing/language-host.ts';
import type { ManagedRuntimeHost, PackageLeaseRegistry, PackageLeaseReservation } from './package-contract.ts';

const LEASE = { handle: 'h', revision: 'r' };
/**
 * Each archive holds a folder of its own and one called `shared`, both filled with the archive's
 * name. The content of `shared` thus tells which archive was laid down last.
 */
const library = (name: string) =>
  tarFixture([name, 'shared'].map((folder) => ({ name: `node_modules/${folder}/index.js`, content: name })));

/**
 * Starts a host whose catalogue knows `base` and `top`, where `top` depends on `base`. Downloads
 * are answered from memory.
 */
async function startLibraryHost() {
  const [base, top] = [await library('base'), await library('top')];
  const packages = {
    base: { version: '1', targets: { any: targetOf(base) } },
    top: { version: '2', dependencies: ['base'], targets: { any: targetOf(top) } },
  };
  // Computed from the same `packages` object that goes into the catalogue. The test later expects
  // this value as the fourth argument of `publish`.
  const catalogDigest = pluginPackageCatalogDigest(packages);
  const catalog = { schemaVersion: 1, note: '', catalogGeneration: 1, catalogDigest, catalogHistory: [], packages };
  const { shell, features, page, home } = await startTestHost();
  writeFiles(home, { 'scripts/plugins/packages.catalog.json': JSON.stringify(catalog) });
  // Kept before the method is replaced, so that names other than `app` still resolve as usual.
  const getPath = shell.getPath.bind(shell);
  shell.getPath = (name) => (name === 'app' ? home : getPath(name));
  const fetch = vi.spyOn(globalThis, 'fetch').mockImplementation((url) => serving(base, top)(url as string));
  onTestFinished(() => fetch.mockRestore());
  const reservation = { publish: vi.fn<PackageLeaseReservation['publish']>(() => LEASE), cancel: vi.fn<() => void>() };
  const leases = {
    reserve: vi.fn<PackageLeaseRegistry['reserve']>(() => reservation),
    close: vi.fn<PackageLeaseRegistry['close']>(),
    drainPackage: vi.fn<PackageLeaseRegistry['drainPackage']>(async () => {}),
  };
  features.join({
    provides: {
      // Throws for `stale`, and takes any other principal as the plugin id itself.
      resolveIssuedPrincipal: (_, principal) => (principal === 'stale' ? expect.unreachable() : principal),
      isBuiltin: (pluginId) => pluginId === 'ours',
      installationIdOf: () => 'installation',
      packageAuthorityBindings: () => [],
      packageLeases: () => leases,
    },
  });
  return { api: apiOf(page), page, fetch, leases, catalogDigest, ...reservation };
}

test('a builtin plugin leases a bundle, which is rebuilt only once it changed and its users have stopped', async () => {
  const { api, leases, publish, cancel, catalogDigest } = await startLibraryHost();
  // `theirs` resolves to a plugin id but is not builtin, so it is refused before a place is
  // reserved. That is why `reserve` has no calls below.
  await expect(api.pkgEnsure('top', 'theirs')).rejects.toThrow('Only the plugins that come with Vorn');
  // Resolves although the principal is refused: closing with a stale one does nothing and reports
  // nothing.
  await api.pkgClose(LEASE, 'stale');
  expect([leases.reserve.mock.calls, leases.close.mock.calls]).toEqual([[], []]);

  const ready: string[] = [];
  api.onPackageInstallProgress(({ packageId, state }) => state === 'ready' && ready.push(packageId));
  expect(await api.pkgEnsure('top', 'ours')).toEqual(LEASE);
  // The dependency is ready before the package that needs it.
  expect(ready).toEqual(['base', 'top']);
  const first = publish.mock.lastCall!;
  expect(first).toEqual([expect.any(String), '2', expect.stringMatching(/^sha256:/), catalogDigest]);
  const fileOf = (name: string): string => join(first[0], 'node_modules', name, 'index.js');
  const read = (name: string): string => readFileSync(fileOf(name), 'utf8');
  // `top` is laid over `base`, so `shared` reads `top` while the folder of `base` keeps its own
  // content.
  expect(['base', 'shared', 'top'].map(read)).toEqual(['base', 'top', 'top']);
  // Nothing has changed since the first call, so the bundle is reused and nobody has to be
  // drained.
  await api.pkgEnsure('top', 'ours');
  expect(leases.drainPackage).not.toHaveBeenCalled();

  // Damages the bundle in place, which makes a rebuild due. The drain is set to fail once.
  writeFileSync(fileOf('base'), 'changed');
  leases.drainPackage.mockRejectedValueOnce(new Error('package_drain_failed'));
  await expect(api.pkgEnsure('top', 'ours')).rejects.toThrow('package_drain_failed');
  // The failed drain left the damaged file where it was, and the reservation was given back. The
  // count is 1 because the earlier refusal of `theirs` never got as far as a reservation.
  expect([read('base'), cancel.mock.calls.length]).toEqual(['changed', 1]);
  await api.pkgEnsure('top', 'ours');
  // The rebuild restores the content under the same root and with the same digests, so `publish`
  // gets the same arguments as the first time.
  expect([read('base'), publish.mock.lastCall]).toEqual(['base', first]);

  await expect(api.pkgEnsure('other', 'ours')).rejects.toThrow('There is no library package other');
  await api.pkgClose(LEASE, 'ours');
  expect(leases.close).toHaveBeenCalledWith(expect.any(String), 'installation', LEASE);
});

test('the agent runtime is vouched for by a digest, and probed again when its files change', async () => {
  const root = join(temporaryFolder(), '1.2.3');
  // Each run appends one newline to the `.probes` file, so its length is the number of runs. The
  // version goes to standard error, after another version number and with exit code 1, and must
  // still be found.
  writeFiles(root, {
    'manifest.json': '{}',
    run: '#!/bin/sh\necho >> "$0.probes"\necho node 9.9.9, v1.2.3 >&2\nexit 1\n',
  });
  const executable = join(root, 'run');
  const named = { alias: 'vorn-opencode', version: '1.2.3', target: 'os-cpu' } as const;
  const identity = { ...named, root, manifestPath: join(root, 'manifest.json'), executable };
  let isInstalled = false;
  const runtime: ManagedRuntimeHost = {
    inspectOpenCode: async () => (isInstalled ? identity : null),
    async ensureOpenCode(onProgress) {
      // Reports a total of 0 and then of 5. The window is expected to hear of the 5 alone.
      for (const total of [0, 5]) onProgress({ ...named, state: 'downloading', total });
      isInstalled = true;
      return identity;
    },
  };
  const { features, api } = await startLanguageHost([]);
  features.join({ provides: { managedRuntimeHost: async () => runtime, managedRuntimeVersion: () => '1.2.3' } });
  // No `authorizeCapability` has been joined yet, so the request is denied. The second join adds
  // it and leaves the runtime from the first in place.
  await expect(api.managedRuntimeEnsureOpenCode('p')).rejects.toThrow('This plugin may not do that');
  features.join({ provides: { authorizeCapability: (_, principal) => principal } });
  expect(await api.managedRuntimeInspectOpenCode('p')).toBeNull();

  const totals: unknown[] = [];
  api.onManagedRuntimeInstallProgress(({ total }) => totals.push(total));
  // The expected answer is `named` with a digest and a flag, so the absolute paths of `identity`
  // must not be in it.
  const digest = expect.stringMatching(/^sha256:[\da-f]{64}$/) as string;
  // It can't be started yet, and the failure names a path that holds the version.
  expect(await api.managedRuntimeEnsureOpenCode('p')).toEqual({ ...named, digest, verified: false });
  expect(totals).toEqual([5]);
  // The earlier failure must not stick: once the file can be started, the next inspection has to
  // verify it.
  chmodSync(executable, 0o755);
  const isVerified = async () => (await api.managedRuntimeInspectOpenCode('p'))?.verified;
  const probes = (): number => readFileSync(`${executable}.probes`, 'utf8').length;
  // Two inspections at the same time share a single run of the program.
  expect([await Promise.all([isVerified(), isVerified()]), probes()]).toEqual([[true, true], 1]);
  // Changes the timestamps and not the content, which is enough for a second probe.
  utimesSync(executable, 1, 1);
  expect([await isVerified(), probes()]).toEqual([true, 2]);
  // Gives the executable a second name, and so a link count of 2. Its content is the same, yet it
  // no longer counts as verified.
  linkSync(executable, join(root, 'second'));
  expect(await isVerified()).toBe(false);
});
