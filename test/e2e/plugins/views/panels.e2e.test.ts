/** Panels and dialogs that plugins draw of the window's widgets, worked by keys. */
import { execFileSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startApplication } from '../../../driver/application.ts';
import { Editing } from '../../../driver/editing.ts';
import { makeFolder } from '../../../driver/fixture.ts';
import { openPanel } from '../../../driver/plugins.ts';
import { projectsInTurn } from '../../../driver/projects.ts';
import { bundleSamplePlugin } from '../../../plugins/bundle.ts';
import { program } from '../../../program.ts';

const patience = { timeout: 120_000 };

/**
 * Every sample is built into the one application, also the one that fails at its start, so the
 * other panels have to work beside it. Each is bundled into a folder of its own, which lets them
 * be bundled at the same time.
 */
const openProject = projectsInTurn(async (project) => {
  const names = ['stations', 'broken-panel', 'lighthouse', 'shipyard', 'chronicle', 'treadmill'];
  const samples = await Promise.all(names.map((name) => bundleSamplePlugin(name, makeFolder())));
  return startApplication({
    folder: project,
    settings: { languageServers: [] },
    builtinPackages: samples.map(({ folder }) => folder),
  });
});

/**
 * The escape codes make "ok" bold and green and "the hull" cyan, and a bare one resets them. A
 * search sees the plain text, such as "plank 7 of the hull is in its place".
 */
const plank = (index: number) => `\x1b[1;32mok\x1b[m plank ${index} of \x1b[36mthe hull\x1b[m is in its place\r\n`;
const YARD = {
  'src/hull.ts': '',
  'build.log': Array.from({ length: 200 }, (_, index) => plank(index)).join(''),
  'hull.diff': `--- a/hull.ts\n+++ b/hull.ts\n@@ -1 +1 @@\n-const draught = 2;\n+const draught = 3;\n${' keel\n'.repeat(5000)}`,
  'a.diff': '@@ -1 +1 @@\n-a\n+b\n',
  'notes.md': 'Launch at **high water**.\n',
};
const HARBOUR = { 'pier.txt': '' };

/** The panels of one sample in a project. */
async function panelsOf(sample: string, ...project: Parameters<typeof openProject>) {
  const { application, folder } = await openProject(...project);
  const { page } = application;
  // The sample's title in the activity bar, in lower case, is also the last part of its view's id,
  // so one name serves both. Several panels of a sample may exist; the visible one is meant.
  const panel = page.locator(`[data-plugin-view="sample.${sample.toLowerCase()}"]:visible`);
  return {
    application,
    folder,
    page,
    panel,
    /** Once more when a project that has only just opened closes it. */
    async open(title: string): Promise<void> {
      const item = page.locator('.activity-flyout-item', { hasText: title });
      // Or what the panels say instead.
      const isOpen = async (): Promise<boolean | string[]> => {
        // An entry that is marked active is not clicked again; it is only asked whether its panel
        // can be seen. If not, the texts of the panels are returned, which can't equal true, so a
        // failed poll prints them as the reason.
        if ((await item.locator('.active').count()) > 0)
          return (await panel.isVisible()) || page.locator('.panel-body').allTextContents();
        await page.locator('.activity-group', { hasText: sample }).hover(patience);
        await item.click(patience);
        // The click proves nothing yet, so the next round has to find the entry active and the
        // panel visible.
        return false;
      };
      await expect.poll(isOpen, patience).toBe(true);
    },
    says: (text: string) => expect.poll(() => panel.locator('p[role=status]').textContent(), patience).toBe(text),
    async press(...keys: readonly string[]): Promise<void> {
      for (const key of keys) await page.keyboard.press(key);
    },
    async paint(language: string, theme: string): Promise<void> {
      application.changeSettings({ language, theme });
      // The page's language attribute tells that the new settings have arrived.
      await page.locator(`html[lang=${language}]`).waitFor({ state: 'attached' });
    },
  };
}

// First: the pictures are the same only in a window that was not used before.
test('a view changes nothing of what a question shows', async () => {
  const { application } = await openProject(YARD);
  const { page } = application;
  // Both pictures must agree to the byte, so nothing may be caught in the middle of a movement.
  await page.emulateMedia({ reducedMotion: 'reduce' });
  async function pictureOfQuestion() {
    // Away from its buttons, which show that they are pointed at.
    await page.mouse.move(0, 0);
    // Closing a document with unsaved text brings up the question. Escape below keeps the
    // document, so the same question can be asked a second time.
    await page.keyboard.press('Control+W');
    const { x, y, width, height } = (await page.getByRole('dialog').boundingBox())!;
    // Without its corners, where the window shows through.
    const clip = { x: x + 16, y: y + 16, width: width - 32, height: height - 32 };
    // The clip leaves out 16 pixels on each side, so a dialog of 400 by 200 is taken as 368 by
    // 168.
    const picture = await page.screenshot({ clip, animations: 'disabled' });
    await page.keyboard.press('Escape');
    return picture;
  }

  await page.keyboard.press('Control+N');
  await page.locator('.cm-content:focus').pressSequentially('unsaved');
  const undisturbed = await pictureOfQuestion();
  await page.locator('.activity-group', { hasText: 'Lighthouse' }).hover();
  await page.locator('.activity-flyout-item', { hasText: 'Glare' }).click();
  // Before the view is drawn there is no box and the width is undefined, so the poll goes on until
  // the view is spread over most of the window.
  const widthOfView = async () => (await page.getByText('Press Enter').boundingBox())?.width;
  await expect.poll(widthOfView, patience).toBeGreaterThan(1000);
  // The focus goes back to the document, so that the closing key asks about its text and doesn't
  // reach the view.
  await new Editing(application).text.focus();
  expect((await pictureOfQuestion()).equals(undisturbed)).toBe(true);
  await page.emulateMedia({ reducedMotion: null });
  // It covers all else that a later test would click.
  await page.getByText('Press Enter').evaluate((cover) => cover.remove());
});

/** Makes the page count its waiting timers and its object URLs. */
const COUNTING = `{
  const held = (window.held = new Set());
  const { setTimeout, setInterval } = window;
  const { createObjectURL } = URL;
  const hold = (id) => (held.add(id), id);
  window.setTimeout = (work, ...rest) => {
    const id = hold(setTimeout((...given) => (held.delete(id), work(...given)), ...rest));
    return id;
  };
  window.setInterval = (...given) => hold(setInterval(...given));
  URL.createObjectURL = (blob) => hold(createObjectURL(blob));
  for (const [owner, name] of [[window, 'clearTimeout'], [window, 'clearInterval'], [URL, 'revokeObjectURL']]) {
    const release = owner[name];
    owner[name] = (id) => (held.delete(id), release(id));
  }
}`;
/** What the rest of the window may make meanwhile. A leak in each redraw would be fifty. */
const SLACK = 20;

test('fifty redraws of every widget and a close leave no node, listener, timer or object URL', async () => {
  const { application } = await openProject(YARD);
  const { page } = application;
  const browser = await page.context().newCDPSession(page);
  // The counters must be in place before the first redraw. Timer ids are numbers and object URLs
  // are strings, so one set holds both. A timeout leaves the set when it runs or is cleared, an
  // interval or a URL when it is given back.
  await page.evaluate(COUNTING);

  async function count() {
    // Nodes that are free but not yet collected would still be counted, so a collection comes
    // first.
    await browser.send('HeapProfiler.collectGarbage');
    const { nodes, jsEventListeners } = await browser.send('Memory.getDOMCounters');
    return { nodes, listeners: jsEventListeners, held: await page.evaluate<number>('held.size') };
  }
  async function redrawAndClose(button: string): Promise<void> {
    await new Editing(application).run('Treadmill: Open');
    await page.getByRole('button', { name: button }).click();
    // Either the sample's status or a failure of its view is read, so a broken widget ends the
    // wait at once and its message shows in the next check, instead of a timeout after minutes.
    const status = () => page.evaluate(`document.querySelector('.mill-status, .plugin-view-failure').textContent`);
    await expect.poll(status, { timeout: 400_000, interval: 500 }).not.toBe('');
    expect(await status()).toBe(`${button} done`);
    await page.keyboard.press('Control+W');
    await page.locator('.mill-status').waitFor({ state: 'detached' });
  }

  // The short run comes first, so that whatever is made once and kept, such as caches, is already
  // in the numbers to compare with. The long run may then add fewer than 20 of each kind.
  await redrawAndClose('Few');
  const before = await count();
  await redrawAndClose('Many');
  // Some things are let go a little after the close, so each kind is counted again until it fits.
  // Its name is the message, which tells which one leaked.
  for (const kind of ['nodes', 'listeners', 'held'] as const) {
    await expect
      .poll(async () => (await count())[kind], { timeout: 30_000, message: kind })
      .toBeLessThan(before[kind] + SLACK);
  }
}, 500_000);

test('a list, a tree, a separator, suggestions, a diff and a review work by keys in a light and Russian window', async () => {
  const { application, page, panel, open, says, press, paint } = await panelsOf('Shipyard', YARD);
  await paint('ru', 'light-modern');
  await open('History');
  await panel.getByRole('option', { name: 'Commit 2 Ann' }).click(patience);
  // The list has 50000 commits, and its last row is awaited before Enter, which would otherwise
  // choose too early.
  await press('End');
  await panel.getByText('Commit 50000').waitFor(patience);
  await press('Enter');
  await says('Chose c50000');
  await press('Tab', 'ArrowDown', 'ArrowDown');
  await panel.getByRole('treeitem', { name: 'src' }).waitFor(patience);
  await press('Tab', 'Home', 'ArrowRight');
  await panel.getByRole('treeitem', { name: 'hull.ts' }).waitFor(patience);
  await press('ArrowRight', 'Enter');
  await says('Chose src/hull.ts');
  expect(await panel.getByRole('separator').getAttribute('aria-valuenow')).toBe('54');
  await application.takePicture('plugin-widgets-history');

  await open('Changes');
  // The letters are sent as single keys, as a person would type them, since the suggestions answer
  // to typing.
  await panel.getByRole('textbox', { name: 'Reviewer' }).pressSequentially('An', patience);
  await panel.getByRole('option', { name: 'Anders' }).waitFor(patience);
  await application.takePicture('plugin-widgets-suggestions');
  await panel.getByRole('option', { name: 'Anders' }).click();
  await says('Asked Anders');
  await press('Tab', 'Enter');
  await says('Row 3');
  await press('Tab', 'Tab', 'Enter');
  // The plugin's own texts stay English here, but this word of the review widget, "Accepted" in
  // Russian, follows the window's language.
  await panel.getByText('Принято').waitFor(patience);
  await application.takePicture('plugin-widgets-changes');
  await panel.locator('.cm-line').click();
  await press('Control+Space');
  await page.getByRole('option', { name: 'fathoms' }).waitFor(patience);
  await press('Escape');
  // The window is used by later tests, which look for English names, so the language and the theme
  // are put back.
  await paint('en', 'vorn-dark');
});

test('a log shows colours, is searched and follows a flood, beside the texts of resources', async () => {
  const { application, panel, open, says, press } = await panelsOf('Shipyard', YARD);
  await open('Output');
  await says('0 of 200');
  const log = panel.locator('[data-view-widget=log]');
  // The editor draws just the lines near its visible part, so a line that isn't found counts as
  // out of sight. A line counts as in sight when its top edge lies inside the log's box.
  const isInSight = (text: string) =>
    log.evaluate((element, wanted) => {
      const { top, bottom } = element.getBoundingClientRect();
      const line = [...element.querySelectorAll('.cm-line')].find(({ textContent }) => textContent.includes(wanted));
      return line !== undefined && line.getBoundingClientRect().top >= top && line.getBoundingClientRect().top < bottom;
    }, text);
  // Plank 199 is the last of the 200 lines, so the log has to open at its end.
  await expect.poll(() => isInSight('plank 199'), patience).toBe(true);
  await panel.locator('.plugin-diff-added').waitFor(patience);
  await panel.locator('strong', { hasText: 'high water' }).waitFor(patience);

  await panel.getByRole('textbox', { name: 'Find' }).fill('PLANK 7');
  // Upper case makes no difference: plank 7 and planks 70 to 79 are found, 11 in all. Plank 170 is
  // not, as its number begins with 1.
  await says('11 of 200');
  await log.getByRole('textbox').focus();
  await press('Enter', 'Enter');
  await expect.poll(() => isInSight('plank 70 '), patience).toBe(true);
  await application.takePicture('plugin-widgets-output');

  // No line has this word yet. It is searched for before the flood, so the count must also take in
  // lines that come later.
  await panel.getByRole('textbox', { name: 'Find' }).fill('Launched');
  await says('0 of 200');
  await log.hover();
  // The search moved the log away from its end. It follows new lines only from there, so it is
  // scrolled back before the flood starts.
  await application.page.mouse.wheel(0, 100_000);
  await expect.poll(() => isInSight('plank 199'), patience).toBe(true);
  await panel.getByRole('button', { name: 'Spill' }).click();
  await says('1 of 100000');
  await expect.poll(() => isInSight('Launched'), patience).toBe(true);
});

/**
 * Arguments are parted at spaces and can't contain any. Git's failure throws, so a broken
 * repository ends the test at its source.
 */
function git(folder: string, line: string, input = ''): string {
  return execFileSync(program('git'), line.split(' '), { cwd: folder, input, encoding: 'utf8' }).trim();
}

/** 150 commits, a merge at their end, and one change in the working tree. */
function makeHistory(folder: string): void {
  // The length stands for a number of bytes, so the texts have to stay ASCII.
  const data = (text: string): string => `data ${text.length}\n${text}\n`;
  // One number gives the mark, the time and the draught. Commit 12 is thus made at second 12 and
  // writes "draught = 12", so no two commits have the same time or content.
  const commit = (mark: number, subject: string, parents = ''): string =>
    `commit refs/heads/main\nmark :${mark}\ncommitter Ann <ann@example.test> ${mark} +0000\n${data(subject)}${parents}` +
    `M 644 inline src/hull.txt\n${data(`beam = 4\ndraught = ${mark}\n`)}\n`;
  const planks = Array.from({ length: 147 }, (_, at) => commit(at + 1, `Plank ${at + 1}`));
  // Keel names no parent and so continues from plank 147. Mast goes back to 147, which makes a
  // second line beside Keel, and Merge has both as parents.
  const end = [
    commit(148, 'Keel'),
    commit(149, 'Mast', 'from :147\n'),
    commit(150, 'Merge', 'from :149\nmerge :148\n'),
  ];
  git(folder, 'init -q -b main');
  git(folder, 'fast-import --quiet', [...planks, ...end].join(''));
  // The import leaves the working tree empty. Without this step the file's folder wouldn't exist
  // for the write below, and every file would count as deleted.
  git(folder, 'reset -q --hard');
  writeFileSync(join(folder, 'src/hull.txt'), 'beam = 4\ndraught = deep\n');
}

test("git's commits, files and changes are worked by keys alone, and a log follows its coloured patches", async () => {
  // The project starts without files, and the repository is made in its folder.
  const { application, folder, page, panel, open, says, press } = await panelsOf('Chronicle', {}, makeHistory);

  await open('Commits');
  await panel.getByRole('option', { name: 'Merge' }).click(patience);
  expect(await panel.locator('.plugin-lane-graph').count()).toBe(4);
  await press('End');
  // The match is exact because "Plank 1" is also the beginning of "Plank 10" and "Plank 147".
  await panel.getByText('Plank 1', { exact: true }).waitFor(patience);
  await press('Enter');
  // The commit without parents is plank 1, the list's last row, and Git gives the short hash to
  // compare with.
  await says(`Chose ${git(folder, 'log --max-parents=0 --format=%h')}`);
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
  // The index is asked directly: accepting in the view must have staged the file, not just said
  // so.
  expect(git(folder, 'diff --cached --name-only')).toBe('src/hull.txt');

  await open('Patches');
  const log = panel.locator('[data-view-widget=log]');
  // The number of lines is taken from Git's own output, so it needs no change when the commits
  // above do.
  const lines = git(folder, 'log -p').split('\n').length;
  const fromEnd = () => log.evaluate((each) => each.scrollHeight - each.scrollTop - each.clientHeight);
  const colourOf = (text: string) =>
    log
      .getByText(text)
      .last()
      .evaluate((each) => getComputedStyle(each).color);
  await says(`0 of ${lines}`);
  await expect.poll(fromEnd, patience).toBeLessThan(2);
  // Added lines, hunk headers and author lines must come out in three different colours; a set
  // would shrink if two were equal.
  expect(new Set([await colourOf('+'), await colourOf('@@'), await colourOf('Author')]).size).toBe(3);
  await panel.getByRole('button', { name: 'Again' }).click();
  await says(`0 of ${2 * lines}`);
  // The log stood at its end when the second copy came, so it must have moved along with it.
  await expect.poll(fromEnd, patience).toBeLessThan(2);

  await log.hover();
  await page.mouse.wheel(0, -2000);
  await expect.poll(fromEnd, patience).toBeGreaterThan(1000);
  await panel.getByRole('button', { name: 'Again' }).click();
  await says(`0 of ${3 * lines}`);
  // The person has scrolled up, so the third copy must not pull the log down. The distance then
  // grows by the copy's height, taken as more than 20 pixels a line, where a log that followed
  // would be near 0.
  await expect.poll(fromEnd, patience).toBeGreaterThan(lines * 20);

  await panel.getByRole('textbox', { name: 'Find' }).fill('plank 7');
  await says(`33 of ${3 * lines}`);
  await log.getByRole('textbox').focus();
  const current = () => log.locator('[data-match=current]').textContent();
  // Newest first, one copy's matches are 79 down to 70 and then 7. Two steps on and one back give
  // 79 again, and one more step back crosses to a 7.
  for (const [key, plankNumber] of [
    ['Enter', 79],
    ['Enter', 78],
    ['Shift+Enter', 79],
    ['Shift+Enter', 7],
  ] as const) {
    await press(key);
    await expect.poll(current, patience).toBe(`    Plank ${plankNumber}`);
  }
  await application.takePicture('plugin-git-patches');
}, 180_000);

test('views that are opened while a project opens stay open, also of a plugin', async () => {
  // The first project is opened just to have its folder; the second is the one that the change
  // starts from.
  const { folder } = await openProject(HARBOUR);
  const { application } = await openProject(YARD);
  const { page } = application;
  // The clicks run inside the change of project, so both views are opened before the new project
  // has settled.
  await application.changeProject(folder, async () => {
    await page.locator('[data-panel-key="sample.stations:stations"]').click(patience);
    await page.getByRole('button', { name: 'Testing', exact: true }).click();
  });
  await page.locator('[data-plugin-view="sample.stations"]:visible').waitFor(patience);
  // This is asked once, without waiting: by the time the plugin's view is there, the other must
  // not have been closed.
  expect(await page.locator('.testing-view').isVisible()).toBe(true);
});

test('the panel of a plugin that fails at its start says why, and offers to try again', async () => {
  const { application } = await openProject(HARBOUR);
  const { page } = application;
  const panel = page.locator('.panel-body');

  const reason = panel.getByRole('alert').getByText('No buoy answers');
  await openPanel(page.locator('[data-panel-key="sample.broken-panel:buoys"]'), reason);
  // The handle stays with this one element, where a locator would also find its successor. Once it
  // is gone, the same reason can come only from a second try and not from the first alert.
  const first = await panel.getByRole('alert').elementHandle();
  await panel.getByRole('button', { name: 'Retry' }).click();
  await first?.waitForElementState('hidden');
  await reason.waitFor();
});

test('a panel may be drawn before it is opened; one that never answers its mount says so', async () => {
  const { application } = await openProject(HARBOUR);
  const { page } = application;
  const lamp = page.getByText('The lamp is lit');

  // The panel is closed, so its text can be in the page but not in sight; waiting for it to be
  // visible would never end.
  await lamp.waitFor({ state: 'attached' });
  expect(await lamp.isVisible()).toBe(false);
  await page.locator('.activity-group', { hasText: 'Lighthouse' }).hover();
  await page.locator('.activity-flyout-item', { hasText: 'Fog' }).click();
  // The mount is never answered, so the message comes only after the window has given up waiting,
  // which needs a longer timeout.
  await page.locator('.panel-body').getByRole('alert').getByText('Lighthouse').waitFor({ timeout: 60_000 });
  await application.takePicture('plugin-mount-unanswered');
});

test("a plugin's panel starts it, answers the person, and opens its dialog; a refused operation fails the view", async () => {
  const { application } = await openProject(HARBOUR);
  const { page } = application;
  const panel = page.locator('.panel-body');
  const rows = () => panel.locator('.v-row').allTextContents();

  await page.locator('[data-panel-key="sample.stations:stations"]').click();
  await panel.getByRole('button', { name: 'Dover' }).click(patience);
  await panel.getByText('Chose Dover').waitFor();
  await panel.getByRole('textbox', { name: 'Filter' }).fill('ve');
  // The filter looks inside the names, not just at their start: "ve" is in both Cuxhaven and
  // Dover.
  await expect.poll(rows).toEqual(['Cuxhaven', 'Dover']);
  await panel.getByRole('textbox', { name: 'Query' }).click();
  await page.keyboard.press('End');
  await page.keyboard.type('!');
  await panel.getByRole('status').getByText('select 1 from tides!').waitFor();

  const add = panel.getByRole('button', { name: 'Add station' });
  const dialog = page.getByRole('dialog', { name: 'Add a station' });
  await add.click();
  await dialog.locator('input:focus').waitFor();
  await page.keyboard.type('L');
  // The first Escape is the list's: the form stays, with its text.
  await dialog.getByRole('option', { name: 'Le Conquet' }).waitFor();
  await page.keyboard.press('Escape');
  await dialog.getByRole('listbox').waitFor({ state: 'detached' });
  // The text is now "Le", because the Escape closed the suggestions without clearing what was
  // typed. The new letter brings them back.
  await page.keyboard.type('e');
  await dialog.getByRole('option', { name: 'Le Havre' }).waitFor();
  await page.keyboard.press('ArrowDown');
  await application.takePicture('plugin-dialog-suggestions');
  await page.keyboard.press('Enter');
  // Enter took the suggestion and didn't submit the form, so the dialog is still open with the
  // focus in its field.
  expect(await dialog.locator('input:focus').inputValue()).toBe('Le Havre');
  await page.keyboard.press('Tab');
  await page.keyboard.press('Space');
  await dialog.getByText('It has tides').waitFor();
  await page.keyboard.press('Tab');
  await page.keyboard.type('neap');
  await dialog.getByText('The key is short').waitFor();
  // Two steps lead past the field to the button that submits.
  await page.keyboard.press('Tab');
  await page.keyboard.press('Tab');
  await page.keyboard.press('Enter');
  await panel.getByText('The dialog ended with submit').waitFor();
  await panel.getByRole('textbox', { name: 'Filter' }).fill('Le');
  // The new station is in the list, so the dialog's answer has reached the panel.
  await expect.poll(rows).toEqual(['Le Havre']);

  await add.click();
  await dialog.locator('input:focus').waitFor();
  // No suggestions are open this time, so the first Escape already dismisses the dialog.
  await page.keyboard.press('Escape');
  await panel.getByText('The dialog ended with dismissed').waitFor();
  // The focus must return to the button that opened the dialog.
  await add.and(page.locator(':focus')).waitFor();

  await page.locator('[data-panel-key="sample.stations:stations"]').click({ button: 'right' });
  await page.getByRole('menuitem', { name: /left/ }).click();
  // The panel has moved once the button lies near the left edge. The filter and the changed query
  // are then read without waiting, as the move must not have drawn the view afresh.
  await expect.poll(async () => (await add.boundingBox())?.x).toBeLessThan(300);
  expect(await panel.getByRole('textbox', { name: 'Filter' }).inputValue()).toBe('Le');
  expect(await panel.getByRole('textbox', { name: 'Query' }).textContent()).toBe('select 1 from tides!');

  // This comes last because the view is replaced by the failure's message.
  await panel.getByRole('button', { name: 'Break' }).click();
  await panel.getByRole('alert').getByText('Stations: the plugin failed to draw it').waitFor();
});
