/*
 * Tests the root registry and the search for a location against real temporary folders and links.
 * Each case starts from a registry whose window "w" has one open folder, then admits, delegates or
 * forgets roots and looks at what can still be reached. Refusals are compared by their code, where
 * null stands for work that went through.
 */
import { mkdirSync, symlinkSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { temporaryFolder } from '../../../filesystem/testing/temporary-folder.ts';
import { mintRef } from '../ref-table.ts';
import { refusalOf } from '../testing.ts';
import { locateInRoots } from './locate.ts';
import { PluginRootRegistry } from './registry.ts';

const A = { pluginId: 'a', installationId: 'a1' };
/**
 * The receiving generation "g" matters later: closing the child under another generation must
 * fail.
 */
const TO_B = {
  sourcePluginId: 'a',
  sourceInstallation: 'a1',
  receiverPluginId: 'b',
  receiverInstallation: 'b1',
  receiverGeneration: 'g',
};

function start() {
  const folder = temporaryFolder();
  const roots = new PluginRootRegistry(() => [folder]);
  return { folder, roots, root: roots.list('w')[0]! };
}

it('a folder keeps its ref and grant while it stays open, however it is spelled', () => {
  const { folder, roots, root } = start();
  const [link, other] = [path.join(temporaryFolder(), 'link'), temporaryFolder()];
  symlinkSync(folder, link);
  const [grant] = roots.grantIds('w');
  // Four entries make two roots: the link and the folder are one directory, and the empty string
  // adds none. The root that was already open stays first, although another folder now leads the
  // list.
  roots.sync('w', [other, link, folder, '']);
  expect([roots.list('w').length, roots.list('w')[0], roots.grantIds('w')[0]]).toEqual([2, root, grant]);
  roots.sync('w', []);
  expect([roots.pathOf('w', root), roots.list('w')]).toEqual([null, []]);
});

it.each<[string, string | null]>([
  ['a//./b\\c', null],
  ...['', '.', 'a/../b', '/etc', 'C:x', 'a\0'].map((target): [string, string] => [target, 'root_path_invalid']),
  ['outside/new/file', 'root_escape'],
])('resolving %j answers %s', async (target, code) => {
  const { folder, roots, root } = start();
  // The target "outside/new/file" does not exist, so its escape can be noticed just by following
  // this link in the part of the path that does.
  symlinkSync(temporaryFolder(), path.join(folder, 'outside'));
  // For a refused target, resolve throws before toBe is reached; for the null row, the inner
  // expect also checks that the odd separators come out as a/b/c.
  expect(await refusalOf(() => expect(roots.resolve('w', root, target, A)).toBe(path.join(folder, 'a/b/c')))).toBe(
    code,
  );
});

it('a product root is its installation’s alone, and the innermost root holds a location', () => {
  const { folder, roots, root } = start();
  const data = path.join(folder, 'data');
  mkdirSync(data);
  const admit = (installation: string, generation: string) =>
    roots.admitProduct('w', 'a', installation, data, '', generation);
  const product = admit('a1', 'first');
  // Repeating the same generation gives an equal ref, while a second generation gets a different
  // handle for the same directory.
  expect([admit('a1', 'first'), admit('a1', 'second').handle === product.handle]).toEqual([product, false]);
  // In turn: no holder named, the wrong installation, and a value that is no ref at all.
  expect([roots.pathOf('w', product), roots.pathOf('w', product, 'a', 'a2'), roots.pathOf('w', 7)]).toEqual([
    null,
    null,
    null,
  ]);
  // For a1 its own data folder is the innermost root, so "x" remains. Package b does not see that
  // root, and the same path is "data/x" below the open folder.
  expect(roots.locate('w', path.join(data, 'x'), 'a', 'a1')).toEqual({ root: product, relativePath: 'x' });
  expect(roots.locate('w', path.join(data, 'x'), 'b', 'b1')).toEqual({ root, relativePath: 'data/x' });
  // A relative path, a sibling that merely begins with the folder's name, and a path that climbs
  // out by "..".
  expect(['data', `${folder}2`, `${folder}/../x`].map((place) => roots.locate('w', place, 'b', 'b1'))).toEqual([
    null,
    null,
    null,
  ]);
  // Admitting installation a2 of the same package ends the roots of a1, including the first one.
  admit('a2', 'third');
  expect(roots.pathOf('w', product, 'a', 'a1')).toBeNull();
});

it('on Windows a location is found in any letter case, and keeps its own', () => {
  const root = { ...mintRef(), realPath: 'C:\\Repo' };
  // The drive and folder match despite their case, and the remainder keeps the capitals of the
  // input, not those of the root.
  expect(locateInRoots([root], 'c:\\repo\\Src\\Main.ts', 'win32')?.relativePath).toBe('Src/Main.ts');
});

it('a delegated root gives no more than its source has and its receiver may reach, and ends with either', async () => {
  const { folder, roots, root } = start();
  const dropped = roots.admitTransfer('w', 'a', folder);
  const derive = (ref: typeof root, mode: 'read' | 'write' | 'identity-only', parties = TO_B, allows = true) =>
    roots.deriveRoot('w', parties, ref, mode, 'call', { allows: () => allows });
  // One child comes from the window's open folder and one from the root transferred to package a;
  // the end of the test depends on that difference.
  const [child, ofDropped] = [derive(root, 'read'), derive(dropped, 'read')];
  const asB = (ref: typeof root, mode: 'read' | 'write') =>
    roots.resolve('w', ref, 'x', { pluginId: 'b', installationId: 'b1', mode });
  // Kept as functions so that each derivation runs inside refusalOf, where a throw becomes a code
  // instead of ending the test.
  const cases: [() => unknown, string | null][] = [
    [() => derive(roots.admitProduct('w', 'a', 'a1', folder, ''), 'read'), 'service_ref_private_storage'],
    [() => derive(dropped, 'write'), 'service_ref_write_not_permitted'],
    [() => derive(root, 'read', TO_B, false), 'service_ref_not_delegable'],
    [
      () => derive(child, 'read', { ...TO_B, sourcePluginId: 'b', sourceInstallation: 'b1' }),
      'service_ref_redelegation',
    ],
    [() => asB(child, 'write'), 'root_read_only'],
    [() => asB(derive(root, 'write'), 'write'), null],
    [() => asB(derive(root, 'identity-only'), 'read'), 'root_unknown'],
    [() => asB(dropped, 'read'), 'root_unknown'],
  ];
  // Awaited one after the other, since the cases share one registry.
  for (const [work, code] of cases) expect(await refusalOf(work)).toBe(code);
  // "earlier" is not the child's generation "g", so the child stays open, as the checks below
  // confirm.
  expect(roots.closeDelegated('w', 'b1', 'earlier', child)).toBe(false);
  roots.forgetInstallation('w', 'a1', 'a');
  // Forgetting a's installation ends the transferred root and the child made from it. The other
  // child lives on, because its source is the window's folder and not a root of a; it ends when
  // b's installation goes.
  expect([ofDropped, child].map((ref) => roots.pathOf('w', ref, 'b', 'b1'))).toEqual([null, folder]);
  roots.forgetInstallation('w', 'b1', 'b');
  expect(roots.pathOf('w', child, 'b', 'b1')).toBeNull();
});
