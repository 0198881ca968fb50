import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { type Application, startApplication } from '../driver/application.ts';
import { Editing } from '../driver/editing.ts';
import { makeFolder, makeProject } from '../driver/fixture.ts';
import { startOnce } from '../driver/start-once.ts';

const NEEDLES = Array.from({ length: 200 }, (_, index) => `text-${index}.txt`);
const CODE = Array.from({ length: 10 }, (_, index) => `code-${index}.ts`);

/** Each test has files of its own, and leaves the application running. */
const running = startOnce(async () => {
  const folder = makeFolder({
    'a.txt': 'one\n',
    'b.txt': 'two\n',
    'typed.txt': '',
    'shared.txt': 'one\n',
    ...Object.fromEntries(NEEDLES.map((name) => [name, 'a needle\n'])),
    ...Object.fromEntries(CODE.map((name) => [name, `const ${name.slice(0, 4)} = 1;\n`])),
  });
  const application = await startApplication({ folder });
  return Object.assign(application, { folder, editing: new Editing(application) });
});

async function quit(application: Application): Promise<void> {
  await application.person.close((await application.person.windows())[0] as string);
  expect(await application.ended()).toBe(0);
  await application.kill();
}

test('a first day: a folder, an edit on disk, two groups, a terminal whose file shows in the explorer', async () => {
  const folder = makeProject({ 'a.txt': 'one\n', 'b.txt': 'two\n' });
  await using application = await startApplication();
  const { page } = application;
  const editing = new Editing(application);
  await page.getByRole('button', { name: 'Open folder' }).first().click();
  await application.choose(folder);
  await page.getByRole('treeitem', { name: 'a.txt' }).dblclick();
  await editing.type('new ');
  await page.keyboard.press('Control+s');
  await expect.poll(() => readFileSync(join(folder, 'a.txt'), 'utf8')).toBe('new one\n');

  await editing.run('Split right');
  await page.getByRole('treeitem', { name: 'b.txt' }).dblclick();
  const groups = page.locator('.editor-group');
  await groups.nth(1).getByRole('tab', { name: 'b.txt' }).waitFor();
  await groups
    .nth(1)
    .getByRole('tab', { name: 'b.txt' })
    .dragTo(groups.nth(0).getByRole('tab', { name: 'a.txt' }));
  await groups.nth(0).getByRole('tab', { name: 'b.txt' }).waitFor();
  expect(await page.getByRole('tab', { name: 'b.txt' }).count()).toBe(1);

  await editing.run('New terminal');
  await page.locator('.xterm-helper-textarea').waitFor({ state: 'attached' });
  await page.locator('.xterm-helper-textarea').focus();
  await page.keyboard.type('echo made > made.txt\n');
  await page.getByRole('treeitem', { name: 'made.txt' }).waitFor();
});

test('quitting with unsaved documents asks nothing and loses nothing', async () => {
  const application = await running();
  const { folder, editing } = application;
  for (const name of ['a.txt', 'b.txt']) {
    await editing.open(name);
    await editing.type(`unsaved ${name} `);
  }
  await application.page.keyboard.press('Control+n');
  await editing.tab('Untitled 1').waitFor();
  await editing.type('a note');
  await quit(application);
  expect(readFileSync(join(folder, 'a.txt'), 'utf8')).toBe('one\n');

  await application.start();
  await application.page.getByText('a note').waitFor();
  await editing.tab('a.txt').click();
  await application.page.getByText('unsaved a.txt one').waitFor();
  await editing.run('Save all');
  await application.choose(join(folder, 'note.txt'));
  for (const [name, text] of [
    ['a.txt', 'unsaved a.txt one\n'],
    ['b.txt', 'unsaved b.txt two\n'],
    ['note.txt', 'a note'],
  ] as const)
    await expect.poll(() => readFileSync(join(folder, name), 'utf8')).toBe(text);
});

test('text is stored while the person types on, and a killed host costs only what came after', async () => {
  const application = await running();
  const { editing } = application;
  await expect.poll(() => application.storedTexts()).toEqual([]);
  await editing.open('typed.txt');
  let typed = '';
  let stored = '';
  // Without a pause in which a save could wait for the end of the typing.
  for (let changes = 0; changes < 3;) {
    const word = `${typed.length} `;
    await application.page.keyboard.insertText(word);
    typed += word;
    const [now = ''] = application.storedTexts();
    if (now !== stored) changes += 1;
    stored = now;
  }
  await application.kill();
  await application.start();
  await editing.tab('typed.txt, unsaved').waitFor();
  const restored = (await editing.text.textContent()) as string;
  expect(typed.startsWith(restored)).toBe(true);
  expect(restored.length).toBeGreaterThanOrEqual(stored.length);
});

test('a file that changed under an unsaved tab is replaced only when the person says so', async () => {
  const { page, folder, editing } = await running();
  const file = join(folder, 'shared.txt');
  await editing.open('shared.txt');
  await editing.type('mine ');
  writeFileSync(file, 'theirs\n');
  await editing.tab('shared.txt: changed on disk, unsaved').waitFor();
  await page.keyboard.press('Control+s');
  const question = page.getByRole('dialog');
  await question.waitFor();
  expect(readFileSync(file, 'utf8')).toBe('theirs\n');
  await page.keyboard.press('Escape');
  await question.waitFor({ state: 'detached' });
  expect(readFileSync(file, 'utf8')).toBe('theirs\n');
  await page.getByText('mine one').waitFor();

  await page.keyboard.press('Control+s');
  await question.getByRole('button', { name: 'Overwrite with my text' }).click();
  await expect.poll(() => readFileSync(file, 'utf8')).toBe('mine one\n');
});

test('a replacement in 200 files is reviewed, keeps an unsaved tab unsaved, and is undone whole', async () => {
  const { page, folder, editing } = await running();
  const texts = () => new Set(NEEDLES.map((name) => readFileSync(join(folder, name), 'utf8')));
  await editing.open('text-7.txt');
  await editing.type('unsaved needle, ');

  await page.keyboard.press('Control+Shift+H');
  await page.getByRole('textbox', { name: 'Find', exact: true }).fill('needle');
  await page.getByText('201 matches in 200 files').waitFor();
  await page.getByLabel('Replace with').fill('thread');
  await page.keyboard.press('Enter');
  await page.getByText('201 of 201 changes in 200 files').waitFor();
  expect([...texts()]).toEqual(['a needle\n']);
  await page.getByRole('button', { name: 'Apply' }).click();
  // Each file is made safe on the disk, which others may keep busy.
  await page.getByText('Changed 200 files').waitFor({ timeout: 120_000 });
  expect(readFileSync(join(folder, 'text-7.txt'), 'utf8')).toBe('a needle\n');
  expect(texts()).toEqual(new Set(['a thread\n', 'a needle\n']));
  await page.getByText('unsaved thread, a thread').waitFor();

  await editing.run('Undo last refactoring');
  await expect.poll(() => [...texts()]).toEqual(['a needle\n']);
  await page.getByText('unsaved needle, a needle').waitFor();
});

test('two applications on one folder see each other’s saves and keep each other’s unsaved text', async () => {
  const folder = makeProject({ 'a.txt': 'one\n', 'b.txt': 'two\n' });
  const home = makeProject({});
  await using first = await startApplication({ folder, home });
  await using second = await startApplication({ folder, home });
  const [here, there] = [new Editing(first), new Editing(second)];
  await here.open('a.txt');
  await there.open('a.txt');
  await here.type('saved ');
  await first.page.keyboard.press('Control+s');
  await second.page.getByText('saved one').waitFor();

  await there.type('second ');
  await here.type('first ');
  await second.page.keyboard.press('Control+s');
  await here.tab('a.txt: changed on disk, unsaved').waitFor();
  await there.open('b.txt');
  await there.type('unsaved ');
  await expect.poll(() => first.storedTexts().sort()).toEqual(['saved first one\n', 'unsaved two\n']);
  await first.kill();
  await second.kill();

  await first.start();
  await here.tab('a.txt: changed on disk, unsaved').click();
  await first.page.getByText('saved first one').waitFor();
  await here.tab('b.txt, unsaved').click();
  await first.page.getByText('unsaved two').waitFor();
  expect(readFileSync(join(folder, 'a.txt'), 'utf8')).toBe('second saved one\n');
});

test('language and theme change with ten tabs open, and none of them loses its text', async () => {
  const { page, editing } = await running();
  for (const name of CODE) {
    await editing.open(name);
    await editing.type(`/* ${name} */ `);
  }
  const textColor = () => page.evaluate(`getComputedStyle(document.querySelector('.cm-editor')).color`);
  const before = await textColor();
  await page.keyboard.press('Control+,');
  await page.getByLabel('Language', { exact: true }).selectOption('ru');
  await page.getByLabel('Тема').selectOption('light-modern');
  await expect.poll(() => page.locator('html').getAttribute('data-theme')).toBe('light');
  for (const name of CODE) {
    await editing.tab(`${name}, не сохранено`).click();
    await page.getByText(`/* ${name} */`).waitFor();
  }
  expect(await textColor()).not.toBe(before);
  await page.keyboard.press('Control+,');
  await page.getByLabel('Тема').selectOption('vorn-dark');
  await page.getByLabel('Язык', { exact: true }).selectOption('en');
  await expect.poll(() => page.locator('html').getAttribute('data-theme')).toBe('dark');
});
