/*
 * Checks the rules for a package's contents: how its digest is framed, which names and sizes are
 * refused, and what copying or reading a folder does about limits, links and changes. The first
 * tests work on values in memory. The later ones write real files to temporary folders, since hard
 * links, symbolic links and concurrent writes can't be shown otherwise.
 */
import { createHash } from 'node:crypto';
import { linkSync, mkdirSync, readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';

import { expect, test } from 'vitest';

import { temporaryFolder } from '../../../../../filesystem/testing/temporary-folder.ts';
import { PLUGIN_EXECUTABLE_MAX_BYTES } from '../limits.ts';
import { writePackage } from '../testing/packages.ts';
import { PLUGIN_ARCHIVE_TEXTS } from './archive-texts.ts';
import { validatePluginArtifactGraph } from './artifact-graph.ts';
import { inventoryName, pluginPackageDigest, pluginPackageInventoryFromArtifactHashes } from './digest.ts';
import { pluginPackageDigestFromDirectory, stagedPluginArtifactSizes } from './directory-inventory.ts';
import { copyPluginFolderBounded, readPackageBytesBounded, snapshotFolderEntry } from './folder-reads.ts';

const sha256 = (bytes: string | Buffer): string => createHash('sha256').update(bytes).digest('hex');

test('the digest frames each path, size and hash, in the order of UTF-8 bytes', () => {
  // As UTF-16 the last two would change places.
  const names = ['a.b', 'a/b', '\uFB01', '😀'];
  // A frame holds the path's length in 4 bytes, the path, the size in 8 bytes and the file's hash.
  // For `a.b` it starts with 00000003 and 612e62, and the size is 2 for the text `xy`.
  const framed = names.map((name) => {
    const bytes = Buffer.from(name);
    return `${bytes.length.toString(16).padStart(8, '0')}${bytes.toString('hex')}0000000000000002${sha256('xy')}`;
  });
  const expected = sha256(Buffer.concat([Buffer.from('vorn-package-v1\0'), Buffer.from(framed.join(''), 'hex')]));
  // Handed over in reverse, so the digest matches only if the function sorts the files itself.
  const files = names.toReversed().map((name) => ({ path: name, bytes: Buffer.from('xy') }));
  expect(pluginPackageDigest(files)).toBe(`sha256:${expected}`);
});

// The two collisions with `é` differ in kind: one by case, the other by being written as a letter
// and a combining accent. 2 ** 53 is the first integer past the safe range, and a hash in capitals
// is refused.
test.each([
  [{ path: 'É' }, 'package_artifact_path_collision'],
  [{ path: 'e\u0301' }, 'package_artifact_path_collision'],
  [{ path: '../x' }, 'package_artifact_path_or_size_invalid'],
  [{ byteLength: 2 ** 53 }, 'package_artifact_path_or_size_invalid'],
  [{ fileSha256: 'A'.repeat(64) }, 'package_artifact_digest_invalid'],
])('a row %j has no digest', (change, message) => {
  // `change` is spread last, so cases without a path keep `b` and can't fail by colliding with the
  // first row.
  const row = { path: 'é', byteLength: 1, fileSha256: sha256('x') };
  expect(() => pluginPackageInventoryFromArtifactHashes([row, { ...row, path: 'b', ...change }])).toThrow(message);
});

test('another spelling of a name is found only where disks ignore case', () => {
  const found = (['linux', 'darwin', 'win32'] as const).map((os) =>
    inventoryName(new Map([['Main.js', '']]), 'main.JS', os),
  );
  expect(found).toEqual([null, 'Main.js', 'Main.js']);
});

// `data` has 2 ** 26 bytes in the passing case, where the code fills its budget to the last byte,
// which shows that data isn't counted as code. At 2 ** 28 it breaks the budget of the whole
// package instead.
test('code has a budget of its own, and every file must be named', () => {
  const manifest = { main: 'main.js', build: { packageData: ['data'] } };
  const check = (sizes: Record<string, number>) => () =>
    validatePluginArtifactGraph(manifest, new Map(Object.entries({ 'plugin.json': 1, data: 2 ** 26, ...sizes })));
  expect(check({ 'main.js': PLUGIN_EXECUTABLE_MAX_BYTES })).not.toThrow();
  expect(check({ 'main.js': PLUGIN_EXECUTABLE_MAX_BYTES + 1 })).toThrow('Worker/visual executable budget');
  expect(check({ 'main.js': 1, data: 2 ** 28 })).toThrow('package byte budget');
  expect(check({ 'main.js': 1, extra: 1 })).toThrow('unreferenced');
  expect(check({ 'main.js': 1, 'MAIN.js': 1 })).toThrow('invalid inventory row: MAIN.js');
});

test('a second name of a file refuses a staged package, and leaves the digest of an installed one', () => {
  const folder = temporaryFolder();
  const { source, digest } = writePackage(path.join(folder, 'source'));
  mkdirSync(path.join(source, 'empty'));
  // The empty folder leaves no row, as only files are listed.
  expect([...stagedPluginArtifactSizes(source).keys()]).toEqual(['main.js', 'plugin.json']);
  // The second name lies outside the package, so it can show only in the file's link count, not in
  // the listing.
  linkSync(path.join(source, 'main.js'), path.join(folder, 'backup'));
  expect(() => stagedPluginArtifactSizes(source)).toThrow('non-regular entry: main.js');
  expect(pluginPackageDigestFromDirectory(source)).toBe(digest);
});

test('a folder is copied within its limits, and no link leads out of it', async () => {
  const folder = temporaryFolder();
  const { source, digest } = writePackage(path.join(folder, 'source'), { 'a/b': Buffer.alloc(200_000, 'xyz') });
  const copy = (name: string, maxEntries = 9, maxUncompressedBytes = 1e6) =>
    copyPluginFolderBounded(source, path.join(folder, name), { maxEntries, maxUncompressedBytes });
  // Four entries are just enough: three files and the folder `a`, so folders count too. With three
  // the copy fails.
  await copy('whole', 4);
  expect(pluginPackageDigestFromDirectory(path.join(folder, 'whole'))).toBe(digest);
  expect(statSync(path.join(folder, 'whole/a/b')).mode & 0o777).toBe(0o600);
  await expect(copy('few', 3)).rejects.toThrow(PLUGIN_ARCHIVE_TEXTS.tooManyEntries());
  // `a/b` has 200,000 bytes and `main.js` has 5, which already makes one more than this limit.
  await expect(copy('small', 9, 200_004)).rejects.toThrow(PLUGIN_ARCHIVE_TEXTS.tooLarge());

  writeFileSync(path.join(folder, 'secret'), 'secret');
  // The link sits inside the package and points to a file beside it; both the copy and the single
  // read must refuse it by name.
  symlinkSync(path.join(folder, 'secret'), path.join(source, 'a/link'));
  await expect(copy('linked')).rejects.toThrow(PLUGIN_ARCHIVE_TEXTS.linkEntry('a/link'));
  await expect(readPackageBytesBounded(source, 'a/link', 99)).rejects.toThrow(PLUGIN_ARCHIVE_TEXTS.linkEntry('a/link'));
  expect(String((await readPackageBytesBounded(source, 'main.js', 99)).bytes)).toBe('run()');
});

test('a file that is written while it is read gives no snapshot', async () => {
  const file = path.join(temporaryFolder(), 'file');
  writeFileSync(file, Buffer.alloc(2_000_000));
  // With nobody writing, a file of exactly the permitted size is read whole.
  expect((await snapshotFolderEntry(file, 2_000_000)).equals(readFileSync(file))).toBe(true);
  let count = 0;
  const write = (): void => {
    // The flag `r+` overwrites the first bytes without truncating, so the size stays at 2,000,000
    // and can't give the change away.
    writeFileSync(file, String((count += 1)), { flag: 'r+' });
    writing = setImmediate(write);
  };
  let writing = setImmediate(write);
  // The loop schedules itself again after each write, so it is stopped whether the read fails or
  // succeeds; otherwise it would go on after the test.
  await expect(snapshotFolderEntry(file, 2_000_000).finally(() => clearImmediate(writing))).rejects.toThrow(
    PLUGIN_ARCHIVE_TEXTS.changed(),
  );
});
