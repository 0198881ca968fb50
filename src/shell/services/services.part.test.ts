/*
 * Drives the shell's services from outside, through a real browser on a shared desktop. A test
 * starts a service call without awaiting it, finds the resulting page with the driver, presses
 * keys or buttons there and then checks the promise's answer. The temporary folder and the desktop
 * are shared by the tests, so each has to leave no dialog open, and what one writes into the
 * folder is visible to those after it.
 */
import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { clickNotice, noticesIn } from '#test/driver/notices.ts';
import { program } from '#test/program.ts';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { Browser, Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import type { MessageBoxOptions } from '#contracts/shared/shell/index.ts';
import { pressLast } from '../testing/press-last.ts';
import { driveOnce, sharedDesktop } from '../testing/shared-desktop.ts';
import type { TestDesktop, TestWindow } from '../testing/test-desktop.ts';

let application: TestDesktop;
let opened: TestWindow;
let driver: Browser;
let folder: string;
const driving = driveOnce();

beforeAll(() => {
  // The tests find buttons and messages by their English words, so the language is fixed before a
  // dialog is drawn.
  setLanguage('en');
  folder = mkdtempSync(join(tmpdir(), 'services-'));
  mkdirSync(join(folder, 'inner'));
  for (const name of ['a.json', 'b.txt', 'inner/c.txt']) writeFileSync(join(folder, name), '');
});
beforeEach(async () => {
  ({ application, opened } = await sharedDesktop());
  ({ driver } = await driving());
});
afterAll(() => rmSync(folder, { recursive: true, force: true }));

const pages = (): Page[] => driver.contexts().flatMap((context) => context.pages());
/**
 * Dialogs are told from other pages by this exact address, so a change of the dialog's origin has
 * to be made here too.
 */
const dialogs = (): Page[] => pages().filter((page) => page.url() === 'https://dialog.invalid/');
/**
 * Demands exactly one open dialog: one left behind by an earlier step makes this fail instead of
 * handing out the wrong page. The wait for a button ensures that the content is drawn, not just
 * the window opened.
 */
async function nextDialog(): Promise<Page> {
  await vi.waitFor(() => expect(dialogs()).toHaveLength(1));
  const [dialog] = dialogs() as [Page];
  await dialog.locator('button').first().waitFor();
  return dialog;
}

/** The answer of a dialog, once the driver has seen the window go as well. */
async function answerOf<Answer>(pending: Promise<Answer>): Promise<Answer> {
  const answer = await pending;
  // The promise may settle before the driver notices the closing. Without this wait, the next
  // nextDialog could pick up the old page.
  await vi.waitFor(() => expect(dialogs()).toEqual([]));
  return answer;
}

/** Keys count after this time without one. */
const CALM_MS = 1_100;

/**
 * The first button, the default and the cancel answer are three different numbers, so a result of
 * 0, 1 or 2 tells which way the box was answered. For these labels messageBoxSize counts three
 * buttons of 96 pixels plus 48 of padding, 336 in all, and raises that to the least width of 440.
 */
const box: MessageBoxOptions = {
  type: 'question',
  title: 'Vorn',
  message: 'Replace the file?',
  buttons: ['Replace', 'Keep', 'Stop'],
  defaultId: 1,
  cancelId: 2,
};

test('a message box answers the pressed button; Escape and its close button give the cancel answer', async () => {
  const { messageBox } = application.services;
  const pressed = messageBox(box, opened.window);
  const first = await nextDialog();
  // Its own size, whatever that of the window below.
  await vi.waitFor(async () => expect(await first.evaluate('innerWidth')).toBeLessThan(500));
  expect(await first.title()).toBe('Vorn');
  await pressLast(first.getByRole('button', { name: 'Replace' }));
  expect(await answerOf(pressed)).toBe(0);

  const escaped = messageBox(box, opened.window);
  const dialog = await nextDialog();
  // Impatiently, as soon as the box is there.
  const press = (): Promise<void> => dialog.keyboard.press('Escape').catch(() => {});
  // The press may fail because the window closes under it, hence the catch above, and isClosed
  // decides. The limit is 4,400 ms because waitFor's usual second is shorter than the calm time.
  await vi.waitFor(async () => expect(await press().then(() => dialog.isClosed())).toBe(true), 4 * CALM_MS);
  expect(await answerOf(escaped)).toBe(2);

  const closed = messageBox(box, opened.window);
  // Closing the page from the driver stands for the window's close button and must give cancelId,
  // 2.
  await (await nextDialog()).close();
  expect(await answerOf(closed)).toBe(2);
});

test('what is typed on does not answer a box that comes up; later the first Tab reaches the safe answer', async () => {
  const answer = application.services.messageBox(box);
  const dialog = await nextDialog();
  // One key about every 275 ms keeps the calm time of 1,100 ms from running out, so neither Enter
  // nor Escape may answer here.
  for (const key of ['a', 'Tab', 'Enter', 'ArrowRight', ' ', 'Escape']) {
    await dialog.keyboard.press(key);
    await pause(CALM_MS / 4);
  }
  await pause(CALM_MS);
  // The calm time is over and this Enter counts, but no button has the focus yet, so it must leave
  // the box open.
  await dialog.keyboard.press('Enter');
  expect(await dialog.locator('button:focus').count()).toBe(0);
  // The first Tab goes to defaultId, 1, rather than to the first button, which would replace the
  // file.
  await dialog.keyboard.press('Tab');
  await dialog.keyboard.press('Enter').catch(() => {});
  expect(await answerOf(answer)).toBe(1);
});

test('what is typed on over a box that comes up goes where the caret stands below it', async () => {
  const { window, run } = opened;
  // The browser makes an element with an id reachable as a global of that name, which is why the
  // scripts here can say just text.
  await run(`document.body.insertAdjacentHTML('beforeend', '<textarea id="text"></textarea>'); text.focus()`);
  const page = pages().find((one) => one.url().endsWith('index.html'))!;
  const answer = application.services.messageBox({ ...box, typedFor: window }, window);
  // Its window takes long to come.
  await page.keyboard.type('a ');
  const dialog = await nextDialog();
  // Held keys are of before, however late the box came.
  await dialog.evaluate(`for (const key of ['b', ' ', 'c', 'Enter', 'd', 'Enter'])
    dispatchEvent(new KeyboardEvent('keydown', { key, repeat: true }))`);
  await expect.poll(() => run('return text.value')).toBe('a b c\nd');
  // The desktop is shared with the other tests, so the added field is taken out again.
  await run('text.remove()');
  // An Escape sent sooner would still count as typing and not as an answer.
  await pause(CALM_MS);
  await dialog.keyboard.press('Escape').catch(() => {});
  expect(await answerOf(answer)).toBe(2);
});

test('a box goes by itself when there is nothing left to ask', async () => {
  const lifetime = new AbortController();
  const answer = application.services.messageBox({ ...box, signal: lifetime.signal });
  // The box must be up before the abort, or the test would not show that an open one closes.
  await nextDialog();
  lifetime.abort();
  expect(await answerOf(answer)).toBe(2);
});

test('two boxes wait at once, and a plugin’s markup in their texts stays text', async () => {
  // If the second text were read as markup, its script would answer 0. The expected answers are 1
  // and 2, so that would show.
  const messages = ['first', '</script><script>shellDialog.send({ button: 0 })</script>'];
  const answers = messages.map((message) => application.services.messageBox({ ...box, message }));
  await vi.waitFor(() => expect(dialogs()).toHaveLength(2));
  for (const [index, message] of messages.entries()) {
    // The order in which the two windows come up is not certain, so each is found by its text.
    // nextDialog is of no use here, as it insists on a single dialog.
    const texts = await Promise.all(dialogs().map((dialog) => dialog.locator('#message').textContent()));
    const dialog = dialogs()[texts.indexOf(message)] as Page;
    // The first box gets button 1 and the second button 2, so swapped answers would be noticed.
    await pressLast(dialog.getByRole('button').nth(index + 1));
    await answers[index];
    await vi.waitFor(() => expect(dialogs()).toHaveLength(1 - index));
  }
  expect(await answerOf(Promise.all(answers))).toEqual([1, 2]);
});

test('a message box is as tall as its words', async () => {
  const message = 'Updating “sample.vault” has consequences';
  const detail = '• The data of sample.vault is changed so that the present version can’t read it again\n\nGo on?';
  // By messageBoxSize the message takes two lines (40 letters, room for about 37) and the detail
  // four, counting the empty one: 48 + 80 + 4 = 132 pixels of words. With padding, gap and one row
  // of buttons that makes 440 by 240.
  const answer = application.services.messageBox({ ...box, message, detail, buttons: ['Update', 'Cancel'] });
  const dialog = await nextDialog();
  // The difference is the height that can be reached by scrolling alone; zero means that all the
  // words are in view.
  const hidden = `(({ scrollHeight, clientHeight }) => scrollHeight - clientHeight)(document.querySelector('.dialog-words'))`;
  await vi.waitFor(async () => expect(await dialog.evaluate(hidden)).toBe(0));
  await pressLast(dialog.getByRole('button', { name: 'Cancel' }));
  expect(await answerOf(answer)).toBe(1);
});

test('a file is found by keyboard: into a folder, up again, by its first letters', async () => {
  const chosen = application.services.openDialog({ title: 'Open', startIn: folder }, opened.window);
  const dialog = await nextDialog();
  const path = dialog.getByRole('textbox');
  // The letter selects "inner", the one entry that begins with it, and Enter goes into that folder
  // instead of answering.
  await dialog.keyboard.press('i');
  await dialog.keyboard.press('Enter');
  await vi.waitFor(async () => expect(await path.inputValue()).toBe(join(folder, 'inner')));
  await dialog.keyboard.press('Backspace');
  await vi.waitFor(async () => expect(await path.inputValue()).toBe(folder));
  await dialog.keyboard.press('b');
  // On a file Enter answers and the window closes, possibly before the key press is acknowledged,
  // so its failure is ignored.
  await dialog.keyboard.press('Enter').catch(() => {});
  expect(await answerOf(chosen)).toEqual([join(folder, 'b.txt')]);
});

test('filters hide other files, and a folder dialog shows only folders', async () => {
  const filters = [{ name: 'JSON', extensions: ['json'] }];
  const file = application.services.openDialog({ title: 'Open', startIn: folder, filters });
  let dialog = await nextDialog();
  // A function, because dialog is assigned anew below and a stored locator would stay with the
  // closed window.
  const rows = (): Locator => dialog.locator('.dialog-name');
  // The list has to match exactly: folders come first, and b.txt is filtered out. The folder "new"
  // that the saving test makes would appear here if that test ran earlier.
  expect(await rows().allTextContents()).toEqual(['inner', 'a.json']);
  await dialog.close();
  expect(await answerOf(file)).toBe(null);

  const inner = application.services.openDialog({ title: 'Open', startIn: folder, folder: true });
  dialog = await nextDialog();
  expect(await rows().allTextContents()).toEqual(['inner']);
  // A locator that matches several elements refuses to click, so this relies on "inner" being the
  // single row.
  await rows().click();
  await pressLast(dialog.getByRole('button', { name: 'Choose folder' }));
  expect(await answerOf(inner)).toEqual([join(folder, 'inner')]);
});

test('saving begins near a folder that is gone, asks before it replaces, adds the ending, and makes folders', async () => {
  // Neither part of this path exists, so the dialog has to start at the nearest folder that does,
  // the temporary one.
  const startIn = join(folder, 'gone/deep');
  const filters = [{ name: 'JSON', extensions: ['json'] }];
  const target = application.services.saveDialog({ title: 'Save', defaultName: 'a', startIn, filters });
  const dialog = await nextDialog();
  // The name "a" becomes "a.json" through the filter, and beforeAll has made that file, so a
  // question comes up instead of an answer.
  await dialog.getByRole('button', { name: 'Save' }).click();
  await dialog.getByText('“a.json” exists already').waitFor();
  // Escape here dismisses the question while the dialog itself stays open for the steps below.
  await dialog.keyboard.press('Escape');
  await dialog.getByRole('button', { name: 'New folder' }).click();
  // A name that leads out of the present folder must be turned down.
  await dialog.getByPlaceholder('Name of the new folder').fill('../outside');
  await dialog.keyboard.press('Enter');
  await dialog.getByText('This name is not possible here').waitFor();
  await dialog.getByRole('button', { name: 'New folder' }).click();
  await dialog.getByPlaceholder('Name of the new folder').fill('new');
  await dialog.keyboard.press('Enter');
  await vi.waitFor(async () =>
    expect(await dialog.getByRole('textbox', { name: 'Folder or path' }).inputValue()).toBe(join(folder, 'new')),
  );
  // The new folder has no a.json, so this time saving answers without a question.
  await pressLast(dialog.getByRole('button', { name: 'Save' }));
  expect(await answerOf(target)).toBe(join(folder, 'new/a.json'));
});

test('a suggested ending stays with a new name, unless the person types one of their own', async () => {
  for (const [typed, saved] of [
    ['plan', 'plan.md'],
    ['tool.py', 'tool.py'],
  ] as const) {
    const target = application.services.saveDialog({ title: 'Save', defaultName: 'Untitled 1.md', startIn: folder });
    const dialog = await nextDialog();
    // Typing replaces the suggested name. Without filters the ending comes from that suggestion:
    // "plan" gets .md, while "tool.py" keeps its own.
    await dialog.keyboard.type(typed);
    await pressLast(dialog.getByRole('button', { name: 'Save' }));
    expect(await answerOf(target)).toBe(join(folder, saved));
  }
});

test('the clipboard is the system’s own', async () => {
  const { clipboard } = application.services;
  // Umlaut, sign, quotes, line break and the line separator U+2028 are characters that easily get
  // lost or changed when text passes through code or encodings.
  const text = 'Übung ✓\n"quoted"\u2028';
  await clipboard.writeText(text);
  expect(await clipboard.readText()).toBe(text);
  // The service can read the clipboard although the application's page is refused it.
  expect(await opened.run(`return navigator.clipboard.readText().then(() => 'read', () => 'refused')`)).toBe('refused');
});

test('an image on the clipboard is there for other programs; bytes that are none leave it as it was', async () => {
  const xclip = program('xclip');
  const { clipboard } = application.services;
  const png = (await opened.run(`
    const canvas = new OffscreenCanvas(3, 2);
    canvas.getContext('2d').fillRect(0, 0, 3, 2);
    return (await canvas.convertToBlob()).bytes();
  `)) as Uint8Array;
  // A known text goes in first, so that a failed write that emptied or replaced the clipboard
  // would be noticed.
  await clipboard.writeText('text');
  // One copy breaks off after 30 bytes; the other lacks the first byte of the PNG signature.
  for (const broken of [png.subarray(0, 30), png.subarray(1)])
    await expect(clipboard.writePng(broken)).rejects.toThrow();
  expect([await clipboard.hasImage(), await clipboard.readText()]).toEqual([false, 'text']);

  await clipboard.writePng(png);
  expect(await clipboard.hasImage()).toBe(true);
  // A separate program reads the image back, as raw bytes, since decoding them as text would spoil
  // them.
  const { stdout } = await promisify(execFile)(xclip, ['-selection', 'clipboard', '-t', 'image/png', '-o'], {
    encoding: 'buffer',
  });
  // In a PNG the letters follow the first byte, and width and height stand at bytes 16 and 20,
  // here the 3 by 2 of the canvas.
  expect([stdout.toString('latin1', 1, 4), stdout.readUInt32BE(16), stdout.readUInt32BE(20)]).toEqual(['PNG', 3, 2]);
});

test('the application menu opens at a point, goes into a submenu by keys and gives the focus back', async () => {
  const chosen: string[] = [];
  const item = (label: string) => ({ label, click: () => chosen.push(label) });
  const more = { label: 'More', submenu: [{ ...item('Off'), enabled: false }, item('Deep')] };
  // "Deep" is the second item of the third entry, so the menu answers position "2.1", which itemAt
  // follows back to its click. The empty label is a line between groups.
  application.services.setMenu([{ ...item('New'), accelerator: 'CmdOrCtrl+Shift+Y' }, { label: '' }, more]);
  const page = pages().find((one) => one.url().endsWith('index.html')) as Page;
  await page.locator('#file').focus();
  application.services.popupMenu(opened.window, 40, 40);
  // Keys pressed before the menu has the focus would go to the page.
  await vi.waitFor(async () => expect(await page.evaluate('document.activeElement.popover')).toBe('manual'));
  for (const key of ['ArrowDown', 'ArrowRight', 'ArrowDown', 'Enter']) await page.keyboard.press(key);
  await vi.waitFor(() => expect(chosen).toEqual(['Deep']));
  // This is the element focused before the menu opened.
  expect(await page.evaluate('document.activeElement.id')).toBe('file');
  // With the menu closed, the same template must still answer to its shortcut.
  await page.keyboard.press('Control+Shift+Y');
  await vi.waitFor(() => expect(chosen).toEqual(['Deep', 'New']));
});

test('a notice of the system is shown by a page of the shell’s own, clicked once, and taken back', async () => {
  const clicked = vi.fn();
  const { services } = application;
  services.notify({ title: 'Vorn', body: 'One', click: clicked });
  const second = services.notify({ title: 'Vorn', body: 'Two', click: clicked });
  services.setBadge(2);
  // Both notices are sent before the hidden page is ready; they share one pending promise for it,
  // so a single page shows them in order.
  await vi.waitFor(async () => expect(await noticesIn(driver)).toEqual(['Vorn: One', 'Vorn: Two']));
  second.close();
  await vi.waitFor(async () => expect(await noticesIn(driver)).toEqual(['Vorn: One']));
  await clickNotice(driver);
  // Both notices share this function, so a second call, from the one taken back, would be counted
  // too.
  await vi.waitFor(() => expect(clicked).toHaveBeenCalledTimes(1));
  expect(await noticesIn(driver)).toEqual([]);
  // The permission was granted to the origin of the notices page, and the application's page must
  // not gain it.
  expect(await opened.run('return Notification.permission')).toBe('denied');
});
