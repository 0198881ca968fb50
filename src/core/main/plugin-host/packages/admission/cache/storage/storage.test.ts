/*
 * Exercises the storage code on real files in temporary folders. The inventory tests build on
 * `profile`, which gives each of them a cache root of its own, and they admit packages through the
 * real cache before asking which digests are still accepted. The others cover the removal of
 * sealed trees, the undoing of a rename, and the remembered verdict on a runtime. Errors are
 * matched by message, so rewording one in the storage code breaks tests here.
 */
import { chmodSync, existsSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';

import { expect, test, vi } from 'vitest';

import { temporaryFolder } from '../../../../../filesystem/testing/temporary-folder.ts';
import { endObservationTurn, watchedObservation } from '../../../../../platform/paths/observations.ts';
import { PluginPackageGenerationCache } from '../generation-cache.ts';
import { MAX_GENERATIONS } from '../limits.ts';
import { rootsIn, writePackage } from '../testing/packages.ts';
import { renamePreparedGeneration } from './generation-cache-storage.ts';
import { parseInstalledInventory } from './installed-inventory-document.ts';
import { admitInstalledPackageInventory, requireInstalledPackageInventoryDigest } from './installed-inventory.ts';
import { installedInventoryPath } from './layout.ts';
import { createCapturedPluginRuntimeCurrent } from './package-current.ts';
import { removePrivateTree } from './private-tree.ts';

function profile() {
  const folder = temporaryFolder();
  const { cacheRoot } = rootsIn(folder);
  const cache = new PluginPackageGenerationCache(() => cacheRoot);
  // Publishes a package and records it, as a caller would. The place is also the content of one
  // file, so another place means another digest, and the same place gives the same digest again.
  const admit = (place: string, candidate: boolean, id = 'sample'): string => {
    // An object keeps such names in another order than their bytes have.
    const { source, digest, artifacts } = writePackage(path.join(folder, place), { 9: place, 10: '' });
    admitInstalledPackageInventory(
      cacheRoot,
      id,
      cache.prepare(source, digest, artifacts),
      digest,
      artifacts,
      candidate,
    );
    return digest;
  };
  // Returns a function, as `expect` needs one to call in order to catch the error.
  const required = (digest: string) => () => requireInstalledPackageInventoryDigest(cacheRoot, 'sample', digest);
  return { cache, admit, required, file: installedInventoryPath(cacheRoot, 'sample') };
}

test('after its first generation a plugin gets only candidates', () => {
  const { admit, required } = profile();
  expect(required(admit('first', false))).not.toThrow();
  // Its row is already recorded, so this passes although it is no candidate.
  admit('first', false);
  expect(() => admit('edited', false)).toThrow('installed generation has no persisted inventory');
  expect(required(admit('edited', true))).not.toThrow();
  expect(required(`sha256:${'0'.repeat(64)}`)).toThrow('installed generation has no persisted inventory');
  // The written manifest always says "sample", so the snapshot fails before any inventory of
  // "other" is read.
  expect(() => admit('first', true, 'other')).toThrow('installed snapshot id changed');
});

test('declined updates never cost the row of a version that is installed but switched off', () => {
  const { cache, admit, required } = profile();
  const installed = admit('plugins/sample', true);
  const retired = admit('plugins/.sample-1a.old', true);
  const declined = admit('update', true);
  cache.collect();
  // The collection took the declined generation, so the next admission drops its row and keeps
  // two. This loop adds MAX_GENERATIONS - 2 more, which fills the inventory exactly; had the
  // declined row stayed, the loop itself would fail.
  for (let count = 2; count < MAX_GENERATIONS; count += 1) admit(`update-${count}`, true);
  expect(() => admit('last', true)).toThrow('installed inventory generation budget exceeded');
  // The updates lose their generations and thus their rows. The two versions under "plugins" are
  // kept because their digests are computed from their directories.
  cache.collect();
  admit('last', true);
  expect(required(installed)).not.toThrow();
  expect(required(retired)).not.toThrow();
  expect(required(declined)).toThrow();
}, 30_000);

// Each case passes the checks that come before the one it names. "sidecar" is a valid kind, so
// only the digest betrays it, and the last case merely swaps two keys, so the same data in another
// form is refused too.
test.each<[string, (text: string) => string]>([
  ['is malformed', (text) => text.slice(1)],
  ['schema or identity is invalid', (text) => text.replace('"schemaVersion":1', '"schemaVersion":2')],
  ['generation is invalid', (text) => text.replace(/\[(.*)\]/, '[$1,$1]')],
  ['artifact is invalid', (text) => text.replace('"main-worker"', '"root"')],
  ['digest changed', (text) => text.replace('"main-worker"', '"sidecar"')],
  ['encoding changed', (text) => text.replace(/("kind":"data"),("size":\d+)/, '$2,$1')],
])('an inventory is refused and left alone: %s', (message, change) => {
  const { admit, file } = profile();
  admit('first', false);
  const text = change(readFileSync(file, 'utf8'));
  expect(() => parseInstalledInventory(text, 'sample')).toThrow(`installed inventory ${message}`);
  writeFileSync(file, text);
  // Admitted as a candidate, so the refusal can't come from the rule on first generations.
  expect(() => admit('second', true)).toThrow('installed inventory schema or identity is invalid');
  expect(readFileSync(file, 'utf8')).toBe(text);
});

test('an inventory that others can read is not trusted', () => {
  const { admit, required, file } = profile();
  const digest = admit('first', false);
  chmodSync(file, 0o644);
  expect(required(digest)).toThrow('installed inventory file is not private');
});

test('removing a tree follows no link, and on macOS a rename that fails its verification is undone', () => {
  const folder = temporaryFolder();
  const { source } = writePackage(path.join(folder, 'outside'));
  const [staging, target] = [path.join(folder, 'staging'), path.join(folder, 'target')];
  mkdirSync(staging);
  symlinkSync(source, path.join(staging, 'link'));
  chmodSync(staging, 0o500);
  expect(() => removePrivateTree(path.join(staging, 'link'))).toThrow('cleanup target is not a directory');
  const refuse = vi.fn<() => void>().mockImplementation(() => {
    throw new Error('changed');
  });
  // The platform is passed in, so the macOS path runs on other systems too.
  expect(() => renamePreparedGeneration(staging, target, refuse, 'darwin')).toThrow(/^changed$/);
  // Both names are gone, while the file behind the link is still there.
  expect([staging, target, path.join(source, 'main.js')].map(existsSync)).toEqual([false, false, true]);
});

test("a runtime's verdict is asked again only after a change, and never stands for another installation", async () => {
  const directory = temporaryFolder();
  const state = { installation: 'one', runs: true, asked: 0 };
  const isCurrent = createCapturedPluginRuntimeCurrent({
    installation: () => state.installation,
    verdict() {
      state.asked += 1;
      // Gives the memo something to depend on, as a real verdict does by looking at directories.
      watchedObservation([{ directory }]);
      return state.runs ? { runtime: {} } : { runtime: null, fenceReason: 'switched-off' };
    },
  });
  const captured = { currentDirectory: vi.fn(() => directory) };
  const fences: string[] = [];
  const check = () => isCurrent('sample', captured, 'one', (reason) => fences.push(reason));
  expect([check(), check()]).toEqual([true, true]);
  // Lets the turn end. The first check after it consults the recorded observations and the held
  // directory, the second only the turn, hence one call of `currentDirectory` and still one
  // verdict.
  await new Promise(setImmediate);
  expect([check(), check(), state.asked]).toEqual([true, true, 1]);
  expect(captured.currentDirectory).toHaveBeenCalledOnce();
  state.runs = false;
  endObservationTurn();
  expect(check()).toBe(false);
  // No turn has to end here, because a negative verdict isn't remembered.
  state.runs = true;
  expect(check()).toBe(true);
  // The installation is compared at every call, so even a verdict from this same turn doesn't
  // hold.
  state.installation = 'two';
  expect([check(), fences]).toEqual([false, ['switched-off', 'installation-mismatch']]);
});
