/*
 * Playwright drives the real application through its language features: symbols, findings,
 * completion, formatting, refactoring, Markdown previews, server restarts and the permission to
 * run a project's code. Tests get their project from openProject or openOddProject, which share
 * one application, so settings outlive the test that applied them; that is why several tests end
 * by applying undefined. Views and servers answer late, so checks are mostly polls or waits on
 * visible text. Where it matters whether some code ran, a file planted in the project leaves a
 * trace on disk, and the test looks for that trace.
 */
import { execFileSync } from 'node:child_process';
import {
  appendFileSync,
  cpSync,
  existsSync,
  readFileSync,
  readlinkSync,
  realpathSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { Locator, Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { ServerScript } from '#core/main/language-services/testing/scripted-server.ts';
import { posixProcessGroupExists } from '#core/main/platform/process/process-group.ts';
import { type Application, startApplication } from '../../driver/application.ts';
import { Editing } from '../../driver/editing.ts';
import { linkESLint, WITH_ESLINT } from '../../driver/eslint.ts';
import { makeFolder } from '../../driver/fixture.ts';
import { endProcesses, processesWith } from '../../driver/processes.ts';
import { projectsInTurn } from '../../driver/projects.ts';
import { program } from '../../program.ts';
import { inOddFolder } from './odd-folder.ts';
import { setTraps, sprungTraps, TRAPPED } from './traps.ts';

/** One application for all tests, each of which has a project of its own. */
const openProject = projectsInTurn((folder) => startApplication({ folder }));
/**
 * Puts the files below a folder whose name has a space, an accent, brackets and signs, and opens
 * it through a symbolic link. The folder a test gets back can therefore differ from the path that
 * processes report, hence the realpathSync calls below.
 */
const openOddProject = inOddFolder(openProject);

/** Without a page's types, which take TypeScript half of its start. */
const COMPILER = '{ "compilerOptions": { "lib": ["es2022"] } }\n';

/**
 * Eighty lines push a heading out of view, without which sticky scroll would have nothing to pin.
 * Each line brings its own newline, so the text after a call must follow it directly.
 */
const filler = (line: string): string => `${line}\n`.repeat(80);

/**
 * The text assigned to level is the one type error in here, and the outline test expects it as
 * "Errors inside: 1" on the class.
 */
const FORECAST = `export const STEP = 6;

export class Forecast {
  heightAt(hour: number): number {
    const level: number = 'high';
    return hour + level;
  }

  table(): number {
${filler('    Math.abs(STEP);')}    return 0;
  }
}
`;
const GUIDE = `# Tides\n\n## Neap\n\n${filler('Weak.')}\n## Spring\n\n${filler('Strong.')}`;

function viewsOf(page: Page) {
  // Compares the whole list, so a missing, additional or misplaced entry fails. A string must
  // equal the entry, while a pattern may match a part of it. The poll is needed because
  // allTextContents reads what is there at once, without waiting.
  const shows = (locator: Locator, texts: readonly (string | RegExp)[]): Promise<void> =>
    expect
      .poll(() => locator.allTextContents())
      .toEqual(texts.map((text) => (typeof text === 'string' ? text : expect.stringMatching(text))));
  return {
    outline: (...names: (string | RegExp)[]) => shows(page.locator('.outline-name'), names),
    selected: (name: string | RegExp) => shows(page.locator('.outline-row[aria-selected=true] .outline-name'), [name]),
    crumbs: (...names: (string | RegExp)[]) => shows(page.locator('.breadcrumb-label:visible'), names),
    pinned: (...lines: string[]) => shows(page.locator('.cm-sticky-text:visible'), lines),
    // Enter takes whatever row is selected at that moment, so the wait for the expected row has to
    // come first.
    async search(keys: string, query: string, found: string | RegExp): Promise<void> {
      await page.keyboard.press(keys);
      await page.locator('.quick-pick-input').waitFor();
      await page.keyboard.type(query);
      await page.locator('.quick-pick-item.selected', { hasText: found }).waitFor();
      await page.keyboard.press('Enter');
    },
  };
}

test('a TypeScript file: outline, breadcrumbs and sticky scroll follow the cursor, and its symbols are found', async () => {
  const { application } = await openProject({
    'tsconfig.json': COMPILER,
    'src/forecast.ts': FORECAST,
    'src/station.ts': 'export function nearestStation(): void {}\n',
  });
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
  // The end of the file lies below the long body of table, so both the class and the method have
  // scrolled away and are pinned.
  await page.keyboard.press('Control+End');
  await pinned('export class Forecast {', '  table(): number {');
  // The file ends with a newline, so this lands on a line of its own outside the class, and the
  // selection has to leave table.
  await page.keyboard.type('function later() {}');
  await selected('later');
  // Counting from zero, row 1 is the line of table. The click moves the cursor there, which leaves
  // just the class pinned.
  await page.locator('.cm-sticky-row').nth(1).click();
  await selected('table');
  await pinned('export class Forecast {');
  // Scrolls without moving the cursor: the list opened next must still have table selected, by the
  // cursor and not by the view.
  await page.locator('.cm-scroller').evaluate((scroller) => scroller.scrollBy(0, 200));

  await page.keyboard.press('Control+Shift+Period');
  await page.keyboard.press('Enter');
  await page.getByRole('option', { name: 'table', selected: true }).waitFor();
  await application.takePicture('symbols');
  // Goes from table to heightAt, the method before it in the class. The variable level is nested
  // in heightAt and is no step between them.
  await page.keyboard.press('ArrowUp');
  await page.keyboard.press('Enter');
  await crumbs('src', 'forecast.ts', 'Forecast', 'heightAt');

  await search('Control+t', 'nearestSt', 'nearestStation');
  await crumbs('src', 'station.ts', 'nearestStation');
  await outline('nearestStation');
  await page.locator('.breadcrumbs:visible').getByRole('button', { name: 'station.ts' }).click();
  await page.getByRole('option', { name: 'forecast.ts' }).click();
  // The file was left with its cursor in heightAt, and returning to it must restore that place.
  await selected('heightAt');
  // The typed function left forecast.ts unsaved. The wait makes sure the save is done before the
  // test gives up the project.
  await editing.run('Save all');
  await editing.tab('forecast.ts, unsaved').waitFor({ state: 'detached' });
});

// The server's heading names keep their marks, as in "## Spring", while the names found without a
// server are bare, as in "Spring". Patterns such as /Tides$/ fit both. An empty list leaves no
// server, whereas undefined takes the setting back.
test.each([
  ['its server', undefined, /^## Spring$/],
  ['no server', [], /^Spring$/],
])('a Markdown file with %s: its headings show everywhere', async (_name, languageServers, spring) => {
  const { application } = await openProject({ 'guide.md': GUIDE });
  await application.applySettings({ languageServers });
  const { page } = application;
  const editing = new Editing(application);
  const { outline, selected, crumbs, pinned, search } = viewsOf(page);
  await editing.open('guide.md');
  await outline(/Tides$/, /Neap$/, spring);
  await search('Control+F12', 'spr', 'Spring');
  await crumbs('guide.md', /Tides$/, spring);
  await selected(spring);
  // The cursor is in Spring already, but the top of the view is still among the lines of Neap, so
  // what is pinned follows the scroll position. After Control+End the top lies within Spring as
  // well.
  await pinned('# Tides', '## Neap');
  await page.keyboard.press('Control+End');
  await pinned('# Tides', '## Spring');
  await page.locator('.outline-row', { hasText: 'Neap' }).click();
  await crumbs('guide.md', /Tides$/, /Neap$/);

  // Hides the outline and shows it again. The cursor does not move meanwhile, so the selection
  // must be worked out anew from where it stands.
  await page.getByRole('button', { name: 'Outline' }).click();
  await page.getByRole('tree', { name: 'Outline' }).waitFor({ state: 'hidden' });
  await page.getByRole('button', { name: 'Outline' }).click();
  await selected(/Neap$/);
  await application.applySettings({ languageServers: undefined });
});

/**
 * Several rows may hold the same text, and a Playwright locator that matches more than one element
 * throws when it is waited for, hence the first.
 */
const problem = (page: Page, hasText: string | RegExp) => page.locator('.problems-row', { hasText }).first();

test('JSON, YAML and Python show their errors, and a Python module completes', async () => {
  // Each file has one mistake: a missing comma, a list that is never closed, and a text given to
  // an int. The Python file imports os so that its members can be completed later.
  const { application } = await openOddProject({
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
  // The file ends with a newline, so the cursor comes to an empty line and "os." starts a
  // statement of its own.
  await page.keyboard.press('Control+End');
  await page.keyboard.type('os.');
  await page.getByRole('option', { name: 'abort' }).first().waitFor();
  await application.takePicture('languages-python');
});

// The first Russian pattern asks for a Cyrillic letter before the file name, so a message left in
// English would not pass.
test.each([
  ['en', /error|warning/, [/missing\.md/, /has no heading #nowhere/, /“ref” is not defined/]],
  ['ru', /ошиб|предупр/i, [/[а-я].*missing\.md/, /нет заголовка #nowhere/, /Ссылка «ref» не определена/]],
])('Markdown reports a broken link, heading and reference: %s', async (language, counts, messages) => {
  const { application } = await openOddProject({
    'notes.md': '# Title\n\n[a](missing.md) [b](#nowhere) [c][ref]\n',
  });
  const { page } = application;
  // Waits until the page itself carries the language, because the titles and messages looked up
  // next are in that language.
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
  // The application is shared, and other tests look for English texts.
  await speak('en');
});

test('ESLint, once switched on, reports and mends beside TypeScript', async () => {
  const files = {
    'eslint.config.mjs': "export default [{ files: ['**/*.js'], rules: { 'no-var': 'error' } }];\n",
    'jsconfig.json': COMPILER,
    'a.js': '// @ts-check\nexport var a = 1;\na();\n',
  };
  const { application } = await openOddProject(files, linkESLint);
  const { page } = application;
  await application.applySettings(WITH_ESLINT.settings);
  const editing = new Editing(application);
  await editing.open('a.js');
  await page.getByTitle('2 errors').click();
  await problem(page, 'Unexpected var').waitFor();
  await problem(page, 'This expression is not callable').waitFor();
  await application.takePicture('languages-eslint');
  await editing.text.getByText('var', { exact: true }).click();
  const fix = page.getByRole('menuitem', { name: 'Disable no-var for this line' });
  // ESLint may not have answered when the menu is first asked for, so each poll asks again until
  // the entry is there. An entry that is already visible is left alone. isVisible does not wait,
  // so the interval of a second gives the menu time to appear.
  const isOffered = async (): Promise<boolean> => {
    if (!(await fix.isVisible())) await page.keyboard.press('Control+.');
    return fix.isVisible();
  };
  await expect.poll(isOffered, { interval: 1000 }).toBe(true);
  await fix.click();
  await expect.poll(() => editing.text.innerText()).toContain('// eslint-disable-next-line no-var\nexport var');
  await application.applySettings({ languageServers: undefined, allowProjectCode: undefined });
});

test('gopls from the search path reports and hints, and returns after it was killed', async () => {
  program('go');
  const gopls = program('gopls');
  // One line yields both things the test needs: a string plus an int is a type mismatch, and the
  // call Level(1) gets a hint with the parameter name count.
  const { application, folder } = await openOddProject({
    'go.mod': 'module tide\n\ngo 1.19\n',
    'tide.go': 'package tide\n\nfunc Level(count int) string { return Level(1) + count }\n',
  });
  // Keeps to servers that work in this project, so that another gopls on the machine is neither
  // counted nor killed. The folder is resolved because /proc names the real directory and not the
  // link.
  const servers = (): number[] => processesWith(gopls).filter((id) => worksIn(id, realpathSync(folder)));
  const { page } = application;
  const editing = new Editing(application);
  await editing.open('tide.go');
  await page.getByTitle('1 error').click();
  await problem(page, 'mismatched types').waitFor();
  await page.locator('.cm-inlay-hint', { hasText: 'count:' }).waitFor();
  await application.takePicture('languages-go');

  // What it starts has its command line for a moment.
  await expect.poll(servers).toHaveLength(1);
  endProcesses(servers());
  // The old server must be gone before the edit; otherwise the new finding could still come from
  // it and prove no return.
  await expect.poll(servers).toEqual([]);
  await editing.text.focus();
  await page.keyboard.press('Control+End');
  await editing.type('var low = missing\n');
  // Versions of the Go type checker word this error differently.
  await problem(page, /undefined: missing|undeclared name: missing/).waitFor();
}, 240_000);

function worksIn(processId: number, folder: string): boolean {
  try {
    return readlinkSync(`/proc/${processId}/cwd`) === folder;
  } catch {
    // The process may have ended since it was listed, or its link may not be readable. Either way
    // it does not count as working here.
    return false;
  }
}

test('in Python a variable is extracted by the interpreter’s rope, and nothing of the project is run', async () => {
  program('rope');
  // json.py bears the name of a standard module. If Python ran with the project on its import
  // path, an import of json would load this file, which would leave json.py.ran beside it.
  const files = { 'main.py': 'print(6 * 7)\n', 'json.py': 'open(__file__ + ".ran", "w")\n' };
  const { application, folder } = await openOddProject(files, (project) => {
    const venv = join(realpathSync(project), '.venv');
    // The environment sees the packages of the system's Python, so rope need not be installed into
    // it.
    execFileSync(program('systemPython'), ['-m', 'venv', '--without-pip', '--system-site-packages', venv]);
  });
  const { page } = application;
  const editing = new Editing(application);
  await editing.open('main.py');
  await page.locator('#statusbar').getByText('Toolchains ▾').click();
  await page.getByRole('option', { name: /Python/ }).click();
  await page.getByRole('option', { name: /\.venv/ }).click();
  // The interpreter must be in use before the refactoring is asked for, since its rope does the
  // work.
  await page.locator('#statusbar [title*="Python: not selected"]').waitFor({ state: 'detached' });

  await editing.text.getByText('print').click();
  // End goes behind the closing bracket and ArrowLeft before it. Five steps back with Shift then
  // select "6 * 7", which has five characters.
  await page.keyboard.press('End');
  await page.keyboard.press('ArrowLeft');
  for (let count = 0; count < '6 * 7'.length; count++) await page.keyboard.press('Shift+ArrowLeft');
  await editing.run('Extract variable');
  const lines = () => editing.text.locator('.cm-line').allTextContents();
  await expect.poll(lines).toEqual(['new_variable = 6 * 7', 'print(new_variable)', '']);
  await page.getByRole('textbox', { name: 'New name for “new_variable”' }).waitFor();
  await application.takePicture('python-extract');
  expect(existsSync(join(folder, 'json.py.ran'))).toBe(false);
});

/**
 * Returns a function, so that expect.poll can read the lines anew on each try. Just the visible
 * editor counts. A newline at the end of the text shows as a last empty line.
 */
const linesOf =
  ({ page }: Application) =>
  () =>
    page.locator('.cm-content:visible .cm-line').allTextContents();

test('the project’s own Prettier formats by the project’s rules, and one undo takes that back', async () => {
  const files = {
    'tsconfig.json': COMPILER,
    '.prettierrc': '{ "semi": false, "singleQuote": true }',
    'a.ts': 'const  a = "x";\nlet b={c:1};',
  };
  const { application, folder } = await openProject(files, (project) => {
    const own = join(project, 'node_modules/prettier');
    // A copy and not a link, because the line appended next would otherwise change the
    // application's own Prettier. That line leaves a file beside the script when it runs, which
    // proves that the project's copy did the formatting.
    cpSync(join(import.meta.dirname, '../../../node_modules/prettier'), own, { recursive: true });
    appendFileSync(join(own, 'bin/prettier.cjs'), '\nrequire("fs").writeFileSync(__filename + ".ran", "");\n');
  });
  await application.applySettings({ allowProjectCode: true });
  const editing = new Editing(application);
  await editing.open('a.ts');
  // This edit comes before the formatting so that the undo below has something to spare: one step
  // must take back the whole formatting and keep the typed line.
  await editing.type('// typed\n');
  await editing.run('Format document');
  await expect.poll(linesOf(application)).toEqual(['// typed', "const a = 'x'", 'let b = { c: 1 }', '']);
  expect(existsSync(join(folder, 'node_modules/prettier/bin/prettier.cjs.ran'))).toBe(true);

  await application.page.keyboard.press('Control+z');
  await expect.poll(linesOf(application)).toEqual(['// typed', 'const  a = "x";', 'let b={c:1};']);
  await application.applySettings({ allowProjectCode: undefined });
});

test('without one, the application’s Prettier or the language server formats; a broken configuration is named', async () => {
  const { application } = await openProject({
    'tsconfig.json': COMPILER,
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

  // The configuration nearest to this file is a script, so reading it means running project code,
  // and that is refused first. Once allowed, loading it fails because semi has no value.
  await editing.open('c.css');
  await page.keyboard.press('Shift+Alt+F');
  await page.getByText('Could not format: it would run code of this project (broken/prettier.config.cjs)').waitFor();
  await page.getByRole('button', { name: 'Allow in this project' }).click();
  const invalid = page.getByText('Could not format: Prettier’s configuration is invalid (broken/prettier.config.cjs)');
  // Asks for formatting again on each poll, so the test does not depend on the permission having
  // taken effect by the first try.
  const isNamed = async (): Promise<boolean> => {
    await editing.text.press('Shift+Alt+F');
    return invalid.isVisible();
  };
  await expect.poll(isNamed, { interval: 1000 }).toBe(true);
  // A failed formatting must leave the text as it was.
  expect(await linesOf(application)()).toEqual(['c{top:0}']);
});

test('a document shows a picture and embeds another document; a cycle and a link out of the project stay text', async () => {
  // a.md embeds b.md, which embeds a.md again; the inner mark must stay text, or the embedding
  // would never end. linked.md is a link to a file outside the project, so its words must not
  // appear.
  const files = {
    'a.md': '# A\n\n![dot](dot.svg)\n\n![[b]]\n\n![[linked]]\n',
    'b.md': 'Words of **B**\n\n![[a]]\n',
    'dot.svg': '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"><circle r="9"/></svg>',
  };
  let folder = '';
  const { application } = await openProject(files, (project) => {
    folder = project;
    symlinkSync(join(makeFolder({ 'private.md': 'private words' }), 'private.md'), join(project, 'linked.md'));
  });
  const { page } = application;
  await new Editing(application).open('a.md');
  await page.getByRole('button', { name: /preview/i }).click();
  await page.locator('.md-transclusion strong').waitFor();
  await page.locator('.markdown-content img[data-md-image-state=drawn]').waitFor();
  const shown = () => page.locator('.markdown-content').innerText();
  // Splitting at runs of newlines makes the number of blank lines between blocks irrelevant. The
  // picture adds no text.
  expect((await shown()).split(/\n+/)).toEqual(['A', 'Words of B', '![[a]]', '![[linked]]']);
  await page.locator('.cm-content').focus();
  await page.keyboard.type('Typed\n\n');
  await expect.poll(shown).toMatch(/^Typed\s+A\s+Words of B/);

  // Both files change on disk while a.md stays open, so the preview has to follow what it embeds
  // as well as its own text.
  writeFileSync(join(folder, 'b.md'), 'Other words\n');
  writeFileSync(join(folder, 'dot.svg'), files['dot.svg'].replace('width="9"', 'width="99"'));
  await expect.poll(shown).toMatch(/^Typed\s+A\s+Other words/);
  // The natural width belongs to the picture file and not to the layout, so 99 proves that the new
  // file was loaded.
  const widthOf = (image: Element) => (image as HTMLImageElement).naturalWidth;
  await expect.poll(() => page.locator('.markdown-content img').first().evaluate(widthOf)).toBe(99);
  await application.takePicture('markdown-embed');
});

/**
 * Also passed to Playwright's waitFor, which reads the same timeout key.
 */
const PATIENT = { timeout: 60_000 };
const SCRIPTED = new URL('../../../src/core/main/language-services/testing/scripted-server.ts', import.meta.url);

/** Servers for ".x" files, each of which tells the text that it holds as a finding. */
function scriptedServers(rows: Readonly<Record<string, readonly [script: ServerScript, capabilities: string[]]>>) {
  // The path gets into each server's arguments, and running finds the processes by it.
  const startLog = join(makeFolder({}), 'starts');
  const languageServers = Object.entries(rows).map(([id, [script, capabilities]]) => {
    const args = [fileURLToPath(SCRIPTED), JSON.stringify({ pushes: true, startLog, ...script })];
    return { id, command: process.execPath, args, extensions: ['x'], enabled: true, capabilities };
  });
  return {
    settings: { languageServers, allowProjectCode: true },
    running: () => processesWith(startLog),
    started: () => (existsSync(startLog) ? readFileSync(startLog, 'utf8').trim().split('\n').map(Number) : []),
  };
}

async function heldTexts({ page }: Application): Promise<() => Promise<Record<string, string | undefined>>> {
  // A handle keeps the object itself in the page, so the listener can go on filling it after this
  // call. Each later jsonValue copies its state at that moment.
  const held = await page.evaluateHandle(() => {
    const texts: Record<string, string | undefined> = {};
    (globalThis as unknown as { vorn: HostApi }).vorn.onLspDiagnostics(({ serverId, diagnostics }) => {
      // An empty list of findings is passed over, so the last text that a server told stays.
      if (diagnostics[0]) texts[String(serverId)] = diagnostics[0].message;
    });
    return texts;
  });
  return () => held.jsonValue();
}

test('after random keys, undos, saves, requests and kills, in a slow start too, both servers hold the editor’s text', async () => {
  // Completion is answered with an empty list, so requests run between the edits without offering
  // any text to insert.
  const completes = { capabilities: { completionProvider: {} }, answers: { 'textDocument/completion': [] } };
  const { settings, started, running } = scriptedServers({
    first: [{ ...completes, startDelayMs: 700 }, ['diagnostics', 'completion']],
    second: [{ startDelayMs: 2500 }, ['lint', 'symbols']],
  });
  const { application } = await openProject({ 'a.x': 'one' });
  await application.applySettings(settings);
  const { keyboard } = application.page;
  const editing = new Editing(application);
  // Listens before the file is opened, so that no early report is missed.
  const held = await heldTexts(application);
  await editing.open('a.x');
  const keys = 'a b . Backspace Delete ArrowLeft Home End Control+z Control+Shift+z Control+s Control+Space'.split(' ');
  let seed = 7;
  const below = (count: number): number => (seed = (seed * 48_271) % 2_147_483_647) % count;

  for (let round = 0; round < 6; round += 1) {
    for (let step = 0; step < 40; step += 1) {
      await (below(8) === 0 ? keyboard.insertText('😀') : keyboard.press(keys[below(keys.length)]!));
      // Kills happen in rounds 1, 3 and 5, midway through the keys, so that edits follow while
      // servers are down. The round's number is the upper limit: at most one process, then three,
      // then five.
      if (round % 2 === 1 && step === 20) endProcesses(running().slice(0, round));
    }
    // A killed server returns with an edit, and may be noticed only after this round's last one.
    await expect
      .poll(async () => {
        await keyboard.insertText('z');
        // Gives the edit time to reach the servers and their findings time to come back before the
        // texts are compared.
        await application.page.waitForTimeout(1500);
        const text = await editing.text.locator('> .cm-line').textContent();
        // A server that has told nothing yet is undefined here, which equals no text, so the poll
        // goes on.
        const { first, second } = await held();
        return [first === text, second === text];
      }, PATIENT)
      .toEqual([true, true]);
  }
  expect(started().length).toBeGreaterThan(2);
  await editing.run('Save all');
  await application.applySettings({ languageServers: undefined, allowProjectCode: undefined });
}, 300_000);

// The last one: it closes the window.
test('beside servers that hang, flood, write garbage or are stopped, one serves on; none outlives the window', async () => {
  const { settings, started, running } = scriptedServers({
    sound: [{ withChild: true }, ['diagnostics']],
    hangs: [{ withChild: true, answers: { initialize: 'never' } }, ['hover']],
    floods: [{ withChild: true, misbehaves: 'flood' }, ['lint']],
    garbles: [{ withChild: true, misbehaves: 'garbage' }, ['symbols']],
    deaf: [{ withChild: true, misbehaves: 'deaf' }, ['completion']],
  });
  const { application, folder } = await openProject({ 'a.x': 'one' });
  await application.applySettings(settings);
  const { page, person } = application;
  const editing = new Editing(application);
  await editing.open('a.x');
  await page.getByTitle(/\d errors?/).click();
  await editing.text.focus();
  // The cursor stands before "one", so the text becomes "someone". The finding with that word
  // shows that the sound server has received the edit.
  await page.keyboard.type('some');
  await page.locator('.problems-row', { hasText: 'someone' }).first().waitFor();
  await page.keyboard.press('Control+s');
  await expect.poll(() => readFileSync(join(folder, 'a.x'), 'utf8'), PATIENT).toBe('someone');

  // The signal goes to whole groups, children included. The stopped processes stay alive but
  // cannot react, so the window must close without their cooperation.
  for (const processId of running()) process.kill(-processId, 'SIGSTOP');
  await person.close((await person.windows())[0] as string);
  expect(await application.ended()).toBe(0);
  // Polls, as groups may take a moment to vanish after the application has ended.
  await expect.poll(() => started().filter(posixProcessGroupExists), PATIENT).toEqual([]);
}, 300_000);

test('nothing of a project runs until the person allows it: not for its servers, saves, search, terminals or views', async () => {
  const { application, folder } = await openProject(TRAPPED, setTraps);
  const { page } = application;
  // Formatting on save is switched on so that a plain save becomes one more occasion on which
  // project code could run.
  await application.applySettings({ languageServers: undefined, allowProjectCode: undefined, formatOnSave: true });
  const editing = new Editing(application);
  const mistake = page.locator('.cm-lsp-diagnostic-error').filter({ visible: true });
  // These three must still show their mistakes without permission: refusing project code must not
  // mean having no findings.
  for (const name of ['a.py', 'main.go', 'a.js']) {
    await editing.open(name);
    await mistake.first().waitFor(PATIENT);
  }
  await editing.open('A.java');
  await page.getByText('jdtls waits: it would run code of this project').waitFor();
  await editing.open('a.css');
  await editing.type('b{top:0}\n');
  await page.keyboard.press('Control+s');
  await page.getByText('Could not format: it would run code of this project (.prettierrc)').waitFor();
  // The file loses its unsaved mark although formatting was refused, so the refusal does not hold
  // back the save.
  await editing.tab('a.css, unsaved').waitFor({ state: 'detached' });

  await editing.run('Find in files');
  await page.keyboard.insertText('toFixed');
  await page.getByText('1 match in 1 file').waitFor();
  await page.keyboard.press('Escape');
  for (const name of ['Testing', 'Run and debug', 'References'])
    await page.getByRole('button', { name, exact: true }).click();
  await editing.run('New terminal');
  // Waits for a prompt that ends in #, $ or %, so the shell has started up before the traps are
  // checked.
  await page
    .locator('.xterm-rows')
    .getByText(/[#$%] ?$/)
    .first()
    .waitFor();
  await page.getByRole('button', { name: /^Toolchains/ }).click();
  await page.getByText('Python').first().waitFor();
  await page.keyboard.press('Escape');
  // Checked after all these steps, since a trap leaves its trace whichever of them sprang it.
  expect(sprungTraps(folder)).toEqual([]);
  // What is run without a folder of its own is not run where the person started the application, either.
  expect(readlinkSync(`/proc/${application.host.pid}/cwd`)).toBe(realpathSync(application.home));

  // The counterpart: once allowed, the project's own TypeScript server runs and springs its trap.
  // That shows the traps work, without which the empty list above would prove little.
  await page.getByRole('button', { name: 'Allow in this project' }).first().click();
  await editing.open('a.js');
  await expect.poll(() => sprungTraps(folder), PATIENT).toContain('node_modules-typescript-lib-tsserver.js');
  await application.applySettings({ formatOnSave: undefined });
});
