/*
 * Runs turns on a real project through `TestReviews` and compares the files with earlier states.
 * The first test piles up six turns of edits, renames, modes and links, then restores them from
 * the newest back, so each `tree()` taken in between is what a later restore must bring back. The
 * second checks the status and reason code of turns whose files can't all be named.
 */
import { expect, test } from 'vitest';
import { renameSync, rmdirSync, symlinkSync } from 'node:fs';
import { TestReviews } from './testing.ts';

/**
 * CRLF line ends and a leading byte order mark would both show up as a difference if a restore
 * normalised the text.
 */
const lines = (...texts: readonly string[]): string => texts.join('\r\n');
const BOM = '\uFEFF';

test('hunks and whole turns are taken back to the last byte, and the Timeline keeps what was undone', async () => {
  const many = Array.from({ length: 30 }, (_, index) => `line ${index}`);
  const text = BOM + lines(...many, '');
  const reviews = new TestReviews({
    'a.txt': text,
    'old.ts': 'old\n',
    'gone.bin': Uint8Array.of(0, 255, 10),
    'run.sh': 'go\n',
  });
  await reviews.begin('task');
  const first = reviews.tree();

  const turn1 = await reviews.turn(() => {
    reviews.write('a.txt', text.replace('line 1\r', 'LINE 1\r'));
    reviews.write('new/made.txt', 'made\n');
  });
  const second = reviews.tree();
  const turn2 = await reviews.turn(() => {
    // The rename is reviewed as two paths, `old.ts` and `new/name.ts`, and `run.sh` counts as
    // changed by its mode alone.
    renameSync(reviews.file('old.ts'), reviews.file('new/name.ts'));
    reviews.remove('gone.bin');
    reviews.write('run.sh', 'go\n', 0o755);
  });
  const third = reviews.tree();
  const turned = await reviews.turn(() => {
    // A file becomes a folder and a folder becomes a file under the same names, so a restore has
    // to clear the one before it can make the other.
    reviews.remove('run.sh');
    reviews.write('run.sh/go', 'go\n');
    renameSync(reviews.file('new/made.txt'), reviews.file('made'));
    reviews.remove('new/name.ts');
    rmdirSync(reviews.file('new'));
    renameSync(reviews.file('made'), reviews.file('new'));
  });
  expect(reviews.links()).toEqual({});
  const fourth = reviews.tree();
  const linked = await reviews.turn(() => {
    reviews.remove('a.txt');
    symlinkSync('../outside', reviews.file('a.txt'));
    symlinkSync('run.sh', reviews.file('run'));
  });
  expect(linked!.files.map(({ path }) => path)).toEqual(['a.txt', 'run']);
  const relinked = await reviews.turn(() => {
    reviews.remove('run');
    reviews.write('run/one', '1\n');
    // Removed first, because an ordinary write would follow the link to `../outside`.
    reviews.remove('a.txt');
    reviews.write('a.txt', text);
  });
  await reviews.restore(relinked!);
  expect(reviews.links()).toEqual({ 'a.txt': '../outside', run: 'run.sh' });
  await reviews.restore(linked!);
  expect([reviews.tree(), reviews.links()]).toEqual([fourth, {}]);
  const changed = text
    .replace('line 1\r', 'LINE 1\r')
    .replace('line 5\r', 'LINE 5\r')
    .replace('line 15\r', 'line 15\r\nmore\r');
  const turn3 = await reviews.turn(() => reviews.write('a.txt', changed.replace('line 25\r\n', '')));
  expect(turn2!.files.map(({ path }) => path)).toEqual(['gone.bin', 'new/name.ts', 'old.ts', 'run.sh']);
  expect(turn3!.files[0]!.hunks.map(({ id }) => id)).toEqual(['a.txt:hunk:0', 'a.txt:hunk:1', 'a.txt:hunk:2']);

  await reviews.reject(turn3!, 'a.txt', 'a.txt:hunk:0');
  // Each reject adds a revision, 1 to 2 to 3, and `reject` looks up the current one itself, so the
  // old `turn3` can be passed again.
  await reviews.reject(turn3!, 'a.txt', 'a.txt:hunk:2');
  expect(reviews.tree()['a.txt']).toBe(
    Buffer.from(text.replace('line 1\r', 'LINE 1\r').replace('line 15\r', 'line 15\r\nmore\r')).toString('latin1'),
  );
  const page = await reviews.call('reviewFile', { ...reviews.named(turn3!), path: 'a.txt' });
  expect(page).toMatchObject({
    id: turn3!.id,
    revision: 3,
    proposed: changed.replace('line 25\r\n', ''),
    cursor: null,
  });

  await reviews.restore(turn3!);
  expect(reviews.tree()).toEqual(fourth);
  await reviews.restore(turned!);
  expect(reviews.tree()).toEqual(third);
  await reviews.restore(turn2!);
  expect(reviews.tree()).toEqual(second);
  await reviews.restore(turn1!);
  expect(reviews.tree()).toEqual(first);
  // Restoring marks the groups and doesn't delete them.
  expect(reviews.groups().map(({ status }) => status)).toEqual(Array(6).fill('restored'));
  expect(reviews.journals()).toEqual([]);
  // Restoring `turn2` took this file away, yet its text can still be read from the history.
  const [undone] = await reviews.history.list(reviews.file('new/name.ts'));
  expect(await reviews.history.read(reviews.file('new/name.ts'), undone!.id)).toBe('old\n');
});

test('a turn that changes a file which no review can name says so, beside what it can', async () => {
  const reviews = new TestReviews({ 'a.txt': 'one\n', 'why?.txt': 'old\n' });
  await reviews.begin('task');
  const name = (file: string) => () => reviews.write(file, 'new\n');
  expect(await reviews.turn(name('b.txt'))).not.toHaveProperty('reasonCode');
  const reasonCode = 'workspace_path_invalid';
  expect(await reviews.turn(name('why?.txt'))).toMatchObject({ status: 'unavailable', reasonCode });
  const both = (): void => ['a.txt', 'a:b.txt'].forEach((file) => name(file)());
  // One file that can be named keeps the turn pending, and the reason code tells of the other.
  expect(await reviews.turn(both)).toMatchObject({ status: 'pending', reasonCode, files: [{ path: 'a.txt' }] });
  // A turn that changes nothing leaves no group.
  expect(await reviews.turn(() => undefined)).toBeUndefined();
});
