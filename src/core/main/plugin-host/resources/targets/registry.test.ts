/*
 * Runs the target registry against real files in a temporary folder, with a clock that the tests
 * set by hand. The cases follow a handle from choice to saved location and check what ends it: a
 * moved folder, a replaced file, a second write, a delivery that never came, or a plugin that is
 * forgotten. Refusals are compared by their code.
 */
import { chmodSync, mkdirSync, readFileSync, renameSync, statSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { temporaryFolder } from '../../../filesystem/testing/temporary-folder.ts';
import { filesBelow, refusalOf } from '../testing.ts';
import { PluginTargetRegistry } from './registry.ts';

function start() {
  const time = { now: 0 };
  const targets = new PluginTargetRegistry(() => time.now);
  const folder = path.join(temporaryFolder(), 'folder');
  mkdirSync(folder);
  const file = path.join(folder, 'file');
  // Renames a new file over the old one, as an atomic save does, so the name stays while the
  // file's identity changes.
  const replace = (text: string): void => {
    writeFileSync(`${file}.new`, text);
    renameSync(`${file}.new`, file);
  };
  // Permission is granted as asked; `current` lets a test act in the middle of a write.
  const write = (ref: unknown, current = () => {}) => targets.write('w', 'a', ref, 'ours', (asked) => asked, current);
  return {
    time,
    targets,
    folder,
    file,
    replace,
    write,
    choose: () => targets.reserveSaveTarget('w', 'a').commit(file),
  };
}

it('a picked file outlives an atomic save, but not its folder’s move; it can’t be written or closed by another', async () => {
  const { targets, folder, file, replace, write } = start();
  replace('first');
  const picked = targets.mintPicked('w', 'a', file);
  replace('second');
  // The close names plugin "b" while the handle belongs to "a", so it has no effect.
  targets.close('w', picked, 'b');
  expect([targets.pickedPath('w', 'a', picked), await refusalOf(() => write(picked))]).toEqual([
    file,
    'target_unknown',
  ]);
  renameSync(folder, `${folder}-moved`);
  // The path exists again, but as a different folder, so comparing paths alone would not notice.
  mkdirSync(folder);
  const ask = () => refusalOf(() => targets.pickedPath('w', 'a', picked));
  // The first refusal also drops the handle, which is why the second no longer knows it.
  expect([await ask(), await ask()]).toEqual(['target_changed', 'target_unknown']);
});

it('a save is written once, keeps the mode of what it replaces, and its location ends with that file', async () => {
  const { targets, file, replace, write, choose } = start();
  replace('old');
  chmodSync(file, 0o750);
  const target = choose();
  // The first write takes the target before its first await, so the second, started right after,
  // finds it taken.
  const [location, second] = await Promise.all([write(target), refusalOf(() => write(target))]);
  expect([second, readFileSync(file, 'utf8'), statSync(file).mode & 0o777]).toEqual(['target_unknown', 'ours', 0o750]);
  expect(targets.savedPath('w', 'a', location)).toBe(file);
  replace('other');
  expect(await refusalOf(() => targets.savedPath('w', 'a', location))).toBe('target_stale');
});

it('a file that appears during a save is not replaced, and nothing of the save stays', async () => {
  const { targets, folder, file, write, choose } = start();
  const target = choose();
  const appear = (): void => {
    // The callback runs twice. At first the folder is empty and nothing happens; the second time
    // the staged file is there, so "theirs" appears just before publication.
    if (filesBelow(folder).length > 0) writeFileSync(file, 'theirs');
  };
  expect(await refusalOf(() => write(target, appear))).toBe('target_changed');
  expect([readFileSync(file, 'utf8'), filesBelow(folder)]).toEqual(['theirs', ['file']]);
  // The failed write made the target closable again, and closing it also frees the location
  // reserved with it.
  targets.close('w', target, 'a');
  expect([targets.poolUsage('save'), targets.poolUsage('location')]).toEqual([0, 0]);
});

it('a transfer’s save ignores a close, and its location waits ten minutes to be delivered', async () => {
  const { time, targets, replace, choose } = start();
  const saves = [choose(), choose()];
  for (const save of saves) targets.adoptSaveTarget('w', 'a', save);
  // Ignored, since the transfer has adopted this save; otherwise completing it below would fail.
  targets.close('w', saves[0], 'a');
  replace('downloaded');
  const [delivered, lost] = saves.map((save) => targets.completeAdoptedSave('w', 'a', save));
  targets.adoptSavedLocation('w', 'a', delivered);
  // Exactly at the deadline the undelivered location is gone, while the delivered one has no
  // deadline any more.
  time.now = 10 * 60_000;
  expect([await refusalOf(() => targets.adoptSavedLocation('w', 'a', lost)), targets.poolUsage('location')]).toEqual([
    'target_unknown',
    1,
  ]);
});

it('room is refused before the dialog, and a reservation ends with its plugin', async () => {
  const { targets, file } = start();
  const [first, second] = Array.from({ length: 32 }, () => targets.reserveSaveTarget('w', 'a'));
  expect(await refusalOf(() => targets.reserveSaveTarget('w', 'a'))).toBe('target_quota');
  first!.release();
  // The second release must not free another place: 31 remain, not 30.
  first!.release();
  expect([targets.poolUsage('location', 'w', 'a'), targets.poolUsage('picked')]).toEqual([31, 0]);
  targets.forgetPlugin('w', 'a');
  // Forgetting the plugin removed the reservation too, so a dialog answered later can't turn into
  // a target.
  expect(await refusalOf(() => second!.commit(file))).toBe('target_unknown');
});
