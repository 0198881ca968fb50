/** What an earlier version of the application left of agents' tasks, in the whole application. */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { ledgerRecord } from '#contracts/shared/ai-tasks/ledger/testing.ts';
import { dataDirectory } from '#core/main/plugin-host/manager/data-locations.ts';
import { stateKey } from '#core/main/workspace/store/state-directory.ts';
import { type Application, startApplication } from '../driver/application.ts';
import { Editing } from '../driver/editing.ts';
import { makeFolder, makeProject } from '../driver/fixture.ts';
import { bundleAgentPlugin } from './agent/package.ts';

/**
 * Two minutes, in the shape that both vi.waitFor and expect.poll take as their options.
 */
const PATIENT = { timeout: 120_000 };
const OWNER = 'sample.agents';

/** Of the fifth version, which knew no actions, content, sessions or reviews. */
function fifthVersion(title: string): string {
  // Just these parts are taken, so whatever else ledgerRecord returns stays out of the old ledger.
  const { task, events, attempts, contexts, effects, verifications, deliveries, recovery } = ledgerRecord();
  const named = { ...task, ownerPlugin: OWNER, presentation: { ...task.presentation, title } };
  const measured = { measurements: [], metricSummary: null, metricRevision: 0 };
  const record = { task: named, events, attempts, contexts, effects, verifications, deliveries, recovery, ...measured };
  // The revision differs from the schema: an upgrade has to raise schemaVersion from 5 to 8 and
  // leave ledgerRevision at 3, which the test checks.
  return JSON.stringify({ schemaVersion: 5, ledgerRevision: 3, records: [record] });
}

function put(file: string, text: string): string {
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, text);
  return file;
}

test('a ledger of an older version is upgraded, and one that the plugin itself kept is imported once', async () => {
  const home = makeFolder();
  const userData = join(home, '.config/Vorn');
  const builtinPackages = [(await bundleAgentPlugin(makeFolder())).folder];
  const [upgraded, imported] = [makeProject({ 'a.txt': 'one\n' }), makeProject({ 'b.txt': 'two\n' })];
  // The file is named by the key of the project's folder, so the two projects have separate
  // ledgers under the same owner.
  const ledgerOf = (folder: string): string => join(userData, 'agent-ledgers', OWNER, `${stateKey(folder)}.json`);
  const [old, legacy] = [fifthVersion('Upgraded'), fifthVersion('Imported')];
  // Both files have to lie there before the application starts. This one is where the application
  // keeps ledgers, the next one in the plugin's own data directory.
  put(ledgerOf(upgraded), old);
  const source = put(join(dataDirectory(userData, OWNER, stateKey(imported)), 'tasks/ledger.json'), legacy);

  const start = (folder: string): Promise<Application> => startApplication({ folder, home, builtinPackages });
  async function shows({ page }: Application, task: string): Promise<void> {
    const tasks = page.getByLabel('Tasks', { exact: true }).getByRole('button');
    const panel = page.getByRole('button', { name: 'Agents', exact: true }).first();
    const retry = page.getByRole('button', { name: 'Retry', exact: true });
    // Under load a plugin may take too long to start, and then offers to be started again.
    const look = async (): Promise<void> => {
      // One look clicks at most once and then waits for a task. If none comes within 30 seconds it
      // throws, and vi.waitFor looks again, by then perhaps at another state of the panel.
      if (await retry.isVisible()) await retry.click();
      else if (!(await page.getByRole('button', { name: 'New claude', exact: true }).isVisible())) await panel.click();
      await tasks.first().waitFor({ timeout: 30_000 });
    };
    await vi.waitFor(look, PATIENT);
    // The whole list is compared, so a task that was imported twice would fail here.
    await expect.poll(() => tasks.allTextContents(), PATIENT).toEqual([task]);
  }

  await using application = await start(upgraded);
  await shows(application, '1. Upgraded (running)');
  expect(JSON.parse(readFileSync(ledgerOf(upgraded), 'utf8'))).toMatchObject({ schemaVersion: 8, ledgerRevision: 3 });
  // The upgrade leaves the old text, byte for byte, in a file that carries the old schema number.
  const copy = join(dirname(ledgerOf(upgraded)), 'rollback', `${stateKey(upgraded)}.schema-5.json`);
  expect(readFileSync(copy, 'utf8')).toBe(old);

  await new Editing(application).run('Open folder');
  await application.choose(imported);
  await application.page.getByRole('dialog').getByRole('button', { name: 'In its place' }).click();
  // The tree has to show the new project first, or the panel could still be that of the project
  // before.
  await application.page.getByRole('treeitem', { name: 'b.txt' }).waitFor();
  await shows(application, '1. Imported (running)');
  // The second start uses the same home, so it meets the ledger that the first one imported as
  // well as its source, which is still there.
  await application.kill();
  await using again = await start(imported);
  await shows(again, '1. Imported (running)');
  expect(readFileSync(source, 'utf8')).toBe(legacy);
  expect(existsSync(ledgerOf(imported))).toBe(true);
}, 900_000);
