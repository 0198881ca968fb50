/*
 * Runs the file effects on a real temporary folder, with only the system's trash replaced by a
 * mock. Before each test the project folder, the access policy with that folder as its workspace
 * root, and the effects are made anew. The tests act as `window`, or as a copy of it that is gone,
 * and then look at the disk itself through `contentOf` or a listing. `revisionOf` supplies the
 * revisions on which conditioned writes and changes depend.
 */
import {
  existsSync,
  lstatSync,
  mkdirSync,
  readFileSync,
  readdirSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';

import { beforeEach, describe, expect, it, vi } from 'vitest';

import type { FileResourceMutation } from '#contracts/shared/channels/file-arguments.ts';
import type { FileEncoding } from '#contracts/shared/files/encodings.ts';
import { t } from '#contracts/shared/i18n/translation.ts';

import { FileAccess } from '../access/file-access.ts';
import { tellingPath } from '../displayable-error.ts';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import type { PathFileActor } from './actor.ts';
import { createBulkFileEffects } from './bulk-file-effects.ts';
import { copyPath } from './copy-path.ts';
import { createPathFileEffects, type PathFileEffects } from './path-file-effects.ts';
import { mutateFileResource } from './resource-mutation.ts';

let folder: string;
let access: FileAccess;
let effects: PathFileEffects;
/**
 * Records its calls and moves nothing, so a trashed entry stays on disk here.
 */
const trash = vi.fn(async () => {});
/**
 * Never aborted, never out of date and without a `pluginId`, so the policy meets the window
 * itself.
 */
const window: PathFileActor = { signal: new AbortController().signal, assertCurrent: () => {} };

const at = (...names: string[]): string => path.join(folder, ...names);
/**
 * Null tells a missing file from an empty one.
 */
const contentOf = (name: string): string | null => (existsSync(at(name)) ? readFileSync(at(name), 'utf8') : null);
const revisionOf = async (name: string): Promise<string | null> =>
  (await effects.readTextSnapshot(window, at(name)))?.form.revision ?? null;

beforeEach(() => {
  // The data and temp paths lie beside the project, not in it, so a listing of `folder` shows only
  // what a test has made there.
  const top = temporaryFolder();
  folder = path.join(top, 'project');
  mkdirSync(folder);
  access = new FileAccess({ userData: path.join(top, 'data'), tempDir: path.join(top, 'temp') });
  access.setWorkspaceRoots([folder]);
  effects = createPathFileEffects({ access, trash });
});

it('leaves a write-protected file alone', async () => {
  // Replacing a file by a rename needs rights on its folder alone, so this mode wouldn't stop such
  // a write; the refusal has to come from a check of the file.
  writeFileSync(at('a'), 'one', { mode: 0o444 });
  await expect(effects.writeText(window, at('a'), 'two')).rejects.toMatchObject({ code: 'EACCES' });
  const binary = createBulkFileEffects(access).writeBinary(window, at('a'), 'dHdv');
  await expect(binary).rejects.toMatchObject({ code: 'EACCES' });
  expect(contentOf('a')).toBe('one');
});

it('saves only over the content that was read', async () => {
  writeFileSync(at('a'), 'one\n');
  const expectedRevision = (await revisionOf('a')) ?? '';
  const first = await effects.writeText(window, at('a'), 'two\n', { expectedRevision, eol: 'crlf' });
  expect(contentOf('a')).toBe('two\r\n');
  // The revision returned belongs to the file as stored, with its "\r\n", so a caller can go on
  // writing without reading again.
  expect(first.contentRevision).toBe(await revisionOf('a'));
  const stale = effects.writeText(window, at('a'), 'three', { expectedRevision });
  await expect(stale).rejects.toMatchObject({ code: 'ESTALE' });
  // An expected revision is no leave to create: a missing file counts as changed.
  const missing = effects.writeText(window, at('b'), 'three', { expectedRevision });
  await expect(missing).rejects.toMatchObject({ code: 'ESTALE' });
  // Both writes start from the same revision, so one must lose. Which one is open, hence the
  // sorted states.
  const together = await Promise.allSettled(
    ['x', 'y'].map((text) => effects.writeText(window, at('a'), text, { expectedRevision: first.contentRevision })),
  );
  expect(together.map(({ status }) => status).toSorted()).toEqual(['fulfilled', 'rejected']);
  // Neither the finished nor the refused writes may leave a temporary file behind.
  expect(readdirSync(folder)).toEqual(['a']);
});

it.runIf(process.platform === 'linux')('gives a file whose name is no text a name that is one', async () => {
  // Given as bytes because they aren't valid UTF-8. `readdirSync` shows them with replacement
  // characters, and that string, encoded again, names no file.
  const name = Buffer.from([0xef, 0xf0, 0xe8, 0x2e, 0x74, 0x78, 0x74]);
  writeFileSync(Buffer.concat([Buffer.from(`${folder}/`), name]), 'x');
  const [shown = ''] = readdirSync(folder);
  // The shown name must not pass for a missing file, which `stat` would answer with null.
  const stat = tellingPath(createBulkFileEffects(access).stat(window, at(shown)), at(shown));
  await expect(stat).rejects.toThrow(t('ipcErrors.fileNameUndecoded', { path: at(shown) }));
  await effects.rename(window, at(shown), at('при.txt'));
  expect(readdirSync(folder)).toEqual(['при.txt']);
});

it('creates, moves, copies and removes entries without replacing any', async () => {
  await effects.createFile(window, at('a'));
  await expect(effects.createFile(window, at('a'))).rejects.toMatchObject({ code: 'EEXIST' });
  // `kept` is missing too and is made on the way, as `ignoreExisting` makes parents.
  await effects.createDir(window, at('kept', 'private'), { ignoreExisting: true, secret: true });
  expect(statSync(at('kept', 'private')).mode & 0o777).toBe(0o700);
  writeFileSync(at('b'), 'b');
  await expect(effects.rename(window, at('b'), at('a'))).rejects.toMatchObject({ code: 'EEXIST' });
  await effects.rename(window, at('b'), at('kept', 'b'));
  // The link's target is relative, so the copied link points to the copied `b`.
  symlinkSync('b', at('kept', 'link'));
  await copyPath(access, window, at('kept'), at('copy'));
  expect(contentOf('copy/b')).toBe('b');
  expect(lstatSync(at('copy', 'link')).isSymbolicLink()).toBe(true);
  await expect(copyPath(access, window, at('kept', 'b'), at('a'))).rejects.toMatchObject({ code: 'EEXIST' });
  await expect(copyPath(access, window, at('kept'), at('kept', 'in'))).rejects.toMatchObject({ code: 'EINVAL' });
  await effects.deleteFile(window, at('copy', 'link'));
  // The second removal finds nothing and must still succeed.
  await effects.deleteFile(window, at('copy', 'link'));
  // `b` is still there: removing the link spared its target.
  expect(readdirSync(at('copy')).toSorted()).toEqual(['b', 'private']);
  await effects.trash(window, at('kept', 'link'));
  expect(trash).toHaveBeenCalledWith(at('kept', 'link'));
});

it('touches nothing for a caller that is gone, or outside its places', async () => {
  // The signal's reason is the very error that the effect rejects with.
  const gone: PathFileActor = { ...window, signal: AbortSignal.abort(new Error('window closed')) };
  await expect(effects.createFile(gone, at('a'))).rejects.toThrow('window closed');
  await expect(effects.writeText(window, path.join(folder, '..', 'a'), '')).rejects.toMatchObject({ code: 'EACCES' });
  expect(readdirSync(folder)).toEqual([]);
});

it('answers null for a missing file or a folder where a text may be missing', async () => {
  expect(await effects.readTextIfExists(window, at('missing'))).toBeNull();
  expect(await effects.readTextSnapshot(window, folder)).toBeNull();
  await expect(effects.readText(window, at('missing'))).rejects.toMatchObject({ code: 'ENOENT' });
});

it('guesses the encoding only of a text that must be there', async () => {
  writeFileSync(at('wide'), '\ufeffhi', 'utf16le');
  expect(await effects.readText(window, at('wide'))).toBe('hi');
  // The byte order mark is two bytes in UTF-16, neither valid in UTF-8, so each becomes a
  // replacement character; the zero half of each letter stays as `\0`.
  expect(await effects.readTextIfExists(window, at('wide'))).toBe('\ufffd\ufffdh\0i\0');
  await expect(effects.readText(window, folder)).rejects.toMatchObject({ code: 'EISDIR' });
});

describe('a conditioned change of a file', () => {
  // The last string is the outcome: the error code, if any, then each file as name=content.
  // `ESTALE a=a b=b` means refused with nothing changed.
  type Case = [string, Partial<FileResourceMutation<FileEncoding>> & { expected?: string; target?: string }, string];

  /** `expected` and `target` name the files whose present revision is expected. */
  it.each<Case>([
    ['creates a new file', { kind: 'create', path: 'new', content: 'n' }, 'a=a b=b new=n'],
    ['creates none over an unexpected one', { kind: 'create', path: 'a', content: 'n' }, 'EEXIST a=a b=b'],
    ['leaves one that may exist', { kind: 'create', path: 'a', ignoreIfExists: true }, 'a=a b=b'],
    [
      'replaces the expected one',
      { kind: 'create', path: 'a', expected: 'a', overwrite: true, content: 'n' },
      'a=n b=b',
    ],
    ['replaces no other', { kind: 'create', path: 'a', expected: 'b', overwrite: true }, 'ESTALE a=a b=b'],
    ['renames', { kind: 'rename', path: 'a', expected: 'a', newPath: 'new' }, 'b=b new=a'],
    ['renames no changed file', { kind: 'rename', path: 'a', expected: 'b', newPath: 'new' }, 'ESTALE a=a b=b'],
    ['renames over none', { kind: 'rename', path: 'a', expected: 'a', newPath: 'b' }, 'EEXIST a=a b=b'],
    [
      'renames over the expected',
      { kind: 'rename', path: 'a', expected: 'a', newPath: 'b', target: 'b', overwrite: true },
      'b=a',
    ],
    ['deletes', { kind: 'delete', path: 'a', expected: 'a' }, 'b=b'],
    ['deletes no changed file', { kind: 'delete', path: 'a', expected: 'b' }, 'ESTALE a=a b=b'],
    ['deletes nothing', { kind: 'delete', path: 'new', ignoreIfNotExists: true }, 'a=a b=b'],
    ['comes too late', { kind: 'delete', path: 'a', expected: 'a', publishBefore: 1 }, 'ETIMEDOUT a=a b=b'],
  ])('%s', async (_what, { expected, target, path: name = '', newPath, ...change }, outcome) => {
    // Each file holds its own name, so `new=a` shows that `a` was moved and not written afresh.
    for (const each of ['a', 'b']) writeFileSync(at(each), each);
    // Names become paths only here, as `folder` doesn't exist yet when the table is built. A case
    // without `expected` passes null, which stands for no file.
    const mutation = {
      ...change,
      path: at(name),
      expectedRevision: expected === undefined ? null : await revisionOf(expected),
      ...(newPath === undefined
        ? {}
        : { newPath: at(newPath), expectedTargetRevision: target === undefined ? null : await revisionOf(target) }),
    } as FileResourceMutation<FileEncoding>;
    // A failure is kept as a value, so that the files are compared after refused changes too.
    const code = await mutateFileResource(effects, access, window, mutation).then(
      () => [],
      (error: NodeJS.ErrnoException) => [error.code],
    );
    const files = readdirSync(folder).map((each) => `${each}=${contentOf(each)}`);
    expect([...code, ...files].join(' ')).toBe(outcome);
  });
});

it('makes the folders that a new or moved file is to stand in', async () => {
  const common = { expectedRevision: null } as const;
  await mutateFileResource(effects, access, window, { kind: 'create', path: at('a/b/new'), content: 'n', ...common });
  // Moves a whole folder, with `c` still missing.
  await effects.rename(window, at('a/b'), at('c/d'));
  const expectedRevision = await revisionOf('c/d/new');
  const moved = { kind: 'rename', path: at('c/d/new'), newPath: at('e/f/new') } as const;
  await mutateFileResource(effects, access, window, { ...moved, expectedRevision, expectedTargetRevision: null });
  expect(contentOf('e/f/new')).toBe('n');
  // The parent is missing as well, so the refusal has to come before that folder is made.
  const outside = path.join(folder, '../outside/new');
  await expect(effects.rename(window, at('e/f/new'), outside)).rejects.toMatchObject({ code: 'EACCES' });
});

it('lists, reads and writes many and binary files', async () => {
  const bulk = createBulkFileEffects(access);
  mkdirSync(at('sub'));
  mkdirSync(at('.hidden'));
  // One name each for the letter case of an ending, a subfolder, another ending and a hidden
  // folder.
  for (const name of ['one.TXT', 'sub/two.txt', 'sub/three.md', '.hidden/four.txt']) writeFileSync(at(name), name);
  symlinkSync('one.TXT', at('link.txt'));
  const listed = await bulk.statDir(window, folder, ['.txt']);
  expect(listed.map((file) => path.relative(folder, file.path)).toSorted()).toEqual(['one.TXT', 'sub/two.txt']);
  // One byte over what a single file of a batch may have.
  writeFileSync(at('large'), Buffer.alloc(4 * 1024 * 1024 + 1));
  expect(await bulk.readFiles(window, [at('one.TXT'), at('large'), at('missing')])).toEqual([
    { path: at('one.TXT'), content: 'one.TXT' },
    { path: at('large'), error: 'too-large' },
    { path: at('missing'), error: 'ENOENT' },
  ]);
  // 700,001 leaves 2 when divided by three, so the text ends in padding, and its 933,336
  // characters take eight pieces of up to 131,072 to decode. The pattern repeats every 253 bytes,
  // out of step with the pieces, so a swapped piece would show.
  const bytes = Buffer.from(Array.from({ length: 700_001 }, (_none, index) => index % 253));
  await bulk.writeBinary(window, at('image'), bytes.toString('base64'));
  expect(readFileSync(at('image')).equals(bytes)).toBe(true);
  expect(await bulk.readBinary(window, at('image'))).toBe(bytes.toString('base64'));
  expect(await bulk.stat(window, at('image'))).toMatchObject({ size: bytes.length, directory: false });
  expect(await bulk.stat(window, at('missing'))).toBeNull();
});
