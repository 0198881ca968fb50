/*
 * Runs `FolderWatch` on real temporary folders and the system's own events, to see that nothing is
 * lost when folders arrive whole, vanish or change in masses. Events come at a time of their own,
 * so the tests collect what they are told and wait until the collection holds what it must. Some
 * look at `changed`, which may sum up many changes without paths, others at `happened`, which gets
 * them one by one.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';

import { expect, onTestFinished, test, vi } from 'vitest';

import type { FolderChanges } from '#contracts/shared/files/file-records.ts';

import { temporaryFolder } from '../testing/temporary-folder.ts';
import { FolderWatch } from './folder-watch.ts';

test.each([
  ['moved', (from: string, to: string) => renameSync(from, to)],
  [
    'made with its content',
    (_from: string, to: string) => mkdirSync(path.join(to, 'deep', 'deeper'), { recursive: true }),
  ],
])('changes are seen below a folder that was %s', async (_how, arrive) => {
  const folder = temporaryFolder();
  const [from, to] = [path.join(folder, 'old'), path.join(folder, 'new')];
  mkdirSync(path.join(from, 'deep', 'deeper'), { recursive: true });
  const seen = new Set<string>();
  const changed = vi.fn(({ paths }: FolderChanges) => paths.forEach((each) => seen.add(each)));
  const watch = new FolderWatch({ authorize: (asked) => asked, changed, unavailable: () => {} });
  onTestFinished(() => watch.dispose());
  await watch.follow([folder]);
  arrive(from, to);
  if (process.platform === 'linux') {
    // A folder that arrives with folders inside makes the watch begin anew, which is told as one
    // change without paths. Writing the file before that could hit the moment when nothing watches
    // there.
    await vi.waitFor(() => expect(changed).toHaveBeenCalledWith({ path: folder, paths: [], bulk: true }), 20_000);
  }
  const file = path.join(to, 'deep', 'deeper', 'a');
  writeFileSync(file, '');
  await vi.waitFor(() => expect(seen).toContain(file), 20_000);
});

test.runIf(process.platform === 'linux')('a program that starts later inherits nothing of it', async () => {
  // `self` is the `ls` process here, so the list shows the descriptors that a started program
  // gets, besides the one it opens to read the folder.
  const inherited = (): string => execFileSync('/bin/ls', ['/proc/self/fd'], { encoding: 'utf8' });
  const before = inherited();
  const watch = new FolderWatch({ authorize: (asked) => asked, changed: () => {}, unavailable: () => {} });
  // Each call drops the folder of the call before, so this covers both beginning and ending a
  // watch.
  for (let project = 0; project < 3; project += 1) await watch.follow([temporaryFolder()]);
  expect(inherited()).toBe(before);
  await watch.dispose();
});

test('the files of a folder that was moved there are told, but not those of a package', async () => {
  // The content is made in a folder that isn't followed, so the rename is the only thing that
  // happens in the followed one.
  const [folder, elsewhere] = [temporaryFolder(), temporaryFolder()];
  mkdirSync(path.join(folder, 'node_modules'));
  const seen = new Set<string>();
  const changed = ({ paths }: FolderChanges): void => paths.forEach((each) => seen.add(path.relative(folder, each)));
  const watch = new FolderWatch({ authorize: (asked) => asked, changed, unavailable: () => {} });
  onTestFinished(() => watch.dispose());
  await watch.follow([folder]);
  // `docs` comes last: waiting for its file gives that of the package time to show up wrongly. The
  // package folder itself is told, its `a.md` is not.
  for (const name of ['node_modules/package', 'docs']) {
    mkdirSync(path.join(elsewhere, name), { recursive: true });
    writeFileSync(path.join(elsewhere, name, 'a.md'), '');
    renameSync(path.join(elsewhere, name), path.join(folder, name));
  }
  await vi.waitFor(() => expect(seen).toContain('docs/a.md'), 20_000);
  expect([...seen].toSorted()).toEqual(['docs', 'docs/a.md', 'node_modules/package']);
});

test('a folder that goes, comes back or is replaced is told as a whole, and followed again', async () => {
  const parent = temporaryFolder();
  const folder = path.join(parent, 'project');
  mkdirSync(folder);
  const changes: FolderChanges[] = [];
  const watch = new FolderWatch({
    authorize: (asked) => asked,
    changed: (change) => changes.push(change),
    // Puts a failure into the same list under a path of its own, so that the last line can rule it
    // out.
    unavailable: () => changes.push({ path: 'unavailable', paths: [], bulk: false }),
  });
  onTestFinished(() => watch.dispose());
  await watch.follow([folder]);
  const whole = { path: folder, paths: [], bulk: true };

  const toldAfter = async (change: () => void): Promise<void> => {
    // Emptied first, or the message about an earlier step would satisfy the wait.
    changes.length = 0;
    change();
    await vi.waitFor(() => expect(changes).toContainEqual(whole), 20_000);
  };
  await toldAfter(() => renameSync(folder, `${folder}-elsewhere`));
  await toldAfter(() => mkdirSync(folder));
  // The new folder is told only after its watch has begun, so this write can follow at once.
  // Seeing it shows that the watch isn't in the old folder.
  writeFileSync(path.join(folder, 'a'), '');
  await vi.waitFor(() => expect(changes.flatMap(({ paths }) => paths)).toContain(path.join(folder, 'a')), 20_000);
  expect(changes.map((change) => change.path)).not.toContain('unavailable');
});

// The number is how many of the three paths must be told before the removal: with 1 it may
// overtake the news about the rest, with 3 all are known.
test.each([
  ['at once', 1],
  ['a moment later', 3],
])('a folder that was made with its content is told with all of it, also when it goes %s', async (_when, told) => {
  const folder = temporaryFolder();
  const present = new Set<string>();
  const watch = new FolderWatch({
    authorize: (asked) => asked,
    changed: () => {},
    unavailable: () => {},
    // Replays the events as a set of what exists. A path told as new whose removal is never told
    // would stay in it.
    happened: (events) => events.forEach(({ type, path: each }) => present[type === 'delete' ? 'delete' : 'add'](each)),
  });
  onTestFinished(() => watch.dispose());
  await watch.follow([folder]);
  const arrivals = ['typings', 'typings/click', 'typings/click/a.pyi'].map((name) => path.join(folder, name));
  mkdirSync(arrivals[1]!, { recursive: true });
  writeFileSync(arrivals[2]!, '');
  await vi.waitFor(() => expect(present.size).toBeGreaterThanOrEqual(told), 20_000);
  rmSync(arrivals[0]!, { recursive: true });
  await vi.waitFor(() => expect([...present]).toEqual([]), 20_000);
});

test('of a flood of changes every single one is told, also below folders that came with it', async () => {
  const folder = temporaryFolder();
  // A hundred files in each of thirty folders: index 31 becomes `1/deep/31`. The first round makes
  // the folders too, so files appear before a new folder may be watched.
  const names = Array.from({ length: 3000 }, (_, index) => path.join(folder, `${index % 30}`, 'deep', `${index}`));
  const write = (text: string): void =>
    names.forEach((name) => {
      mkdirSync(path.dirname(name), { recursive: true });
      writeFileSync(name, text);
    });
  const seen = new Set<string>();
  const watch = new FolderWatch({
    authorize: (asked) => asked,
    changed: () => {},
    unavailable: () => {},
    happened: (events) => events.forEach((event) => seen.add(`${event.type} ${event.path}`)),
  });
  onTestFinished(() => watch.dispose());
  await watch.follow([folder]);
  // The rounds build on each other: the second overwrites the files of the first, and the third
  // removes them but leaves their folders.
  for (const [type, change] of [
    ['create', () => write('one')],
    ['update', () => write('two')],
    ['delete', () => names.forEach((name) => rmSync(name))],
  ] as const) {
    seen.clear();
    change();
    // Lists the files still without an event of the right type; further events do no harm.
    await vi.waitFor(() => expect(names.filter((name) => !seen.has(`${type} ${name}`))).toEqual([]), 20_000);
  }
});
