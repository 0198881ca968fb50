import { appendFileSync, cpSync, existsSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { type Application, startApplication } from '../../driver/application.ts';
import { Editing } from '../../driver/editing.ts';
import { projectsInTurn } from '../../driver/projects.ts';

const openProject = projectsInTurn((folder) => startApplication({ folder }));

/**
 * Returns a function and not the lines, so that `expect.poll` can read them afresh at each try.
 * Editors in hidden tabs are left out.
 */
const linesOf =
  ({ page }: Application) =>
  () =>
    page.locator('.cm-content:visible .cm-line').allTextContents();

test('the project’s own Prettier formats by the project’s rules, and one undo takes that back', async () => {
  const files = { '.prettierrc': '{ "semi": false, "singleQuote": true }', 'a.ts': 'const  a = "x";\nlet b={c:1};' };
  const { application, folder } = await openProject(files, (project) => {
    const own = join(project, 'node_modules/prettier');
    cpSync(join(import.meta.dirname, '../../../node_modules/prettier'), own, { recursive: true });
    // The copy leaves a file beside itself when it runs. Without that trace, the same result could
    // have come from another Prettier that follows the same rules.
    appendFileSync(join(own, 'bin/prettier.cjs'), '\nrequire("fs").writeFileSync(__filename + ".ran", "");\n');
  });
  const editing = new Editing(application);
  await editing.open('a.ts');
  await editing.type('// typed\n');
  await editing.run('Format document');
  // The empty last entry stands for the line break that Prettier puts at the end.
  await expect.poll(linesOf(application)).toEqual(['// typed', "const a = 'x'", 'let b = { c: 1 }', '']);
  expect(existsSync(join(folder, 'node_modules/prettier/bin/prettier.cjs.ran'))).toBe(true);

  await application.page.keyboard.press('Control+z');
  // The typed comment is still there, so the undo took back the formatting alone and all of it.
  await expect.poll(linesOf(application)).toEqual(['// typed', 'const  a = "x";', 'let b={c:1};']);
});

test('without one, the application’s Prettier or the language server formats; a broken configuration is named', async () => {
  const { application } = await openProject({
    'a.css': 'a{color:red}',
    'b.ts': 'let  b=1;\n',
    'broken/c.css': 'c{top:0}',
    'broken/prettier.config.cjs': 'module.exports = { semi: };',
  });
  const { page } = application;
  const editing = new Editing(application);
  await editing.open('a.css');
  await page.keyboard.press('Shift+Alt+F');
  await expect.poll(linesOf(application)).toEqual(['a {', '  color: red;', '}', '']);
  await page.keyboard.press('Control+z');
  await expect.poll(linesOf(application)).toEqual(['a{color:red}']);

  await editing.open('b.ts');
  await page.keyboard.press('Shift+Alt+F');
  await expect.poll(linesOf(application)).toEqual(['let b = 1;', '']);

  await editing.open('c.css');
  await page.keyboard.press('Shift+Alt+F');
  // The broken configuration lies beside c.css and applies to it. The text must stay as it is, and
  // no other formatter may step in with different rules.
  await page.getByText('Could not format: Prettier’s configuration is invalid (broken/prettier.config.cjs)').waitFor();
  expect(await linesOf(application)()).toEqual(['c{top:0}']);
});
