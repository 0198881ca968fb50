/*
 * Drives one application through a person's first hours with it: moving by keyboard, editing,
 * saving, comparing, replacing, restoring and closing. The first call of `running` makes the
 * folder and starts the application, and the later tests get the same one, with the tabs and
 * settings their forerunners left. A test acts through the page or `Editing` and then compares
 * what the page shows with what is on the disk. The order counts: the first two tests need the
 * welcome screen, the last two close the project, and tests in between put back panels, language
 * and theme for those that follow.
 */
import { execFile } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import {
  chmodSync,
  copyFileSync,
  existsSync,
  readFileSync,
  readlinkSync,
  realpathSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { basename, join } from 'node:path';
import { promisify } from 'node:util';
import { expect, test, vi } from 'vitest';
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import { LocalHistoryStore } from '#core/main/workspace/history/local-history-store.ts';
import { startApplication } from '../driver/application.ts';
import { Editing } from '../driver/editing.ts';
import { makeFolder } from '../driver/fixture.ts';
import { startOnce } from '../driver/start-once.ts';
import { WITHOUT_SERVERS } from '../driver/testing.ts';
import { program } from '../program.ts';
import { walk } from '../views/keyboard.ts';

/**
 * The name exists only in the window, so it may be used just inside functions handed to
 * `page.evaluate`; this line gives them its type.
 */
declare const vorn: HostApi;

/**
 * Every numbered line is followed by an empty one, which makes 1,000 lines of text, enough to
 * scroll far down, and 500 paragraphs in a Markdown preview.
 */
const lines = Array.from({ length: 500 }, (_, index) => `line ${index + 1}\n\n`).join('');
const NEEDLES = Array.from({ length: 200 }, (_, index) => `text-${index}.txt`);
const CODE = Array.from({ length: 10 }, (_, index) => `code-${index}.ts`);

/** Each test has files of its own, and leaves the application running. */
const running = startOnce(async () => {
  // The names with backslashes stand beside `a/b`, which makes a folder `a` holding `b`. Each file
  // in `code` has the same text, since the first four letters of `code-3.ts` are `code`.
  const files = {
    'long.md': lines,
    'empty.txt': '',
    'links.md': '[live](https://example.org) [inert](other.md)\n',
    'deep/target.txt': 'target',
    'conflict.txt': lines,
    '\\': 'one',
    'a\\b': 'two',
    'a/b': 'three',
    'plain.txt': 'one\n',
    'first.txt': 'one\n',
    'second.txt': 'two\n',
    'shared.txt': 'one\n',
    'run.sh': 'echo new\n',
    'deep/aim.txt': 'kept\n',
    ...Object.fromEntries(NEEDLES.map((name) => [`needles/${name}`, 'a needle\n'])),
    ...Object.fromEntries(CODE.map((name) => [`code/${name}`, `const ${name.slice(0, 4)} = 1;\n`])),
  };
  // The way to the temporary folder may itself lead through a link; the history test later files
  // its checkpoints under paths built from this one.
  const folder = realpathSync(makeFolder(files));
  // A relative target is resolved from the folder of the link, so this one points into `deep`.
  symlinkSync('deep/target.txt', join(folder, 'link.txt'));
  copyFileSync(new URL('../../resources/readme/workbench.png', import.meta.url), join(folder, 'picture.png'));
  const application = await startApplication({ folder, ...WITHOUT_SERVERS });
  // Adding to the object itself keeps the application's methods and accessors, which a spread into
  // a new object could lose.
  return Object.assign(application, { folder, editing: new Editing(application) });
});

// The first two begin on the welcome screen.
test('a window loads the texts of its language, and those of another when it changes to that', async () => {
  const application = await running();
  const { page } = application;
  // The browser keeps an entry for each resource it fetched. One ending in `texts/en.json` gives
  // `en`, and those that don't match give an empty list, which `flatMap` drops.
  const loaded = (): Promise<readonly string[]> =>
    page.evaluate(() =>
      performance.getEntriesByType('resource').flatMap(({ name }) => /texts\/(\w+)\.json/.exec(name)?.[1] ?? []),
    );
  await page.getByText('Open folder').first().waitFor();
  expect(await loaded()).toEqual(['en']);
  application.changeSettings({ language: 'ru' });
  await page.getByText('Открыть папку').first().waitFor();
  expect(await page.getByText('Open folder').count()).toBe(0);
  application.changeSettings({ language: 'en' });
  await page.getByText('Open folder').first().waitFor();
  // Going back to English must not fetch its texts again, which would show as a third entry.
  expect(await loaded()).toEqual(['en', 'ru']);
});

test('the keyboard reaches every part of the window, is seen wherever it is, and is never trapped', async () => {
  const { page } = await running();
  await page.locator('#file-tree .tree-row').first().waitFor();
  // The first document gets the keyboard at once, though the welcome screen stood in its place.
  await page.keyboard.press('Control+N');
  // The focus moves some time after the key, so it is polled for.
  await vi.waitFor(async () => expect(await page.evaluate('document.activeElement.className')).toBe('cm-content'));
  await page.keyboard.type('typed');
  expect(await page.locator('.cm-content').textContent()).toBe('typed');
  await page.keyboard.press('Control+Shift+M');

  const stops = await walk(page);
  // Comparing a list with an empty one makes a failure show the stops that can't be seen.
  expect(stops.filter(({ isSeen }) => !isSeen)).toEqual([]);
  // The joined names are searched for substrings, so a stop counts even when its name holds more
  // than the part looked for.
  const names = stops.map(({ name }) => name).join('\n');
  for (const part of [
    'titlebar-menu',
    'activity-btn',
    'file-tree',
    'tab active',
    'cm-content',
    'v-tab',
    'status-item',
  ]) {
    expect(names).toContain(part);
  }

  // One key leads into the explorer, another back to the text.
  const focusedClass = (): Promise<unknown> =>
    page.evaluate('document.activeElement.id || document.activeElement.className');
  // The explorer is open here. The first Control+B hides it and leaves the keyboard in the text,
  // the second shows it and moves the keyboard there, and the third hides it and gives the
  // keyboard back.
  await page.keyboard.press('Control+1');
  expect(await focusedClass()).toBe('cm-content');
  await page.keyboard.press('Control+B');
  expect(await focusedClass()).toBe('cm-content');
  await page.keyboard.press('Control+B');
  expect(await focusedClass()).toBe('file-tree');
  await page.keyboard.press('Control+B');
  expect(await focusedClass()).toBe('cm-content');

  // Shift+F10 opens the menu of what has the keyboard, and Escape gives it back.
  await page.locator('.tab').focus();
  await page.keyboard.press('Shift+F10');
  await page.getByRole('menu').waitFor();
  await page.keyboard.press('Escape');
  expect(await page.evaluate('document.activeElement.className')).toContain('tab active');
  // The panel goes, and the explorer is there again for the tests that follow.
  await page.keyboard.press('Control+Shift+M');
  await page.keyboard.press('Control+B');
});

test('an editor stays where it is while groups and previews come and go', async () => {
  const { page, editing } = await running();
  await editing.open('empty.txt');
  await editing.open('long.md');
  // The locator is resolved anew at each use and `evaluate` accepts only one match, so a second
  // scroller with such text would fail the check as well.
  const scroller = page.locator('.cm-scroller', { hasText: 'line' });
  await scroller.evaluate((element) => (element.scrollTop = 6_000));
  const groups = page.locator('.editor-group');
  const isInPlace = async (count: number): Promise<void> => {
    await expect.poll(() => groups.count()).toBe(count);
    // A precision of -2 allows a difference of less than 50 pixels: 6,040 passes and 6,060 does
    // not.
    await expect.poll(() => scroller.evaluate((element) => element.scrollTop)).toBeCloseTo(6_000, -2);
  };

  await editing.run('Split right');
  await isInPlace(2);
  // Groups are counted from zero, so this closes the one that the split has just added.
  await groups.nth(1).getByRole('button', { name: 'Close this group' }).click();
  await isInPlace(1);
  await editing.run('Toggle preview');
  await isInPlace(2);
  await editing.run('Toggle preview');
  await isInPlace(1);
  // A drop near the right edge splits the group: at a width of 1,000 the tab is let go at 980,
  // halfway down.
  const { width, height } = (await groups.boundingBox())!;
  await editing.tab('long.md').dragTo(groups, { targetPosition: { x: width - 20, y: height / 2 } });
  await isInPlace(2);
  // Dropped on the other tab, it returns to the first group, and the group it leaves empty goes
  // away.
  await editing.tab('long.md').dragTo(editing.tab('empty.txt'));
  await isInPlace(1);
});

test('an edit reaches the disk, a tab moves between groups, and a file made in a terminal shows in the explorer', async () => {
  const { page, folder, editing } = await running();
  await page.getByRole('treeitem', { name: 'first.txt' }).dblclick();
  await editing.type('new ');
  await page.keyboard.press('Control+s');
  // Saving goes on after the key press, so the disk is polled.
  await expect.poll(() => readFileSync(join(folder, 'first.txt'), 'utf8')).toBe('new one\n');

  await editing.run('Split right');
  // The new group is the active one after the split, so the file opens there, at index 1.
  await page.getByRole('treeitem', { name: 'second.txt' }).dblclick();
  const groups = page.locator('.editor-group');
  const tabOf = (group: number, name: string) => groups.nth(group).getByRole('tab', { name });
  await tabOf(1, 'second.txt').waitFor();
  await tabOf(1, 'second.txt').dragTo(tabOf(0, 'first.txt'));
  await tabOf(0, 'second.txt').waitFor();
  // A single tab is left, so the drag moved it and did not copy it.
  expect(await page.getByRole('tab', { name: 'second.txt' }).count()).toBe(1);

  await editing.run('New terminal');
  // The terminal takes its keys through a textarea that it keeps out of sight, so waiting for it
  // to be visible would be wrong.
  await page.locator('.xterm-helper-textarea').waitFor({ state: 'attached' });
  await page.locator('.xterm-helper-textarea').focus();
  await page.keyboard.type('echo made > made.txt\n');
  // The shell wrote this file without the application's doing, so the row appears only if the
  // explorer notices changes on the disk.
  await page.getByRole('treeitem', { name: 'made.txt' }).dblclick();
  // The click waits until the text is there and so serves as the check of the content.
  await editing.text.getByText('made').click();
});

test('a stranger finds the file in the title, a link’s file, the timeline, and no garbage in a picture', async () => {
  const application = await running();
  const { page, folder, editing } = application;
  await editing.open('link.txt');
  await expect.poll(() => editing.text.textContent()).toBe('target');
  // The text is that of the target, but the title keeps the name of the link that was opened.
  await expect.poll(() => page.title()).toBe(`link.txt – ${basename(folder)} – Vorn`);

  await editing.run('Toggle timeline');
  await page.getByRole('tab', { name: 'Timeline', selected: true }).waitFor();
  // The timeline is closed again, so that later tests can open it with the same command.
  await editing.run('Toggle timeline');

  await editing.open('links.md');
  await editing.run('Toggle preview');
  const colorOf = (text: string): Promise<unknown> =>
    page
      .locator('.markdown-content a', { hasText: text })
      .evaluate((link) => link.ownerDocument.defaultView!.getComputedStyle(link).color);
  expect(await colorOf('inert')).not.toBe(await colorOf('live'));

  await page.getByRole('treeitem', { name: 'picture.png' }).dblclick();
  await page.getByText('This file is not text, so').waitFor();
  // No editor may be left that shows the bytes of the picture as text.
  expect(await editing.text.count()).toBe(0);
  await application.takePicture('first-sight');
});

test('a comparison opens at its first change', async () => {
  const application = await running();
  const { page, folder, editing } = application;
  await editing.open('conflict.txt');
  await page.keyboard.press('Control+End');
  await editing.type('mine');
  writeFileSync(join(folder, 'conflict.txt'), `${lines}theirs`);
  // The save has to come after the window has noticed the other text, or no conflict would be
  // known yet.
  await editing.tab('conflict.txt: changed on disk, unsaved').waitFor();
  await page.keyboard.press('Control+s');
  await page.getByRole('dialog').waitFor();
  await application.takePicture('conflict');
  await page.getByRole('button', { name: 'Compare' }).click();
  // The editor draws only the lines near the visible part, so `theirs` can be found only if the
  // comparison has scrolled down to it.
  await page.locator('.diff-pane').getByText('theirs').waitFor();
});

test('a backslash in a name is a character like any other', async () => {
  const { page, folder, editing } = await running();
  // Without `exact`, `a` would also match every other name with that letter in it.
  const row = (name: string) => page.getByRole('treeitem', { name, exact: true });
  // This opens the folder, without which the row of `b` is not there.
  await row('a').click();
  // The backslash comes last because the renaming below applies to the selected row. Each file has
  // a text of its own, so a mix-up between `a/b` and `a\b` would show.
  for (const [name, text] of Object.entries({ b: 'three', 'a\\b': 'two', '\\': 'one' })) {
    await row(name).dblclick();
    await expect.poll(() => editing.text.textContent()).toBe(text);
    await expect.poll(() => row(name).getAttribute('aria-selected')).toBe('true');
  }
  // The double click opened an editor, so the tree needs the keyboard back before F2 can reach it.
  await page.locator('#file-tree').focus();
  await page.keyboard.press('F2');
  await page.locator('#file-tree input').fill('c');
  await page.keyboard.press('Enter');
  await editing.tab(/^c$/).waitFor();
  // The old name is gone and the text has moved along, so this was a renaming and not a new file.
  expect([existsSync(join(folder, '\\')), readFileSync(join(folder, 'c'), 'utf8')]).toEqual([false, 'one']);
});

test('a window writes a binary file and an image for other programs, and learns of tools', async () => {
  const xclip = program('xclip');
  const { page, person, folder } = await running();

  // The length is no multiple of three, so the Base64 text ends in padding: 1,000,001 bytes give
  // 1,333,336 characters, the last of them `=`.
  const bytes = randomBytes(1_000_001);
  // A line break after every 76 characters checks that the receiver skips them.
  const file = { path: join(folder, 'a.bin'), base64: bytes.toString('base64').replace(/.{76}/g, '$&\n') };
  await page.evaluate(({ path, base64 }) => vorn.writeBinary(path, base64), file);
  expect(readFileSync(file.path).equals(bytes)).toBe(true);

  const png = readFileSync(new URL('../../resources/readme/workbench.png', import.meta.url));
  // No earlier test may put an image on the clipboard, or this first answer would be wrong.
  expect(await page.evaluate(() => vorn.clipboardHasImage())).toBe(false);
  await page.evaluate(`vorn.clipboardWriteImage(Uint8Array.fromBase64('${png.toString('base64')}'))`);
  expect(await page.evaluate(() => vorn.clipboardHasImage())).toBe(true);
  // Another program reads the clipboard of the same display. The output stays a buffer because
  // decoding would spoil the bytes, and the limit is lifted because the default of one mebibyte
  // could cut a picture off.
  const { stdout } = await promisify(execFile)(xclip, ['-selection', 'clipboard', '-t', 'image/png', '-o'], {
    env: { ...process.env, DISPLAY: person.display },
    encoding: 'buffer',
    maxBuffer: Infinity,
  });
  // Signature, width and height: the browser packs the pixels anew.
  expect(stdout.subarray(0, 24)).toEqual(png.subarray(0, 24));

  expect(await page.evaluate(() => vorn.toolStatus('git'))).toMatchObject({ id: 'git', installed: true, command: '' });
  // An unknown tool is answered with null and not with an error.
  expect(await page.evaluate(() => vorn.toolStatus('no such tool', true))).toBeNull();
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
  // While the question stands, nothing has been written.
  expect(readFileSync(file, 'utf8')).toBe('theirs\n');
  await page.keyboard.press('Escape');
  await question.waitFor({ state: 'detached' });
  expect(readFileSync(file, 'utf8')).toBe('theirs\n');
  // Escape leaves both sides alone: the disk keeps `theirs`, and the tab keeps its unsaved text.
  await page.getByText('mine one').waitFor();

  // The conflict is still unsettled, so a second save has to ask again.
  await page.keyboard.press('Control+s');
  await question.getByRole('button', { name: 'Overwrite with my text' }).click();
  await expect.poll(() => readFileSync(file, 'utf8')).toBe('mine one\n');
});

test('a replacement in 200 files is reviewed, keeps an unsaved tab unsaved, and is undone whole', async () => {
  const { page, folder, editing } = await running();
  // A set has one element while all 200 files agree and two as soon as one of them differs.
  const texts = () => new Set(NEEDLES.map((name) => readFileSync(join(folder, 'needles', name), 'utf8')));
  // This tab adds the extra match: 200 files with one needle each and one more in the unsaved text
  // make 201.
  await editing.open('text-7.txt');
  await editing.type('unsaved needle, ');

  await page.keyboard.press('Control+Shift+H');
  await page.getByRole('textbox', { name: 'Find', exact: true }).fill('needle');
  await page.getByText('201 matches in 200 files').waitFor();
  await page.getByLabel('Replace with').fill('thread');
  await page.keyboard.press('Enter');
  await page.getByText('201 of 201 changes in 200 files').waitFor();
  // The review alone must not touch the disk.
  expect([...texts()]).toEqual(['a needle\n']);
  await page.getByRole('button', { name: 'Apply' }).click();
  // Each file is made safe on the disk, which others may keep busy.
  await page.getByText('Changed 200 files').waitFor({ timeout: 120_000 });
  // For the unsaved file the change goes into its tab and not onto the disk, so 199 files say
  // `thread` and this one still says `needle`.
  expect(readFileSync(join(folder, 'needles/text-7.txt'), 'utf8')).toBe('a needle\n');
  expect(texts()).toEqual(new Set(['a thread\n', 'a needle\n']));
  await page.getByText('unsaved thread, a thread').waitFor();

  await editing.run('Undo last refactoring');
  await expect.poll(() => [...texts()]).toEqual(['a needle\n']);
  await page.getByText('unsaved needle, a needle').waitFor();
});

test('language and theme change with ten tabs open, and none of them loses its text', async () => {
  const { page, editing } = await running();
  for (const name of CODE) {
    await editing.open(name);
    // Each tab gets unsaved text that names its file, so a text lost or swapped between tabs can
    // be told.
    await editing.type(`/* ${name} */ `);
  }
  const textColor = () => page.evaluate(`getComputedStyle(document.querySelector('.cm-editor')).color`);
  const before = await textColor();
  await page.keyboard.press('Control+,');
  await page.getByLabel('Language', { exact: true }).selectOption('ru');
  // The label is found only once the settings are shown in Russian, so this also waits for the
  // language.
  await page.getByLabel('Тема').selectOption('light-modern');
  await expect.poll(() => page.locator('html').getAttribute('data-theme')).toBe('light');
  for (const name of CODE) {
    // The name of an unsaved tab carries the state in words, which have to change with the
    // language too.
    await editing.tab(`${name}, не сохранено`).click();
    await page.getByText(`/* ${name} */`).waitFor();
  }
  expect(await textColor()).not.toBe(before);
  await page.keyboard.press('Control+,');
  // The theme goes back first, while the labels are still Russian. Later tests look for English
  // texts and would fail without the second change.
  await page.getByLabel('Тема').selectOption('vorn-dark');
  await page.getByLabel('Язык', { exact: true }).selectOption('en');
  await expect.poll(() => page.locator('html').getAttribute('data-theme')).toBe('dark');
});

test('a checkpoint gives a script back with its rights, and deletes nothing through a link', async () => {
  const { page, folder, editing, userData } = await running();
  const [script, target, link] = [join(folder, 'run.sh'), join(folder, 'deep/aim.txt'), join(folder, 'passage.txt')];
  chmodSync(script, 0o755);
  symlinkSync('deep/aim.txt', link);
  // The test writes into the application's own history folder, so the checkpoints are there before
  // the timeline is first opened.
  const history = new LocalHistoryStore(join(userData, 'history'), () => 9);
  await history.pushImage(script, { kind: 'bytes', executable: true, bytes: Buffer.from('echo old\n') });
  // A checkpoint of a file that did not exist: restoring it means deleting the file.
  await history.pushImage(target, { kind: 'absent' });
  const rows = page.locator('.timeline-row');
  const restore = async (): Promise<void> => {
    // Exactly one row means that the timeline has moved on to the file just opened; the script has
    // two by then.
    await expect.poll(() => rows.count()).toBe(1);
    await rows.getByRole('button', { name: 'Restore' }).click();
    await page.getByRole('dialog').getByRole('button', { name: 'Restore' }).click();
  };

  await editing.open('run.sh');
  await editing.run('Toggle timeline');
  await restore();
  await expect.poll(() => editing.text.textContent()).toBe('echo old');
  // The mask leaves only the rights and drops the bits for the kind of file.
  expect(statSync(script).mode & 0o777).toBe(0o755);
  // Restoring adds a checkpoint, so there are two now.
  await expect.poll(() => rows.count()).toBe(2);

  // The link shows the checkpoint of its target, whose restoring would delete a file. It is
  // refused, and both the link and the target stay.
  await editing.open('passage.txt');
  await restore();
  await page.getByText('“passage.txt” could not be restored').waitFor();
  expect([readlinkSync(link), readFileSync(target, 'utf8')]).toEqual(['deep/aim.txt', 'kept\n']);

  await page.keyboard.press('Control+w');
  // Opened under its own name, the same file may be deleted by the same checkpoint.
  await editing.open('aim.txt');
  await restore();
  await expect.poll(() => existsSync(target)).toBe(false);
  await editing.run('Toggle timeline');
});

// The last two close the project.
test('a command that finds nothing to do says so, and the menu tells what the others wait for', async () => {
  const { page, editing } = await running();
  const faults: string[] = [];
  // An exception in the page need not keep an answer from showing, so exceptions are collected and
  // compared at the end.
  page.on('pageerror', (error) => faults.push(String(error)));
  // This file has not been edited and its kind has no comments, which several of the answers below
  // depend on.
  await editing.open('plain.txt');
  for (const [command, answer] of [
    ['Undo', 'Nothing to undo'],
    ['Redo', 'Nothing to redo'],
    ['Toggle line comment', 'No comments in this kind of file'],
    ['Shrink selection', 'The selection was not expanded'],
    ['Fold all', 'Nothing to fold'],
    ['Unfold all', 'Nothing is folded'],
    ['Fold level 1', 'what is around the cursor stays open'],
    ['Emmet: remove tag', 'Tag commands work in HTML'],
    ['Undo last refactoring', 'There is no refactoring to take back'],
    ['Run build task', 'No task belongs to the group “build”'],
    ['Check for updates', 'Updates are unavailable in this build'],
  ] as const) {
    await editing.run(command);
    await page.getByText(answer).first().waitFor();
  }

  // Hovering opens the submenu, and the entry is handed back without a click, because only its
  // title is wanted.
  const open = async (heading: string, command: string) => {
    await page.locator('#titlebar-menu').click();
    await page.getByRole('menuitem', { name: heading, exact: true }).hover();
    return page.getByRole('menuitem', { name: command });
  };
  const stepOver = await open('Run and debug', 'Step over');
  await expect.poll(() => stepOver.getAttribute('title')).toBe('No debugged program is paused');
  // A submenu and the menu it belongs to are open, hence two presses.
  await page.keyboard.press('Escape');
  await page.keyboard.press('Escape');
  // With the project closed the same menu has other reasons to give, and no tab is left to split.
  await editing.run('Close project');
  await page.getByRole('heading', { name: 'No folder is open' }).waitFor();
  for (const [heading, command, need] of [
    ['Terminal', 'Run task…', 'Needs an open folder'],
    ['Run and debug', 'Run configuration…', 'Needs an open folder'],
    ['Run and debug', 'Profile current file', 'Needs an open folder'],
    ['View', 'Split right', 'No tab is open'],
  ] as const) {
    const item = await open(heading, command);
    await expect.poll(() => item.getAttribute('title')).toBe(need);
    await page.keyboard.press('Escape');
    await page.keyboard.press('Escape');
  }
  expect(faults).toEqual([]);
});

test('the browser’s own keys do nothing to the page', async () => {
  const { page, person, editing } = await running();
  const isClosed = page.getByRole('heading', { name: 'No folder is open' });
  // The project may be closed already by the test before, or still open when that one did not run.
  if (!(await isClosed.isVisible())) await editing.run('Close project');
  await isClosed.waitFor();
  await page.bringToFront();
  // The mark lives as long as the document, so a reload would wipe it out.
  await page.evaluate('globalThis.stays = true');
  const [window] = await person.windows();
  // The keys come from the person's side and not from `page.keyboard`, which hands them to the
  // page and would pass by the browser's own shortcuts.
  await person.press('F5', 'ctrl+r', 'ctrl+w', 'ctrl+n', 'ctrl+shift+i', 'ctrl+shift+j', 'F12', 'ctrl+p');
  // Nothing is expected to happen, so there is nothing to wait for; the pause gives a reload or a
  // new window time to show.
  await new Promise((resolve) => setTimeout(resolve, 1_000));
  expect(await page.evaluate('globalThis.stays')).toBe(true);
  expect(await person.windows()).toEqual([window]);
});
