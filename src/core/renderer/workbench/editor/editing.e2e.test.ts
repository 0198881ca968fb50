import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { startApplication } from '#test/driver/application.ts';
import { Editing } from '#test/driver/editing.ts';
import { makeProject } from '#test/driver/fixture.ts';

const selection = (page: Page): Promise<string> => page.evaluate(() => String(getSelection()));

async function lines(editing: Editing): Promise<string> {
  return (await editing.text.locator('.cm-line').allTextContents()).map((line) => line.trim()).join('');
}

/** Types an abbreviation, and takes it from the suggestions. */
async function expand(page: Page, abbreviation: string): Promise<void> {
  await page.keyboard.type(abbreviation);
  const offer = page.getByRole('option', { name: `${abbreviation}Emmet abbreviation` });
  await offer.or(page.getByRole('option', { name: `${abbreviation} Emmet abbreviation` })).waitFor();
  // A list that has only just opened takes no key.
  await expect
    .poll(async () => {
      await page.waitForTimeout(150);
      await page.keyboard.press('Tab');
      return page.locator('.cm-tooltip-autocomplete').count();
    })
    .toBe(0);
}

test('abbreviations are expanded in HTML, JSX and CSS; tags are wrapped, balanced and removed', async () => {
  const folder = makeProject({
    'page.html': '<main>\n\n</main>',
    'view.jsx': 'view(<main>\n\n</main>)',
    'look.css': 'main {\n\n}',
  });
  await using application = await startApplication({ folder });
  const { page } = application;
  const editing = new Editing(application);
  const openAtSecondLine = async (name: string): Promise<void> => {
    await editing.open(name);
    await editing.text.locator('[class^="tok-"]').first().waitFor();
    await page.keyboard.press('ArrowDown');
  };

  for (const name of ['page.html', 'view.jsx']) {
    await openAtSecondLine(name);
    await expand(page, 'ul>li*3');
    await page.keyboard.type('1');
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
    await page.keyboard.press('ArrowUp');
    await page.keyboard.press('End');
    await page.keyboard.press('ArrowLeft');
    await editing.run('Emmet: remove tag');
    await expect.poll(() => lines(editing)).toContain('<ul><li>1</li>2<li><b>3</b></li></ul>');
  }

  await openAtSecondLine('look.css');
  await expand(page, 'm10');
  await expect.poll(() => lines(editing)).toBe('main {margin: 10px;}');
  await editing.run('Emmet: remove tag');
  await page.getByText('Tag commands work in HTML').first().waitFor();
});

test('minimap, guides and bracket colours go off and on in both themes; a selection grows and shrinks', async () => {
  const body =
    'function tide(hours) {\n    if (hours) {\n        return rise([hours, 12]);\n    }\n\n    return 0;\n}\n\n';
  await using application = await startApplication({ folder: makeProject({ 'tide.js': body.repeat(12) }) });
  const { page } = application;
  const editing = new Editing(application);
  await editing.open('tide.js');
  await editing.text.locator('.tok-keyword').first().waitFor();
  for (const key of ['ArrowDown', 'ArrowDown', 'End']) await page.keyboard.press(key);
  for (let step = 0; step < 9; step++) await page.keyboard.press('ArrowLeft');

  // The steps are the language server's.
  for (const grown of ['hours', 'hours, 12', '[hours, 12]']) {
    await page.keyboard.press('Shift+Alt+ArrowRight');
    await expect.poll(() => selection(page)).toBe(grown);
  }
  for (const shrunk of ['hours, 12', 'hours', '']) {
    await editing.run('Shrink selection');
    await expect.poll(() => selection(page)).toBe(shrunk);
  }

  await page.keyboard.press('End');
  const parts = ['.cm-minimap', '[style*="--indent-guides"]', '[style*="--bracket-guide"]', '.cm-bracket-level-4'];
  const shown = (): Promise<boolean[]> =>
    Promise.all(parts.map(async (part) => (await page.locator(`.cm-editor ${part}`).count()) > 0));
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
    await editing.tab('tide.js').click();
    await expect.poll(shown).toEqual(parts.map(() => on));
  };
  const strip = (): Promise<string> =>
    page.locator('.cm-minimap canvas').evaluate((canvas: HTMLCanvasElement) => canvas.toDataURL());
  await expect.poll(shown).toEqual([true, true, false, true]);
  await setAll(false);
  await setAll(true);
  await application.takePicture('editor-guides-dark');
  const dark = await strip();
  await editing.run('Switch between dark and light');
  await expect.poll(strip).not.toBe(dark);
  await application.takePicture('editor-guides-light');
  await setAll(false);
  await setAll(true);
});
