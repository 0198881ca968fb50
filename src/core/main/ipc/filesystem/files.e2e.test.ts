/*
 * Checks in the running application that opening a file and saving it unedited leaves its bytes as
 * they were. The test writes encoded bytes to disk, lets the page read and save them through the
 * host's API, then compares the file, the reported outcome and a digest of the bytes that the page
 * reads.
 */
import { hash } from 'node:crypto';
import { readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';

import { expect, it } from 'vitest';

import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { FileEncoding } from '#contracts/shared/files/encodings.ts';
import { startApplication } from '#test/driver/application.ts';
import { makeFolder } from '#test/driver/fixture.ts';

import { encodedPieces } from '../../filesystem/codec/encode-text.ts';

/** Opens a file as an editor does and saves its text with line feeds only, as it stands in the page. */
async function openAndSave(file: string): Promise<string> {
  // Runs inside the page through `evaluate`, so it can use only its argument and the page's
  // globals, not this module's imports.
  const { vorn } = globalThis as unknown as { vorn: HostApi };
  const read = await vorn.readFile(file);
  const pieces: string[] = [];
  if (read.streamed) {
    const { requestId } = read;
    await new Promise<void>((resolve, reject) => {
      // The listener must be there before `fileReadStart`, or the first pieces could be missed.
      const unsubscribe = vorn.onFileChunk((chunk) => {
        if (chunk.requestId !== requestId) return;
        if (chunk.error !== undefined) reject(new Error(chunk.error));
        if (chunk.done) {
          unsubscribe();
          resolve();
        }
        if (chunk.data === undefined) return;
        pieces.push(...chunk.data);
        vorn.fileReadReceived(requestId);
      });
      vorn.fileReadStart(requestId).catch(reject);
    });
  } else pieces.push(read.content);
  const { encoding, eol, revision } = read;
  // Pieces are joined first, because a `\r\n` may be split between two of them.
  const text = pieces.join('').replaceAll('\r\n', '\n');
  const written = await vorn.writeFile(file, text, { encoding, eol, expectedRevision: revision });
  // The last word is true only if the save gave the same revision as the read.
  return `${encoding} ${eol} ${read.streamed ? 'streamed' : 'whole'} ${written.contentRevision === revision}`;
}

async function digestOfBytes(file: string): Promise<string> {
  const { vorn } = globalThis as unknown as { vorn: HostApi };
  const digest = await crypto.subtle.digest('SHA-256', new Uint8Array(await vorn.readFileBytes(file)));
  return new Uint8Array(digest).toHex();
}

it('opens and saves files of every sort through the whole application without changing a byte', async () => {
  const folder = makeFolder({});
  await using application = await startApplication({ folder });
  // Each row holds the encoding, the text and the expected outcome. The first takes 19 bytes and
  // arrives whole; the last has 26 bytes a line, 5,200,000 in all, and must be streamed.
  const files: [FileEncoding, string, string][] = [
    ['utf8', 'Привет 🙂\r\n', 'utf8 crlf whole true'],
    ['utf8bom', 'one\ntwo', 'utf8bom lf whole true'],
    ['windows1251', 'Привет, мир\n', 'windows1251 lf whole true'],
    ['utf16be', 'Привет 🙂\r\n'.repeat(60_000), 'utf16be crlf streamed true'],
    ['utf8', 'Строка 🙂 of text\n'.repeat(200_000), 'utf8 lf streamed true'],
  ];
  for (const [index, [encoding, text, outcome]] of files.entries()) {
    const file = path.join(folder, `file-${index}`);
    const bytes = Buffer.concat([...encodedPieces(text, { encoding })]);
    writeFileSync(file, bytes);
    expect(await application.page.evaluate(openAndSave, file)).toBe(outcome);
    expect(readFileSync(file).equals(bytes)).toBe(true);
    // Both sides are lowercase hex, so the strings compare directly. This covers `readFileBytes`,
    // which the save above doesn't use.
    expect(await application.page.evaluate(digestOfBytes, file)).toBe(hash('sha256', bytes));
  }
});
