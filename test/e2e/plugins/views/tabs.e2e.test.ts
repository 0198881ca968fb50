/** What plugins show in tabs: editors of their own, files that they draw, and notebooks. Nothing unsaved gets lost. */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { PluginContainerCapacityReport } from '#contracts/plugin-api/workers/container-reports.ts';
import { startApplication } from '../../../driver/application.ts';
import { Editing } from '../../../driver/editing.ts';
import { makeFolder } from '../../../driver/fixture.ts';
import { cardOf, openPlugins, press, storedSession } from '../../../driver/plugins.ts';
import { projectsInTurn } from '../../../driver/projects.ts';
import { bundleSamplePlugin } from '../../../plugins/bundle.ts';

/**
 * Bounds one wait, in milliseconds. It goes to polls and to locator waits alike, so a slow step is
 * tried again until it holds.
 */
const patience = { timeout: 90_000 };
/**
 * Bounds a whole test that waits many times. It leaves room for three waits that use up all of
 * their patience, 3 × 90 s = 270 s.
 */
const long = { timeout: 300_000 };

/** Two samples, and a third plugin with a tab of the same kind as the first one's. */
const openProject = projectsInTurn(async (folder) => {
  const almanac = await bundleSamplePlugin('almanac', makeFolder());
  // Built from the same sample as the first plugin, under another id and with its own command. It
  // takes over the first one's views from the bundled manifest, so the almanac has to be bundled
  // before it.
  const logbook = await bundleSamplePlugin('almanac', makeFolder(), {
    id: 'sample.logbook',
    activationEvents: ['onCommand:logbook.open', 'onView:query'],
    contributes: {
      commands: [{ id: 'logbook.open', title: { literal: 'Logbook: Open query' } }],
      views: almanac.manifest.contributes!.views!,
    },
  });
  const workbook = await bundleSamplePlugin('workbook', makeFolder());
  return startApplication({
    folder,
    builtinPackages: [almanac, logbook, workbook].map((sample) => sample.folder),
  });
});

/**
 * Gives the text of a workbook just as a save has to write it. Tests compare it with the file by
 * toBe, so the order of the keys, the indent of one space and the last line break all count.
 */
const stored = (...cells: readonly object[]): string => `${JSON.stringify({ kernel: 'py', cells }, null, 1)}\n`;
const print = { code: ['print(3)'] };
const sum = { code: ['1 + 1'], outputs: ['2'] };

const COAST = {
  'a.txt': 'text',
  'tides.csv': 'Brest,7\n',
  'locked.csv': 'Calais,5\n',
  'first.workbook': stored(sum, print),
};
const EMPTY = { 'b.txt': '' };
/** The sample never answers the save of a file whose name ends with "silent.csv". */
const SILENCE = {
  'tides.csv': 'Brest,7\n',
  'first-silent.csv': 'Calais,5\n',
  'second-silent.csv': 'Calais,5\n',
};
/**
 * One workbook that can be read, one of no length and one that isn't JSON. The last two are
 * expected to open as text.
 */
const SUMS = {
  'sums.workbook': stored(sum, print),
  'empty.workbook': '',
  'damaged.workbook': '{ not json',
};

const NEXT = { 'next.workbook': stored(sum), 'next.txt': '' };

/**
 * Opens a project and returns helpers bound to its application and folder. They look up
 * application.page and their locators anew at each call, so they can still be used after the
 * application was killed and started again.
 */
async function tabsOf(files: Readonly<Record<string, string>>) {
  const { application, folder } = await openProject(files);
  const queries = () => application.page.locator('.plugin-pane .cm-content').filter({ visible: true });
  const cells = () => application.page.locator('.notebook .cm-content').filter({ visible: true });
  // Reads innerText because it keeps the line breaks within a cell: two lines come out as
  // "print(3)\n5". The trim hides spaces at the ends, so only a comparison with the file can prove
  // those.
  const textsOfCells = () => cells().evaluateAll((all) => all.map((cell) => (cell as HTMLElement).innerText.trim()));
  // The table comes out flat, row after row: the rows "Brest,7" and "Dover,6" give four texts,
  // Brest, 7, Dover, 6.
  const fields = () => application.page.locator('.plugin-file-view td').filter({ visible: true }).allTextContents();
  return {
    application,
    folder,
    editing: new Editing(application),
    read: (name: string) => readFileSync(join(folder, name), 'utf8'),
    // The name also matches as a part of a longer one, so no file name in a project may contain
    // another that is opened this way.
    open: (name: string) => application.page.getByRole('treeitem', { name }).click(),
    save: () => application.page.keyboard.press('Control+S'),
    button: (name: string) => application.page.getByRole('button', { name, exact: true }).filter({ visible: true }),
    queries,
    // Compares the whole list of visible editors, in order. Without arguments it waits until none
    // is left.
    showsQueries: (...texts: string[]) => expect.poll(() => queries().allTextContents(), patience).toEqual(texts),
    // Adds to the end of the last visible query. A new one starts as "select ", so typing "tides"
    // gives "select tides".
    async typeQuery(text: string): Promise<void> {
      await queries().last().click();
      await application.page.keyboard.press('End');
      await application.page.keyboard.type(text);
    },
    // Works only for a query with unsaved text, since it counts on the question that Done then
    // brings up.
    async closeQuery(answer: string): Promise<void> {
      await press(application, 'Done');
      await press(application, answer);
    },
    showsTable: (...texts: string[]) => expect.poll(fields, patience).toEqual(texts),
    // Leaves the file with an unsaved row "Dover,6". It waits for the title with the file's name
    // first, so that the row can't go to a table that was open before.
    async addRowTo(name: string): Promise<void> {
      await application.page.getByRole('treeitem', { name }).dblclick();
      await application.page.getByText(`Table of ${name}`).waitFor(patience);
      await press(application, 'Add row');
      await expect.poll(fields, patience).toContain('Dover');
    },
    showsCells: (...texts: string[]) => expect.poll(textsOfCells, patience).toEqual(texts),
    // Counts cells from 0 among the visible ones. Control+End goes behind the last line of a cell,
    // where End would stop at the end of the clicked line.
    async typeIntoCell(cell: number, text: string): Promise<void> {
      await cells().nth(cell).click();
      await application.page.keyboard.press('Control+End');
      await application.page.keyboard.type(text);
    },
  };
}

test(
  "a plugin's tab, the file that it draws and a notebook are back after a crash; each answer to a close holds",
  long,
  async () => {
    const tabs = await tabsOf(COAST);
    const { application, folder, editing, read, open, save, button } = tabs;
    const { queries, showsQueries, typeQuery, closeQuery, showsTable, showsCells, typeIntoCell } = tabs;

    await open('first.workbook');
    await showsCells('1 + 1', 'print(3)');
    await typeIntoCell(0, ' + 1');
    await application.takePicture('notebook');
    await save();
    // Only the code differs: the output "2" stays although the sum has changed, and the second
    // cell still has no outputs. Overriding code after the spread keeps it ahead of outputs, as in
    // the file.
    const saved = stored({ ...sum, code: ['1 + 1 + 1'] }, print);
    await expect.poll(() => read('first.workbook'), patience).toBe(saved);
    await button('Remove cell').last().click({ force: true });
    await showsCells('1 + 1 + 1');
    // Removing a cell is undone like any other edit, and the cell comes back in its old place.
    await application.page.keyboard.press('Control+Z');
    await showsCells('1 + 1 + 1', 'print(3)');
    await button('Add a cell below').last().click({ force: true });
    // Typed without a click, so the new cell must have taken the focus.
    await application.page.keyboard.type('four');
    // The kill below gives no chance to store anything, so the test has to wait until the unsaved
    // text is stored.
    await expect.poll(() => application.storedTexts().join(), patience).toContain('four');

    await open('tides.csv');
    await showsTable('Brest', '7');
    await press(application, 'Add row');
    await showsTable('Brest', '7', 'Dover', '6');
    await expect.poll(() => application.storedTexts().join(), patience).toContain('Dover');
    await editing.open('a.txt');
    // Splits the editor area, so the query opens in a second group. The layout after the restart
    // is checked against this.
    await application.page.keyboard.press('Control+\\');
    await editing.run('Almanac: Open query');
    await showsQueries('select ');
    await press(application, 'Run');
    await typeQuery('tides');
    await expect.poll(() => storedSession(application), patience).toContain('select tides');
    await application.kill();
    await application.start();

    await showsQueries('select tides');
    // The count is part of what comes back: Run was pressed once before the kill and not again
    // since.
    await application.page.getByText('Brest, runs: 1').waitFor();
    const groups = application.page.locator('.group-content');
    // Two groups as before, and the plugin's tab is in the second one, which has index 1.
    expect([await groups.count(), await groups.nth(1).locator('.plugin-pane').count()]).toEqual([2, 1]);
    await press(application, 'Done');
    await application.page.getByText('has unsaved text').waitFor();
    await application.takePicture('plugin-tab');
    // Cancel has to leave the tab and its text alone, or the next close would find nothing to ask
    // about.
    await press(application, 'Cancel');

    // The tab goes but its text stays: the same command then brings up "select tides" and not a
    // fresh "select ".
    await closeQuery('Keep for later');
    await queries().waitFor({ state: 'detached' });
    await editing.run('Almanac: Open query');
    await showsQueries('select tides');

    await closeQuery('Export…');
    await application.choose(join(folder, 'query.sql'));
    await queries().waitFor({ state: 'detached' });
    expect(read('query.sql')).toBe('select tides');

    // After an export nothing is kept, so the command starts again from "select ".
    await editing.run('Almanac: Open query');
    await showsQueries('select ');
    await typeQuery('waves');
    // The text must be in the session first. Otherwise its absence after the discard would prove
    // nothing.
    await expect.poll(() => storedSession(application), patience).toContain('select waves');
    await closeQuery('Discard text');
    await expect.poll(() => storedSession(application), patience).not.toContain('select ');

    // The files are as they were, and their unsaved texts are there too.
    expect(read('first.workbook')).toBe(saved);
    await editing.tab('first.workbook').click();
    await showsCells('1 + 1 + 1', 'print(3)', 'four');
    // Saves again in every round of the poll, once a second, and reads at once. A write that comes
    // after the read is seen in the next round.
    const saveCells = async (): Promise<string> => {
      await save();
      return read('first.workbook');
    };
    await expect.poll(saveCells, { ...patience, interval: 1000 }).toContain('four');

    expect(read('tides.csv')).toBe('Brest,7\n');
    await editing.tab('tides.csv').click();
    await showsTable('Brest', '7', 'Dover', '6');
    await application.takePicture('plugin-file');
    await press(application, 'Source');
    await editing.text.getByText('Dover,6').waitFor();
    await application.takePicture('plugin-file-source');
    await save();
    await expect.poll(() => read('tides.csv'), patience).toBe('Brest,7\nDover,6\n');
    await button('Back to the view').click();
    // The table has no unsaved rows now, so a change from outside shows up in it. "Cork" has one
    // cell in place of two, which gives three fields and a reported problem.
    writeFileSync(join(folder, 'tides.csv'), 'Brest,8\nCork\n');
    await showsTable('Brest', '8', 'Cork');
    await application.page.keyboard.press('Control+Shift+M');
    await application.page.getByText('Not two cells').waitFor();

    await open('locked.csv');
    await showsTable('Calais', '5');
    await press(application, 'Add row');
    await showsTable('Calais', '5', 'Dover', '6');
    // The plugin refuses this save. The row stays out of the file, and the reason is shown.
    await save();
    await application.page.getByText('The table is locked').filter({ visible: true }).first().waitFor();
    expect(read('locked.csv')).toBe('Calais,5\n');
  },
);

test("a plugin's tab stays with its project", long, async () => {
  const { editing, showsQueries, typeQuery, closeQuery } = await tabsOf(COAST);
  await editing.run('Almanac: Open query');
  await showsQueries('select ');
  await typeQuery('tides');
  // The helpers from the first project are used on from here, with the other project in front.
  await openProject(EMPTY);
  await showsQueries();
  await openProject(COAST);
  await showsQueries('select tides');
  await closeQuery('Discard text');
  await showsQueries();
});

test('a notebook is still one when its project opens once more', long, async () => {
  const files = { 'kept.workbook': stored(sum) };
  const { open, showsCells } = await tabsOf(files);
  await open('kept.workbook');
  await showsCells('1 + 1');
  await openProject(EMPTY);
  await showsCells();
  await openProject(files);
  await showsCells('1 + 1');
});

test(
  "a notebook that is opened while the last project's plugins stop is one, also without sessions",
  long,
  async () => {
    // Opened first only so that its folder is there to change to. The project opened next is the
    // one whose plugins are slow to stop.
    const { folder } = await openProject(NEXT);
    const { application, open, showsCells } = await tabsOf({
      'slow.workbook': stored({ code: ['takes time to stop'] }),
    });
    await open('slow.workbook');
    await showsCells('takes time to stop');
    await application.applySettings({ restoreSession: false });
    // The callback opens the notebook during the change of project, while the cell that takes time
    // to stop holds up the old plugins.
    await application.changeProject(folder, async () => {
      await open('next.workbook');
      await showsCells('1 + 1');
      // Puts back the setting that was turned off above, so that the session is stored again.
      await application.applySettings({ restoreSession: true });
      // The session is stored once something has changed.
      await open('next.txt');
    });
  },
);

test('a drawn file follows a rename with its unsaved text; a save that is never answered leaves it unsaved', async () => {
  const { application, folder, editing, read, save, addRowTo } = await tabsOf(SILENCE);
  const { page } = application;

  await addRowTo('tides.csv');
  // The rename acts on the selected entry, which is still tides.csv from the double click in
  // addRowTo.
  await page.locator('#file-tree').focus();
  await page.keyboard.press('F2');
  await page.locator('#file-tree input').fill('waves.csv');
  await page.keyboard.press('Enter');
  await editing.tab('waves.csv').click();
  await page.getByText('Table of waves.csv').waitFor();
  await save();
  await expect.poll(() => read('waves.csv'), patience).toBe('Brest,7\nDover,6\n');
  // The save must go to the new name alone and not bring the old file back.
  expect(existsSync(join(folder, 'tides.csv'))).toBe(false);

  await addRowTo('first-silent.csv');
  await save();
  // The save is given up after 15 s, well within the 90 s of patience. The file on disk is still
  // the old one, and closing has to ask.
  await page.getByText('did not finish within 15s').filter({ visible: true }).first().waitFor(patience);
  await application.takePicture('plugin-save-unanswered');
  expect(read('first-silent.csv')).toBe('Calais,5\n');
  await page.keyboard.press('Control+W');
  await page.getByRole('dialog').getByText('first-silent.csv').first().waitFor();
  await page.getByRole('dialog').getByRole('button', { name: "Don't save" }).click();
  await editing.tab('first-silent.csv').waitFor({ state: 'detached' });
}, 180_000);

test('a plugin that crashes in the middle of a save loses neither the text of a file nor that of its own tab', async () => {
  const { application, editing, read, save, showsQueries, typeQuery, addRowTo } = await tabsOf(SILENCE);
  const { page } = application;

  await editing.run('Almanac: Open query');
  await showsQueries('select ');
  await typeQuery('tides');
  await addRowTo('second-silent.csv');
  // Asked before the save, so that the kill can follow it at once. The report tells which process
  // holds the plugin.
  const { containers } = await page.evaluate<PluginContainerCapacityReport>('vorn.pluginContainerCapacity()');
  const container = containers.find(({ plugins }) => plugins.some(({ pluginId }) => pluginId === 'sample.almanac'));
  await save();
  // The save of this file is never answered, so the kill surely falls in the middle of it. SIGKILL
  // gives the process no chance to clean up.
  process.kill(container!.pid!, 'SIGKILL');

  // With the plugin gone, the file shows as plain text, with the row that was never saved.
  await editing.text.getByText('Dover,6').waitFor(patience);
  await application.takePicture('plugin-crashed');
  expect(read('second-silent.csv')).toBe('Calais,5\n');
  await editing.type('Cork,4\n');
  await save();
  await expect.poll(() => read('second-silent.csv'), patience).toMatch(/Cork,4/);
  // Where the cursor stood is left open: the typed line is taken out, and the rest must be the old
  // text with its row.
  expect(read('second-silent.csv').replace('Cork,4\n', '')).toBe('Calais,5\nDover,6\n');

  await application.kill();
  await application.start();
  await editing.run('Almanac: Open query');
  await showsQueries('select tides');
}, 180_000);

test('the tabs and the unsaved texts of two plugins and a notebook are back after an orderly end', long, async () => {
  const tabs = await tabsOf({ 'last.workbook': stored(sum) });
  const { application, folder, editing, open, showsQueries, typeQuery, closeQuery, showsCells, typeIntoCell } = tabs;
  const runs = () => application.page.getByText('Brest, runs: 1').filter({ visible: true }).count();
  await open('last.workbook');
  await showsCells('1 + 1');
  writeFileSync(join(folder, 'last.workbook'), stored({ code: ['from elsewhere'] }));
  await showsCells('from elsewhere');
  for (const [index, name] of ['Almanac', 'Logbook'].entries()) {
    await application.page.keyboard.press('Control+\\');
    await editing.run(`${name}: Open query`);
    // The first round expects only "select ", the second "select Almanac" and then "select ". The
    // new tab comes last, which is where typeQuery types.
    await showsQueries(...['select Almanac'].slice(0, index), 'select ');
    await press(application, 'Run');
    await expect.poll(runs, patience).toBe(index + 1);
    await typeQuery(name);
  }
  // At once: nothing has had the time to be stored by itself, and the last key has not reached the notebook's text.
  await typeIntoCell(0, '!');
  await application.restart();
  await showsQueries('select Almanac', 'select Logbook');
  await showsCells('from elsewhere!');
  await expect.poll(runs, patience).toBe(2);
  await closeQuery('Discard text');
  await showsQueries('select Almanac');
  await closeQuery('Discard text');
  await showsQueries();
});

test('a notebook follows its text, and nothing is lost when its plugin ends', async () => {
  const tabs = await tabsOf(SUMS);
  const { application, folder, editing, read, open, save, button, showsCells, typeIntoCell } = tabs;

  await open('sums.workbook');
  await showsCells('1 + 1', 'print(3)');
  await button('Show as text').click();
  await editing.text.getByText('"print(3)"').click();
  await application.page.keyboard.press('End');
  // Each line of a cell is an entry of its own in the array. Adding ',"5"' behind "print(3)"
  // therefore gives the cell a second line.
  await application.page.keyboard.type(',"5"');
  await button('Back to the view').click();
  await showsCells('1 + 1', 'print(3)\n5');
  await typeIntoCell(1, ' unwritable');
  await application.page.getByText('A cell can’t be written.').first().waitFor();
  await save();
  // In the old file "print(3)" is the last entry, without a comma. A comma and a line break behind
  // it would mean that the refused cell had been written.
  expect(read('sums.workbook')).not.toContain('print(3)",\n');
  // Removes the ten letters but not the space typed before them, so the saved line is "5 ".
  for (let key = 0; key < 'unwritable'.length; key++) await application.page.keyboard.press('Backspace');
  await save();
  const mended = stored(sum, { code: ['print(3)', '5 '] });
  await expect.poll(() => read('sums.workbook'), patience).toBe(mended);

  writeFileSync(join(folder, 'sums.workbook'), stored({ code: ['from elsewhere'] }));
  await showsCells('from elsewhere');

  await open('damaged.workbook');
  await application.page.getByText('The workbook is damaged.').first().waitFor();
  await editing.text.getByText('{ not json').waitFor();
  await open('empty.workbook');
  // An empty file opens as empty text. The poll waits until the text of the damaged one is gone.
  await expect.poll(() => editing.text.textContent(), patience).toBe('');

  // A plugin that ends with changes that it can't write leaves them to the person.
  await editing.tab('sums.workbook').click();
  await typeIntoCell(0, '! unwritable');
  await application.page.getByText('A cell can’t be written.').first().waitFor();
  await openPlugins(application);
  // The reload ends the plugin while its cell still can't be written, so the text has to turn up
  // in an untitled document.
  await cardOf(application, 'sample.workbook').getByRole('button', { name: 'Reload' }).click();
  await application.page.getByText('The cells are in a new document').first().waitFor();
  await editing.tab('Untitled').click();
  await editing.text.getByText('from elsewhere! unwritable').waitFor();
});
