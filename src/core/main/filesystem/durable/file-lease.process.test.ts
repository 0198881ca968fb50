/*
 * Tests the leases with real lease files, first between calls in one process and then between
 * child processes. Every test gets its own lease directory, and each child script names that same
 * directory before its first lease, as otherwise the processes would not exclude each other. The
 * children run inline scripts that import the modules under test by absolute URL.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';

import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';

import { temporaryFolder } from '../testing/temporary-folder.ts';
import { holdCrossProcessFilesSync, withCrossProcessFileLease } from './file-lease.ts';
import { removeUnusedLeases, useFileLeaseDirectory } from './lease-file.ts';

/**
 * Quoted as JSON, the URL can stand in a script as a string literal. It is absolute because an
 * inline script has no file here to resolve a relative path from.
 */
const moduleOf = (name: string): string => JSON.stringify(new URL(`./${name}.ts`, import.meta.url).href);

let folder: string;

beforeEach(() => {
  folder = temporaryFolder();
  useFileLeaseDirectory(path.join(folder, 'leases'));
});

it('lets one piece of work run at a time for a file, whatever its spelling, and others for other files', async () => {
  // The link points at its own folder, so alias/a.json and a.json are one file and must share one
  // lease.
  symlinkSync('.', path.join(folder, 'alias'));
  const steps: string[] = [];
  const work = (name: string) => async (): Promise<void> => {
    steps.push(`${name} in`);
    await new Promise((resolve) => setTimeout(resolve, 20));
    steps.push(`${name} out`);
  };
  await Promise.all([
    withCrossProcessFileLease(path.join(folder, 'a.json'), work('first')),
    withCrossProcessFileLease(path.join(folder, 'alias', 'a.json'), work('second')),
    withCrossProcessFileLease(path.join(folder, 'b.json'), work('other')),
  ]);
  expect(steps.filter((step) => !step.startsWith('other'))).toEqual([
    'first in',
    'first out',
    'second in',
    'second out',
  ]);
  // The second piece finds the lease taken and pauses, while the other file's work starts before
  // the first has finished.
  expect(steps.slice(0, 2)).toEqual(['first in', 'other in']);
});

it('gives up after its time or when cancelled, without running the work', async () => {
  const file = path.join(folder, 'a.json');
  const work = vi.fn(async () => {});
  await withCrossProcessFileLease(file, async () => {
    await expect(withCrossProcessFileLease(file, work, { maxWaitMs: 30 })).rejects.toMatchObject({ code: 'EBUSY' });
    const cancelled = withCrossProcessFileLease(file, work, { signal: AbortSignal.timeout(10) });
    await expect(cancelled).rejects.toThrow();
    // A lease held by this very process is refused at once, without waiting, since blocking the
    // thread would keep its holder from ever finishing.
    expect(() => holdCrossProcessFilesSync([path.join(folder, 'b.json'), file])).toThrow(/using/);
  });
  expect(work).not.toHaveBeenCalled();
  // This would throw if the refused attempt above had kept the lease of b.json.
  holdCrossProcessFilesSync([path.join(folder, 'b.json'), file]).release();
});

it('excludes others also while lease files that nobody holds are removed', async () => {
  const count = path.join(folder, 'count');
  writeFileSync(count, '0');
  const [turns, processes] = [100, 3];
  // Each turn is a read, a pause and a write, so a failure to exclude shows as a lost increment:
  // two processes that both read 41 both write 42. Removing leases after 5 ms of age makes
  // removals collide with the others' attempts to lock.
  const script = `
    import { readFileSync, writeFileSync } from 'node:fs';
    const { removeUnusedLeases, useFileLeaseDirectory } = await import(${moduleOf('lease-file')});
    const { withCrossProcessFileLease } = await import(${moduleOf('file-lease')});
    useFileLeaseDirectory(${JSON.stringify(path.join(folder, 'leases'))});
    for (let turn = 0; turn < ${turns}; turn++) {
      await withCrossProcessFileLease(${JSON.stringify(count)}, async () => {
        const before = Number(readFileSync(${JSON.stringify(count)}, 'utf8'));
        await null;
        writeFileSync(${JSON.stringify(count)}, String(before + 1));
      });
      await removeUnusedLeases(5);
    }`;
  const children = Array.from({ length: processes }, () =>
    spawn(process.execPath, ['--input-type=module', '-e', script], { stdio: 'inherit' }),
  );
  await Promise.all(children.map((child) => once(child, 'exit')));
  // Three processes of 100 turns each must arrive at exactly 300.
  expect(readFileSync(count, 'utf8')).toBe(String(turns * processes));
  await removeUnusedLeases(0);
  expect(readdirSync(path.join(folder, 'leases'))).toEqual([]);
});

it('waits for a living process and takes over from a dead one', async () => {
  const file = path.join(folder, 'a.json');
  // The child drops the returned hold, but the lease module keeps the connection referenced, so
  // the lock lasts. The interval keeps the process alive until it is killed.
  const script = `
    const { useFileLeaseDirectory } = await import(${moduleOf('lease-file')});
    const { holdCrossProcessFilesSync } = await import(${moduleOf('file-lease')});
    useFileLeaseDirectory(${JSON.stringify(path.join(folder, 'leases'))});
    holdCrossProcessFilesSync([${JSON.stringify(file)}]);
    console.log('held');
    setInterval(() => {}, 1000);`;
  const child = spawn(process.execPath, ['--input-type=module', '-e', script], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  onTestFinished(() => void child.kill('SIGKILL'));
  // The first output proves that the child has the lease.
  await once(child.stdout, 'data');
  expect(() => holdCrossProcessFilesSync([file], { maxWaitMs: 20 })).toThrow(/using/);
  // Starts while the child still lives, so its first try fails and a later retry must succeed. A
  // killed process runs no release code; the system drops the lock.
  const takenOver = withCrossProcessFileLease(file, async () => 'ours');
  child.kill('SIGKILL');
  await expect(takenOver).resolves.toBe('ours');
});
