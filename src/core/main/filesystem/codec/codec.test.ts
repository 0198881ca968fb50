/*
 * Checks the codec against real temporary files: bytes are written, read back with a guessed or
 * given encoding, and written again through writeTextFile. The read helper gathers the detected
 * form and both shapes of the text, while encoded gives the expected bytes straight from
 * encodedPieces. Further cases pin down line breaks across pieces, characters an encoding lacks,
 * and the size and deadline limits.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { open } from 'node:fs/promises';
import path from 'node:path';

import { expect, it } from 'vitest';

import { BulkText } from '#contracts/shared/shell/index.ts';
import { FILE_ENCODINGS, type FileEncoding } from '#contracts/shared/files/encodings.ts';

import { temporaryFolder } from '../testing/temporary-folder.ts';
import { encodedPieces } from './encode-text.ts';
import { TEXT_PIECE_BYTES } from './limits.ts';
import { foundBulkText, foundString, readDecodedFile } from './read-text.ts';
import { writeTextFile } from './write-text.ts';

/**
 * Never throws, so no case here is ended by a change of project.
 */
const control = { assertCurrent: () => {} };

/**
 * Both texts are awaited inside the return expression, so the handle is closed only after they
 * have been read.
 */
async function read(file: string, encoding?: FileEncoding) {
  await using handle = await open(file);
  const found = await readDecodedFile(handle, 1e9, control, encoding);
  return { ...found.form, text: await foundString(found, control), bulk: await foundBulkText(found, control) };
}

function encoded(text: string, encoding: FileEncoding): Buffer {
  return Buffer.concat([...encodedPieces(text, { encoding })]);
}

// The picture has one zero in ten bytes, below the 0.2 share, and 0x89 cannot begin UTF-8, which
// leaves windows1251. The program is half zeros, which detectEncoding alone would take for
// utf16lenobom, so its row also fixes what the reader decides beyond that guess.
it.each<[string, number[] | string, FileEncoding, boolean, string]>([
  ['nothing', [], 'utf8', false, ''],
  ['ASCII', 'plain', 'utf8', false, 'plain'],
  ['a marked text', [0xef, 0xbb, 0xbf, 0x41], 'utf8bom', false, 'A'],
  ['wide characters with a mark', [0xff, 0xfe, 0x41, 0, 0x42, 0], 'utf16le', false, 'AB'],
  ['the same the other way round', [0xfe, 0xff, 0, 0x41], 'utf16be', false, 'A'],
  ['wide characters without a mark', [0x41, 0, 0x42, 0], 'utf16lenobom', false, 'AB'],
  ['an odd last byte', [0xff, 0xfe, 0x41, 0, 0x42], 'utf16le', true, 'A\ufffd'],
  ['a lone continuation byte', [0x80], 'windows1251', false, 'Ђ'],
  ['a picture', [0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a, 0, 1], 'windows1251', true, '‰PNG\r\n\x1a\n\0\x01'],
  ['a program', [0x7f, 0x45, 0x4c, 0x46, 0, 0, 0, 0], 'windows1251', true, '\x7fELF\0\0\0\0'],
  ['an overlong form', [0xc0, 0x80], 'windows1251', false, 'АЂ'],
])('reads %s', async (_what, content, encoding, lossy, text) => {
  const file = path.join(temporaryFolder(), 'file');
  writeFileSync(file, typeof content === 'string' ? content : Buffer.from(content));
  expect(await read(file)).toMatchObject({ encoding, lossy, text });
});

it('looks at the whole text: late Cyrillic bytes are no UTF-8, a damaged UTF-8 text is not to be edited', async () => {
  const file = path.join(temporaryFolder(), 'file');
  const head = Buffer.from('x'.repeat(300_000));
  // These six bytes spell the Cyrillic word in windows1251 and lie far beyond the 4096 sampled
  // ones, so the sample alone looks like UTF-8.
  const late = Buffer.concat([head, Buffer.from([0xcf, 0xf0, 0xe8, 0xe2, 0xe5, 0xf2])]);
  writeFileSync(file, late);
  const cyrillic = await read(file);
  expect([cyrillic.encoding, cyrillic.lossy, cyrillic.text.slice(-6)]).toEqual(['windows1251', false, 'Привет']);
  expect(encoded(cyrillic.text, 'windows1251').equals(late)).toBe(true);
  // 0xff never occurs in UTF-8, yet the valid Cyrillic at the start keeps the guess at utf8, now
  // marked lossy.
  writeFileSync(file, Buffer.concat([Buffer.from('Привет'), head, Buffer.from([0xff]), Buffer.from('мир')]));
  expect(await read(file)).toMatchObject({ encoding: 'utf8', lossy: true });
  expect(await read(file, 'windows1251')).toMatchObject({ encoding: 'windows1251', lossy: false });
  // A single zero byte is too few for 16-bit text, but it is enough to turn the same content
  // lossy.
  writeFileSync(file, Buffer.concat([Buffer.from([0]), late]));
  expect(await read(file)).toMatchObject({ encoding: 'windows1251', lossy: true });
});

it.each(FILE_ENCODINGS.map((encoding) => [encoding]))('writes back in %s exactly what was read', async (encoding) => {
  const file = path.join(temporaryFolder(), 'file');
  // The single-byte code pages cannot hold all of these letters and would fail with EILSEQ, so
  // they get ASCII. In plain UTF-8 the first Ω takes bytes 65,535 and 65,536, right across the 64
  // KiB border.
  const letters = encoding.startsWith('utf') ? 'Ω日本語🙂é\n' : 'plain text\n';
  // Odd lengths put characters across the borders of pieces and chunks.
  const text = `${'a'.repeat(TEXT_PIECE_BYTES - 1)}${letters.repeat(40_000)}`;
  const bytes = encoded(text, encoding);
  writeFileSync(file, bytes);
  // The encoding is given because ASCII bytes alone would be guessed as utf8 for every code page.
  const found = await read(file, encoding);
  expect(found.lossy).toBe(false);
  expect(found.text === text).toBe(true);
  const written = await writeTextFile(file, found.bulk, { encoding }, { maxBytes: 1e9, control });
  expect(readFileSync(file).equals(bytes)).toBe(true);
  // Equal revisions show that writing the same bytes again leaves the revision unchanged; the size
  // counts the byte-order mark too.
  expect(written).toEqual({ contentRevision: found.revision, size: bytes.length });
});

it('breaks lines as asked, also between two pieces', () => {
  // The first break is split between two pieces: its "\r" is held back and joined to the next
  // "\n". The "\r" after "three" meets "four" and stays a lone return, and the last one is flushed
  // after the loop.
  const pieces = ['one\r', '\ntwo\n', 'three\r', 'four\r'].map((piece) => Buffer.from(piece));
  const write = (eol?: 'lf' | 'crlf'): string =>
    Buffer.concat([...encodedPieces(new BulkText(pieces), { encoding: 'utf8', eol })]).toString();
  expect(write('lf')).toBe('one\ntwo\nthree\rfour\r');
  expect(write('crlf')).toBe('one\r\ntwo\r\nthree\rfour\r');
  expect(write()).toBe('one\r\ntwo\nthree\rfour\r');
});

it('refuses characters that an encoding lacks until the loss is agreed to', async () => {
  const file = path.join(temporaryFolder(), 'file');
  writeFileSync(file, 'old');
  const io = { maxBytes: 10, control };
  const lossy = writeTextFile(file, 'A€🙂', { encoding: 'windows1251' }, io);
  // The euro sign exists in windows1251 as 0x88, so the emoji is the first character to fail, and
  // the message names it whole rather than half a surrogate pair.
  await expect(lossy).rejects.toMatchObject({ code: 'EILSEQ', message: expect.stringContaining('🙂') as string });
  expect(readFileSync(file, 'utf8')).toBe('old');
  await writeTextFile(file, 'A€🙂', { encoding: 'windows1251', allowLossyEncoding: true }, io);
  // The emoji is two UTF-16 units and each becomes its own "?", hence two 0x3f.
  expect([...readFileSync(file)]).toEqual([0x41, 0x88, 0x3f, 0x3f]);
});

// The limit is 4 bytes and the folder is missing, so ENOENT means the early size check let the
// text through. "1\r\n34" has 5 bytes but counts as at least 2.5 with lf; two euro signs are 6
// UTF-8 bytes, at least 2 in a code page, while five give 15 / 3 = 5 and are refused.
it.each([
  ['12345', { eol: 'lf' }, 'EFBIG'],
  ['12345', {}, 'EFBIG'],
  ['1\r\n34', { eol: 'crlf' }, 'EFBIG'],
  ['1\r\n34', { eol: 'lf' }, 'ENOENT'],
  ['€€', { encoding: 'windows1252' }, 'ENOENT'],
  ['€€€€€', { encoding: 'windows1252' }, 'EFBIG'],
] as const)(
  'a text that is too large is refused before a file is made for it: %j, %j, %s',
  async (text, form, code) => {
    const nowhere = path.join(temporaryFolder(), 'missing', 'file');
    // leastBytes looks for returns differently in a string and in pieces, so each text is tried in
    // both shapes.
    for (const given of [text, new BulkText([Buffer.from(text)])]) {
      const write = writeTextFile(nowhere, given, form, { maxBytes: 4, control });
      await expect(write).rejects.toMatchObject({ code });
    }
  },
);

it('keeps within size and deadline, marks included', async () => {
  const file = path.join(temporaryFolder(), 'file');
  // The empty text itself fits into 0 bytes; only the three bytes of the mark exceed the limit.
  await expect(writeTextFile(file, '', { encoding: 'utf8bom' }, { maxBytes: 0, control })).rejects.toMatchObject({
    code: 'EFBIG',
  });
  const late = writeTextFile(file, 'x', { publishBefore: Date.now() }, { maxBytes: 9, control });
  await expect(late).rejects.toMatchObject({ code: 'ETIMEDOUT', message: 'File edit deadline elapsed' });
});
