/*
 * Starts a real `Desktop` with a small program in place of the browser and checks how a failed
 * start ends. Each test gets a fresh folder that serves as application, page scripts and user
 * data, and `console.error` is caught in `said`. `statusWith` then waits for the status handed to
 * `exit`, so a test can compare both status and message.
 */
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { Desktop } from './desktop.ts';

let folder: string;
let said: string[];

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'shell-start-'));
  for (const name of ['main-world.js', 'own-world.js', 'dialog.js']) writeFileSync(join(folder, name), '');
  said = [];
  vi.spyOn(console, 'error').mockImplementation((...words) => void said.push(words.join(' ')));
  // A display is named for the tests whose failure must come from the browser; the last test takes
  // it away again.
  vi.stubEnv('DISPLAY', ':0');
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true, force: true });
});

/** Starts with a program in place of the browser; answers the status with which the application ends. */
async function statusWith(browser: string): Promise<number> {
  const ended = Promise.withResolvers<number>();
  const desktop = new Desktop({
    name: 'Test',
    version: '1',
    packaged: false,
    app: folder,
    resources: folder,
    pageScripts: folder,
    browser,
    automation: false,
    exit: ended.resolve,
  });
  desktop.paths.set('userData', folder);
  try {
    await desktop.ready();
    const bounds = { x: 0, y: 0, width: 500, height: 400 };
    desktop.createWindow({ bounds, minimum: bounds, background: '#000000', title: 'Test', page: {} }).show();
  } catch {
    // The status tells.
  }
  // If `exit` is never called this stays pending, and the test fails by its timeout.
  return ended.promise;
}

function program(text: string): string {
  const path = join(folder, 'program');
  writeFileSync(path, text);
  chmodSync(path, 0o755);
  return path;
}

/** Answers every command of the protocol with the version of a browser. */
const ANCIENT = `#!${process.execPath}
const { createReadStream, createWriteStream } = require('node:fs');
const output = createWriteStream('', { fd: 4 });
createReadStream('', { fd: 3 }).on('data', (chunk) => {
  for (const text of chunk.toString().split('\\0').filter(Boolean)) {
    output.write(JSON.stringify({ id: JSON.parse(text).id, result: { product: 'Chrome/99.0.1' } }) + '\\0');
  }
}).on('end', () => process.exit());
`;

// The programs are made by functions because `folder` gets its value in `beforeEach`, after this
// table is built. The second script ends with 3, yet the application must end with 1.
test.each([
  ['is missing', () => join(folder, 'none'), /none/],
  [
    'dies at its start',
    () => program('#!/bin/sh\necho "first" >&2\necho "no room left" >&2\nexit 3\n'),
    /no room left/,
  ],
  ['is too old', () => program(ANCIENT), /Chrome\/99/],
])('a browser that %s gives one sentence and status 1', async (_, browser, sentence) => {
  expect(await statusWith(browser())).toBe(1);
  expect(said).toEqual([expect.stringMatching(sentence)]);
});

test('no display gives one sentence and status 1', async () => {
  vi.stubEnv('DISPLAY', '');
  vi.stubEnv('WAYLAND_DISPLAY', '');
  expect(await statusWith(program('#!/bin/sh\n'))).toBe(1);
  expect(said).toHaveLength(1);
});
