/*
 * Checks what someone new to the application meets first: editors that keep their place, links,
 * pictures, a conflict on save, and unusual file names. One folder and one application are made on
 * the first call of `running` and shared by all the tests, so tabs and panels stay open from one
 * to the next. Each test changes something through the page or directly on the disk and then waits
 * until the window shows the result.
 */
import { copyFileSync, existsSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { expect, test } from 'vitest';
import { startApplication } from '../driver/application.ts';
import { Editing } from '../driver/editing.ts';
import { makeFolder } from '../driver/fixture.ts';
import { startOnce } from '../driver/start-once.ts';

/**
 * The text has to be much taller than the window, so that a lost scroll position can be noticed.
 */
const lines = Array.from({ length: 500 }, (_, index) => `line ${index + 1}\n\n`).join('');

/** Each test has files of its own. */
const running = startOnce(async () => {
  const folder = makeFolder({
    'long.md': lines,
    'empty.txt': '',
    'links.md': '[live](https://example.org) [inert](other.md)\n',
    'deep/target.txt': 'target',
    'conflict.txt': lines,
    '\\': 'one',
    'a\\b': 'two',
    'a/b': 'three',
  });
  // The link sits beside the folder `deep`, and its relative target is resolved from there.
  symlinkSync('deep/target.txt', join(folder, 'link.txt'));
  copyFileSync(new URL('../../resources/readme/workbench.png', import.meta.url), join(folder, 'picture.png'));
  const application = await startApplication({ folder });
  // `Editing` wraps the same application, so its commands and the page act on one window.
  return Object.assign(application, { folder, editing: new Editing(application) });
});

test('an editor stays where it is while groups and previews come and go', async () => {
  const { page, editing } = await running();
  await editing.open('empty.txt');
  await editing.open('long.md');
  const scroller = page.locator('.cm-scroller', { hasText: 'line' });
  await scroller.evaluate((element) => (element.scrollTop = 6_000));
  const groups = page.locator('.editor-group');
  const isInPlace = async (count: number): Promise<void> => {
    await expect.poll(() => groups.count()).toBe(count);
    // The position may be off by less than 50 pixels, since the layout shifts a little when the
    // width changes; a jump to the top fails.
    await expect.poll(() => scroller.evaluate((element) => element.scrollTop)).toBeCloseTo(6_000, -2);
  };

  await editing.run('Split right');
  await isInPlace(2);
  await groups.nth(1).getByRole('button', { name: 'Close this group' }).click();
  await isInPlace(1);
  // The preview takes a group of its own, so the count rises to two and falls again with the
  // second toggle.
  await editing.run('Toggle preview');
  await isInPlace(2);
  await editing.run('Toggle preview');
  await isInPlace(1);
  // The box is measured while there is just one group, and the tab is dropped 20 pixels inside its
  // right edge to split it.
  const { width, height } = (await groups.boundingBox())!;
  await editing.tab('long.md').dragTo(groups, { targetPosition: { x: width - 20, y: height / 2 } });
  await isInPlace(2);
  await editing.tab('long.md').dragTo(editing.tab('empty.txt'));
  await isInPlace(1);
});

test('a stranger finds the file in the title, a link’s file, the timeline, and no garbage in a picture', async () => {
  const application = await running();
  const { page, folder, editing } = application;
  await editing.open('link.txt');
  // The editor shows the text of `deep/target.txt`, though the tab was opened by the name of the
  // link.
  await expect.poll(() => editing.text.textContent()).toBe('target');
  await expect.poll(() => page.title()).toBe(`link.txt – ${basename(folder)} – Vorn`);

  await editing.run('Toggle timeline');
  await page.getByRole('tab', { name: 'Timeline', selected: true }).waitFor();

  await editing.open('links.md');
  await editing.run('Toggle preview');
  // The computed colour is compared, so it makes no difference which style rule sets the two links
  // apart.
  const colorOf = (text: string): Promise<unknown> =>
    page
      .locator('.markdown-content a', { hasText: text })
      .evaluate((link) => link.ownerDocument.defaultView!.getComputedStyle(link).color);
  expect(await colorOf('inert')).not.toBe(await colorOf('live'));

  await page.getByRole('treeitem', { name: 'picture.png' }).dblclick();
  await page.getByText('This file is not text, so').waitFor();
  expect(await editing.text.count()).toBe(0);
  await application.takePicture('first-sight');
});

test('a comparison opens at its first change', async () => {
  const application = await running();
  const { page, folder, editing } = application;
  await editing.open('conflict.txt');
  // The edit goes to the end, where the other text will be too, so the difference lies some 1,000
  // lines down.
  await page.keyboard.press('Control+End');
  await editing.type('mine');
  writeFileSync(join(folder, 'conflict.txt'), `${lines}theirs`);
  // The label shows that the window knows of both changes; only then does a save raise the
  // question.
  await editing.tab('conflict.txt: changed on disk, unsaved').waitFor();
  await page.keyboard.press('Control+s');
  await page.getByRole('dialog').waitFor();
  await application.takePicture('conflict');
  await page.getByRole('button', { name: 'Compare' }).click();
  // Lines far from the visible part are not drawn, so finding this text proves that the comparison
  // opened at the change.
  await page.locator('.diff-pane').getByText('theirs').waitFor();
});

test('a backslash in a name is a character like any other', async () => {
  const { page, folder, editing } = await running();
  const row = (name: string) => page.getByRole('treeitem', { name, exact: true });
  await row('a').click();
  // The file named with a lone backslash has to be the last one opened, because F2 renames the
  // selected row.
  for (const [name, text] of Object.entries({ b: 'three', 'a\\b': 'two', '\\': 'one' })) {
    await row(name).dblclick();
    await expect.poll(() => editing.text.textContent()).toBe(text);
    await expect.poll(() => row(name).getAttribute('aria-selected')).toBe('true');
  }
  await page.locator('#file-tree').focus();
  await page.keyboard.press('F2');
  await page.locator('#file-tree input').fill('c');
  await page.keyboard.press('Enter');
  // The pattern matches the whole name, as a plain `c` could also be found in `conflict.txt`.
  await editing.tab(/^c$/).waitFor();
  expect([existsSync(join(folder, '\\')), readFileSync(join(folder, 'c'), 'utf8')]).toEqual([false, 'one']);
});
