/** A sample plugin in the whole application that follows files, saves, the theme and the folders. */
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { startApplication } from '../driver/application.ts';
import { Editing } from '../driver/editing.ts';
import { makeProject } from '../driver/fixture.ts';
import { bundleSamplePlugin } from './bundle.ts';
import { program } from '../program.ts';

test('a plugin hears of the files that it follows, of saves and of the theme', async () => {
  const packages = mkdtempSync(join(tmpdir(), 'vorn-samples-'));
  onTestFinished(() => rmSync(packages, { recursive: true }));
  const sample = await bundleSamplePlugin('soundings', packages);
  const folder = makeProject({ 'a.txt': 'one\n', 'notes.md': 'one\n' });
  const git = (...parameters: string[]) => execFileSync(program('git'), parameters, { cwd: folder, stdio: 'pipe' });
  const commit = (): void => {
    git('add', '.');
    git('-c', 'user.name=A', '-c', 'user.email=a@localhost', 'commit', '--quiet', '--message', 'Change');
  };
  git('init', '--quiet');
  commit();
  git('checkout', '--quiet', '-b', 'many');
  mkdirSync(join(folder, 'docs'));
  for (let index = 0; index < 1000; index += 1) writeFileSync(join(folder, `docs/${index}.md`), 'many\n');
  commit();
  git('checkout', '--quiet', '-');
  await using application = await startApplication({ folder, builtinPackages: [sample.folder] });
  const { page } = application;
  const editing = new Editing(application);
  await page.getByRole('treeitem', { name: 'a.txt' }).waitFor();
  await page.locator('[data-panel-key="sample.soundings:soundings"]').click();
  const heard = () => page.getByRole('log').locator('p').allInnerTexts();
  const started = ['folders 1', expect.stringMatching(/^theme /)];
  await expect.poll(heard, { timeout: 60_000 }).toEqual(expect.arrayContaining(started));

  execFileSync('touch', ['notes.md', 'b.txt'], { cwd: folder });
  await expect.poll(heard).toContain('changed notes.md');

  await editing.run('Switch between dark and light');
  await expect.poll(heard).toEqual(expect.arrayContaining(['theme dark', 'theme light']));

  await editing.open('a.txt');
  await page.keyboard.type('text');
  await page.keyboard.press('Control+S');
  await expect.poll(heard).toContain('saved a.txt');
  expect(await heard()).not.toContain('changed b.txt');

  git('checkout', '--quiet', 'many');
  await expect.poll(heard, { timeout: 20_000 }).toContain('many files');
  await application.takePicture('plugin-subscriptions');
});
