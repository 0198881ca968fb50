/*
 * Builds small archives in memory, writes them to a temporary folder and sends them through the
 * real reading path, so parsing, checks and extraction are tested together. The rules for names,
 * overlaps and entry counts are also called directly, without files. The folder and archive path
 * are shared variables that are set anew before each test, so these tests can't run concurrently
 * within the file.
 */
import { appendFileSync } from 'node:fs';
import { mkdtemp, readdir, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import type { ArchiveTexts } from './contract.ts';
import { declaredZipEntryCount } from './end-record.ts';
import { readZipPackage } from './package-snapshot.ts';
import { publishAtomically, rootedAtMarker } from '../../filesystem/durable/publish-files.ts';
import { readArchiveFiles } from './read-archive.ts';
import { overlappingEntryName, safeArchiveName } from './record-rules.ts';
import { overlappingEntries, type ZipFixtureEntry, zipFixture } from './testing.ts';

/**
 * Small enough to exceed cheaply: six entries, or two that declare 60,000 bytes each.
 */
const limits = { maxCompressedBytes: 100_000, maxEntries: 5, maxUncompressedBytes: 100_000 };
/**
 * Answers any text with its own key and argument, so that texts.unsafePath('../a') gives
 * "unsafePath ../a" and a test sees which check refused what.
 */
const texts = new Proxy({} as ArchiveTexts, {
  get: (_, name) => (entry?: string) => (entry === undefined ? String(name) : `${String(name)} ${entry}`),
});

let folder: string;
let archive: string;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'zip-'));
  archive = join(folder, 'a.zip');
});
afterEach(() => rm(folder, { recursive: true }));

/**
 * The object keeps the order of the files only while no name looks like an integer, since
 * JavaScript lists such keys first.
 */
async function read(...entries: readonly ZipFixtureEntry[]): Promise<Record<string, string>> {
  await writeFile(archive, zipFixture(entries));
  const files = await readArchiveFiles(archive, limits, texts);
  return Object.fromEntries(Array.from(files, ([path, bytes]) => [path, Buffer.from(bytes).toString()]));
}

describe('reading an archive', () => {
  // The names are deliberately not in alphabetical order, so sorting them would fail the test. The
  // directory entry is read but yields no file.
  test('its files come out in order, whatever its writer knew beforehand', async () => {
    const entries = [
      { name: 'dir/' },
      { name: 'dir/ä.txt', content: 'one' },
      { name: 'b.txt', content: 'two', descriptor: 'signed' },
      { name: 'a.txt', content: '', descriptor: 'plain' },
    ] as const;
    expect(Object.entries(await read(...entries))).toEqual([
      ['dir/ä.txt', 'one'],
      ['b.txt', 'two'],
      ['a.txt', ''],
    ]);
  });

  // The fixture leaves out the UTF-8 flag for these names, so the reader has to decide from the
  // bytes and the system. The byte 0x82 can't begin a UTF-8 character and is "é" in code page 437,
  // while 0xc3 0xa9 would be a valid "é" but must be read as "├⌐" when made on Windows.
  test.each([
    ['Unix, in UTF-8', 3, Buffer.from('ключ-é.txt'), 'ключ-é.txt'],
    ['macOS, in UTF-8', 19, Buffer.from('ключ-é.txt'), 'ключ-é.txt'],
    ['Unix, in an old code page', 3, Buffer.from([0x82, 0x2e, 0x74]), 'é.t'],
    ['Windows, in an old code page', 0, Buffer.from([0xc3, 0xa9]), '├⌐'],
  ])('a name without a word on its code page, made on %s', async (_, madeOn, unmarkedName, name) => {
    expect(Object.keys(await read({ name: '', unmarkedName, madeOn }))).toEqual([name]);
  });

  // Each message names the check that has to win. Two names for one record also overlap, yet the
  // collision is reported because names are checked first. In the case of too much data, "b" is
  // really empty: extracting it would give a header mismatch, so "tooLarge" shows that the
  // declared sizes were added up beforehand.
  test.each<[string, ZipFixtureEntry[], string]>([
    ['names that differ in case', [{ name: 'A.txt' }, { name: 'a.txt' }], 'pathCollision a.txt'],
    ['a way out', [{ name: '../a' }], 'unsafePath ../a'],
    ['a name that only some systems take', [{ name: 'a?.txt' }], 'unsafePath a?.txt'],
    ['a password', [{ name: 'a', flags: 1 }], 'encryptedEntry a'],
    ['a link', [{ name: 'a', content: '/etc', attributes: 0o120777 * 65536 }], 'linkEntry a'],
    ['one record for two names', [{ name: 'aa' }, { name: 'aa', sharesRecordOf: 0 }], 'pathCollision aa'],
    ['another name in the record', [{ name: 'aa' }, { name: 'bb', sharesRecordOf: 0 }], 'headerMismatch bb'],
    ['one record inside another', [...overlappingEntries({ name: 'a', content: 'x' })], 'overlappingEntry a'],
    ['a second name', [{ name: 'a', extra: Buffer.from([0x75, 0x70, 0, 0]) }], 'headerMismatch a'],
    ['damaged data', [{ name: 'a', content: 'x', crc: 1 }], 'headerMismatch a'],
    ['more data than declared', [{ name: 'a', content: 'x'.repeat(9999), size: 10 }], 'headerMismatch a'],
    [
      'too much data',
      [
        { name: 'a', content: 'x'.repeat(60_000) },
        { name: 'b', size: 60_000 },
      ],
      'tooLarge',
    ],
    ['too many entries', Array.from({ length: 6 }, (_, index) => ({ name: `${index}` })), 'tooManyEntries'],
  ])('%s is refused', async (_, entries, message) => {
    // An Error object makes toThrow compare the whole message, where a string would match any part
    // of it.
    await expect(read(...entries)).rejects.toThrow(new Error(message));
  });

  // Refusal is fine and so is an unchanged result, since some bytes of a zip carry nothing that
  // the reader uses. What must not happen is different content without an error.
  test('any single damaged byte gives a refusal or the same files', async () => {
    const entries = [
      { name: 'a.txt', content: 'some text' },
      { name: 'b.txt', content: 'more', descriptor: 'plain' },
    ] as const;
    const expected = await read(...entries);
    const whole = await readFile(archive);
    for (let index = 0; index < whole.length; index += 1) {
      const damaged = Buffer.from(whole);
      // XOR with a value other than zero changes the byte in every case.
      damaged[index] = (damaged[index] ?? 0) ^ 0x41;
      await writeFile(archive, damaged);
      const files = await readArchiveFiles(archive, limits, texts).catch(() => undefined);
      if (!files) continue;
      expect(Array.from(files.values(), (bytes) => Buffer.from(bytes).toString())).toEqual(Object.values(expected));
    }
  });

  test('a file that changes, is a link or is too large is no package', async () => {
    await writeFile(archive, Buffer.alloc(50_000));
    let calls = 0;
    // The limit is read just after the first stat, so this getter can change the file at exactly
    // that moment. The first stat says 50,000 bytes and the last 50,001. Both passes read the same
    // first 50,000 bytes, so it is the comparison of the stats that refuses the file.
    const changing = {
      ...limits,
      get maxCompressedBytes(): number {
        // Grows right after its size was taken.
        if ((calls += 1) === 1) appendFileSync(archive, 'x');
        return limits.maxCompressedBytes;
      },
    };
    await expect(readZipPackage(archive, changing, texts)).rejects.toThrow('changed');
    await expect(readZipPackage(archive, { maxCompressedBytes: 10 }, texts)).rejects.toThrow('tooLarge');
    await symlink(archive, join(folder, 'link.zip'));
    // The file is opened without following links, so the system itself reports the error. A folder
    // does open, and is then refused for not being a regular file.
    await expect(readZipPackage(join(folder, 'link.zip'), limits, texts)).rejects.toThrow('ELOOP');
    await expect(readZipPackage(folder, limits, texts)).rejects.toThrow('tooLarge');
  });
});

// The end record states the length of its comment, here 7 bytes. One more byte behind it, and the
// record no longer reaches the end of the file.
test('an archive declares its entries only when its end reaches the end', () => {
  const bytes = zipFixture([{ name: 'a' }, { name: 'b' }], 'comment');
  expect(declaredZipEntryCount(bytes)).toBe(2);
  expect(declaredZipEntryCount(Buffer.concat([bytes, Buffer.alloc(1)]))).toBeUndefined();
  expect(declaredZipEntryCount(Buffer.alloc(10))).toBeUndefined();

  // A count of 0xffff sends the reader to the zip64 record, which holds the count at offset 32.
  // The locator holds that record's position at offset 8; left at zero, it points to the start of
  // the buffer, where the record lies.
  const end = zipFixture([]);
  end.writeUInt16LE(0xffff, 10);
  const record = Buffer.alloc(56);
  record.write('PK\x06\x06', 'latin1');
  record.writeBigUInt64LE(70_000n, 32);
  const locator = Buffer.alloc(20);
  locator.write('PK\x06\x07', 'latin1');
  expect(declaredZipEntryCount(Buffer.concat([record, locator, end]))).toBe(70_000);
  // No zip64 record begins at offset 1, so the count of the ordinary end record stands.
  locator.writeBigUInt64LE(1n, 8);
  expect(declaredZipEntryCount(Buffer.concat([record, locator, end]))).toBe(0xffff);
});

// Both lists are filtered down to the names judged wrongly, so a failure prints them. "auxiliary"
// passes because a reserved name counts only when it is the whole part or is followed by a dot.
test('a name must work below a folder on every system', () => {
  expect(['dir/', 'a/b.txt', 'auxiliary', '.x'].filter((name) => !safeArchiveName(name))).toEqual([]);
  const unsafe = [
    '',
    '/a',
    'a//b',
    'a/./b',
    'x/../y',
    'aux.txt',
    'dir/NUL',
    'a:b',
    'C:thing',
    'a.',
    'a ',
    'a\\b',
    'a\0',
    '/',
  ];
  expect(unsafe.filter(safeArchiveName)).toEqual([]);
});

// Ends are exclusive: a start of 20 after an end of 20 is fine, while 19 overlaps. The ranges are
// given out of order because the function must sort them itself.
test('an entry that begins inside another one is named', () => {
  const at = (name: string, start: number, end: number) => ({ name, range: { start, end } });
  expect(overlappingEntryName([at('c', 20, 30), at('a', 0, 10), at('b', 10, 20)])).toBeUndefined();
  expect(overlappingEntryName([at('c', 19, 30), at('a', 0, 10), at('b', 10, 20)])).toBe('c');
});

describe('publishing files', () => {
  const files = (...paths: string[]): Map<string, Uint8Array> =>
    new Map(paths.map((path) => [path, Buffer.from(path)]));
  const outside = (path: string): string => `outside ${path}`;

  test('they are rooted where their marker lies', () => {
    const keys = (...paths: string[]): string[] | undefined =>
      rootedAtMarker(files(...paths), 'plugin.json', outside)
        ?.keys()
        .toArray();
    expect(keys('plugin.json', 'a/b')).toEqual(['plugin.json', 'a/b']);
    expect(keys('p/plugin.json', 'p/a/b')).toEqual(['plugin.json', 'a/b']);
    expect(keys('p/plugin.json', 'q/a')).toBeUndefined();
    expect(keys('p/q/plugin.json')).toBeUndefined();
    // Here "p" is both a folder and a file. The first parts of the paths agree, but the file has
    // no place below the folder, so this throws instead of answering undefined.
    expect(() => keys('p/plugin.json', 'p')).toThrow('outside p');
  });

  test('all of them appear at once, or none', async () => {
    const target = join(folder, 'out');
    await publishAtomically(files('a', 'b/c'), target, texts, 'staging');
    expect((await readdir(target, { recursive: true })).toSorted()).toEqual(['a', 'b', 'b/c']);
    // "a" comes before the bad path and may already be written when that is refused, so the
    // listing below also proves that the staging folder was removed.
    await expect(publishAtomically(files('a', '../x'), join(folder, 'new'), texts, 'staging')).rejects.toThrow(
      'unsafePath ../x',
    );
    expect(await readdir(folder)).toEqual(['out']);
  });
});
