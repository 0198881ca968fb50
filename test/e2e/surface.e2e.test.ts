/*
 * Calls the functions that the host offers to the page directly, without going through the
 * interface, and checks each result from outside the page where that is possible. A file is read
 * back from disk, and an image is fetched by another program from the clipboard of the same
 * display. The questions about tools are checked by their answers alone.
 */
import { execFile } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { startApplication } from '../driver/application.ts';
import { makeProject } from '../driver/fixture.ts';
import { program } from '../program.ts';

/**
 * Exists only in the page. Functions given to `page.evaluate` run there, so here it serves the
 * types alone.
 */
declare const vorn: HostApi;

test('a window writes a binary file and an image for other programs, and learns of tools', async () => {
  const xclip = program('xclip');
  const folder = makeProject();
  await using application = await startApplication({ folder });
  const { page, person } = application;

  const bytes = randomBytes(1_000_001);
  // Breaks the text after every 76 characters, as many encoders do. As 1,000,001 leaves 2 when
  // divided by 3, the text also ends with padding.
  const file = { path: join(folder, 'a.bin'), base64: bytes.toString('base64').replace(/.{76}/g, '$&\n') };
  await page.evaluate(({ path, base64 }) => vorn.writeBinary(path, base64), file);
  expect(readFileSync(file.path).equals(bytes)).toBe(true);

  const png = readFileSync(new URL('../../resources/readme/workbench.png', import.meta.url));
  // Must be false first, or the true after writing would prove nothing.
  expect(await page.evaluate(() => vorn.clipboardHasImage())).toBe(false);
  await page.evaluate(`vorn.clipboardWriteImage(Uint8Array.fromBase64('${png.toString('base64')}'))`);
  expect(await page.evaluate(() => vorn.clipboardHasImage())).toBe(true);
  const { stdout } = await promisify(execFile)(xclip, ['-selection', 'clipboard', '-t', 'image/png', '-o'], {
    env: { ...process.env, DISPLAY: person.display },
    encoding: 'buffer',
    maxBuffer: Infinity,
  });
  // Signature, width and height: the browser packs the pixels anew.
  expect(stdout.subarray(0, 24)).toEqual(png.subarray(0, 24));

  expect(await page.evaluate(() => vorn.toolStatus('git'))).toMatchObject({ id: 'git', installed: true, command: '' });
  expect(await page.evaluate(() => vorn.toolStatus('no such tool', true))).toBeNull();
});
