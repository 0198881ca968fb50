/*
 * Checks how agents' tools read a project: names in a text, the walk through directories, single
 * documents, and the guard and limits on an answer. Tests that need files use real temporary
 * folders and real links, and no language server takes part. Each of them builds its own project
 * and captures its root, so none depends on another's files. The signal and the check for a
 * current call are shared, because neither ever changes.
 */
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { IDE_TOOL_LIMITS } from '#contracts/shared/ai-tasks/ide/tools.ts';
import { temporaryFolder } from '../../../filesystem/testing/temporary-folder.ts';
import { captureIdeToolRoot } from '../tool-root.ts';
import { ideIdentifierAt, mentionsIdentifier } from './identifiers.ts';
import { ideProjectFiles, ideRootSource, ideToolDocument } from './project-source.ts';
import { boundIdeToolData, guardIdeToolResultRoots } from './result-bounds.ts';
import { ideReferenceDocuments, ideWorkspaceSymbolDocuments } from './warm-up.ts';

// Positions count UTF-16 units. In `one two` unit 3 is the space, so the lookup steps back to the
// `e`; in `one  two` unit 4 has a space before it too, hence null. Character 9 is cut to the
// length of `two`. Each letter of `𝒙𝒚` takes two units, so 3 is the second half of `𝒚`, and the
// name is still found whole.
test.each([
  ['one two', 0, 1, 'one'],
  ['one two', 0, 3, 'one'],
  ['one  two', 0, 4, null],
  ['one\r\ntwo', 1, 9, 'two'],
  ['1one', 0, 1, null],
  ['имя = 1', 0, 2, 'имя'],
  ['𝒙𝒚 = 1', 0, 3, '𝒙𝒚'],
  ['one', 1, 0, null],
])('the name in %j at %i:%i is %j', (text, line, character, expected) =>
  expect(ideIdentifierAt(text, { line, character })).toBe(expected),
);

test('a name is mentioned only where it stands alone', () => {
  // In `ab b` the hit at 1 is inside a longer name, so the search has to go on to the one at 3.
  expect(['a+b', 'ab b', 'ab', 'ba'].map((text) => mentionsIdentifier(text, 'b'))).toEqual([true, true, false, false]);
});

/**
 * Takes bytes as well as text, for files that are not valid UTF-8. Parent directories are made
 * first, so a name like `b/c.ts` can be written.
 */
async function project(files: Readonly<Record<string, string | Uint8Array>>) {
  const folder = temporaryFolder();
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(path.dirname(path.join(folder, name)), { recursive: true });
    writeFileSync(path.join(folder, name), content);
  }
  return await captureIdeToolRoot(folder);
}
const { signal } = new AbortController();
const current = () => true;

test('a walk sees the sources of the project alone', async () => {
  const root = await project({
    'b/c.ts': 'use(x)',
    'a.ts': 'x',
    '.git/d.ts': 'x',
    'node_modules/e.ts': 'x',
    'f.py': 'x',
  });
  // Leads to a directory of the same project: if the walk followed it, `c.ts` would be listed
  // twice and the count below would be 4.
  symlinkSync(path.join(root.path, 'b'), path.join(root.path, 'linked'));
  const source = ideRootSource(root);
  const files = await Array.fromAsync(ideProjectFiles(source, signal, current, { code: 'x', label: 'X' }));
  expect(files.map(({ relative }) => relative)).toEqual(expect.arrayContaining(['a.ts', 'f.py', 'b/c.ts']));
  // Within a directory the order is the file system's, so only the last place is certain: `b`
  // waits in the queue until the root has been read.
  expect([files.length, files.at(-1)!.relative]).toEqual([3, 'b/c.ts']);
  const target = await ideToolDocument(root, 'a.ts');
  const found = await ideReferenceDocuments(source, target, 'x', signal, current);
  // `a.ts` and `f.py` hold an `x` too, but the one is the target itself and the other is in
  // another language.
  expect(found.map(({ filePath }) => path.basename(filePath))).toEqual(['c.ts']);
  // Three sources in two languages give two documents.
  expect(await ideWorkspaceSymbolDocuments(root, signal, current)).toHaveLength(2);
  await expect(ideReferenceDocuments(source, target, 'x', signal, () => false)).rejects.toThrow('superseded');
});

test('a tool reads bounded texts inside the project', async () => {
  // The byte 0xff cannot occur in UTF-8, so the first file is refused whatever its name. The byte
  // order mark is valid, and decoding drops it.
  const root = await project({ 'binary.ts': new Uint8Array([0xff, 0xfe]), 'a.ts': 'a', 'marked.ts': '\uFEFFa' });
  symlinkSync('/etc/hosts', path.join(root.path, 'link.ts'));
  expect((await ideToolDocument(root, 'marked.ts')).text).toBe('a');
  expect((await ideRootSource(root).document('marked.ts'))?.text).toBe('a');
  await expect(ideToolDocument(root, 'binary.ts')).rejects.toThrow('not a bounded UTF-8 document');
  await expect(ideToolDocument(root, 'link.ts')).rejects.toThrow('link');
  await expect(ideToolDocument(root, '../a.ts')).rejects.toThrow('leaves the project');
  // Here a missing file is an error, while `document` of a source answers null for it.
  await expect(ideToolDocument(root, 'gone.ts')).rejects.toThrow('ENOENT');
});

test('no answer names a place outside the project', async () => {
  const root = await project({ 'sub/a.ts': 'a' });
  symlinkSync('/etc', path.join(root.path, 'out'));
  // Wraps the value in a list and an object, so the guard has to find places at any depth.
  const guard = (value: object) => guardIdeToolResultRoots([{ deep: value }], root);
  // `sub/new.ts` does not exist, and passes because its parent lies in the project.
  await guard({ path: 'sub/new.ts', uri: `file://${root.path}/sub/a.ts` });
  await expect(guard({ uri: 'https://example.org' })).rejects.toThrow('non-project location');
  await expect(guard({ path: '../a.ts' })).rejects.toThrow('leaves the project');
  // The path as written stays inside, but `out` leads to `/etc`.
  await expect(guard({ path: 'out/new.ts' })).rejects.toThrow();
});

test('an answer is cut from its inner lists on, and never inside a character', () => {
  const lists = [
    [1, 2, 3],
    [4, 5, 6],
  ];
  // Of four items the outer list takes two and the first inner list the other two, so its 3 is cut
  // and the second inner list is left empty.
  expect(boundIdeToolData(lists, 4)).toEqual({ data: [[1, 2], []], truncated: true });
  const text = 'a'.repeat(IDE_TOOL_LIMITS.textBytes - 1);
  // One byte is left and `é` needs two, so the whole letter goes.
  expect(boundIdeToolData({ text: `${text}é` }, 1)).toEqual({ data: { text }, truncated: true });
  expect(boundIdeToolData({ text }, 1).truncated).toBe(false);
  expect(() => boundIdeToolData({ call: () => 1 }, 1)).toThrow('structured data budget');
});
