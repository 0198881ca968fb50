/*
 * Runs a sample plugin against a real SQLite file and checks the outcome from outside the
 * application. The command line tool makes the database and later reads the copy and the CSV
 * export, while /proc tells which process has the file open. That process must be found before the
 * report is awaited, since it is gone afterwards.
 */
import { execFileSync } from 'node:child_process';
import { readdirSync, readFileSync, readlinkSync, realpathSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startApplication } from '../../../driver/application.ts';
import { Editing } from '../../../driver/editing.ts';
import { makeProject } from '../../../driver/fixture.ts';
import { commandLine, processesWith } from '../../../driver/processes.ts';
import { bundleSamplePlugin } from '../../../plugins/bundle.ts';
import { program } from '../../../program.ts';

const patience = { timeout: 90_000 };

/**
 * The links in /proc name resolved absolute paths, so the file must be given as one. A process
 * that has ended or may not be inspected counts as not holding it.
 */
function holds(processId: number, file: string): boolean {
  const descriptors = `/proc/${processId}/fd`;
  try {
    return readdirSync(descriptors).some((name) => readlinkSync(join(descriptors, name)) === file);
  } catch {
    return false;
  }
}

test('a plugin changes, exports and copies a database; an endless query ends with its process', async () => {
  const folder = realpathSync(makeProject());
  const sqlite = (...words: string[]) => execFileSync(program('sqlite3'), words, { cwd: folder, encoding: 'utf8' });
  // The sum starts at 20, so 42 in the copy and the export shows that the plugin's change reached
  // both.
  sqlite('ledger.db', 'PRAGMA journal_mode = WAL; CREATE TABLE amounts AS SELECT 20 AS amount');
  const sample = await bundleSamplePlugin('ledger', makeProject());
  await using application = await startApplication({ folder, builtinPackages: [sample.folder] });
  await new Editing(application).run('Sample: Audit the ledger');

  await expect.poll(() => readdirSync(folder), patience).toContain('copy.db');
  const holders = processesWith('').filter((processId) => holds(processId, join(folder, 'ledger.db')));
  expect(holders).toHaveLength(1);
  await expect
    .poll(() => JSON.parse(readFileSync(join(folder, 'report.json'), 'utf8')), patience)
    .toEqual({ endless: 'sqlite_deadline', rows: [['42']] });
  await expect.poll(() => commandLine(holders[0]!), patience).toBe('');
  expect(sqlite('copy.db', 'SELECT sum(amount) FROM amounts')).toBe('42\n');
  expect(sqlite(':memory:', '.import --csv amounts.csv amounts', 'SELECT sum(amount) FROM amounts')).toBe('42\n');
}, 240_000);
