/*
 * Checks that applying a workspace edit and undoing it are exact opposites, over fifty seeded
 * edits of six steps. Each round fills a fresh disk, keeps a copy, and works out the expected
 * files with a plain map while building the edit. The edit then goes through review and apply, the
 * disk is compared with the map, and after the undo with the copy. Windows are closed at the end
 * of a round, so the next one starts anew.
 */
import { expect, test, vi } from 'vitest';
import { closeTestWindows, openTestWindow, TestDisk } from '../../../application/tabs/testing.ts';
import { openTestEdits } from './testing.ts';

const FOLDERS = ['/p/a', '/p/a/deep', '/p/b', '/p/c'];

/**
 * A linear congruential generator: the same seed gives the same edits, so a failure can be
 * repeated. The mask keeps the state from going negative, and the shift drops the low bits, which
 * repeat soonest.
 */
function randomFrom(seed: number): (limit: number) => number {
  let state = seed;
  return (limit) => {
    state = (Math.imul(state, 1_103_515_245) + 12_345) & 0x7fffffff;
    return (state >>> 8) % limit;
  };
}

/** Some changes of whole files and folders, made to the files at once and answered as an edit. */
function changeRandomly(files: Map<string, string>, random: (limit: number) => number): object[] {
  const one = <Item>(items: readonly Item[]): Item => items[random(items.length)]!;
  const below = (folder: string): string[] => [...files.keys()].filter((path) => path.startsWith(`${folder}/`));
  const move = (path: string, newPath: string): void => {
    files.set(newPath, files.get(path)!);
    files.delete(path);
  };
  return Array.from({ length: 6 }, (_, step) => {
    const file = one([...files.keys()]);
    // With no folder left, the limit is 0, the index NaN and the pick undefined, hence the
    // fallback.
    const folder = one(FOLDERS.filter((each) => below(each).length > 0)) ?? '/p/a';
    // The step number keeps the path unused: step 3 may give /p/b/3, which no earlier step made.
    const free = `${one(['/p', '/p/b', '/p/new/deep'])}/${step}`;
    const kind = random(5);
    if (kind === 0) {
      move(file, free);
      return { kind: 'rename', oldUri: file, newUri: free };
    }
    if (kind === 1) {
      files.delete(file);
      return { kind: 'delete', uri: file };
    }
    // A folder can't move into itself, as /p/b to /p/b/2 would.
    if (kind === 2 && below(folder).length > 0 && !free.startsWith(`${folder}/`)) {
      for (const path of below(folder)) move(path, free + path.slice(folder.length));
      return { kind: 'rename', oldUri: folder, newUri: free };
    }
    if (kind === 3 && below(folder).length > 0) {
      for (const path of below(folder)) files.delete(path);
      return { kind: 'delete', uri: folder, options: { recursive: true } };
    }
    files.set(free, '');
    return { kind: 'create', uri: free };
  });
}

test('whatever an edit does to files and folders, it does in order and takes back whole', async () => {
  for (let seed = 1; seed <= 50; seed++) {
    const disk = new TestDisk();
    for (const folder of ['/p', ...FOLDERS])
      for (const name of 'xy') disk.files.set(`${folder}/${name}`, folder + name);
    const before = new Map(disk.files);
    const expected = new Map(before);
    const documentChanges = changeRandomly(expected, randomFrom(seed));
    const { review, dispose } = openTestEdits(disk, openTestWindow({ disk }));
    const outcome = review.review({ documentChanges }, { label: 'Edit' });
    await vi.waitFor(() => expect(review.current()?.busy).toBe(false), { interval: 1 });
    await review.apply();
    // Stands on both sides of the comparisons, so that a failure prints the edit behind it.
    const told = JSON.stringify(documentChanges);
    expect([told, await outcome, disk.files]).toEqual([told, 'applied', expected]);
    await review.undoLatest();
    expect([told, disk.files]).toEqual([told, before]);
    dispose();
    await closeTestWindows();
  }
});
