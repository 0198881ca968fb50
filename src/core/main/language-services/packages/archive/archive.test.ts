/*
 * Checks unpacking and hashing against archives built in memory. The first group runs the same
 * cases on the host's loop and in a real worker, so both ways must give the same files and error
 * codes. Tables of bad archives then pair each refusal with its message and check that next to
 * nothing was written. The last table replaces the worker with an event emitter to fix the order
 * in which a task is sent, cancelled and ended.
 */
import { EventEmitter } from 'node:events';
import { mkdirSync, readdirSync, readFileSync, readlinkSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { temporaryFolder } from '../../../filesystem/testing/temporary-folder.ts';
import { zipFixture } from '../../../platform/zip/testing.ts';
import { tarFixture, type TarFixtureEntry } from '../testing.ts';
import type { ExtractionPolicy } from './rules.ts';
import { archiveWorkerAt, type CreateArchiveWorker, digestLspArtifact, extractLspArchive } from './tasks.ts';

/**
 * The script lies beside this test. A URL that named no file would give undefined here, and the
 * worker's runs would merely repeat those on the host's loop.
 */
const realWorker = archiveWorkerAt(new URL('lsp-package-archive-worker.worker.ts', import.meta.url))!;
const link = (name: string, linkname: string): TarFixtureEntry => ({ name, linkname, type: 'symlink' });
const hardLink = (name: string, linkname: string): TarFixtureEntry => ({ name, linkname, type: 'link' });
const file = (name: string, content = 'x') => ({ name, content });

/**
 * Unpacks into deep/out below a new folder, so an entry that climbs one or two levels lands where
 * outside can see it. The extraction is started but not awaited: the test awaits done, or expects
 * it to fail.
 */
function unpack(bytes: Buffer, policy: ExtractionPolicy, worker?: CreateArchiveWorker) {
  const folder = temporaryFolder();
  const out = join(folder, 'deep/out');
  mkdirSync(out, { recursive: true });
  writeFileSync(join(folder, 'archive'), bytes);
  const done = extractLspArchive(join(folder, 'archive'), out, policy, undefined, worker);
  // A function, so that the folders are listed after the extraction and not before it.
  const outside = () => [...readdirSync(folder), ...readdirSync(join(folder, 'deep'))].toSorted();
  return { out, done, outside };
}

describe.each([
  ['on the host’s loop', undefined],
  ['in the worker', realWorker],
])('%s', (_, worker) => {
  // The symbolic link comes before its target in the archive and can still be read afterwards,
  // because links are made after the files. The entry for the top folder itself strips to nothing
  // and is passed over.
  test('a tar archive loses its top folder, and keeps modes and reviewed links', async () => {
    const bytes = await tarFixture([
      { name: 'top/', type: 'directory' },
      link('top/bin/run', '../lib/run.js'),
      { ...file('top/lib/run.js', 'run'), mode: 0o4755 },
      hardLink('top/copy.js', 'top/lib/run.js'),
      file('top/empty', ''),
    ]);
    const { out, done } = unpack(
      bytes,
      { archive: 'tgz', stripComponents: 1, optionalSymlinkPaths: ['bin/run'] },
      worker,
    );
    await done;
    expect(['bin/run', 'copy.js', 'empty'].map((name) => readFileSync(join(out, name), 'utf8'))).toEqual([
      'run',
      'run',
      '',
    ]);
    expect(readlinkSync(join(out, 'bin/run'))).toBe('../lib/run.js');
    // The entry's 0o4755 is cut to 0o755 by the mask 0o777. Comparing under the wider 0o7777 shows
    // that the set-user-ID bit is gone.
    expect(statSync(join(out, 'lib/run.js')).mode & 0o7777).toBe(0o755);
  });

  test('a zip archive unpacks, and a refusal keeps its code', async () => {
    // The upper 16 bits of the attributes carry the Unix mode, here a regular file with 0o750. The
    // shift makes a negative 32-bit number, which the unsigned shift by 0 turns positive.
    const entries = [{ name: 'top/' }, { ...file('top/é/a', 'text'), attributes: (0o100750 << 16) >>> 0 }];
    const { out, done } = unpack(zipFixture(entries), { archive: 'zip', stripComponents: 1 }, worker);
    await done;
    expect([readFileSync(join(out, 'é/a'), 'utf8'), statSync(join(out, 'é/a')).mode & 0o777]).toEqual(['text', 0o750]);
    // The name is given as raw UTF-8 bytes and must come out with its letters intact.
    const unmarked = { ...file('', 'text'), unmarkedName: Buffer.from('größe/ю'), madeOn: 3 };
    const plain = unpack(zipFixture([unmarked]), { archive: 'zip' }, worker);
    await plain.done;
    expect(readFileSync(join(plain.out, 'größe/ю'), 'utf8')).toBe('text');
    const unsafe = unpack(zipFixture([file('../a')]), { archive: 'zip' }, worker);
    await expect(unsafe.done).rejects.toMatchObject({ code: 'VORN_LSP_ARCHIVE_UNSAFE' });
    expect(await digestLspArtifact(join(out, 'é/a'), undefined, worker)).toMatchObject({ bytes: 4 });
  });
});

// Each row holds a part of the expected message, the entries, and changes to the policy. In the
// size row, "12" is 2 bytes and its hard link counts 2 more, so 4 exceeds the limit of 3. In the
// row with "d/l/..", the step back follows a name that is itself a link, which is refused whatever
// the joined path says.
test.each<[string, TarFixtureEntry[], Partial<ExtractionPolicy>?]>([
  ['Unsafe archive entry: ../a', [file('../a')]],
  ['Unsafe archive entry: /a', [file('/a')]],
  ['Unsafe archive entry: b\\..\\..\\a', [file('b\\..\\..\\a')]],
  ['Unsafe archive entry: ./C:/a', [file('./C:/a')]],
  ['Duplicate archive entry: a', [file('a'), file('./a')]],
  ['Duplicate archive entry: l', [link('l', 'a'), file('l')]],
  ['TAR symbolic link is not admitted: other', [link('other', 'a')]],
  ['Unsafe TAR link target: /etc', [link('l', '/etc')]],
  ['TAR link escapes its destination: d/l', [link('d/l', '../..')]],
  ['TAR link escapes its destination: l', [link('d/l', '..'), link('l', 'd/l/..')]],
  ['TAR link escapes its destination: d/h', [hardLink('d/h', '../a')]],
  ['TAR link names no file of the archive: h', [link('l', 'a'), hardLink('h', 'l')]],
  ['TAR entries lie below a symbolic link', [link('d/l', '..'), file('d/l/through')]],
  ['TAR entries lie below a symbolic link', [link('d/l', '..'), link('d/l/up', '../..')]],
  ['Unsupported TAR entry: pipe', [{ name: 'pipe', type: 'fifo' }]],
  ['LSP archive has too many entries', [file('a'), file('b')], { maxEntries: 1 }],
  ['expands beyond the configured limit', [file('a', '12'), hardLink('b', 'a')], { maxUnpackedSize: 3 }],
  ['is also required: l', [file('a')], { requiredPaths: ['./l'] }],
])('a tar archive is refused: %s', async (message, entries, policy) => {
  // These paths are admitted so that the rows on links get past admission to the check they name.
  // The path "other" is left out, as its row expects that very refusal.
  const optionalSymlinkPaths = ['l', 'd/l', 'd/l/up'];
  const { out, done, outside } = unpack(await tarFixture(entries), { archive: 'tgz', optionalSymlinkPaths, ...policy });
  await expect(done).rejects.toThrow(message);
  expect(outside()).toEqual(['archive', 'deep', 'out']);
  // The directory d may remain: links below another link are refused only after their parent
  // directories were made.
  expect(readdirSync(out).filter((name) => name !== 'd')).toEqual([]);
});

// The bomb declares 10 bytes but holds 1 << 24, or 16,777,216, and "short" declares 2 but holds 1,
// so a size that is wrong either way is refused. In the duplicate row, "d/" and "./d" both come
// down to d.
test.each<[string, Parameters<typeof zipFixture>[0], Partial<ExtractionPolicy>?]>([
  ['Unsafe archive entry: /a', [file('/a')]],
  ['Duplicate archive entry: d', [{ name: 'd/' }, file('./d')]],
  ['ZIP symbolic links are not supported: l', [{ ...file('l', 'a'), attributes: (0o120777 << 16) >>> 0 }]],
  ['ZIP entry size mismatch: bomb', [{ name: 'bomb', content: Buffer.alloc(1 << 24), size: 10 }]],
  ['ZIP entry size mismatch: short', [{ ...file('short'), size: 2 }]],
  ['ZIP entry checksum mismatch: a', [{ ...file('a'), crc: 1 }]],
  ['LSP archive has too many entries', [file('a'), file('b')], { maxEntries: 1 }],
  ['expands beyond the configured limit', [file('a', '1234')], { maxUnpackedSize: 3 }],
])('a zip archive is refused: %s', async (message, entries, policy) => {
  const { out, done } = unpack(zipFixture(entries), { archive: 'zip', ...policy });
  await expect(done).rejects.toThrow(message);
  expect(readdirSync(out).filter((name) => name !== 'd')).toEqual([]);
});

test.each(['tgz', 'zip'] as const)('a %s archive that is cut short is invalid', async (archive) => {
  const entries = [file('a', 'text '.repeat(5000))];
  const whole = archive === 'zip' ? zipFixture(entries) : await tarFixture(entries);
  // Thirty bytes are more than the 8-byte trailer of gzip and the 22-byte end record of a zip
  // without a comment, so either format loses its end.
  const { done } = unpack(whole.subarray(0, -30), { archive });
  await expect(done).rejects.toMatchObject({ code: 'VORN_LSP_ARCHIVE_INVALID' });
});

// Each row says whether the task is cancelled first, and which event the worker then emits. In the
// last row the worker answers "stopped", yet the caller must be told of the cancellation.
test.each<[string, boolean, [string, unknown]]>([
  ['sent an invalid reply', false, ['message', { ok: true, digest: {} }]],
  ['exited (7)', false, ['exit', 7]],
  ['worker failed', false, ['error', new Error('out of memory')]],
  ['"extract" was cancelled', true, ['message', { ok: false, error: { message: 'stopped' } }]],
])('a worker is ended before its failure is told: %s', async (message, cancels, [event, value]) => {
  const steps: unknown[] = [];
  const worker = Object.assign(new EventEmitter(), {
    postMessage: (task: unknown) => void steps.push((task as { kind: string }).kind),
    // Emitting exit lets the wait for the worker's end finish, as a real worker would.
    terminate: async () => [steps.push('terminate'), worker.emit('exit', 1)],
  });
  const cancellation = new AbortController();
  // Up to its first wait the call runs synchronously, so the listeners are attached and the task
  // is posted before the next line emits anything.
  const done = extractLspArchive('a', 'b', { archive: 'zip' }, cancellation.signal, () => worker);
  if (cancels) cancellation.abort();
  worker.emit(event, value);
  await expect(done).rejects.toThrow(message);
  // By the time the rejection is seen, terminate must already have been called, even for a worker
  // that exited by itself.
  expect(steps).toEqual(['extract', ...(cancels ? ['abort'] : []), 'terminate']);
});
