/*
 * Drives the running application through its editor as a person would, with keys, menus and
 * clicks, and checks what appears on screen, what is selected and what reaches the disk. The tests
 * share one window and one folder of fixture files, whose contents are shaped to give exact match
 * counts, line numbers and caret positions. Results arrive late, so most steps wait or poll before
 * the next key goes out. Changing a fixture can therefore shift the counts and key presses of a
 * test further down.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { startApplication } from '#test/driver/application.ts';
import { Editing } from '#test/driver/editing.ts';
import { makeFolder } from '#test/driver/fixture.ts';
import { startOnce } from '#test/driver/start-once.ts';

/**
 * The misspelt call gives the quick fix something to mend, and the imports stand out of
 * alphabetical order so that organizing them has a visible effect.
 */
const MAIN = `import { rise, ebb } from './tides';

export function level(hour: number): number {
  return rise * hour - ebb;
}

export const peak = levle(6);
`;

/**
 * The return line lies four brackets deep, two braces, a parenthesis and a square bracket, which
 * the check for the fourth bracket colour needs.
 */
const TIDE =
  'function tide(hours) {\n    if (hours) {\n        return rise([hours, 12]);\n    }\n\n    return 0;\n}\n\n';

/**
 * The word stands twice in one file and once in another, hence "3 matches in 2 files". The third
 * file must stay as it is, and the "\r\n" breaks must survive replacing and undoing.
 */
const COUNTERS = {
  'open.txt': 'counter\r\nand a line feed\ncounter\r\n',
  'closed.txt': 'the counter\n',
  'other.txt': 'x\n',
};

/** One window for all tests: each opens files of its own. */
const running = startOnce(async () => {
  const folder = makeFolder({
    'tsconfig.json': '{ "compilerOptions": { "strict": true, "module": "esnext", "moduleResolution": "bundler" } }\n',
    'tides.ts': 'export const ebb = 1, rise = 2;\n',
    'main.ts': MAIN,
    'tide.js': TIDE.repeat(12),
    'page.html': '<main>\n\n</main>',
    'view.jsx': 'view(<main>\n\n</main>)',
    'look.css': 'main {\n\n}',
    'a.ts': 'export const tide1 = 1;\n',
    'src/b.ts': `${'// filler\n'.repeat(200)}export const tide22 = 2;\n`,
    'notes.txt': 'nothing\n',
    ...COUNTERS,
  });
  const application = await startApplication({ folder });
  const dispose = () => application[Symbol.asyncDispose]();
  return {
    application,
    folder,
    page: application.page,
    editing: new Editing(application),
    [Symbol.asyncDispose]: dispose,
  };
});

const selection = (page: Page): Promise<string> => page.evaluate(() => String(getSelection()));

/**
 * Trims and joins the lines, so that expectations depend neither on indentation nor on where lines
 * break.
 */
async function lines(editing: Editing): Promise<string> {
  return (await editing.text.locator('.cm-line').allTextContents()).map((line) => line.trim()).join('');
}

/** Types an abbreviation, and takes it from the suggestions. */
async function expand(page: Page, abbreviation: string): Promise<void> {
  await page.keyboard.type(abbreviation);
  // The label and its detail may be read with or without a space between them, so either name is
  // accepted.
  const offer = page.getByRole('option', { name: `${abbreviation}Emmet abbreviation` });
  await offer.or(page.getByRole('option', { name: `${abbreviation} Emmet abbreviation` })).waitFor();
  // A list that has only just opened takes no key.
  await expect
    .poll(async () => {
      // Tab is pressed again on each poll until the list has gone; the pause gives a fresh list
      // time to accept it.
      await page.waitForTimeout(150);
      await page.keyboard.press('Tab');
      return page.locator('.cm-tooltip-autocomplete').count();
    })
    .toBe(0);
}

test('minimap, guides and bracket colours go off and on in both themes; a selection grows and shrinks', async () => {
  const { application, page, editing } = await running();
  await editing.open('tide.js');
  await editing.text.locator('.tok-keyword').first().waitFor();
  // Goes to the end of "return rise([hours, 12]);" on the third line. Nine steps left from there
  // cross ";)]21 ,sr" and leave the caret inside "hours", where growing starts.
  for (const key of ['ArrowDown', 'ArrowDown', 'End']) await page.keyboard.press(key);
  for (let step = 0; step < 9; step++) await page.keyboard.press('ArrowLeft');

  // The steps are the language server's.
  for (const grown of ['hours', 'hours, 12', '[hours, 12]']) {
    await page.keyboard.press('Shift+Alt+ArrowRight');
    await expect.poll(() => selection(page)).toBe(grown);
  }
  // Shrinking goes back through the same steps and ends with a bare caret, an empty selection.
  for (const shrunk of ['hours, 12', 'hours', '']) {
    await editing.run('Shrink selection');
    await expect.poll(() => selection(page)).toBe(shrunk);
  }

  await page.keyboard.press('End');
  const parts = ['.cm-minimap', '[style*="--indent-guides"]', '[style*="--bracket-guide"]', '.cm-bracket-level-4'];
  // One flag per entry of `parts`, in the same order: whether at least one such element is in the
  // editor.
  const shown = (): Promise<boolean[]> =>
    Promise.all(parts.map(async (part) => (await page.locator(`.cm-editor ${part}`).count()) > 0));
  // The minimap command only toggles, so a call must ask for the opposite of its present state.
  // The checkboxes are set outright, whatever they were before.
  const setAll = async (on: boolean): Promise<void> => {
    await editing.run('Toggle minimap');
    await page.keyboard.press('Control+,');
    await page
      .getByRole('searchbox')
      .or(page.getByPlaceholder(/Search/))
      .first()
      .fill('Editor');
    for (const name of ['Indentation guides', 'Lines between brackets', 'Colour pairs of brackets']) {
      await page.getByLabel(name).setChecked(on);
    }
    // The parts are looked for in an editor, so the file's tab has to come back in front of the
    // settings.
    await editing.tab('tide.js').click();
    await expect.poll(shown).toEqual(parts.map(() => on));
  };
  const strip = (): Promise<string> =>
    page.locator('.cm-minimap canvas').evaluate((canvas: HTMLCanvasElement) => canvas.toDataURL());
  // The state at the start: lines between brackets are off and the other three parts are on.
  // Waiting for it also makes sure that the first toggle turns the minimap off.
  await expect.poll(shown).toEqual([true, true, false, true]);
  await setAll(false);
  await setAll(true);
  await application.takePicture('editor-guides-dark');
  // The minimap is painted on a canvas and has no elements to inspect, so its whole image is
  // compared before and after the theme changes.
  const dark = await strip();
  await editing.run('Switch between dark and light');
  await expect.poll(strip).not.toBe(dark);
  await application.takePicture('editor-guides-light');
  await setAll(false);
  await setAll(true);
});

test('the light bulb mends a name, imports are organized, and an extracted function is named in place', async () => {
  const { application, folder, page, editing } = await running();
  await editing.open('main.ts');

  await page.locator('.cm-lsp-diagnostic-error').getByText('levle').click();
  await page.locator('.cm-lsp-lightbulb-fix').click();
  await application.takePicture('quick-fixes');
  await page.getByRole('menuitem', { name: "Change spelling to 'level'" }).click();
  await editing.text.getByText('peak = level(6)').waitFor();

  await editing.run('Organize imports');
  await editing.text.getByText("import { ebb, rise } from './tides';").waitFor();
  await page.getByText('Imports organized').first().waitFor();

  await editing.text.getByText('return').click();
  // End stands behind the semicolon and one step left goes before it. Then one Shift+ArrowLeft per
  // character, 17 in all, selects exactly the returned expression.
  await page.keyboard.press('End');
  await page.keyboard.press('ArrowLeft');
  for (const _ of 'rise * hour - ebb') await page.keyboard.press('Shift+ArrowLeft');
  await page.keyboard.press('Control+Shift+R');
  await page.getByRole('menuitem', { name: 'Extract' }).click();
  await page.getByRole('menuitem', { name: 'Extract to function in module scope' }).waitFor();
  await application.takePicture('refactorings');
  await page.keyboard.press('Escape');
  await page.keyboard.press('Escape');

  // The menu was opened for its picture and closed again; the command now works on the selection
  // that is still there.
  await editing.run('Extract function');
  await page.getByRole('textbox', { name: 'New name for “newFunction”' }).waitFor();
  await application.takePicture('inline-rename');
  await page.keyboard.type('height');
  await page.keyboard.press('Enter');
  await editing.text.getByText('function height(').waitFor();
  await page.keyboard.press('Control+s');
  // Read from disk, so it covers the save as well. The `s` flag lets the dot cross line breaks:
  // the call must come first and the new function after it.
  await expect.poll(() => readFileSync(join(folder, 'main.ts'), 'utf8')).toMatch(/return height\(.*function height\(/s);
});

test('text is replaced in all files after a review, and everything is taken back', async () => {
  const { application, folder, page, editing } = await running();
  // Reads the files anew on each call, which lets a poll wait for a write.
  const files = (): Record<string, string> =>
    Object.fromEntries(Object.keys(COUNTERS).map((name) => [name, readFileSync(join(folder, name), 'utf8')]));
  // Only this file is opened, so the replacement has to reach both an open document and a file
  // without an editor.
  await page.getByRole('treeitem', { name: 'open.txt' }).dblclick();
  await page.getByRole('tab', { name: 'open.txt' }).waitFor();

  await page.keyboard.press('Control+Shift+h');
  await page.getByPlaceholder('Find', { exact: true }).fill('counter');
  await page.getByText('3 matches in 2 files').waitFor();
  await page.getByPlaceholder('Replace with').fill('total');
  await page.getByRole('button', { name: 'Review replacements' }).click();
  await page.getByText('3 of 3 changes in 2 files').waitFor();
  await application.takePicture('review-of-replacements');
  await page.keyboard.press('Control+Enter');
  await page.getByText('Changed 2 files').waitFor();
  await page.getByRole('tab', { name: 'open.txt' }).click();
  // The open document is saved by hand here, while closed.txt is expected on disk without a save
  // of its own.
  await page.keyboard.press('Control+s');
  const after = { ...COUNTERS, 'open.txt': 'total\r\nand a line feed\ntotal\r\n', 'closed.txt': 'the total\n' };
  await expect.poll(files).toEqual(after);

  await editing.run('Undo last refactoring');
  await page.getByText('Taken back').waitFor();
  // Taking back changes the open document too, so it needs another save before the disk matches
  // the start.
  await page.keyboard.press('Control+s');
  await expect.poll(files).toEqual(COUNTERS);
});

test('a pattern is found in the popup, looked at file by file, and opened at its line', async () => {
  const { application, page, editing } = await running();
  const popup = page.getByRole('dialog', { name: 'Find in files' });
  const previewed = (): Promise<string[]> =>
    popup.locator('.find-popup-preview-row.selected .find-popup-preview-text').allTextContents();
  await editing.open('notes.txt');
  // "tide333" exists only in the unsaved editor. The third match below shows that the search reads
  // open documents and not just the disk.
  await editing.type('unsaved tide333 ');

  await page.keyboard.press('Control+Shift+F');
  await page.keyboard.type('tide\\d+');
  // Taken literally, the pattern occurs nowhere; only the ".*" flag turns it into an expression
  // with matches.
  await popup.getByText('Nothing found').waitFor();
  await popup.locator('.fif-flag', { hasText: '.*' }).click();
  await popup.getByText('3 matches in 3 files').waitFor();
  const rows = await popup.locator('.find-popup-text').allTextContents();
  for (const row of rows) {
    // The selected line of the preview must equal the text of the result reached, so the preview
    // has to follow each arrow key.
    await expect.poll(previewed).toEqual([row]);
    await page.keyboard.press('ArrowDown');
  }
  await application.takePicture('find-popup');

  const before = (await popup.boundingBox())!;
  // Six pixels inside the bottom right corner, where the popup can be taken hold of and dragged
  // larger.
  const corner = [before.x + before.width - 6, before.y + before.height - 6] as const;
  await page.mouse.move(...corner);
  await page.mouse.down();
  await page.mouse.move(corner[0] + 120, corner[1] + 80);
  await page.mouse.up();
  const resized = (await popup.boundingBox())!;
  expect([resized.width, resized.height]).toEqual([Math.round(before.width + 120), Math.round(before.height + 80)]);

  await page.keyboard.press('Escape');
  await popup.waitFor({ state: 'detached' });
  // Closing the popup must give the focus back to the text.
  await expect.poll(() => editing.text.evaluate((text) => text === document.activeElement)).toBe(true);

  await page.keyboard.press('Control+Shift+F');
  // "tide2+" matches "tide22" only as an expression, so this relies on the flag staying on since
  // the popup was last open.
  await page.keyboard.type('tide2+');
  await popup.getByText('1 match in 1 file').waitFor();
  // Position and size must outlast closing.
  expect(await popup.boundingBox()).toEqual(resized);
  await page.keyboard.press('Enter');
  await editing.tab('b.ts').waitFor();
  await page.getByText('Ln 201').waitFor();
  await expect.poll(() => selection(page)).toBe('tide22');

  await page.keyboard.press('Control+Shift+F');
  await popup.getByRole('button', { name: 'Open in the panel' }).click();
  await page.locator('.fif-panel').getByText('1 match in 1 file').waitFor();
});

test('abbreviations are expanded in HTML, JSX and CSS; tags are wrapped, balanced and removed', async () => {
  const { page, editing } = await running();
  const openAtSecondLine = async (name: string): Promise<void> => {
    await editing.open(name);
    // Coloured tokens show that the language is loaded; the caret then goes to the empty second
    // line.
    await editing.text.locator('[class^="tok-"]').first().waitFor();
    await page.keyboard.press('ArrowDown');
  };

  for (const name of ['page.html', 'view.jsx']) {
    await openAtSecondLine(name);
    await expand(page, 'ul>li*3');
    await page.keyboard.type('1');
    // Tab leads from one list item to the next, so each gets its own text and the caret ends
    // behind the "3".
    for (const text of ['2', '3']) {
      await page.keyboard.press('Tab');
      await page.keyboard.type(text);
    }
    await expect.poll(() => lines(editing)).toContain('<main><ul><li>1</li><li>2</li><li>3</li></ul></main>');

    await editing.run('Emmet: select outer tag');
    await editing.run('Emmet: select outer tag');
    await expect.poll(() => selection(page)).toBe('<li>3</li>');
    await editing.run('Emmet: select inner tag');
    await expect.poll(() => selection(page)).toBe('3');
    await editing.run('Emmet: wrap with abbreviation');
    await page.getByRole('dialog').getByRole('textbox').fill('b');
    await page.keyboard.press('Enter');
    await expect.poll(() => lines(editing)).toContain('<li><b>3</b></li>');
    // From the third item up to the second: the caret lands inside its closing tag, so that
    // removing the tag leaves a bare "2" between the other items.
    await page.keyboard.press('ArrowUp');
    await page.keyboard.press('End');
    await page.keyboard.press('ArrowLeft');
    await editing.run('Emmet: remove tag');
    await expect.poll(() => lines(editing)).toContain('<ul><li>1</li>2<li><b>3</b></li></ul>');
  }

  await openAtSecondLine('look.css');
  await expand(page, 'm10');
  await expect.poll(() => lines(editing)).toBe('main {margin: 10px;}');
  // A style sheet has no tags, and the command must answer with a message.
  await editing.run('Emmet: remove tag');
  await page.getByText('Tag commands work in HTML').first().waitFor();
});
