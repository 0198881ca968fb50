/*
 * Checks which changes on disk reach a server and how they are gathered into messages. A test
 * clock stands in for real time, so a message goes out when a test lets the quiet period pass.
 * Messages are kept as short texts of the protocol's number and the path relative to the root,
 * such as "2 sub/b.py" for an update.
 */
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, test } from 'vitest';
import { createTestClock } from '#core/shared/lifecycle/testing/clock.ts';
import type { FileEvent } from '../../filesystem/watch/known-tree.ts';
import { FLOOD_OF_CHANGES, WATCHED_FILES_QUIET_MS } from '../limits.ts';
import { WatchedFiles } from './watched-files.ts';

const ROOT = path.resolve('/project');

function watching(...globPatterns: readonly unknown[]) {
  const clock = createTestClock();
  const told: string[][] = [];
  let floods = 0;
  const files = new WatchedFiles({
    rootPath: ROOT,
    clock,
    tell(changes) {
      told.push(changes.map((change) => `${change.type} ${path.relative(ROOT, change.path).replaceAll('\\', '/')}`));
      // True means that the server has been told, after which the noted changes are forgotten.
      return true;
    },
    flooded: () => (floods += 1),
  });
  // The id is fixed, so a second call would replace the first registration, and unregistering "a"
  // removes it.
  const register = (): void =>
    files.register(
      'a',
      globPatterns.map((globPattern) => ({ globPattern })),
    );
  const note = (type: FileEvent['type'], ...names: string[]): void =>
    files.note(names.map((name) => ({ path: path.join(ROOT, name), type })));
  const pause = (): Promise<void> => clock.advance(WATCHED_FILES_QUIET_MS);
  return { files, told, register, note, pause, floods: () => floods };
}

test.each<[unknown, readonly string[]]>([
  ['**', ['a.py', 'sub/b.py', 'sub/c.txt', '../other/d.py']],
  ['**/*.py', ['a.py', 'sub/b.py', '../other/d.py']],
  ['sub/*.{py,txt}', ['sub/b.py', 'sub/c.txt']],
  [`${ROOT.replaceAll('\\', '/')}/sub/**`, ['sub/b.py', 'sub/c.txt']],
  [{ baseUri: pathToFileURL(path.join(ROOT, 'sub')).href, pattern: '*.py' }, ['sub/b.py']],
  [{ baseUri: { uri: pathToFileURL(path.join(ROOT, '../other')).href, name: '' }, pattern: '**' }, ['../other/d.py']],
])('a server hears of what %j matches', async (pattern, expected) => {
  const { register, note, pause, told } = watching(pattern);
  register();
  // The file below ".git" would match some of the patterns, but it is dropped when noted and so
  // appears in no expectation.
  note('update', 'a.py', 'sub/b.py', 'sub/c.txt', '../other/d.py', '.git/a.py');
  await pause();
  expect(told).toEqual([expected.map((name) => `2 ${name}`)]);
});

test('many changes are one message, of each file what became of it, also of those before the server registered', async () => {
  const { register, note, pause, told, files, floods } = watching('**');
  note('create', 'new', 'gone');
  note('delete', 'replaced');
  // Nobody is registered yet, so nothing is told and the three changes are kept for later.
  await pause();
  note('update', 'new');
  note('delete', 'gone');
  note('create', 'replaced');
  // Registering sends what was kept, folded per file: created then updated stays 1, created then
  // deleted is 3, deleted then created is 2.
  register();
  await pause();
  expect(told).toEqual([['1 new', '3 gone', '2 replaced']]);
  expect(floods()).toBe(0);
  // One change more than the limit. The flood is reported and still told as the second message.
  note('update', ...Array.from({ length: FLOOD_OF_CHANGES + 1 }, (_, index) => `${index}`));
  await pause();
  expect(floods()).toBe(1);
  files.unregister('a');
  note('update', 'new');
  await pause();
  // Still two messages: the update after unregistering matched no watcher.
  expect(told).toHaveLength(2);
});
