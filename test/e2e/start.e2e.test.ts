import { spawnSync } from 'node:child_process';
import { chmodSync, cpSync, existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { beforeAll, expect, test } from 'vitest';
import { makeProject } from '../driver/fixture.ts';

const root = fileURLToPath(new URL('../..', import.meta.url));
/** Root may write anywhere, so its tests start as a number that no account has. */
const stranger = process.getuid?.() === 0 ? { uid: 54_321, gid: 54_321 } : undefined;

beforeAll(() => void spawnSync(process.execPath, [join(root, 'bin/setup.mjs')], { stdio: 'inherit' }), 600_000);

function folderWithMode(mode: number): string {
  const folder = makeProject();
  chmodSync(folder, mode);
  return folder;
}

function start(script: string, home: string, cwd = root): readonly [status: number | null, ...string[]] {
  const env = { HOME: home, PATH: process.env['PATH'], DISPLAY: ':0', VORN_BROWSER: '/no/browser' };
  const switches = ['--disable-warning=ExperimentalWarning', script];
  const { status, stderr } = spawnSync(process.execPath, switches, { cwd, env, encoding: 'utf8', ...stranger });
  return [status, ...stderr.trim().split('\n')];
}

const host = join(root, 'dist/host/main.js');

test('a missing home gives one sentence, and is not made', () => {
  const home = join(folderWithMode(0o777), 'missing');
  expect(start(host, home)).toEqual([1, expect.stringContaining(`${home} does not exist`)]);
  expect(existsSync(home)).toBe(false);
});

test('a home that can’t be written gives one sentence', () => {
  const home = folderWithMode(0o555);
  expect(start(host, home)).toEqual([1, expect.stringContaining(`cannot write its data to ${home}`)]);
});

test.runIf(stranger)('an empty HOME does not stand for the folder of the start', () => {
  const here = folderWithMode(0o777);
  expect(start(host, '', here)).toEqual([1, expect.stringContaining('no home folder')]);
  expect(readdirSync(here)).toEqual([]);
});

test('a clone that needs set-up and can’t be written gives one sentence', () => {
  const clone = makeProject();
  for (const part of ['bin', 'test/programs.mjs', 'package-lock.json'])
    cpSync(join(root, part), join(clone, part), { recursive: true });
  chmodSync(clone, 0o555);
  const said = start(join(clone, 'bin/start.mjs'), folderWithMode(0o777));
  chmodSync(clone, 0o700);
  expect(said).toEqual([1, expect.stringContaining(`cannot write to ${clone}`)]);
});
