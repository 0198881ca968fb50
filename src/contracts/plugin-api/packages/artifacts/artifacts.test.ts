/*
 * Checks how a package's files are named, sorted into kinds, listed in an inventory and chosen for
 * a machine. Most tests start from one manifest and the complete list of files that it declares,
 * then change a single thing and expect a particular error. The rest feed small tables straight to
 * the inventory and sidecar functions.
 */
import { expect, test } from 'vitest';
import { FULL_MANIFEST, withMember } from '../testing.ts';
import { pluginAssetTarget, pluginWorkerEntryFor } from './entries.ts';
import { canonicalPackageInventoryText, parsePackageInventory } from './inventory.ts';
import { declaredPluginArtifactKinds, projectPluginArtifactKinds } from './references.ts';
import {
  pluginSidecarEntryFor,
  pluginSidecarPlatformEntriesIssue,
  pluginSidecarRestartDelayMs,
} from './sidecar-entries.ts';

/**
 * The second row is narrower than the first. Both fit linux on arm64, so the choice between them
 * shows which one wins.
 */
const platformEntries = [
  { platform: 'linux', entry: 'bin/linux' },
  { platform: 'linux', arch: 'arm64', entry: 'bin/arm' },
] as const;
const sidecar = { id: 'tool', entry: 'bin/any', platformEntries };
const manifest = { ...FULL_MANIFEST, sidecars: [sidecar] };
/**
 * Exactly the declared files, and so the contents of a correct package; one path more or less has
 * to fail.
 */
const files = [...declaredPluginArtifactKinds(manifest).keys()];

test('every file that a manifest names has one kind', () => {
  // Grouping by kind makes a file with the wrong kind visible under the heading where it landed.
  const byKind = Object.groupBy(projectPluginArtifactKinds(manifest, files), ([, kind]) => kind);
  expect(Object.entries(byKind).map(([kind, rows]) => `${kind}: ${rows.map(([path]) => path).join(' ')}`)).toEqual([
    'data: plugin.json logo.png locales/en.json locales/ru.json chart/contract.json README.md spell.json',
    'main-worker: main.js',
    'worker-feature: features/charts.js',
    'compute-worker: workers/sum.js',
    'host-codec: host/codec.mjs',
    'host-descriptor: host/targets.json',
    'visual-sandbox: chart/index.html chart/draw.js',
    'sidecar: bin/any bin/linux bin/arm',
  ]);
  expect(pluginWorkerEntryFor(manifest, 'sum')).toBe('workers/sum.js');
  // Plain objects inherit a member called "constructor". Asking for it must not find that member,
  // so the name comes back as a path.
  expect(['logo', 'constructor'].map((name) => pluginAssetTarget(manifest, name).path)).toEqual([
    'logo.png',
    'constructor',
  ]);
});

// Each row sets one member and gives the expected message. One file may not be loaded in two ways,
// and a module, sidecar or visual entry may not be claimed twice.
test.each([
  ['main', undefined, 'invalid artifact reference: main: undefined'],
  ['assets.logo', 'a\\b', 'invalid artifact reference: asset:logo: a\\b'],
  ['workerEntries.0', 'main.js', 'conflicting artifact loaders: main.js'],
  ['assets.logo', 'main.js', 'conflicting artifact loaders: main.js'],
  ['sidecars.1', { id: 'other', entry: 'bin/any' }, 'conflicting artifact loaders: bin/any'],
  [
    'contributes.visuals.1',
    (row: object) => ({ ...row, id: 'other' }),
    'conflicting artifact loaders: chart/index.html',
  ],
  ['featureEntries.charts', 'main.js', 'plugin_feature_entries_invalid'],
])('%s = %j: %s', (path, value, message) => {
  expect(() => declaredPluginArtifactKinds(withMember(manifest, path, value))).toThrow(message);
});

// "README.MD" differs from the declared "README.md" only in case, which makes it an alias. The
// last row leaves out the first declared file, plugin.json.
test.each([
  [[...files, 'README.MD'], 'invalid or aliased artifact: README.MD'],
  [[...files, 'C:/x'], 'invalid or aliased artifact: C:/x'],
  [[...files, 'extra.js'], 'unreferenced production artifact: extra.js'],
  [files.slice(1), 'missing declared artifact: plugin.json'],
])('a package holds exactly the files that are named (%#)', (held, message) => {
  expect(() => projectPluginArtifactKinds(manifest, held)).toThrow(message);
});

/**
 * A size of zero is valid, so an empty file can be listed.
 */
const record = { kind: 'data', sha256: 'a'.repeat(64), size: 0 } as const;

test('one bad row makes an inventory unreadable', () => {
  const inventory = {
    schemaVersion: 2,
    packages: { a: { inventoryDigest: record.sha256, artifacts: { '.b': record, f: record } } },
  };
  expect(parsePackageInventory(JSON.stringify(inventory))?.packages.get('a')).toMatchObject({ id: 'a', version: '' });
  // Each key is a path below package "a", and each change alone must turn the readable inventory
  // above into null.
  const changes = {
    'artifacts.f.size': 0.5,
    'artifacts.f.mode': 1,
    'artifacts.f.kind': 'code',
    'artifacts./g': record,
    version: 1,
  };
  for (const [path, value] of Object.entries(changes)) {
    expect(parsePackageInventory(JSON.stringify(withMember(inventory, `packages.a.${path}`, value)))).toBeNull();
  }
});

test('the canonical text orders paths by their bytes, whatever order they come in', () => {
  // In UTF-8, U+FF21 starts with the byte EF and the emoji with F0, so the emoji comes last. A
  // plain JavaScript sort compares UTF-16 units and would put the emoji's D83D before FF21. "10"
  // stands before "9" because texts are compared, not numbers.
  const sorted = ['10', '9', 'a', 'a/b', '\uFF21', '😀'];
  const lines = sorted.map((path) => `["${path}","data",0,"${record.sha256}"]\n`).join('');
  for (const paths of [sorted, sorted.toReversed()]) {
    expect(canonicalPackageInventoryText(paths.map((path) => [path, record]))).toBe(lines);
  }
});

test('a sidecar runs the entry that fits the machine best, and waits longer after each exit', () => {
  const machines = [
    ['linux', 'arm64'],
    ['linux', 'x64'],
    ['darwin', 'arm64'],
  ] as const;
  // The order of preference is platform and architecture, then platform alone, then the sidecar's
  // own entry.
  expect(machines.map(([platform, arch]) => pluginSidecarEntryFor(sidecar, platform, arch))).toEqual([
    'bin/arm',
    'bin/linux',
    'bin/any',
  ]);
  expect(pluginSidecarPlatformEntriesIssue(platformEntries)).toBeNull();
  // The same platform with and without an architecture is no duplicate; the same pair twice is.
  expect(pluginSidecarPlatformEntriesIssue([...platformEntries, platformEntries[0]])).toBe('platformEntries.duplicate');
  const limits = { backoffBaseMs: 1000, backoffMaxMs: 9000 };
  // Three exits have happened by 2500, so the base of 1000 doubles twice to 4000. Counted from the
  // last exit at 2000, 3500 are left. The time 7000 is still ahead and does not count.
  expect(pluginSidecarRestartDelayMs([0, 1000, 2000, 7000], 2500, limits)).toBe(3500);
  // However many exits there were, the wait stops at 9000, of which 1000 have passed.
  expect(pluginSidecarRestartDelayMs(Array(2000).fill(0), 1000, limits)).toBe(8000);
});
