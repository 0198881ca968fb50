import { join } from 'node:path';
import { expect, test } from 'vitest';
import { APPLICATION, writeFiles } from '#test/driver/fixture.ts';
import { temporaryFolder } from '../../../filesystem/testing/temporary-folder.ts';
import type { Fetch, PackageCatalog } from '../contract.ts';
import { createVerifiedPackageHosts } from '../hosts.ts';
import { serving, targetOf } from '../testing.ts';
import { pluginPackageCatalogDigest, validatePluginPackageCatalogGenerations } from './generations.ts';
import { mergeReleasedLspCatalog } from './release.ts';
import { resolveLspPackageTarget, resolveLspServerPackageId } from './resolution.ts';
import { validateLspPackageCatalog } from './validation.ts';

const TARGET = targetOf(Buffer.from('x'), { maxEntries: 10, optionalSymlinkPaths: ['l'] });
const RELEASE = { release: 'r1', releasesUrl: 'https://releases.invalid/all' };

function catalog(target: object = {}, definition: object = {}, rest: object = {}): PackageCatalog {
  const packages = { tool: { version: '1.0', targets: { any: { ...TARGET, ...target } }, ...definition } };
  return { schemaVersion: 1, ...RELEASE, packages, ...rest };
}

function hostsAt(appPath: string, fetch: Fetch, override?: string) {
  const data = temporaryFolder();
  const appDataRoot = (name: string): string => join(data, name);
  return createVerifiedPackageHosts({ packaged: false, resourcesPath: '', appPath, override, appDataRoot, fetch });
}

test.each([
  ['Invalid LSP package catalog', catalog({}, {}, { schemaVersion: 2 })],
  ['Invalid LSP package definition: tool', catalog({}, { version: '..' })],
  ['Invalid LSP package definition: ../up', catalog({}, {}, { packages: { '../up': { version: '1', targets: {} } } })],
  ['references missing dependency constructor', catalog({}, { dependencies: ['constructor'] })],
  ['Invalid LSP target name: a/b', catalog({}, { targets: { 'a/b': TARGET } })],
  ['homepage must be an HTTPS URL', catalog({}, { homepage: 'http://a.invalid' })],
  ['credentials: https://***@a.invalid/', catalog({ url: 'https://me:secret@a.invalid' })],
  ['any.sha256', catalog({ sha256: '../x' })],
  ['any.runtimeManifest', catalog({ runtimeManifest: { count: NaN } })],
  ['root contains traversal', catalog({ root: 'a\\..\\..' })],
  ['requiredPaths must name a file or directory', catalog({ requiredPaths: ['./.'] })],
  ['extractSubdirectory must be relative', catalog({ extractSubdirectory: 'C:' })],
  ['Invalid LSP server mapping: s', catalog({}, {}, { servers: { s: { packageId: 'other' } } })],
])('a catalogue is refused: %s', (message, value) => {
  expect(() => validateLspPackageCatalog(value)).toThrow(message);
});

test('a server finds its package, and a machine its target', () => {
  const aliased = catalog({}, {}, { servers: { s: { packageId: 'tool' } } });
  expect(['s', 'tool'].map((id) => resolveLspServerPackageId(aliased, id))).toEqual(['tool', 'tool']);
  expect(() => resolveLspServerPackageId(aliased, 'constructor')).toThrow('No LSP package is configured');
  const targetIn = (targets: object) => () => resolveLspPackageTarget(catalog({}, { targets }), 'tool', 'a-b').target;
  expect(targetIn({ any: 1, 'a-b': 2 })()).toBe(2);
  expect(targetIn({ 'c-d': TARGET })).toThrow('is unavailable for a-b');
  expect(targetIn({})).toThrow('has no published artifacts in catalog r1');
});

const inRelease = { url: 'https://releases.invalid/all/r1/tool.tgz' };

test.each([
  ['source: release', catalog({}, {}, { release: 'r2' })],
  ['server aliases', catalog({}, {}, { servers: { s: { packageId: 'tool' } } })],
  ['package ids', catalog({}, {}, { packages: {} })],
  ['tool version', catalog({}, { version: '2' })],
  ['tool dependencies', catalog({}, { dependencies: ['tool'] })],
  ['tool has no published targets', catalog({}, { targets: {} })],
  ['tool/any artifact authority', catalog({ url: 'https://releases.invalid/all/r1/../r0/tool.tgz' })],
  ['increases the authored maxEntries ceiling', catalog({ ...inRelease, maxEntries: undefined })],
  ['introduces an unreviewed optional symlink', catalog({ ...inRelease, optionalSymlinkPaths: ['m'] })],
  ['tool/a-b optional symlinks', catalog({}, { targets: { any: TARGET, 'a-b': { ...TARGET, ...inRelease } } })],
  ['tool/any target removed', catalog({}, { targets: { 'a-b': targetOf(Buffer.from('x'), inRelease) } })],
])('a release is refused: %s', (message, released) => {
  expect(() => mergeReleasedLspCatalog(catalog(), released, true)).toThrow(message);
});

test('unpublished packages come from the release, also after a failed load; a local file goes before it', async () => {
  const appPath = temporaryFolder();
  const released = catalog({ ...inRelease, optionalSymlinkPaths: [] });
  writeFiles(appPath, { 'scripts/lsp/packages.catalog.json': JSON.stringify(catalog({}, { targets: {} })) });
  const asked: string[] = [];
  const hosts = hostsAt(appPath, async (url) => Response.json(released, { status: asked.push(url) > 1 ? 200 : 503 }));
  await expect(hosts.packages()).rejects.toThrow('HTTP 503');
  expect((await hosts.packages()).catalog).toEqual(released);
  expect(asked[1]).toBe('https://releases.invalid/all/r1/catalog.json');

  const generated = catalog({ optionalSymlinkPaths: [] });
  writeFiles(appPath, { 'release/language-servers/catalog.json': JSON.stringify(generated), 'other.json': '{' });
  expect((await hostsAt(appPath, serving()).packages()).catalog).toEqual(generated);
  await expect(hostsAt(appPath, serving(), 'other.json').packages()).rejects.toThrow('Cannot read LSP package catalog');
});

test('the product’s own catalogues are valid, and fetch nothing', async () => {
  const hosts = hostsAt(APPLICATION, () => expect.unreachable());
  await expect((await hosts.packages()).ensureInstalled('ruff')).rejects.toThrow('No LSP package is configured');
  expect((await hosts.pluginPackages()).catalog.packages).toEqual({});
});

test('the history of the library catalogue has no gap and no changed row', () => {
  const { packages } = catalog();
  const row = { generation: 1, digest: pluginPackageCatalogDigest({}), packages: {} };
  const catalogDigest = pluginPackageCatalogDigest(packages);
  const second = { schemaVersion: 1, note: '', catalogGeneration: 2, catalogDigest, catalogHistory: [row], packages };
  const checking = (change: object) => () => validatePluginPackageCatalogGenerations({ ...second, ...change });
  expect(checking({})).not.toThrow();
  expect(checking({ release: 'r' })).toThrow('unexpected catalog field');
  expect(checking({ packages: {} })).toThrow('active digest mismatch');
  expect(checking({ catalogGeneration: 3 })).toThrow('history has a generation gap');
  expect(checking({ catalogHistory: [{ ...row, generation: 2 }] })).toThrow('history generation or digest invalid');
  expect(checking({ catalogHistory: [{ ...row, packages }] })).toThrow('history digest mismatch');
});
