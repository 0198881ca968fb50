import { mkdirSync, readlinkSync, realpathSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { DEFAULT_LANGUAGE_SERVERS, ESLINT_LANGUAGE_SERVER_ID } from '#core/shared/lsp/default-servers.ts';
import { Editing } from '../../driver/editing.ts';
import { endProcesses, processesWith } from '../../driver/processes.ts';
import { program } from '../../program.ts';
import { oddProjectsInTurn } from './odd-folder.ts';

const ESLINT = fileURLToPath(new URL('../../../node_modules/eslint', import.meta.url));

const openProject = oddProjectsInTurn();
const openWithLinter = oddProjectsInTurn({
  settings: {
    languageServers: DEFAULT_LANGUAGE_SERVERS.map((server) =>
      server.id === ESLINT_LANGUAGE_SERVER_ID ? { ...server, enabled: true } : server,
    ),
  },
});

const problem = (page: Page, hasText: string | RegExp) => page.locator('.problems-row', { hasText }).first();

test('JSON, YAML and Python show their errors, and a Python module completes', async () => {
  const { application } = await openProject({
    'a.json': '{ "a": 1 "b": 2 }\n',
    'b.yaml': 'a: 1\nb: [1, 2\n',
    'c.py': 'import os\nlevel: int = "high"\n',
  });
  const { page } = application;
  const editing = new Editing(application);
  await editing.open('a.json');
  await page.locator('.cm-lsp-diagnostic-error').waitFor();
  await page.getByTitle('1 error').click();
  await problem(page, 'Expected comma').waitFor();
  await editing.open('b.yaml');
  await problem(page, 'Flow sequence').waitFor();
  await editing.open('c.py');
  await problem(page, 'is not assignable to declared type').waitFor();
  await editing.text.getByText('import').click();
  await page.keyboard.press('Control+End');
  await page.keyboard.type('os.');
  await page.getByRole('option', { name: 'abort' }).first().waitFor();
  await application.takePicture('languages-python');
});

test.each([
  ['en', /error|warning/, [/missing\.md/, /has no heading #nowhere/, /“ref” is not defined/]],
  ['ru', /ошиб|предупр/i, [/[а-я].*missing\.md/, /нет заголовка #nowhere/, /Ссылка «ref» не определена/]],
])('Markdown reports a broken link, heading and reference: %s', async (language, counts, messages) => {
  const { application } = await openProject({
    'notes.md': '# Title\n\n[a](missing.md) [b](#nowhere) [c][ref]\n',
  });
  const { page } = application;
  const speak = async (name: string): Promise<void> => {
    application.changeSettings({ language: name });
    await page.locator(`html[lang=${name}]`).waitFor({ state: 'attached' });
  };
  await speak(language);
  await page.getByRole('treeitem', { name: 'notes.md' }).dblclick();
  await page.locator('.cm-lsp-diagnostic-warning').first().waitFor();
  await page.locator('button').and(page.getByTitle(counts)).last().click();
  await application.takePicture(`languages-markdown-${language}`);
  for (const message of messages) await problem(page, message).waitFor();
  await speak('en');
});

test('ESLint, once switched on, reports and mends beside TypeScript', async () => {
  const files = {
    'eslint.config.mjs': "export default [{ files: ['**/*.js'], rules: { 'no-var': 'error' } }];\n",
    'a.js': '// @ts-check\nexport var a = 1;\na();\n',
  };
  const { application } = await openWithLinter(files, (folder) => {
    mkdirSync(join(folder, 'node_modules'));
    symlinkSync(ESLINT, join(folder, 'node_modules/eslint'), 'junction');
  });
  const { page } = application;
  const editing = new Editing(application);
  await editing.open('a.js');
  await page.getByTitle('2 errors').click();
  await problem(page, 'Unexpected var').waitFor();
  await problem(page, 'This expression is not callable').waitFor();
  await application.takePicture('languages-eslint');
  await editing.text.getByText('var', { exact: true }).click();
  const fix = page.getByRole('menuitem', { name: 'Disable no-var for this line' });
  const isOffered = async (): Promise<boolean> => {
    if (!(await fix.isVisible())) await page.keyboard.press('Control+.');
    return fix.isVisible();
  };
  await expect.poll(isOffered, { interval: 1000 }).toBe(true);
  await fix.click();
  await expect.poll(() => editing.text.innerText()).toContain('// eslint-disable-next-line no-var\nexport var');
});

test('gopls from the search path reports and hints, and returns after it was killed', async () => {
  program('go');
  const gopls = program('gopls');
  const { application, folder } = await openProject({
    'go.mod': 'module tide\n\ngo 1.19\n',
    'tide.go': 'package tide\n\nfunc Level(count int) string { return Level(1) + count }\n',
  });
  const servers = (): number[] => processesWith(gopls).filter((id) => worksIn(id, realpathSync(folder)));
  const { page } = application;
  const editing = new Editing(application);
  await editing.open('tide.go');
  await page.getByTitle('1 error').click();
  await problem(page, 'mismatched types').waitFor();
  await page.locator('.cm-inlay-hint', { hasText: 'count:' }).waitFor();
  await application.takePicture('languages-go');

  expect(servers()).toHaveLength(1);
  endProcesses(servers());
  await expect.poll(servers).toEqual([]);
  await editing.text.focus();
  await page.keyboard.press('Control+End');
  await editing.type('var low = missing\n');
  await problem(page, /undefined: missing|undeclared name: missing/).waitFor();
}, 240_000);

function worksIn(processId: number, folder: string): boolean {
  try {
    return readlinkSync(`/proc/${processId}/cwd`) === folder;
  } catch {
    return false;
  }
}
