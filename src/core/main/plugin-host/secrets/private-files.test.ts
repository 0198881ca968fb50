/*
 * Exercises the private file store on real temporary folders: recovery after a crash at each step,
 * the identity check before a removal, the filter on journal rows, the ceiling on live files and
 * the Windows access-list path. The cases share one key, and two of them search the disk for its
 * bytes, so a leftover counts whatever its file is called.
 */
import { existsSync, globSync, readFileSync, renameSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { crashBeforeEachStep } from '../../filesystem/testing/crash-steps.ts';
import { temporaryFolder } from '../../filesystem/testing/temporary-folder.ts';
import { PLUGIN_PRIVATE_FILE_LIMITS } from './limits.ts';
import { PluginPrivateFiles, recoverAbandonedPrivateFiles } from './private-files.ts';

const KEY = Buffer.from('private key');

/**
 * The glob also yields folders, so the file test has to come first: reading a folder would throw.
 */
function keysBelow(folder: string): string[] {
  return globSync(path.join(folder, '**')).filter(
    (file) => statSync(file).isFile() && readFileSync(file).includes(KEY),
  );
}

test('wherever a process dies, the next start leaves no key of it, and every key of a running one', async () => {
  await crashBeforeEachStep({
    async prepare(folder) {
      // The name ".." is replaced by "secret", so this file too stays inside its own directory.
      return { folder, running: await new PluginPrivateFiles(path.join(folder, 'running')).materialize(KEY, '..') };
    },
    operate: async ({ folder }) => (await new PluginPrivateFiles(path.join(folder, 'dead')).materialize(KEY)).remove(),
    async verify({ folder, running }) {
      await recoverAbandonedPrivateFiles(folder, (instance) => instance === 'running');
      expect(keysBelow(folder)).toEqual([running.path]);
    },
  });
});

test('a file is its owner’s alone, and what took its place is not removed', async () => {
  const folder = temporaryFolder();
  const files = new PluginPrivateFiles(folder);
  const file = await files.materialize(KEY, 'my key/1');
  expect([path.basename(file.path), statSync(file.path).mode & 0o777]).toEqual(['my_key_1', 0o600]);
  // The path still leads to the same bytes, but through a link with another inode, so the removal
  // cannot prove it and leaves it.
  renameSync(file.path, path.join(folder, 'moved'));
  symlinkSync(path.join(folder, 'moved'), file.path);
  expect([await file.remove(), existsSync(file.path), files.liveCount()]).toEqual(['uncertain', true, 0]);
  expect(await new PluginPrivateFiles(folder).recover()).toEqual({ removed: 0, uncertain: 1 });
});

test('a receipt for a file outside the root is ignored', async () => {
  const [folder, directory] = [temporaryFolder(), temporaryFolder()];
  const file = path.join(directory, 'key');
  writeFileSync(file, KEY);
  const { dev, ino } = statSync(file, { bigint: true });
  // The id has the right form and the device and inode are the file's real ones, so the row can
  // fail on its paths alone.
  const receipt = { id: 'a'.repeat(32), directory, file, state: 'created', dev: `${dev}`, ino: `${ino}` };
  writeFileSync(path.join(folder, 'receipts.json'), JSON.stringify([receipt]));
  await new PluginPrivateFiles(folder).recover();
  expect(existsSync(file)).toBe(true);
});

test('calls at once do not pass the ceiling together, and a file that Windows cannot restrict is never filled', async () => {
  const [files, folder] = [new PluginPrivateFiles(temporaryFolder()), temporaryFolder()];
  const calls = Array.from({ length: PLUGIN_PRIVATE_FILE_LIMITS.liveFiles + 1 }, () => files.materialize(KEY));
  expect((await Promise.allSettled(calls)).filter(({ status }) => status === 'rejected')).toHaveLength(1);
  // This stub accepts directories and refuses files, so the attempt fails after the empty file is
  // opened and before a byte is written.
  const windows = new PluginPrivateFiles(folder, 'win32', (target) => statSync(target).isDirectory());
  await expect(windows.materialize(KEY)).rejects.toMatchObject({ code: 'private_file_failed' });
  expect([keysBelow(folder), windows.liveCount()]).toEqual([[], 0]);
});
