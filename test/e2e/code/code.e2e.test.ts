/*
 * Exercises language support in the real window: diagnostics, completion, renaming, references,
 * formatting, colours, linked tags and hierarchies. Each test gets an application and a folder
 * from `openProject`, acts through the keyboard and mouse, and then looks at the editor, the side
 * views or the files on disk. Answers of a language server arrive late, so nearly every step first
 * waits for a visible sign of the one before. Settings that a test changes are mostly put back at
 * its end. The expected counts and positions follow from the sample sources, so an edit to those
 * changes them too.
 */
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { startApplication } from '../../driver/application.ts';
import { Editing } from '../../driver/editing.ts';
import { endProcesses, parentOf, processesWith } from '../../driver/processes.ts';
import { projectsInTurn } from '../../driver/projects.ts';
import { inOddFolder } from './odd-folder.ts';

/** For the tests that change code, of which each has its own files. */
const FILES = {
  'tsconfig.json': '{ "compilerOptions": { "strict": true, "module": "esnext", "moduleResolution": "bundler" } }\n',
  'tides.ts':
    '/** The height of the **water**. */\nexport function heightAt(hour: number, station: string): number {\n  return hour + station.length;\n}\n',
  'main.ts': "export const level: number = 'high';\n",
  'moon.ts': 'export function phaseAt(hour: number): number {\n  return hour % 4;\n}\n',
  'night.ts': "import { phaseAt } from './moon';\nexport const phase: string = phaseAt(1);\n",
  'a.css': 'a {\n  \n}\n',
};

const COMPILER_OPTIONS = { strict: true, module: 'esnext', moduleResolution: 'bundler' };

const TIDES = {
  'tides.ts': [
    'export function heightAt(hour: number): number {\n  return hour > 12 ? heightAt(hour - 12) : hour;\n}',
    'export function high(): number {\n  return heightAt(6);\n}',
    'export function low(): number {\n  return heightAt(0);\n}',
    'export function range(): number {\n  return high() - low() + low();\n}',
    'export function unused(): string {\n  return document.title;\n}\n',
  ].join('\n'),
  'curve.ts': "import { heightAt, range } from './tides';\n\nexport const curve = [heightAt(1), range(), range()];\n",
};

/**
 * The region encloses both rules, so folding it hides `top`, which a test looks for.
 */
const STYLE = '/* #region tides */\na {\n  color: #ff0000;\n}\nb {\n  top: 0;\n}\n/* #endregion */\n';

/** For those that find their way. Each has its own files: those in "moon" are a TypeScript project of their own. */
const TIDE_TABLE = {
  'tsconfig.json': JSON.stringify({ compilerOptions: COMPILER_OPTIONS, exclude: ['moon'] }),
  ...TIDES,
  'moon/tsconfig.json': JSON.stringify({ compilerOptions: { ...COMPILER_OPTIONS, lib: ['es2022'] } }),
  'moon/phases.ts': 'export function waning(): number {\n  return 1;\n}\n',
  'moon/orbit.ts': "import { waning } from './phases';\n\nexport const orbit = waning();\n",
  'moon/main.ts': "import {waning} from './phases';\nwaning( );\n// see ./orbit.ts#L3\n",
  'style.css': STYLE,
  'page.html': '<section>tide</section>\n',
  'entry.cjs': "if (require.main === module) require('node:fs').writeFileSync(__dirname + '/ran.txt', 'ran');\n",
};

const openProject = inOddFolder(projectsInTurn((folder) => startApplication({ folder })));

/** The text alone, without the rows between its lines. */
async function textOf(editor: Locator): Promise<string> {
  // Only direct children count, so the lines of an editor nested in the peek are left out as well.
  return (await editor.locator('> .cm-line').allTextContents()).join('\n');
}

/** The list takes no Enter in its first moments, so that a line break is not taken for a choice. */
async function choose(page: Page, name: string): Promise<void> {
  const list = page.locator('.cm-tooltip-autocomplete:not(.cm-tooltip-autocomplete-disabled)');
  // Enter takes the selected entry, so it is not enough that the name is somewhere in the list.
  await list.locator('[aria-selected=true] .cm-completionLabel').getByText(name, { exact: true }).waitFor();
  await page.waitForTimeout(200);
  await page.keyboard.press('Enter');
  // Keys that are typed while the list is still open could go to it instead of the text.
  await list.waitFor({ state: 'detached' });
}

test('a TypeScript file: its problem shows everywhere, a name completes with its import, and is renamed', async () => {
  const { application, folder } = await openProject(FILES);
  const read = (name: string): string => readFileSync(join(folder, name), 'utf8');
  const { page } = application;
  const editing = new Editing(application);
  await editing.open('main.ts');

  const underline = page.locator('.cm-lsp-diagnostic-error');
  const message = "Type 'string' is not assignable to type 'number'.";
  // The assignment of a string to a number is marked at the name `level`, so the pointer goes
  // there and gets both the message and the type.
  await underline.getByText('level').hover();
  const hover = page.locator('.cm-tooltip-hover');
  await hover.getByText(message).waitFor();
  await hover.locator('.cm-lsp-markdown').getByText('const level: number').waitFor();
  await page.locator('.cm-lsp-gutter-error').waitFor();
  await application.takePicture('code-hover');
  await page.getByTitle('1 error').click();
  const row = page.locator('.problems-row', { hasText: message });
  await row.waitFor();

  await editing.text.getByText("'high'").click();
  await page.keyboard.press('End');
  // Seven presses remove `'high';` from the end of the line and leave `export const level: number
  // = ` for the completion.
  for (let count = 0; count < "'high';".length; count++) await page.keyboard.press('Backspace');
  await page.keyboard.type('heightA');
  // The doc comment in tides.ts has `**water**`, so a strong element shows that the documentation
  // arrived and was rendered as Markdown.
  await page.locator('.cm-lsp-info strong').getByText('water').waitFor();
  await application.takePicture('code-completion');
  await choose(page, 'heightAt');
  await editing.text.getByText(/import \{ heightAt \} from ['"]\.\/tides['"]/).waitFor();

  await page.keyboard.type('(');
  const parameter = page.locator('.cm-lsp-signature-active');
  await parameter.getByText('hour: number').waitFor();
  // The comma ends the first argument, and the signature has to move its mark from `hour` to
  // `station`.
  await page.keyboard.type('6,');
  await parameter.getByText('station: string').waitFor();
  await application.takePicture('code-signature');
  await page.keyboard.type(' win');
  await page.getByRole('option', { name: 'window' }).first().waitFor();
  // The list is already open for "win" and must follow this further letter, still with `window`
  // selected.
  await page.keyboard.type('d');
  await choose(page, 'window');
  await page.keyboard.type('.name);');
  await parameter.waitFor({ state: 'detached' });
  await editing.text.getByText('heightAt(6, window.name);').waitFor();
  // `heightAt` returns a number, so the new initializer fits the declared type. The mark in the
  // text and the row in the problems both have to go.
  await underline.waitFor({ state: 'detached' });
  await row.waitFor({ state: 'detached' });

  // Saving first leaves main.ts without changes, so the unsaved mark that is awaited after the
  // rename can only come from the rename.
  await page.keyboard.press('Control+s');
  await editing.open('tides.ts');
  await editing.text.getByText('heightAt').click();
  await page.keyboard.press('F2');
  await page.getByRole('textbox', { name: 'New name for “heightAt”' }).fill('tideAt');
  await application.takePicture('code-rename');
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: /^Apply/ }).click();
  // The rename changes main.ts in its editor and not yet on disk, which is why both files are read
  // only after "Save all".
  await editing.tab('main.ts, unsaved').waitFor();
  await editing.run('Save all');
  await expect.poll(() => read('main.ts')).toContain('= tideAt(6, window.name);');
  await expect.poll(() => read('tides.ts')).toContain('export function tideAt(');

  // Its tab stays, and yet it is gone for whoever imports it.
  const tides = read('tides.ts');
  rmSync(join(folder, 'tides.ts'));
  const missing = page.locator('.problems-row', { hasText: "Cannot find module './tides'" });
  await missing.waitFor();
  // The same text comes back from outside the application, and the import has to resolve again
  // without an edit in main.ts.
  writeFileSync(join(folder, 'tides.ts'), tides);
  await missing.waitFor({ state: 'detached' });
});

test('a file that is renamed in the tree takes its imports along, and one undo takes both back', async () => {
  const { application, folder } = await openProject(FILES);
  const { page } = application;
  const editing = new Editing(application);
  await editing.open('night.ts');
  // night.ts assigns a number to a string on purpose. Once that error shows, the server has read
  // the file and its import, and can tell what the rename affects.
  await page.locator('.cm-lsp-diagnostic-error').waitFor();

  // Stops at the preview of the changes, so that the caller decides between applying them all and
  // moving only the file.
  const rename = async (): Promise<void> => {
    await page.getByRole('treeitem', { name: 'moon.ts' }).click({ button: 'right' });
    await page.getByRole('menuitem', { name: 'Rename' }).click();
    await page.locator('.tree-input').fill('sky.ts');
    await page.keyboard.press('Enter');
    await page.getByRole('button', { name: /^Apply/ }).waitFor();
  };
  // The pair tells whether the old and the new name exist: `[true, false]` means that the move was
  // taken back.
  const present = (): readonly boolean[] => ['moon.ts', 'sky.ts'].map((name) => existsSync(join(folder, name)));
  await rename();
  await application.takePicture('code-move');
  await page.getByRole('button', { name: /^Apply/ }).click();
  await page.getByRole('treeitem', { name: 'sky.ts' }).waitFor();
  await editing.tab('night.ts').click();
  await editing.text.getByText("'./sky'").waitFor();

  await editing.run('Undo last refactoring');
  await editing.text.getByText("'./moon'").waitFor();
  // This is checked at once and not polled: when the import reads './moon' again, the file must
  // already be back.
  expect(present()).toEqual([true, false]);

  await rename();
  // This time the import stays as it was, so the tree is what shows the undo.
  await page.getByRole('button', { name: 'Only move the file' }).click();
  await page.getByRole('treeitem', { name: 'sky.ts' }).waitFor();
  await editing.run('Undo last refactoring');
  await page.getByRole('treeitem', { name: 'moon.ts' }).waitFor();
  expect(present()).toEqual([true, false]);
});

test('in CSS a warning comes and goes while typing, and a completion replaces all that was typed', async () => {
  const { application } = await openProject(FILES);
  const { page } = application;
  const editing = new Editing(application);
  await editing.open('a.css');
  // The second line of a.css holds only its indentation of two spaces, and the caret goes behind
  // them.
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('End');
  await page.keyboard.type('colr: red;');
  const warning = page.locator('.cm-lsp-diagnostic-warning');
  await warning.getByText('colr').waitFor();
  // Selects the declaration but not the indentation, which the expected line below still has.
  await page.keyboard.press('Shift+Home');
  // As one change: a busy server completes each of two with the text of the other.
  await page.keyboard.insertText('co');
  await page.getByRole('option', { name: 'color' }).first().waitFor();
  await page.keyboard.type('lor');
  // The grammar's names, which stand in for those of a busy server, bring no documentation.
  await page.locator('.cm-lsp-info').waitFor();
  await choose(page, 'color');
  // The list opened at "co", but "color" was typed in full by the time of the choice. Replacing
  // only the first two letters would leave "lor" behind the inserted text.
  await expect.poll(() => editing.text.locator('.cm-line').nth(1).textContent()).toBe('  color: ;');
  await warning.getByText('colr').waitFor({ state: 'detached' });
});

test('a killed server returns with the next edit; one with a wrong command is named, and its problems go', async () => {
  const { application } = await openProject({ 'a.css': 'a { colr: red }\n' });
  const { page } = application;
  const editing = new Editing(application);
  await editing.open('a.css');
  const warning = page.locator('.cm-lsp-diagnostic-warning');
  await warning.getByText('colr').waitFor();

  // Other instances may run the same server, so only children of this application's host count.
  const isOurs = (id: number): boolean => parentOf(id) === application.host.pid;
  const running = () => processesWith('css-language-server').filter(isOurs);
  // That of the last project may still be ending.
  await expect.poll(running).toHaveLength(1);
  const servers = running();
  endProcesses(servers);
  // The entry in /proc lasts as long as the process. Waiting for its end makes sure that the edit
  // below meets no server that is still alive.
  await expect.poll(() => existsSync(`/proc/${servers[0]}`)).toBe(false);
  await editing.type('b { widht: 0 }\n');
  // The word "widht" was typed after the old server had ended, so this warning must come from a
  // new one.
  await warning.getByText('widht').waitFor();

  const wrong = { id: 'styles', command: 'no-such-server', args: [], extensions: ['css'], enabled: true };
  application.changeSettings({ languageServers: [wrong], allowProjectCode: true });
  await page
    .getByText(/styles is not available.*no-such-server/)
    .first()
    .waitFor();
  // The warnings came from the server that the new setting replaces. Nobody would update them any
  // more, so they must not stay.
  await warning.first().waitFor({ state: 'detached' });
  await application.applySettings({ languageServers: undefined, allowProjectCode: undefined });
});

test('references are counted, peeked, edited in the peek, listed, and followed to their callers', async () => {
  const { application, folder } = await openProject(TIDE_TABLE);
  const { page } = application;
  const editing = new Editing(application);
  await editing.open('tides.ts');

  const lenses = page.locator('.cm-code-lens-action');
  // The declaration does not count here. `heightAt` has 5: its own recursion, the calls in `high`
  // and `low`, and the import and the call in curve.ts. `range` has 3, the import and two calls.
  await expect
    .poll(() => lenses.allTextContents())
    .toEqual(['5 references', '1 reference', '2 references', '3 references', '0 references']);
  await page.locator('.cm-semantic-parameter').first().waitFor();

  await lenses.first().click();
  const peek = page.locator('.peek');
  await peek.getByText('5 references in 2 files').waitFor();
  await peek.getByRole('option', { name: /export const curve/ }).click();
  await peek.locator('.peek-preview .cm-line', { hasText: 'export const curve' }).waitFor();
  await application.takePicture('navigation-peek');
  // A click into the preview puts the caret there, so what follows edits curve.ts from within the
  // peek, and Control+s saves that file.
  await peek.locator('.cm-peek-target').click();
  await page.keyboard.press('End');
  await page.keyboard.type(' // seen');
  await editing.tab('curve.ts, unsaved').waitFor();
  await page.keyboard.press('Control+s');
  await expect.poll(() => readFileSync(join(folder, 'curve.ts'), 'utf8')).toContain('range()]; // seen\n');
  await page.keyboard.press('Escape');
  await peek.waitFor({ state: 'detached' });
  // The editor around the peek must not have received any of the typing.
  expect(await textOf(editing.text)).toBe(TIDES['tides.ts']);

  await editing.text.getByText('heightAt').first().click();
  // Within tides.ts the name stands four times: the declaration, the recursion and the calls in
  // `high` and `low`.
  await expect.poll(() => page.locator('[class*=cm-lsp-highlight]').count()).toBe(4);
  await page.keyboard.press('Shift+Alt+F12');
  const view = page.locator('[data-side-view=references]');
  // This view includes the declaration, so it has one more than the lens: 1 declaration, 4 reads
  // and 1 import.
  await view.getByText('6 references in 2 files').waitFor();
  expect(await view.locator('.v-chip:enabled').allTextContents()).toEqual(['Declaration 1', 'Reads 4', 'Imports 1']);
  await application.takePicture('navigation-references');
  await view.getByRole('treeitem', { name: /curve = \[heightAt/ }).click();
  await editing.text.getByText('// seen').waitFor();

  await page.keyboard.press('Shift+Alt+H');
  const rows = view.getByRole('treeitem').locator('.reference-label');
  // The rows are the function itself and its callers: `heightAt` by recursion, `high`, `low`, and
  // curve.ts, which calls it outside of any function. They are sorted because their order does not
  // matter here.
  await expect
    .poll(async () => (await rows.allTextContents()).sort())
    .toEqual(['curve.ts', 'heightAt', 'heightAt', 'high', 'low']);
  // The recursive call is marked in place of being opened again, as that branch would have no end.
  await view.getByTitle('Already above in this branch').waitFor();
  await view.getByRole('treeitem', { name: /^low/ }).locator('.reference-twistie').click();
  await view.getByRole('treeitem', { name: /^range/ }).waitFor();
  await application.takePicture('navigation-callers');
  await view.getByRole('treeitem', { name: /^range/ }).click();

  // The first `high` in the text is its declaration. A Control+click there has no other place to
  // go to and lists the uses instead.
  await editing.text
    .getByText('high', { exact: true })
    .first()
    .click({ modifiers: ['Control'] });
  await page.getByRole('dialog', { name: 'References · 1' }).getByRole('button', { name: 'tides.ts:11:10' }).waitFor();
  await application.takePicture('navigation-list');
  await page.keyboard.press('Escape');
  await editing.text.getByText('title').click({ button: 'right' });
  await page.getByRole('menuitem', { name: /^Find all references/ }).waitFor();
  await application.takePicture('navigation-menu');
  await page.keyboard.press('Escape');
  await editing.text.getByText('title').click();
  await page.keyboard.press('F12');
  // The declaration of `document.title` lies in TypeScript's own library, so this also covers a
  // jump to a file outside the project.
  await editing.tab('lib.dom.d.ts').waitFor();
  await editing.text.locator('.cm-activeLine', { hasText: 'title: string;' }).waitFor();
});

test('F12 right after opening leads to the other file; a file is formatted on demand and on save', async () => {
  const { application, folder } = await openProject(TIDE_TABLE);
  const { page } = application;
  const editing = new Editing(application);
  await editing.open('main.ts');
  // A plain click would hit the middle of the line, which lies behind its short text. This point
  // near the left edge is on `waning`.
  await editing.text
    .locator('.cm-line')
    .nth(1)
    .click({ position: { x: 12, y: 8 } });
  await page.keyboard.press('F12');
  await editing.text.locator('.cm-activeLine', { hasText: 'export function waning' }).waitFor();

  await editing.tab('main.ts').click();
  // The pointer has to rest on the comment before Control goes down, since the link becomes active
  // under it. `./orbit.ts#L3` then leads to the third line of that file, `export const orbit`.
  await editing.text.getByText('// see').hover();
  await page.keyboard.down('Control');
  await page.locator('.cm-lsp-link-active').click();
  await page.keyboard.up('Control');
  await editing.text.locator('.cm-activeLine', { hasText: 'export const orbit' }).waitFor();

  await editing.tab('main.ts').click();
  await page.keyboard.press('Shift+Alt+F');
  // Both the spaces in the braces of the import and those in the call are put right, which takes
  // one request for the whole document.
  await expect.poll(() => textOf(editing.text)).toContain("import { waning } from './phases';\nwaning();");
  application.changeSettings({ formatOnSave: true, codeLens: false, semanticHighlighting: false });
  await editing.tab('phases.ts').click();
  await expect.poll(() => page.locator('.cm-code-lens, .cm-semantic-function').allTextContents()).toEqual([]);
  // Formatting left the file unsaved, and the tab's name says so too, hence a pattern for its
  // beginning only.
  await editing.tab(/^main\.ts/).click();
  await editing.text.getByText('// see').click();
  await page.keyboard.press('Control+End');
  await page.keyboard.type('waning( )  ;');
  await page.keyboard.press('Control+s');
  // The sample ends with a line break, so the new call gets a line of its own after the comment.
  // The pattern leaves open whether the formatter keeps a final line break.
  await expect.poll(() => readFileSync(join(folder, 'moon/main.ts'), 'utf8')).toMatch(/L3\nwaning\(\);\n?$/);
  application.changeSettings({ formatOnSave: false, codeLens: true, semanticHighlighting: true });
  // The colours must return without reopening a file, and the settings are then back for what
  // comes next.
  await page.locator('.cm-semantic-function:visible').first().waitFor();
});

test('a colour is picked and undone in one step; both tags of an element change; the server’s regions fold', async () => {
  const { application } = await openProject(TIDE_TABLE);
  const { page } = application;
  const editing = new Editing(application);
  application.changeSettings({ linkedEditing: true });
  await editing.open('style.css');
  await page.locator('.cm-lsp-color-swatch').click();
  await page.locator('.cm-lsp-color-picker input[type=color]').fill('#0000ff');
  // The picker offers the chosen colour in several notations as buttons. The text changes when one
  // of them is pressed.
  await page.getByRole('button', { name: 'rgb(0, 0, 255)' }).waitFor();
  await application.takePicture('navigation-colour');
  await page.getByRole('button', { name: 'rgb(0, 0, 255)' }).click();
  expect(await textOf(editing.text)).toContain('color: rgb(0, 0, 255);');
  await page.keyboard.press('Control+z');
  // A single undo has to give exactly the original, so trying colours in the picker may not leave
  // steps of its own.
  await expect.poll(() => textOf(editing.text)).toBe(STYLE);
  await editing.run('Fold all regions');
  await editing.text.getByText('top').waitFor({ state: 'detached' });

  await editing.open('page.html');
  // Until the text has its colours the whole line would match, whose middle lies behind its end.
  await editing.text.getByText('section', { exact: true }).first().click();
  // The server may only start now.
  await page.keyboard.type('xy');
  // The click lands inside the word, so letters remain on both sides, as in
  // `<secxytion>tide</secxytion>`. The back reference demands the same name in the closing tag.
  await expect.poll(() => textOf(editing.text)).toMatch(/^<(\w+xy\w+)>tide<\/\1>/);
  await page.locator('.cm-lsp-linked').first().waitFor();
  await page.keyboard.type('z');
  // Once the linked ranges are shown, both tags change in the same step, so no polling is needed.
  expect(await textOf(editing.text)).toMatch(/^<(\w+xyz\w+)>tide<\/\1>/);
});

test('the lens above an entry point runs its file', async () => {
  const { application, folder } = await openProject(TIDE_TABLE);
  await new Editing(application).open('entry.cjs');
  await application.page.locator('.cm-code-lens-action').getByText('Run').click();
  await application.page
    .getByRole('option', { name: /^Node\.js/ })
    .first()
    .click();
  // `require.main === module` holds only when Node.js runs the file itself, and the file writes
  // next to itself whatever the working directory is. Its existence proves a direct run.
  await expect.poll(() => existsSync(join(folder, 'ran.txt'))).toBe(true);
});

test('clangd, added in the settings, brings inlay hints, semantic colours and a type hierarchy', async () => {
  // `auto size` calls for the hint of a type and `area(2, 3)` for those of two parameter names.
  // The two structs give a hierarchy of one step.
  const source =
    'struct Shape {};\nstruct Circle : Shape {};\nint area(int width, int height);\nint main() {\n  auto size = area(2, 3);\n  return size;\n}\n';
  const { application } = await openProject({ 'shapes.cpp': source });
  const { page } = application;
  const editing = new Editing(application);
  const clangd = { id: 'clangd', command: 'clangd-16', args: [], extensions: ['cpp'], enabled: true };
  application.changeSettings({ languageServers: [clangd] });
  await editing.open('shapes.cpp');
  // It may run code of the project, as far as anybody knows.
  await page.getByText('clangd waits: it would run code of this project').waitFor();
  await page.getByRole('button', { name: 'Allow in this project' }).click();
  await expect.poll(() => page.locator('.cm-inlay-hint').allTextContents()).toEqual([': int', 'width: ', 'height: ']);
  // The first class name in the text is `Shape`. `Circle` is below it, and nothing is above it,
  // which is why the supertypes are empty.
  await page.locator('.cm-semantic-class').first().click();
  await editing.run('Show type hierarchy');
  const view = page.locator('[data-side-view=references]');
  await view.getByRole('treeitem', { name: /^Circle/ }).waitFor();
  await application.takePicture('navigation-types');
  await view.getByRole('button', { name: 'Supertypes' }).click();
  await view.getByText('No types').waitFor();
  await application.applySettings({ languageServers: undefined });
});
