/*
 * Runs the path helpers against real folders and links in a fresh temporary folder; only
 * containment is tested on plain strings, for two platforms. The observation tests take a token or
 * a recorded answer, change the disk, wait for the system's report and ask again. Watches, turn
 * and revision belong to the module and outlast a test, so a new folder name each time keeps the
 * tests apart.
 */
import { mkdirSync, mkdtempSync, realpathSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';

import { afterEach, beforeEach, describe, expect, it } from 'vitest';

import { isInsideFsPath } from './comparable-path.ts';
import { captureDirectoryIdentity, directoryEntryPath } from './directory-identity.ts';
import { endObservationTurn, recordWatchedObservations, rememberObserved, watchedObservation } from './observations.ts';
import { isOwnEntry, observedRealPathOrParent, realPathOrParent, rootRealPathOrParent } from './real-path.ts';

let folder: string;

beforeEach(() => {
  // The temporary folder may itself lie behind a link, and the expected paths are compared with
  // resolved ones.
  folder = realpathSync(mkdtempSync(path.join(tmpdir(), 'vorn-paths-')));
});

afterEach(() => rmSync(folder, { recursive: true, force: true }));

// "/work/ap" is no root of "/work/app", because a separator is added before the prefixes are
// compared. The roots "/" and "c:\" already end in one and get no second, which no path would
// match.
it.each([
  ['/work/app', '/work/app', 'linux', true],
  ['/work/app/a/..', '/work/app/', 'linux', true],
  ['/work/app', '/work/ap', 'linux', false],
  ['/work/App/x', '/work/app', 'linux', false],
  ['/anything', '/', 'linux', true],
  ['C:\\Work\\App\\x', 'c:/work/app', 'win32', true],
  ['C:\\x', 'c:\\', 'win32', true],
  ['D:\\x', 'c:\\', 'win32', false],
] as const)('places %s in %s on %s: %s', (target, root, platform, inside) => {
  expect(isInsideFsPath(target, root, platform)).toBe(inside);
});

it('resolves what exists of a path and appends the rest', () => {
  mkdirSync(path.join(folder, 'real'));
  symlinkSync('real', path.join(folder, 'linked'));
  // Neither "new" nor the file exists, so the search climbs twice, resolves "linked" to "real" and
  // appends "new/file.txt".
  const asked = path.join(folder, 'linked', 'new', 'file.txt');
  const expected = path.join(folder, 'real', 'new', 'file.txt');
  expect([realPathOrParent(asked), rootRealPathOrParent(asked), observedRealPathOrParent(asked)]).toEqual([
    expected,
    expected,
    expected,
  ]);
});

it('tells an entry of a profile from the original’s, from one behind a link and from the profile itself', () => {
  const [profile, original] = [path.join(folder, 'copy'), path.join(folder, 'original')];
  for (const each of [profile, original]) mkdirSync(path.join(each, 'data'), { recursive: true });
  symlinkSync(original, path.join(profile, 'linked'));
  symlinkSync(profile, path.join(folder, 'alias'));
  // Only the parent of an entry is resolved, so the link "linked" belongs to the profile while
  // "linked/data" belongs to the original. The profile is resolved too, which lets the alias pass.
  // The last three cases fail before the disk is read, since the entry must be absolute,
  // normalized and below the profile as text.
  const cases: [entry: string, home: string, isOwn: boolean][] = [
    [`${profile}/data`, profile, true],
    [`${profile}/none/file`, profile, true],
    [`${profile}/linked`, profile, true],
    [`${folder}/alias/data`, `${folder}/alias`, true],
    [profile, profile, false],
    [`${original}/data`, profile, false],
    [`${profile}/linked/data`, profile, false],
    [`${profile}/../original/data`, profile, false],
    [`${profile}/data/../data`, profile, false],
    ['data', profile, false],
  ];
  expect(cases.map(([entry, home]) => isOwnEntry(entry, home))).toEqual(cases.map(([, , isOwn]) => isOwn));
});

it('reaches an entry of a captured directory, never through links or into another directory', async () => {
  const errors = {
    unavailable: () => new Error('unavailable'),
    outside: () => new Error('outside'),
    linked: () => new Error('linked'),
  };
  mkdirSync(path.join(folder, 'root', 'a'), { recursive: true });
  writeFileSync(path.join(folder, 'root', 'a', 'file'), '');
  symlinkSync('a', path.join(folder, 'root', 'link'));
  const identity = await captureDirectoryIdentity(path.join(folder, 'root'), errors);
  await expect(directoryEntryPath(identity, 'a/file', errors)).resolves.toBe(path.join(folder, 'root', 'a', 'file'));
  // No such entry exists, so this error can only come from the check of the text, ahead of any
  // look at the disk.
  await expect(directoryEntryPath(identity, '../x', errors)).rejects.toThrow('outside');
  // The link stays within the root and is refused all the same: each component is looked at before
  // the next is joined.
  await expect(directoryEntryPath(identity, 'link/file', errors)).rejects.toThrow('linked');
  // Moving the old root instead of deleting it keeps its inode in use, so the new folder can't be
  // given the same one. The walk to "a/file" then succeeds, and only the final identity check
  // fails.
  renameSync(path.join(folder, 'root'), path.join(folder, 'moved'));
  mkdirSync(path.join(folder, 'root', 'a'), { recursive: true });
  writeFileSync(path.join(folder, 'root', 'a', 'file'), '');
  await expect(directoryEntryPath(identity, 'a/file', errors)).rejects.toThrow('unavailable');
});

describe('an observation token', () => {
  /** Long enough for the system to report a change. */
  const reported = (): Promise<void> => delay(100);

  it('changes with the observed entry only', async () => {
    const targets = [{ directory: folder, names: ['seen'] }];
    const token = watchedObservation(targets);
    writeFileSync(path.join(folder, 'unseen'), '');
    await reported();
    // Turns have ended during the wait, so an equal token also shows that it rests on a watch and
    // not on the turn.
    expect(watchedObservation(targets)).toBe(token);
    writeFileSync(path.join(folder, 'seen'), '');
    await reported();
    expect(watchedObservation(targets)).not.toBe(token);
  });

  it('changes with anything below a recursive target', async () => {
    mkdirSync(path.join(folder, 'a', 'b', 'c'), { recursive: true });
    const targets = [{ directory: folder, recursive: true }];
    const token = watchedObservation(targets);
    await reported();
    expect(watchedObservation(targets)).toBe(token);
    writeFileSync(path.join(folder, 'a', 'b', 'c', 'deep'), '');
    await reported();
    expect(watchedObservation(targets)).not.toBe(token);
  });

  it('follows a folder on its way in only once it is there', async () => {
    // The leading dot and the ".tmp" ending make the recursive watch ignore this folder and all
    // that is written in it.
    const [coming, arrived] = [path.join(folder, '.notes-1.tmp'), path.join(folder, 'notes')];
    const targets = [{ directory: folder, recursive: true }];
    const token = watchedObservation(targets);
    mkdirSync(path.join(coming, 'data'), { recursive: true });
    writeFileSync(path.join(coming, 'data', 'file'), '');
    await reported();
    expect(watchedObservation(targets)).toBe(token);
    renameSync(coming, arrived);
    await reported();
    const second = watchedObservation(targets);
    expect(second).not.toBe(token);
    // The folder arrived by a rename, with its content already inside, so the watch must have
    // taken in its subfolders as well.
    writeFileSync(path.join(arrived, 'data', 'file'), 'x');
    await reported();
    expect(watchedObservation(targets)).not.toBe(second);
  });

  it('vouches for nothing once the directory was exchanged', async () => {
    const watched = path.join(folder, 'watched');
    const targets = [{ directory: watched, names: ['file'] }];
    mkdirSync(watched);
    const token = watchedObservation(targets, 'exact');
    // The watch stays bound to the removed folder and would see nothing of its replacement. It has
    // to be closed and a new one started, which the write further down puts to the test.
    rmSync(watched, { recursive: true });
    mkdirSync(watched);
    await reported();
    const second = watchedObservation(targets, 'exact');
    expect(second).not.toBe(token);
    writeFileSync(path.join(watched, 'file'), '');
    await reported();
    expect(watchedObservation(targets, 'exact')).not.toBe(second);
  });

  it('lasts a turn, or not at all, where nothing can be watched', () => {
    const targets = [{ directory: path.join(folder, 'missing') }];
    // The watch can't start on a missing folder, so the token names the current turn. Nothing is
    // awaited before the next line, so that turn can't end in between.
    const token = watchedObservation(targets);
    expect(watchedObservation(targets)).toBe(token);
    endObservationTurn();
    expect(watchedObservation(targets)).not.toBe(token);
    // With "exact" each call gets a number of its own, so even two calls in a row differ.
    expect(watchedObservation(targets, 'exact')).not.toBe(watchedObservation(targets, 'exact'));
  });

  it('lets a recorded answer stand until an observed change or a publication', async () => {
    const observe = (): string => watchedObservation([{ directory: folder, names: ['seen'] }]);
    const blind = recordWatchedObservations(() => 1);
    // An observation is entered in every recording that is open, so the outer answer depends on
    // what the inner task looked at.
    const outer = recordWatchedObservations(() => recordWatchedObservations(observe));
    expect([blind.stands(), outer.stands(), outer.value.stands()]).toEqual([false, true, true]);
    writeFileSync(path.join(folder, 'seen'), '');
    await reported();
    expect([outer.stands(), outer.value.stands()]).toEqual([false, false]);
    // A new recording is needed, as the earlier ones no longer stand. This one falls by the raised
    // revision alone, with the folder untouched.
    const published = recordWatchedObservations(observe);
    endObservationTurn();
    expect(published.stands()).toBe(false);
  });

  it('asks a remembered task again only after a change, a publication or a failure', async () => {
    // The answer is the number of times that the task ran to its end, so a repeated number means
    // that it came from memory.
    const state = { asked: 0, fails: false };
    const answer = rememberObserved(() => {
      watchedObservation([{ directory: folder, names: ['remembered'] }]);
      if (state.fails) throw new Error('failed');
      return (state.asked += 1);
    });
    expect([answer(), answer()]).toEqual([1, 1]);
    // The end of the turn was queued first and so runs first. The next call must then check the
    // watch instead of relying on the turn.
    await new Promise(setImmediate);
    expect([answer(), answer()]).toEqual([1, 1]);
    writeFileSync(path.join(folder, 'remembered'), '');
    // One write may be reported more than once and so cause several runs, which is why the count
    // is read only afterwards.
    await expect.poll(answer).toBeGreaterThan(1);
    const { asked } = state;
    endObservationTurn();
    expect([answer(), answer()]).toEqual([asked + 1, asked + 1]);
    // Without a new turn the remembered answer would be given and the failing task never run.
    endObservationTurn();
    state.fails = true;
    expect(answer).toThrow('failed');
    state.fails = false;
    // The failed run threw before it counted and left nothing remembered. If the poll ended at 2,
    // the publication made it 3 and this call makes it 4.
    expect(answer()).toBe(asked + 2);
  });
});
