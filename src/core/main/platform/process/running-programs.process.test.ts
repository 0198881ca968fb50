/*
 * Checks that what a dead process left behind, be it a running program or a temporary folder, is
 * cleared away, while what belongs to a living one stays. Both tests set up a dead and a living
 * owner side by side and look at what remains.
 */
import { spawn, spawnSync } from 'node:child_process';
import { existsSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { makeProject } from '#test/driver/fixture.ts';
import { removeAbandonedFolders, temporaryPrefix } from '../../filesystem/temporary-folders.ts';
import { isProcessAlive } from './process-alive.ts';
import { RunningPrograms } from './running-programs.ts';
import { spawnDirectly } from './supervised-child.ts';

test.skipIf(process.platform === 'win32')('a start ends what a dead process left running, and no other', async () => {
  const directory = makeProject();
  // Each instance is told which others are alive. The one called 'new' knows only 'living', so the
  // program of 'dead' counts as abandoned although it still runs.
  const instances = (id: string, ...alive: string[]) => ({ id, isAlive: (other: string) => alive.includes(other) });
  const written = () => readdirSync(join(directory, 'programs')).toSorted();
  const start = (id: string) =>
    new RunningPrograms(directory, instances(id)).recording(spawnDirectly)('sleep', ['600'], { detached: true });
  const [dead, living] = [start('dead'), start('living')];
  try {
    // Both records must be on disk before the next instance looks for them.
    await vi.waitFor(() => expect(written()).toEqual(['dead', 'living']));
    await new RunningPrograms(directory, instances('new', 'living')).endAbandoned();
    await vi.waitFor(() => expect(isProcessAlive(dead.pid!)).toBe(false));
    expect([isProcessAlive(living.pid!), written()]).toEqual([true, ['living']]);
  } finally {
    for (const child of [dead, living]) child.kill('SIGKILL');
  }
  await vi.waitFor(() => expect(written()).toEqual([]));
});

test('the folders of dead processes are removed, and no others', async () => {
  const child = spawn(process.execPath, ['-e', 'setTimeout(() => {}, 60_000)']);
  // The prefix contains this process's id; putting another in its place makes the folder look like
  // that process's own.
  const folderOf = (pid: number | undefined) =>
    mkdtempSync(join(tmpdir(), temporaryPrefix('native-service').replace(String(process.pid), String(pid))));
  // `spawnSync` returns after its program has ended, which gives an id that no longer runs.
  const [own, living, dead] = [process.pid, child.pid, spawnSync(process.execPath, ['--version']).pid].map(folderOf);
  try {
    await removeAbandonedFolders();
    expect([own, living, dead].map((folder) => existsSync(folder!))).toEqual([true, true, false]);
  } finally {
    child.kill('SIGKILL');
    for (const folder of [own, living]) rmSync(folder!, { recursive: true });
  }
});
