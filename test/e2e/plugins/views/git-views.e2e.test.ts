/*
 * Builds a small Git repository with a known shape, then works a sample plugin's commit and patch
 * views on it by keys and wheel. Expected hashes, staged files and line counts are asked from Git
 * itself, so the views are compared with the real repository. The steps depend on each other:
 * focus moves from widget to widget by Tab, and the log grows by one copy with each press of its
 * button.
 */
import { execFileSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startApplication } from '../../../driver/application.ts';
import { makeFolder } from '../../../driver/fixture.ts';
import { bundleSamplePlugin } from '../../../plugins/bundle.ts';
import { program } from '../../../program.ts';

const patience = { timeout: 15_000 };

/** 150 commits, a merge at their end, and one change in the working tree. */
function makeRepository() {
  const folder = makeFolder({});
  // The line is split at each space, so no argument may contain one; longer data goes in through
  // standard input.
  const git = (line: string, input = ''): string =>
    execFileSync(program('git'), line.split(' '), { cwd: folder, input, encoding: 'utf8' }).trim();
  // The count must be in bytes for fast-import, which equals the string's length as long as the
  // text is ASCII: "Keel" gives "data 4".
  const data = (text: string): string => `data ${text.length}\n${text}\n`;
  // The mark also serves as the commit's time in seconds and as the draught, so every commit is
  // later than the one before and changes the file. Without a "from" line the commit follows the
  // branch's current tip.
  const commit = (mark: number, subject: string, parents = ''): string =>
    `commit refs/heads/main\nmark :${mark}\ncommitter Ann <ann@example.test> ${mark} +0000\n${data(subject)}${parents}` +
    `M 644 inline src/hull.txt\n${data(`beam = 4\ndraught = ${mark}\n`)}\n`;
  const planks = Array.from({ length: 147 }, (_, at) => commit(at + 1, `Plank ${at + 1}`));
  // Keel follows plank 147 by itself, Mast is set on 147 as well, and Merge joins the two, which
  // gives the history its second lane.
  const end = [
    commit(148, 'Keel'),
    commit(149, 'Mast', 'from :147\n'),
    commit(150, 'Merge', 'from :149\nmerge :148\n'),
  ];
  git('init -q -b main');
  git('fast-import --quiet', [...planks, ...end].join(''));
  // An import writes objects and the branch but no files, so the index and the working tree are
  // filled here, before the file is changed.
  git('reset -q --hard');
  writeFileSync(join(folder, 'src/hull.txt'), 'beam = 4\ndraught = deep\n');
  return { folder, git };
}

test("git's commits, files and changes are worked by keys alone, and a log follows its coloured patches", async () => {
  const { folder, git } = makeRepository();
  const sample = await bundleSamplePlugin('chronicle', makeFolder({}));
  await using application = await startApplication({ folder, builtinPackages: [sample.folder] });
  const { page } = application;
  const panel = page.locator('[data-plugin-view="sample.chronicle"]:visible');
  const status = () => panel.locator('p[role=status]').textContent();
  const says = (text: string) => expect.poll(status, patience).toBe(text);
  async function press(...keys: readonly string[]): Promise<void> {
    for (const key of keys) await page.keyboard.press(key);
  }
  async function open(title: string): Promise<void> {
    await page.locator('.activity-group', { hasText: 'Chronicle' }).hover(patience);
    await page.locator('.activity-flyout-item', { hasText: title }).click(patience);
  }

  await open('Commits');
  await panel.getByRole('option', { name: 'Merge' }).click(patience);
  expect(await panel.locator('.plugin-lane-graph').count()).toBe(4);
  await press('End');
  await panel.getByText('Plank 1', { exact: true }).waitFor(patience);
  await press('Enter');
  await says(`Chose ${git('log --max-parents=0 --format=%h')}`);
  await panel.getByRole('treeitem', { name: 'src/' }).waitFor(patience);
  await press('Tab', 'Home', 'ArrowRight');
  await panel.getByRole('treeitem', { name: 'hull.txt' }).waitFor(patience);
  await press('ArrowRight', 'Enter');
  await says('Chose src/hull.txt');
  await press('Tab', 'ArrowUp');
  await expect.poll(() => panel.getByRole('separator').getAttribute('aria-valuenow'), patience).toBe('48');
  await press('Tab', 'Enter');
  await says('Row 3');
  await application.takePicture('plugin-git-commits');
  await press('Tab', 'Enter');
  await panel.getByText('Accepted').waitFor(patience);
  expect(git('diff --cached --name-only')).toBe('src/hull.txt');

  await open('Patches');
  const log = panel.locator('[data-view-widget=log]');
  const lines = git('log -p').split('\n').length;
  // This is 0 at the very end; the checks allow up to 2 because scroll positions can be fractions
  // of a pixel.
  const fromEnd = () => log.evaluate((each) => each.scrollHeight - each.scrollTop - each.clientHeight);
  const colourOf = (text: string) =>
    log
      .getByText(text)
      .last()
      .evaluate((each) => getComputedStyle(each).color);
  await says(`0 of ${lines}`);
  await expect.poll(fromEnd, patience).toBeLessThan(2);
  expect(new Set([await colourOf('+'), await colourOf('@@'), await colourOf('Author')]).size).toBe(3);
  await panel.getByRole('button', { name: 'Again' }).click();
  await says(`0 of ${2 * lines}`);
  await expect.poll(fromEnd, patience).toBeLessThan(2);

  await log.hover();
  await page.mouse.wheel(0, -2000);
  await expect.poll(fromEnd, patience).toBeGreaterThan(1000);
  await panel.getByRole('button', { name: 'Again' }).click();
  await says(`0 of ${3 * lines}`);
  await expect.poll(fromEnd, patience).toBeGreaterThan(lines * 20);

  await panel.getByRole('textbox', { name: 'Find' }).fill('plank 7');
  // Plank 7 and planks 70 to 79 match, 11 in each copy of the log, and there are three copies by
  // now.
  await says(`33 of ${3 * lines}`);
  await log.getByRole('textbox').focus();
  const current = () => log.locator('[data-match=current]').textContent();
  // The log has the newest commit first, so a copy's matches run 79, 78 and so on to 70, then 7.
  // Going back from a copy's first match therefore lands on a 7. Git indents messages by four
  // spaces.
  for (const [key, plank] of [
    ['Enter', 79],
    ['Enter', 78],
    ['Shift+Enter', 79],
    ['Shift+Enter', 7],
  ] as const) {
    await press(key);
    await expect.poll(current, patience).toBe(`    Plank ${plank}`);
  }
  await application.takePicture('plugin-git-patches');
}, 180_000);
