import { chmodSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { withMember } from '#contracts/plugin-api/packages/testing.ts';
import { temporaryFolder } from '#core/main/filesystem/testing/temporary-folder.ts';
import { tarFixture } from '#core/main/language-services/packages/testing.ts';
import { readBoundedJson, resolveManagedRuntimeTarget } from './catalog.ts';
import {
  boundedProgress,
  containedFile,
  createManagedRuntimeManager,
  ensureManagedRuntimeExecutableMode,
  managedRuntimeFetchForEnvironment,
} from './manager.ts';
import { createManagedRuntimeHost, fixtureIdentity } from './provision.ts';
import { runtimeCatalogue, RUNTIME_RELEASE as release } from './testing.ts';

const version = '1.2.3';
const { registryOrigin } = release;

const archive = await tarFixture([
  { name: 'package/package.json', content: '{}' },
  { name: 'package/bin/opencode', content: 'program', mode: 0o644 },
  { name: 'package/bin/opencode.exe', content: 'program' },
]);

const catalog = () => runtimeCatalogue(archive, version, { size: 100, files: 3 });

const target = 'packages.vorn-opencode.targets.linux-x64';
test.each<[string, unknown, string]>([
  ['note', '', 'unknown or missing top-level fields'],
  ['servers', {}, 'must expose only vorn-opencode'],
  ['release', 'opencode-ai@9.9.9', 'release or target matrix is invalid'],
  ['packages.vorn-opencode.targets.any', catalog().packages['vorn-opencode'].targets['linux-x64'], 'target matrix'],
  [`${target}.runtimeManifest.registryShasum`, 'A'.repeat(40), 'Invalid managed runtime manifest for linux-x64'],
  [`${target}.runtimeManifest.registryIntegrity`, 'sha256-abc', 'Invalid managed runtime manifest for linux-x64'],
  [`${target}.runtimeManifest.upstreamFileCount`, 4, 'extraction policy for linux-x64'],
  [`${target}.stripComponents`, 0, 'extraction policy for linux-x64'],
  [
    `${target}.url`,
    `${registryOrigin}/opencode-linux-x64/-/opencode-linux-x64-1.2.4.tgz`,
    'provenance URL for linux-x64',
  ],
])('a catalogue with another %s is refused', (member, value, message) => {
  expect(() => resolveManagedRuntimeTarget(withMember(catalog(), member, value), 'linux-x64', release)).toThrow(
    message,
  );
});

test('no other source than the settled one is taken, and no other machine', () => {
  expect(resolveManagedRuntimeTarget(catalog(), 'linux-x64', release)).toMatchObject({
    version,
    targetName: 'linux-x64',
  });
  expect(() => resolveManagedRuntimeTarget(catalog(), 'linux-x64')).toThrow('provenance');
  expect(() => resolveManagedRuntimeTarget(catalog(), 'sunos-x64', release)).toThrow('Unsupported');
});

test('the runtime is installed, found again, and may be run', async () => {
  const folder = temporaryFolder();
  const catalogPath = path.join(folder, 'catalog.json');
  writeFileSync(catalogPath, JSON.stringify(catalog()));
  const fetched = vi.fn(async () => new Response(new Uint8Array(archive)));
  const options = {
    catalogPath,
    storeRoot: path.join(folder, 'store'),
    platform: 'linux',
    arch: 'x64',
    release,
    fetch: fetched,
  };
  const manager = await createManagedRuntimeManager(options);
  expect(await manager.inspectOpenCode()).toBeNull();
  const states: string[] = [];
  const identity = await manager.ensureOpenCode(({ state }) => states.push(state));
  expect(identity).toMatchObject({ alias: 'vorn-opencode', version, target: 'linux-x64' });
  expect([readFileSync(identity.executable, 'utf8'), statSync(identity.executable).mode & 0o100]).toEqual([
    'program',
    0o100,
  ]);
  expect(states.at(-1)).toBe('ready');
  expect(await (await createManagedRuntimeManager(options)).inspectOpenCode()).toEqual(identity);
  expect(fetched).toHaveBeenCalledOnce();
});

test('the shipped catalogue offers nothing', async () => {
  const places = { packaged: false, appPath: process.cwd(), resourcesPath: '', userData: temporaryFolder() };
  const host = createManagedRuntimeHost({ ...places, automationHome: '', environment: {} });
  expect(host()).toBe(host());
  expect(await (await host()).inspectOpenCode()).toBeNull();
  await expect((await host()).ensureOpenCode(() => {})).rejects.toMatchObject({ code: 'VORN_LSP_PACKAGE_UNPUBLISHED' });
  const empty = path.join(places.userData, 'empty.json');
  writeFileSync(empty, '');
  await expect(readBoundedJson(empty, 10, 'list')).rejects.toThrow('list has an invalid size: 0');
});

test('an executable lies in its root and can be run, or is refused', async () => {
  expect(containedFile('/root', String.raw`bin\opencode`)).toBe('/root/bin/opencode');
  for (const name of [String.raw`..\x`, 'a/../../x']) expect(() => containedFile('/root', name)).toThrow('escapes');
  const file = path.join(temporaryFolder(), 'a');
  writeFileSync(file, '');
  chmodSync(file, 0o644);
  await ensureManagedRuntimeExecutableMode(file, 'linux-x64');
  expect(statSync(file).mode & 0o777).toBe(0o744);
  const readOnly = { stat: () => Promise.resolve({ mode: 0o644 }), chmod: () => Promise.resolve() };
  await expect(ensureManagedRuntimeExecutableMode(file, 'linux-x64', readOnly)).rejects.toThrow('not executable');
  await ensureManagedRuntimeExecutableMode(file, 'win32-x64', readOnly);
  const progress = boundedProgress(version, 'linux-x64', {
    state: 'ready',
    bytes: -1,
    total: 0,
    detail: 'a'.repeat(600),
  });
  expect(progress).toEqual({
    alias: 'vorn-opencode',
    version,
    target: 'linux-x64',
    state: 'ready',
    detail: 'a'.repeat(512),
  });
});

test('an automated run brings its own runtime, from its own home', async () => {
  const home = temporaryFolder();
  const at = (name: string) => path.join(home, name);
  mkdirSync(at('root'));
  const identity = {
    alias: 'vorn-opencode',
    version,
    target: 'linux-x64',
    root: at('root'),
    manifestPath: at('m'),
    executable: at('e'),
  };
  for (const name of ['m', 'e']) writeFileSync(at(name), '');
  const read = (change: object, file = at('identity.json')) => {
    writeFileSync(at('identity.json'), JSON.stringify({ ...identity, ...change }));
    return fixtureIdentity(home, { VORN_E2E_MANAGED_RUNTIME_IDENTITY: file });
  };
  expect(read({})).toEqual(identity);
  expect(read({}, 'identity.json')).toBeNull();
  expect(() => read({}, home)).toThrow('must stay inside the isolated home');
  expect(() => read({ version: '1.2.3-beta' })).toThrow('is invalid');
  expect(() => read({ executable: '/bin/sh' })).toThrow('executable is outside the isolated home');
  expect(() => read({ executable: at('root') })).toThrow('executable is unavailable');
  expect(managedRuntimeFetchForEnvironment({ VORN_E2E: '1' })).toBeUndefined();
  const offline = managedRuntimeFetchForEnvironment({ VORN_E2E: '1', VORN_E2E_MANAGED_RUNTIME_OFFLINE: '1' })!;
  await expect(offline('https://a.example')).rejects.toMatchObject({ code: 'VORN_LSP_DOWNLOAD_UNAVAILABLE' });
});
