/*
 * Restores earlier states of files from the timeline, with a history that is written to the home
 * folder before the application starts on it. One script goes back to old bytes, and one file goes
 * back to not existing. Between the two, the same absent state is asked for through a symbolic
 * link, which has to be refused.
 */
import { chmodSync, existsSync, readFileSync, readlinkSync, realpathSync, statSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { LocalHistoryStore } from '#core/main/workspace/history/local-history-store.ts';
import { startApplication } from '../driver/application.ts';
import { Editing } from '../driver/editing.ts';
import { makeProject } from '../driver/fixture.ts';

test('a checkpoint gives a script back with its rights, and deletes nothing through a link', async () => {
  const folder = realpathSync(makeProject({ 'run.sh': 'echo new\n', 'deep/target.txt': 'kept\n' }));
  const [script, target, link] = [join(folder, 'run.sh'), join(folder, 'deep/target.txt'), join(folder, 'link.txt')];
  chmodSync(script, 0o755);
  symlinkSync('deep/target.txt', link);
  const home = makeProject();
  const history = new LocalHistoryStore(join(home, '.config/Vorn/history'), () => 9);
  await history.pushImage(script, { kind: 'bytes', executable: true, bytes: Buffer.from('echo old\n') });
  // An absent image means that the file did not exist then, so restoring it deletes the file.
  await history.pushImage(target, { kind: 'absent' });
  await using application = await startApplication({ folder, home });
  const { page } = application;
  const editing = new Editing(application);
  const restore = async (): Promise<void> => {
    // After run.sh, whose timeline ends with two rows, waiting for exactly one also waits until
    // the timeline shows the next file.
    await expect.poll(() => page.locator('.timeline-row').count()).toBe(1);
    await page.locator('.timeline-row').getByRole('button', { name: 'Restore' }).click();
    await page.getByRole('dialog').getByRole('button', { name: 'Restore' }).click();
  };

  await editing.open('run.sh');
  await editing.run('Toggle timeline');
  await restore();
  await expect.poll(() => editing.text.textContent()).toBe('echo old');
  expect(statSync(script).mode & 0o777).toBe(0o755);
  // The restore adds a row of its own.
  await expect.poll(() => page.locator('.timeline-row').count()).toBe(2);

  await editing.open('link.txt');
  await restore();
  await page.getByText('“link.txt” could not be restored').waitFor();
  // Both the link and the file behind it must be untouched. Only when target.txt is opened by its
  // own path, below, may the same row delete it.
  expect([readlinkSync(link), readFileSync(target, 'utf8')]).toEqual(['deep/target.txt', 'kept\n']);

  await page.keyboard.press('Control+w');
  await editing.open('target.txt');
  await restore();
  await expect.poll(() => existsSync(target)).toBe(false);
});
