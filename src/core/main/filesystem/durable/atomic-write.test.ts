/*
 * Runs the atomic write against real temporary folders and judges it by what is left on disk:
 * content, permissions, links and directory entries. The cases that need no pause during the write
 * run for both the asynchronous and the synchronous form. The others use the asynchronous one,
 * since they feed content in pieces, await a check or look at the sweep of old temporaries.
 */
import {
  chmodSync,
  chownSync,
  existsSync,
  lstatSync,
  mkdirSync,
  readFileSync,
  readdirSync,
  renameSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';

import { describe, expect, it } from 'vitest';

import { temporaryFolder } from '../testing/temporary-folder.ts';
import { type AtomicWriteOptions, atomicWriteTextFile, atomicWriteTextFileSync } from './atomic-write.ts';

/**
 * Without verifyPublish, which the synchronous form doesn't take, one signature fits both.
 */
type Write = (file: string, text: string, options?: Omit<AtomicWriteOptions, 'verifyPublish'>) => Promise<void>;

/**
 * The async wrapper turns a synchronous throw into a rejection, so the same expectations serve
 * both forms.
 */
const forms: [string, Write][] = [
  ['later', atomicWriteTextFile],
  ['now', async (file, text, options) => atomicWriteTextFileSync(file, text, options)],
];

describe.each(forms)('an atomic write %s', (_form, write) => {
  it('replaces what a link leads to and keeps the link and the permissions', async () => {
    const folder = temporaryFolder();
    const file = path.join(folder, 'real.txt');
    const link = path.join(folder, 'link.txt');
    writeFileSync(file, 'old');
    chmodSync(file, 0o640);
    symlinkSync('real.txt', link);
    await write(link, 'new');
    expect(readFileSync(file, 'utf8')).toBe('new');
    expect(lstatSync(link).isSymbolicLink()).toBe(true);
    expect(statSync(file).mode & 0o777).toBe(0o640);
    // An explicit mode wins over the one found on the replaced file: 0o640 was kept above, and now
    // becomes 0o600.
    await write(file, 'private', { mode: 0o600 });
    expect(statSync(file).mode & 0o777).toBe(0o600);
  });

  // Giving a file to a foreign user takes root. Where getuid doesn't exist, as on Windows, the
  // comparison is false and the case is skipped.
  it.runIf(process.getuid?.() === 0)('leaves a file with its owner and group', async () => {
    const file = path.join(temporaryFolder(), 'file');
    writeFileSync(file, 'old');
    chownSync(file, 1234, 5678);
    await write(file, 'new');
    expect([statSync(file).uid, statSync(file).gid]).toEqual([1234, 5678]);
  });

  it('refuses link loops, a missing directory, a refused path and a failed check, and leaves nothing behind', async () => {
    const folder = temporaryFolder();
    // The two links lead to each other, so resolving either one never arrives at a file.
    symlinkSync('b', path.join(folder, 'a'));
    symlinkSync('a', path.join(folder, 'b'));
    writeFileSync(path.join(folder, 'kept'), 'old');
    await expect(write(path.join(folder, 'a'), 'x')).rejects.toMatchObject({ code: 'ELOOP' });
    await expect(write(path.join(folder, 'missing', 'x'), 'x')).rejects.toMatchObject({ code: 'ENOENT' });
    const refuse = (): never => {
      throw new Error('refused');
    };
    // This refusal comes while the target is still being resolved, before a temporary exists; the
    // beforePublish one below comes when the temporary is fully written and has to be removed
    // again.
    await expect(write(path.join(folder, 'kept'), 'x', { authorize: refuse })).rejects.toThrow('refused');
    await expect(write(path.join(folder, 'kept'), 'x', { beforePublish: refuse })).rejects.toThrow('refused');
    await expect(write(path.join(folder, 'kept'), 'x', { noClobber: true })).rejects.toMatchObject({ code: 'EEXIST' });
    expect(readFileSync(path.join(folder, 'kept'), 'utf8')).toBe('old');
    // A forgotten temporary would show up here as a fourth name.
    expect(readdirSync(folder).toSorted()).toEqual(['a', 'b', 'kept']);
    await write(path.join(folder, 'fresh'), 'x', { noClobber: true });
    expect(readFileSync(path.join(folder, 'fresh'), 'utf8')).toBe('x');
  });
});

/** Content whose making changes the world between the creation of the temporary and the publication. */
async function* contentDuring(change: () => void): AsyncGenerator<Uint8Array> {
  // By the time the first piece is asked for, the target is resolved, its directory's status taken
  // and the temporary open. The change therefore falls between those first looks and their
  // repetition before publication.
  yield Buffer.from('ne');
  change();
  yield Buffer.from('w');
}

it.each<[string, (folder: string) => void]>([
  [
    'a link at the target',
    (folder) => {
      // The path now resolves to the victim instead of the file first found, so the second
      // resolution differs from the first.
      renameSync(path.join(folder, 'at', 'file'), path.join(folder, 'victim'));
      symlinkSync('../victim', path.join(folder, 'at', 'file'));
    },
  ],
  [
    'another directory at its place',
    (folder) => {
      // Here the path resolves to the same name as before; only the comparison of the directory's
      // identity can tell the difference.
      renameSync(path.join(folder, 'at'), path.join(folder, 'away'));
      mkdirSync(path.join(folder, 'at'));
      writeFileSync(path.join(folder, 'at', 'file'), 'old');
    },
  ],
])('refuses to publish over %s that appeared meanwhile', async (_what, swap) => {
  const folder = temporaryFolder();
  const file = path.join(folder, 'at', 'file');
  mkdirSync(path.dirname(file));
  writeFileSync(file, 'old');
  await expect(
    atomicWriteTextFile(
      file,
      contentDuring(() => swap(folder)),
    ),
  ).rejects.toMatchObject({ code: 'ESTALE' });
  // Read through the link this is the victim, otherwise the newly made file. Both hold the old
  // text, so a write that slipped through would show.
  expect(readFileSync(file, 'utf8')).toBe('old');
});

it('writes pieces in order and awaits the last check', async () => {
  const file = path.join(temporaryFolder(), 'large');
  // Three million bytes in all. Each piece is filled with its index modulo 256, so neighbours
  // differ and a swap of two would be noticed.
  const pieces = Array.from({ length: 300 }, (_none, index) => Buffer.alloc(10_000, index));
  const steps: string[] = [];
  await atomicWriteTextFile(file, pieces, {
    verifyPublish: async () => void steps.push('verify'),
    // If the file already existed at this moment, the check would have run after the rename and
    // recorded "late".
    beforePublish: () => steps.push(existsSync(file) ? 'late' : 'before'),
  });
  expect(readFileSync(file).equals(Buffer.concat(pieces))).toBe(true);
  expect(steps).toEqual(['verify', 'before']);
});

it('sweeps old temporaries of dead writers once, and spares young ones and those of the living', async () => {
  const folder = temporaryFolder();
  const id = '01234567-89ab-cdef-0123-456789abcdef';
  // The number in the name is the writer's process id. Linux ids end at 4194304, so this one can't
  // be running there, while the parent process used below surely is.
  const deadOld = `.vorn-write-99999999-${id}.tmp`;
  const deadYoung = `.vorn-write-99999998-${id}.tmp`;
  const livingOld = `.vorn-write-${process.ppid}-${id}.tmp`;
  for (const name of [deadOld, deadYoung, livingOld]) writeFileSync(path.join(folder, name), '');
  // In seconds, as utimesSync expects, not the milliseconds of Date.now.
  const hourAgo = Date.now() / 1000 - 3600;
  for (const name of [deadOld, livingOld]) utimesSync(path.join(folder, name), hourAgo, hourAgo);
  await atomicWriteTextFile(path.join(folder, 'file'), 'x');
  // Only the temporary that is both old and without a living writer goes; one of the two
  // conditions alone isn't enough.
  expect(readdirSync(folder).toSorted()).toEqual([deadYoung, livingOld, 'file'].toSorted());
});
