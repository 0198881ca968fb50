/** What plugins do in the project: with its files, databases, repository and notebooks. */
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readdirSync, readFileSync, readlinkSync, realpathSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { put } from '#core/main/plugin-host/packages/removal/testing.ts';
import { filesBelow } from '#core/main/plugin-host/resources/testing.ts';
import type { Application } from '../../../driver/application.ts';
import { Editing } from '../../../driver/editing.ts';
import { git, makeFolder, makeProject } from '../../../driver/fixture.ts';
import { callerFor } from '../../../driver/plugins.ts';
import { commandLine, parentOf, processesWith, processorTimeOf } from '../../../driver/processes.ts';
import { chooseToolchain, openToolchains } from '../../../driver/toolchains.ts';
import { StatusPanel } from '../../../plugins/status-panel.ts';
import { program } from '../../../program.ts';
import { openProject, surroundings } from './samples.ts';

const patience = { timeout: 90_000 };
const long = { timeout: 480_000 };
const SECRET = 'correct-horse-battery';
const DOT = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';

const PROJECT = { 'main.py': '', '.gitignore': '*\n!dot.png\n' };
const OUTSIDE = { secret: 'given on purpose' };

/** A repository with a picture, a Python environment and a link that leads out of it. */
function makeRepository(folder: string): void {
  writeFileSync(join(folder, 'dot.png'), Buffer.from(DOT, 'base64'));
  symlinkSync(makeFolder(OUTSIDE), join(folder, 'outside'));
  git(folder, 'init', '-q');
  const venv = ['-m', 'venv', '--without-pip', '--system-site-packages', join(folder, '.venv')];
  execFileSync(program('systemPython'), venv);
}

async function running() {
  const { application, folder } = await openProject(PROJECT, makeRepository);
  const { server, port } = await surroundings();
  return {
    application,
    folder,
    outside: realpathSync(join(folder, 'outside')),
    server,
    port,
    jupyter: `http://127.0.0.1:${port}`,
    courier: new StatusPanel(application, 'postman', 'courier'),
    spool: join(application.userData, 'plugin-spool'),
  };
}

async function choosePython(application: Application): Promise<void> {
  await openToolchains(application, /Python/);
  await chooseToolchain(application, /\.venv/);
}

function folderOf(processId: number): string | null {
  try {
    return readlinkSync(`/proc/${processId}/cwd`);
  } catch {
    return null;
  }
}

function holds(processId: number, file: string): boolean {
  const descriptors = `/proc/${processId}/fd`;
  try {
    return readdirSync(descriptors).some((name) => readlinkSync(join(descriptors, name)) === file);
  } catch {
    return false;
  }
}

test('a plugin works in the project, reads a log of 10 MiB, exports it and reads a picked file', long, async () => {
  const { application, folder, outside, spool } = await running();
  const copies = existsSync(spool) ? filesBelow(spool).length : 0;
  const log = Array.from({ length: 300_000 }, (_, line) => `${line} 😀 строка журнала\n`).join('');
  put(join(folder, 'notes/a.txt'), 'a note');
  put(join(folder, 'large.log'), log);
  const editing = new Editing(application);
  const report = async (name: string): Promise<unknown> => {
    const file = join(folder, `${name}.json`);
    await expect.poll(() => existsSync(file), patience).toBe(true);
    return JSON.parse(readFileSync(file, 'utf8'));
  };

  await editing.run('Sample: Tidy files');
  expect(await report('tidy')).toEqual({
    listed: [{ name: 'a.txt', path: 'notes/a.txt', type: 'file', size: 6 }],
    kept: 'a note',
    escape: 'root_escape',
    byPath: 'EACCES',
    asset: { text: 'tables\n', nextOffset: 12, totalChars: 12 },
    noAsset: null,
    pastItsEnd: 'plugin_asset_page_invalid',
    withoutGesture: expect.stringMatching(/consent_required|action_context/),
  });
  expect(existsSync(join(folder, 'notes/a.txt'))).toBe(false);

  await editing.run('Sample: Export the log');
  await application.choose(join(outside, 'exported.log'));
  expect(await report('export')).toEqual({
    length: log.length,
    isWhole: true,
    lines: 300_001,
    last: ['299999 😀 строка журнала', ''],
  });
  expect(readFileSync(join(outside, 'exported.log')).equals(Buffer.from(log))).toBe(true);

  await editing.run('Sample: Read a picked file');
  await application.choose(join(outside, 'secret'));
  expect(await report('pick')).toEqual({ displayName: 'secret', text: 'given on purpose', closed: 'resource_unknown' });
  // Only the log was left open.
  expect(filesBelow(spool)).toHaveLength(copies + 1);
});

test('a plugin changes, exports and copies a database; an endless query ends with its process', long, async () => {
  const { application, folder } = await running();
  const sqlite = (...words: string[]) => execFileSync(program('sqlite3'), words, { cwd: folder, encoding: 'utf8' });
  sqlite('till.db', 'PRAGMA journal_mode = WAL; CREATE TABLE amounts AS SELECT 20 AS amount');
  await new Editing(application).run('Sample: Audit the ledger');

  await expect.poll(() => readdirSync(folder), patience).toContain('copy.db');
  const holders = processesWith('').filter((processId) => holds(processId, join(folder, 'till.db')));
  expect(holders).toHaveLength(1);
  const before = processorTimeOf(holders[0]!);
  await expect.poll(() => processorTimeOf(holders[0]!) - before, patience).toBeGreaterThan(50);
  // Only the clock ends the query: until then it would keep a processor busy.
  process.kill(holders[0]!, 'SIGSTOP');
  await expect
    .poll(() => JSON.parse(readFileSync(join(folder, 'audit.json'), 'utf8')), patience)
    .toEqual({ endless: 'sqlite_deadline', rows: [['42']] });
  await expect.poll(() => commandLine(holders[0]!), patience).toBe('');
  expect(sqlite('copy.db', 'SELECT sum(amount) FROM amounts')).toBe('42\n');
  expect(sqlite(':memory:', '.import --csv till.csv amounts', 'SELECT sum(amount) FROM amounts')).toBe('42\n');
});

test('the product’s plugin runs git and posts a picture of the project', long, async () => {
  const { courier, server } = await running();
  expect(await courier.press('Product')).toEqual({ stdout: '?? dot.png\n', status: 200 });
  expect(server.heard.at(-1)!.body).toBe(`{"image":"data:image/png;base64,${DOT}"}`);
});

test('a notebook runs on a server with the token that the person has stored', long, async () => {
  program('ipykernel');
  const { application, courier, port, jupyter } = await running();
  const home = makeProject();
  const options = ['--allow-root', '--no-browser', '--ip=127.0.0.1', `--port=${port}`, `--ServerApp.token=${SECRET}`];
  const notebooks = spawn(program('jupyterServer'), options, {
    env: { HOME: home, PATH: '/usr/bin:/bin' },
    cwd: home,
    stdio: 'ignore',
  });
  onTestFinished(async () => {
    if (notebooks.kill()) await once(notebooks, 'exit');
  });
  const kernels = () =>
    fetch(`${jupyter}/api/kernels`, { headers: { authorization: `token ${SECRET}` } }).then((answer) => answer.json());
  await expect.poll(kernels, patience).toEqual([]);

  await choosePython(application);
  await courier.show();
  await courier.panel.getByLabel('Token').pressSequentially(`token ${SECRET}`);
  await courier.press('Keep');
  expect(await courier.press('Compute')).toMatch(/^42, then .*notebook_session_closed/);
  await expect.poll(kernels, patience).toEqual([]);
});

/** Leaves a copy of a file open. */
async function readCopy(application: Application, root: unknown, name: string): Promise<void> {
  await callerFor(application, 'reader')('snapshotResource', root, name, 'PRINCIPAL');
  expect(filesBelow(join(application.userData, 'plugin-spool'))).not.toEqual([]);
}

test(
  'a plugin fills a database and sums it in the selected Python; all that it holds ends with the page',
  long,
  async () => {
    program('ipykernel');
    const { application, folder, spool } = await running();
    await choosePython(application);
    await new Editing(application).run('Sample: Sum the ledger');

    await expect
      .poll(() => JSON.parse(readFileSync(join(folder, 'report.json'), 'utf8')), patience)
      .toEqual({ sum: '42', outside: 'root_escape', remote: 'plugin_principal_denied' });
    const kernels = processesWith('notebook/kernel.py').filter((pid) => folderOf(pid) === folder);
    const started = [...kernels, ...kernels.map((pid) => parentOf(pid)!)];
    expect(started).toHaveLength(2);
    const { root } = await callerFor(application, 'reader')('locateInRoots', folder, 'PRINCIPAL');
    await readCopy(application, root, 'dot.png');
    await application.page.evaluate('void setTimeout(() => location.reload())');
    await expect.poll(() => started.map(commandLine).join(''), patience).toBe('');
    await expect.poll(() => filesBelow(spool), patience).toEqual([]);
    await application.join();
  },
);

// The last one: it closes the window.
test('a dropped folder takes no write, and the copies of its files go with the closed window', long, async () => {
  const { application, spool } = await running();
  const call = callerFor(application, 'reader');
  const root = await call('adoptDroppedRoot', makeProject({ 'a.txt': 'text' }), 'PRINCIPAL');
  const { refused } = await call('writeTextInRoot', root, 'new.txt', '', undefined, 'PRINCIPAL');
  expect(refused).toContain('root_read_only');

  await readCopy(application, root, 'a.txt');
  expect(await application.close()).toBe(0);
  expect(filesBelow(spool)).toEqual([]);
});
