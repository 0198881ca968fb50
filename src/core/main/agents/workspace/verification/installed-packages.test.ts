/*
 * Checks on real folders that installed packages are copied into a copy of the project without any
 * way back to the original. One origin, built anew for each case, has packages at several depths,
 * with links among them. The first test writes through the copied links and reads both sides; the
 * others expect null.
 */
import { mkdirSync, readFileSync, realpathSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { makeProject } from '#test/driver/fixture.ts';
import { findInstalledPackages } from './installed-packages.ts';

const FILES = ['package.json', 'a.js', 'packages/own/package.json', 'site/composer.json', 'kept/package.json'];

function makeOrigin(): string {
  const origin = realpathSync(
    makeProject({
      ...Object.fromEntries(FILES.map((file) => [file, '{}'])),
      'node_modules/dep/index.js': 'original',
      'packages/own/index.js': 'own',
      'packages/own/node_modules/inner/index.js': 'inner',
      'site/vendor/autoload.php': '<?php',
      'kept/node_modules/kept/index.js': 'kept',
    }),
  );
  mkdirSync(join(origin, 'node_modules/.bin'));
  symlinkSync('../dep/index.js', join(origin, 'node_modules/.bin/dep'));
  // An absolute link to a package of the project itself. Copied as it stands, it would lead back
  // into the origin.
  symlinkSync(join(origin, 'packages/own'), join(origin, 'node_modules/own'));
  return origin;
}

test('a copy has the packages of its own: what is written there never reaches the project', async () => {
  const origin = makeOrigin();
  const copy = realpathSync(makeProject({ 'packages/own/index.js': 'own' }));
  // One tracked file below kept/node_modules is enough for that whole folder to be left out, hence
  // the ENOENT below.
  const tracked = [...FILES, 'kept/node_modules/kept/index.js'];
  const packages = await findInstalledPackages(origin, tracked, ['a.js']);
  await packages!.copyTo(copy);
  const read = (folder: string, file: string): string => readFileSync(join(folder, file), 'utf8');
  expect(read(copy, 'packages/own/node_modules/inner/index.js')).toBe('inner');
  expect(read(copy, 'site/vendor/autoload.php')).toBe('<?php');
  expect(() => read(copy, 'kept/node_modules/kept/index.js')).toThrow('ENOENT');
  // Both paths are written through links, so the change shows up wherever the links really lead.
  for (const file of ['node_modules/.bin/dep', 'node_modules/own/index.js']) writeFileSync(join(copy, file), 'changed');
  expect([read(copy, 'node_modules/dep/index.js'), read(copy, 'packages/own/index.js')]).toEqual([
    'changed',
    'changed',
  ]);
  expect([read(origin, 'node_modules/dep/index.js'), read(origin, 'packages/own/index.js')]).toEqual([
    'original',
    'own',
  ]);
});

test.each([
  ['another choice of packages', FILES, ['packages/own/package.json']],
  ['another lock', FILES, ['package-lock.json']],
  ['nothing that names packages', ['a.js'], []],
])('a change with %s gets none', async (_name, files, changed) => {
  // The origin does have packages on the disk, so null comes from the two lists alone.
  expect(await findInstalledPackages(makeOrigin(), files, changed)).toBeNull();
});
