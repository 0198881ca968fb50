/*
 * Drives the views that show a file's symbols, and checks that outline, breadcrumbs, sticky lines
 * and symbol search agree on where the cursor is. One test uses TypeScript files, the other a
 * Markdown file with and without language servers. Both read the page through `viewsOf`, whose
 * checks poll until the shown texts match. The steps build on each other, since each one starts
 * from the cursor and scroll position that the last one left.
 */
import type { Locator, Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { startApplication } from '../../driver/application.ts';
import { Editing } from '../../driver/editing.ts';
import { makeProject } from '../../driver/fixture.ts';

/**
 * Eighty lines make a section taller than the view, so that its heading can scroll away. The text
 * ends with a line break, and whatever follows begins on a new line.
 */
const filler = (line: string): string => `${line}\n`.repeat(80);

/**
 * The string given to `level` is the one type error. It lies in `heightAt`, and the outline has to
 * count it on the enclosing class as "Errors inside: 1".
 */
const FORECAST = `export const STEP = 6;

export class Forecast {
  heightAt(hour: number): number {
    const level: number = 'high';
    return hour + level;
  }

  table(): number {
${filler('    console.log(STEP);')}    return 0;
  }
}
`;
const GUIDE = `# Tides\n\n## Neap\n\n${filler('Weak.')}\n## Spring\n\n${filler('Strong.')}`;

/**
 * Each check compares the whole list in order, so a surplus or missing entry fails it as a wrong
 * name does. A string must match entirely, a pattern only where it says so.
 */
function viewsOf(page: Page) {
  const shows = (locator: Locator, texts: readonly (string | RegExp)[]): Promise<void> =>
    expect
      .poll(() => locator.allTextContents())
      .toEqual(texts.map((text) => (typeof text === 'string' ? text : expect.stringMatching(text))));
  return {
    outline: (...names: (string | RegExp)[]) => shows(page.locator('.outline-name'), names),
    selected: (name: string | RegExp) => shows(page.locator('.outline-row[aria-selected=true] .outline-name'), [name]),
    crumbs: (...names: (string | RegExp)[]) => shows(page.locator('.breadcrumb-label:visible'), names),
    pinned: (...lines: string[]) => shows(page.locator('.cm-sticky-text:visible'), lines),
    async search(keys: string, query: string, found: string | RegExp): Promise<void> {
      await page.keyboard.press(keys);
      await page.locator('.quick-pick-input').waitFor();
      await page.keyboard.type(query);
      // Enter takes whatever is selected, so the wanted entry must be the selected one before the
      // key is pressed.
      await page.locator('.quick-pick-item.selected', { hasText: found }).waitFor();
      await page.keyboard.press('Enter');
    },
  };
}

test('a TypeScript file: outline, breadcrumbs and sticky scroll follow the cursor, and its symbols are found', async () => {
  const folder = makeProject({
    'tsconfig.json': '{}\n',
    'src/forecast.ts': FORECAST,
    'src/station.ts': 'export function nearestStation(): void {}\n',
  });
  await using application = await startApplication({ folder });
  const { page } = application;
  const editing = new Editing(application);
  const { outline, selected, crumbs, pinned, search } = viewsOf(page);
  await page.getByText('The symbols of an open file show here.').waitFor();
  await editing.open('forecast.ts');
  await outline('STEP', 'Forecast', 'heightAt', 'level', 'table');
  await page.locator('.outline-row', { hasText: 'Forecast' }).getByTitle('Errors inside: 1').waitFor();

  await search('Control+F12', 'tab', 'table');
  await crumbs('src', 'forecast.ts', 'Forecast', 'table');
  await selected('table');
  // The cursor now stands behind the class, yet two lines are pinned: sticky lines follow the top
  // of the view, which is still inside `table`.
  await page.keyboard.press('Control+End');
  await pinned('export class Forecast {', '  table(): number {');
  await page.keyboard.type('function later() {}');
  await selected('later');
  // Rows count from 0, so this is the line of `table`. The click brings that line itself into
  // view, and only the class remains pinned.
  await page.locator('.cm-sticky-row').nth(1).click();
  await selected('table');
  await pinned('export class Forecast {');
  // Moves the view but not the cursor, so the breadcrumb list has to take its selected entry from
  // the cursor.
  await page.locator('.cm-scroller').evaluate((scroller) => scroller.scrollBy(0, 200));

  await page.keyboard.press('Control+Shift+Period');
  await page.keyboard.press('Enter');
  await page.getByRole('option', { name: 'table', selected: true }).waitFor();
  await application.takePicture('symbols');
  // `heightAt` comes right before `table` among the members of the class, so one step up reaches
  // it.
  await page.keyboard.press('ArrowUp');
  await page.keyboard.press('Enter');
  await crumbs('src', 'forecast.ts', 'Forecast', 'heightAt');

  // `station.ts` has not been opened so far, so this search has to reach beyond the open files.
  await search('Control+t', 'nearestSt', 'nearestStation');
  await crumbs('src', 'station.ts', 'nearestStation');
  await outline('nearestStation');
  await page.locator('.breadcrumbs:visible').getByRole('button', { name: 'station.ts' }).click();
  await page.getByRole('option', { name: 'forecast.ts' }).click();
  // The file comes back with its cursor where it was left, in `heightAt`.
  await selected('heightAt');
  await editing.run('Save all');
  await editing.tab('forecast.ts, unsaved').waitFor({ state: 'detached' });
});

// The pattern for Spring tells where the headings come from: with the server a name keeps its "##
// ", without one it is the bare text. The looser patterns, such as /Tides$/, fit both forms.
test.each([
  ['its server', {}, /^## Spring$/],
  ['no server', { languageServers: [] }, /^Spring$/],
])('a Markdown file with %s: its headings show everywhere', async (_name, settings, spring) => {
  const folder = makeProject({ 'guide.md': GUIDE });
  await using application = await startApplication({ folder, settings });
  const { page } = application;
  const editing = new Editing(application);
  const { outline, selected, crumbs, pinned, search } = viewsOf(page);
  await editing.open('guide.md');
  await outline(/Tides$/, /Neap$/, spring);
  await search('Control+F12', 'spr', 'Spring');
  await crumbs('guide.md', /Tides$/, spring);
  await selected(spring);
  // The jump shows Spring's heading while the top of the view is still in the text under Neap, so
  // Neap is pinned although Spring is selected.
  await pinned('# Tides', '## Neap');
  await page.keyboard.press('Control+End');
  await pinned('# Tides', '## Spring');
  await page.locator('.outline-row', { hasText: 'Neap' }).click();
  await crumbs('guide.md', /Tides$/, /Neap$/);

  await page.getByRole('button', { name: 'Outline' }).click();
  await page.getByRole('tree', { name: 'Outline' }).waitFor({ state: 'hidden' });
  await page.getByRole('button', { name: 'Outline' }).click();
  // The outline was hidden and shown again, and must find the cursor's heading without a new move
  // of the cursor.
  await selected(/Neap$/);
});
