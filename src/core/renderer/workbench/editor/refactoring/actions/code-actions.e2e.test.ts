/*
 * Runs the whole application on a small project and takes one file through a spelling fix, sorted
 * imports and an extraction with a rename. The steps share one editor, and each needs the text
 * that the one before it left. Waiting for the changed text keeps a step from starting too early.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startApplication } from '#test/driver/application.ts';
import { Editing } from '#test/driver/editing.ts';
import { makeProject } from '#test/driver/fixture.ts';

/**
 * Two flaws are planted: `levle` misspells `level`, and `rise` is imported before `ebb`.
 */
const MAIN = `import { rise, ebb } from './tides';

export function level(hour: number): number {
  return rise * hour - ebb;
}

export const peak = levle(6);
`;

test('the light bulb mends a name, imports are organized, and an extracted function is named in place', async () => {
  const folder = makeProject({
    'tsconfig.json': '{ "compilerOptions": { "strict": true, "module": "esnext", "moduleResolution": "bundler" } }\n',
    'tides.ts': 'export const ebb = 1, rise = 2;\n',
    'main.ts': MAIN,
  });
  // `await using` closes the application when the test ends, also after a failure.
  await using application = await startApplication({ folder });
  const { page } = application;
  const editing = new Editing(application);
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
  await page.keyboard.press('End');
  // End stands behind the semicolon. One step left skips it, and 17 steps with Shift select
  // exactly `rise * hour - ebb`.
  await page.keyboard.press('ArrowLeft');
  for (const _ of 'rise * hour - ebb') await page.keyboard.press('Shift+ArrowLeft');
  await page.keyboard.press('Control+Shift+R');
  await page.getByRole('menuitem', { name: 'Extract' }).click();
  await page.getByRole('menuitem', { name: 'Extract to function in module scope' }).waitFor();
  await application.takePicture('refactorings');
  await page.keyboard.press('Escape');
  await page.keyboard.press('Escape');

  // Nothing is selected anew: the command needs the selection made above.
  await editing.run('Extract function');
  await page.getByRole('textbox', { name: 'New name for “newFunction”' }).waitFor();
  await application.takePicture('inline-rename');
  await page.keyboard.type('height');
  await page.keyboard.press('Enter');
  await editing.text.getByText('function height(').waitFor();
  await page.keyboard.press('Control+s');
  // The save ends some time after the key press, hence the polling. The `s` flag lets the pattern
  // run from the call to the declaration lines below.
  await expect.poll(() => readFileSync(join(folder, 'main.ts'), 'utf8')).toMatch(/return height\(.*function height\(/s);
});
