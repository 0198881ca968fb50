/*
 * Starts one application on a project with a database and a Python environment, and lets a sample
 * plugin work on both. The results are read from the files the plugin leaves in the project, and
 * the processes behind them are followed through /proc. Each process has to be identified while it
 * still runs, because the tests end by waiting for it to disappear.
 */
import { execFileSync } from 'node:child_process';
import { readdirSync, readFileSync, readlinkSync, realpathSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startApplication } from '../../../driver/application.ts';
import { Editing } from '../../../driver/editing.ts';
import { makeFolder } from '../../../driver/fixture.ts';
import { commandLine, parentOf, processesWith, processorTimeOf } from '../../../driver/processes.ts';
import { endingWith, startOnce } from '../../../driver/start-once.ts';
import { bundleSamplePlugin } from '../../../plugins/bundle.ts';
import { program } from '../../../program.ts';

const patience = { timeout: 90_000 };
const long = { timeout: 240_000 };

/** A project with a Python environment, a link that leads out of it, and a database. */
const running = startOnce(async () => {
  // Resolved, because the paths read from /proc are compared with it as plain strings.
  const [folder, outside] = [realpathSync(makeFolder({ 'main.py': '' })), makeFolder()];
  // The environment sees the packages of the system Python, so nothing has to be installed into
  // it.
  const venv = ['-m', 'venv', '--without-pip', '--system-site-packages', join(folder, '.venv')];
  execFileSync(program('systemPython'), venv);
  symlinkSync(outside, join(folder, 'outside'));
  const sqlite = (...words: string[]) => execFileSync(program('sqlite3'), words, { cwd: folder, encoding: 'utf8' });
  sqlite('till.db', 'PRAGMA journal_mode = WAL; CREATE TABLE amounts AS SELECT 20 AS amount');
  const sample = await bundleSamplePlugin('ledger', makeFolder());
  const application = await startApplication({ folder, builtinPackages: [sample.folder] });
  return { application, folder, sqlite, [Symbol.asyncDispose]: endingWith(application, folder, outside) };
});

/**
 * Null for a process that has ended or may not be inspected, which matches no folder.
 */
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

test('a plugin changes, exports and copies a database; an endless query ends with its process', long, async () => {
  const { application, folder, sqlite } = await running();
  await new Editing(application).run('Sample: Audit the ledger');

  await expect.poll(() => readdirSync(folder), patience).toContain('copy.db');
  const holders = processesWith('').filter((processId) => holds(processId, join(folder, 'till.db')));
  expect(holders).toHaveLength(1);
  const before = processorTimeOf(holders[0]!);
  // Has to come before the stop, as a stopped process gains no processor time. The growth shows
  // that the endless query is really running.
  await expect.poll(() => processorTimeOf(holders[0]!) - before, patience).toBeGreaterThan(50);
  // Only the clock ends the query: until then it would keep a processor busy.
  process.kill(holders[0]!, 'SIGSTOP');
  await expect
    .poll(() => JSON.parse(readFileSync(join(folder, 'audit.json'), 'utf8')), patience)
    .toEqual({ endless: 'sqlite_deadline', rows: [['42']] });
  // A stopped process cannot act on a polite request to end, so it goes only if it is killed
  // outright.
  await expect.poll(() => commandLine(holders[0]!), patience).toBe('');
  expect(sqlite('copy.db', 'SELECT sum(amount) FROM amounts')).toBe('42\n');
  // The table does not exist in the empty database, so the import takes the column names from the
  // first line of the file.
  expect(sqlite(':memory:', '.import --csv till.csv amounts', 'SELECT sum(amount) FROM amounts')).toBe('42\n');
});

test('a plugin fills a database and sums it in the selected Python; both end with the page', long, async () => {
  program('ipykernel');
  const { application, folder } = await running();
  const { page } = application;
  await page.locator('#statusbar').getByText('Toolchains ▾').click(patience);
  await page.getByRole('option', { name: /Python/ }).click();
  await page.getByPlaceholder('Choose a toolchain').waitFor(patience);
  await page.getByRole('option').filter({ hasText: '.venv' }).first().click();
  await new Editing(application).run('Sample: Sum the ledger');

  // The sum comes from Python, and the two codes are refusals: one for the link that leads out of
  // the project, one for the remote attempt.
  await expect
    .poll(() => JSON.parse(readFileSync(join(folder, 'report.json'), 'utf8')), patience)
    .toEqual({ sum: '42', outside: 'root_escape', remote: 'plugin_principal_denied' });
  // Kernels of other programs on the machine are left out by their working directory. One kernel
  // and its parent make the two expected below; a second kernel would make four.
  const kernels = processesWith('ipykernel_launcher').filter((pid) => folderOf(pid) === folder);
  const started = [...kernels, ...kernels.map((pid) => parentOf(pid)!)];
  expect(started).toHaveLength(2);
  // The timer lets evaluate return before the reload destroys the context it runs in.
  await page.evaluate('void setTimeout(() => location.reload())');
  // The joined text is empty only when every one of the command lines is, so one survivor keeps
  // the poll waiting.
  await expect.poll(() => started.map(commandLine).join(''), patience).toBe('');
  await application.join();
});
