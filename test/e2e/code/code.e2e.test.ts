import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { Editing } from '../../driver/editing.ts';
import { endProcesses, parentOf, processesWith } from '../../driver/processes.ts';
import { oddProjectsInTurn } from './odd-folder.ts';

/** For one project, in which most tests have their own files. */
const FILES = {
  'tsconfig.json': '{ "compilerOptions": { "strict": true, "module": "esnext", "moduleResolution": "bundler" } }\n',
  'tides.ts':
    '/** The height of the **water**. */\nexport function heightAt(hour: number, station: string): number {\n  return hour + station.length;\n}\n',
  'main.ts': "export const level: number = 'high';\n",
  'moon.ts': 'export function phaseAt(hour: number): number {\n  return hour % 4;\n}\n',
  'night.ts': "import { phaseAt } from './moon';\nexport const phase: string = phaseAt(1);\n",
  'a.css': 'a {\n  \n}\n',
};

const openProject = oddProjectsInTurn();

/** The list takes no Enter in its first moments, so that a line break is not taken for a choice. */
async function choose(page: Page, name: string): Promise<void> {
  const list = page.locator('.cm-tooltip-autocomplete:not(.cm-tooltip-autocomplete-disabled)');
  await list.locator('[aria-selected=true] .cm-completionLabel').getByText(name, { exact: true }).waitFor();
  await page.waitForTimeout(200);
  await page.keyboard.press('Enter');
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
  for (let count = 0; count < "'high';".length; count++) await page.keyboard.press('Backspace');
  await page.keyboard.type('heightA');
  await page.locator('.cm-lsp-info strong').getByText('water').waitFor();
  await application.takePicture('code-completion');
  await choose(page, 'heightAt');
  await editing.text.getByText(/import \{ heightAt \} from ['"]\.\/tides['"]/).waitFor();

  await page.keyboard.type('(');
  const parameter = page.locator('.cm-lsp-signature-active');
  await parameter.getByText('hour: number').waitFor();
  await page.keyboard.type('6,');
  await parameter.getByText('station: string').waitFor();
  await application.takePicture('code-signature');
  await page.keyboard.type(' win');
  await page.getByRole('option', { name: 'window' }).first().waitFor();
  await page.keyboard.type('d');
  await choose(page, 'window');
  await page.keyboard.type('.name);');
  await parameter.waitFor({ state: 'detached' });
  await editing.text.getByText('heightAt(6, window.name);').waitFor();
  await underline.waitFor({ state: 'detached' });
  await row.waitFor({ state: 'detached' });

  await page.keyboard.press('Control+s');
  await editing.open('tides.ts');
  await editing.text.getByText('heightAt').click();
  await page.keyboard.press('F2');
  await page.getByRole('textbox', { name: 'New name for “heightAt”' }).fill('tideAt');
  await application.takePicture('code-rename');
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: /^Apply/ }).click();
  await editing.tab('main.ts, unsaved').waitFor();
  await editing.run('Save all');
  await expect.poll(() => read('main.ts')).toContain('= tideAt(6, window.name);');
  await expect.poll(() => read('tides.ts')).toContain('export function tideAt(');
});

test('a file that is renamed in the tree takes its imports along, and one undo takes both back', async () => {
  const { application, folder } = await openProject(FILES);
  const { page } = application;
  const editing = new Editing(application);
  await editing.open('night.ts');
  await page.locator('.cm-lsp-diagnostic-error').waitFor();

  const rename = async (): Promise<void> => {
    await page.getByRole('treeitem', { name: 'moon.ts' }).click({ button: 'right' });
    await page.getByRole('menuitem', { name: 'Rename' }).click();
    await page.locator('.tree-input').fill('sky.ts');
    await page.keyboard.press('Enter');
    await page.getByRole('button', { name: /^Apply/ }).waitFor();
  };
  const present = (): readonly boolean[] => ['moon.ts', 'sky.ts'].map((name) => existsSync(join(folder, name)));
  await rename();
  await application.takePicture('code-move');
  await page.getByRole('button', { name: /^Apply/ }).click();
  await page.getByRole('treeitem', { name: 'sky.ts' }).waitFor();
  await editing.tab('night.ts').click();
  await editing.text.getByText("'./sky'").waitFor();

  await editing.run('Undo last refactoring');
  await editing.text.getByText("'./moon'").waitFor();
  expect(present()).toEqual([true, false]);

  await rename();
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
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('End');
  await page.keyboard.type('colr: red;');
  const warning = page.locator('.cm-lsp-diagnostic-warning');
  await warning.getByText('colr').waitFor();
  await page.keyboard.press('Shift+Home');
  // As one change: a busy server completes each of two with the text of the other.
  await page.keyboard.insertText('co');
  await page.getByRole('option', { name: 'color' }).first().waitFor();
  await page.keyboard.type('lor');
  await choose(page, 'color');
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

  const isOurs = (id: number): boolean => parentOf(id) === application.host.pid;
  const running = () => processesWith('css-language-server').filter(isOurs);
  // That of the last project may still be ending.
  await expect.poll(running).toHaveLength(1);
  const servers = running();
  endProcesses(servers);
  await expect.poll(() => existsSync(`/proc/${servers[0]}`)).toBe(false);
  await editing.type('b { widht: 0 }\n');
  await warning.getByText('widht').waitFor();

  const wrong = { id: 'styles', command: 'no-such-server', args: [], extensions: ['css'], enabled: true };
  application.changeSettings({ languageServers: [wrong] });
  await page
    .getByText(/styles is not available.*no-such-server/)
    .first()
    .waitFor();
  await warning.first().waitFor({ state: 'detached' });
  application.changeSettings({ languageServers: undefined });
});
