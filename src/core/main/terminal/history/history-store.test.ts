/*
 * Runs the store on real SQLite files, with a clock set by the test and an empty environment, so
 * that no variable of the machine leads to its own shell histories.
 */
import { readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { expect, it, onTestFinished } from 'vitest';
import { DAY_MS } from '#core/shared/terminal/history-list.ts';
import { makeProject } from '#test/driver/fixture.ts';
import { TerminalHistoryStore } from './history-store.ts';

function storeIn(homeDir: string, now = () => 100 * DAY_MS) {
  const files = { databaseFile: join(homeDir, 'db'), legacyFile: join(homeDir, 'old.json') };
  const store = new TerminalHistoryStore({ ...files, homeDir, environment: {}, now, publish() {} });
  onTestFinished(() => store.dispose());
  return store;
}

async function seeded(homeDir: string): Promise<string[]> {
  const store = storeIn(homeDir);
  // The first call opens the database and starts the import, which `flush` awaits; the second list
  // shows its result.
  store.list();
  await store.flush();
  return store.list().map(({ command }) => command);
}

it('imports zsh’s own encoding, and no part of a command of several lines', async () => {
  const home = makeProject();
  // In latin1 each character is one byte. 0x83 marks the next byte, and B1 with the bit 20 flipped
  // is 91, so D1 83 B1 becomes D1 91, which is ё in UTF-8.
  const lines = ': 1:0;for a in b\\\ndo rm c\\\ndone\n: 2:0;echo \xD1\x83\xB1\n: 3:0; private\n';
  writeFileSync(join(home, '.zsh_history'), lines, 'latin1');
  expect(await seeded(home)).toEqual(['echo ё']);
});

it('prefers the file of earlier versions, and keeps every backup of it', async () => {
  const legacy = JSON.stringify({ version: 1, entries: [{ command: 'make', at: 5 }, { command: 'A_TOKEN=1 make' }] });
  // The first backup name is already taken, which forces a numbered one.
  const home = makeProject({ 'old.json': legacy, 'old.json.migrated': '', '.bash_history': 'ls\n' });
  expect(await seeded(home)).toEqual(['make']);
  expect(readdirSync(home).filter((name) => name.startsWith('old'))).toEqual([
    'old.json.migrated',
    'old.json.migrated.2',
  ]);
});

it('counts the runs of a command, and drops those past the retention', () => {
  let now = 0;
  const store = storeIn(makeProject(), () => now);
  store.record({ command: 'make', cwd: '/a', exitCode: 1 });
  now = 31 * DAY_MS;
  store.record({ command: 'make ', cwd: '/b', exitCode: 0 });
  expect(store.list()).toEqual([{ command: 'make', cwd: '/b', exitCode: 0, at: now, count: 2 }]);
  expect(() => store.setRetentionDays(5)).toThrow('Unsupported terminal history retention: 5');
  // The cutoff is now day 1, so the run at time 0 goes and the count falls from 2 to 1.
  store.setRetentionDays(30);
  expect([store.list()[0]?.count, store.clear()]).toEqual([1, 1]);
});

it('refuses the database of a newer version', () => {
  const home = makeProject();
  using database = new DatabaseSync(join(home, 'db'));
  database.exec('PRAGMA user_version = 2');
  expect(() => storeIn(home).list()).toThrow('schema 2 is newer than supported 1');
});
