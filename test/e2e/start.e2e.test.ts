import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { chmodSync, cpSync, existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { startDisplay } from '#shell/testing/display.ts';
import { makeProject } from '../driver/fixture.ts';
import { Person } from '../driver/person.ts';
import { endProcesses, processesWith } from '../driver/processes.ts';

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

/** Runs `npm start` as a person does in a folder. */
function npmStart(home: string, display: string | undefined, ...parameters: string[]) {
  const environment = { ...process.env, HOME: home, XDG_CONFIG_HOME: home, INIT_CWD: undefined, DISPLAY: display };
  const npm = spawn('npm', ['start', '--', ...parameters], { cwd: root, env: environment });
  onTestFinished(() => endProcesses(processesWith(home)));
  let output = '';
  for (const stream of [npm.stdout, npm.stderr]) stream.on('data', (text) => (output += text));
  return { ended: once(npm, 'exit').then(([status]) => ({ status: status as number, output })) };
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

test('npm start opens a folder in a window without browser controls, and ends with it', async () => {
  const home = makeProject({ 'project/a.txt': '' });
  const display = await startDisplay();
  onTestFinished(() => display.end());
  const person = new Person(display.name);
  const { ended } = npmStart(home, display.name, `${home}/project`);
  const onlyWindow = async (): Promise<string> => {
    const windows = await person.windows();
    expect(windows).toHaveLength(1);
    return windows[0] as string;
  };
  await vi.waitFor(onlyWindow, 60_000);
  // The page isn't there yet: these would open more windows of the browser.
  await person.press('ctrl+n', 'ctrl+shift+i');
  await person.close(await vi.waitFor(onlyWindow, 60_000));
  expect(await ended).toMatchObject({ status: 0 });
});

test('without a display npm start says in one sentence how to get one', async () => {
  const { status, output } = await npmStart(makeProject(), undefined).ended;
  expect(status).toBe(1);
  expect(output).toMatch(/^Vorn needs a display .*xvfb-run.*$/m);
});
