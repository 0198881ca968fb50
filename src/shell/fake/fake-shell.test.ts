/*
 * Plays both ends of the in-memory shell: the host through `shell` and `window`, the page through
 * `page.bridge`. The cases check what crosses between the two, who hears an event, in which order
 * a quit runs, and how dialogs and shortcuts answer. Those with a page start from `openWindow`;
 * the shortcuts need only a shell with a menu.
 */
import { expect, test } from 'vitest';
import { BulkText, type Clone, type WindowOptions } from '#contracts/shared/shell/index.ts';
import { FakeShell } from './fake-shell.ts';

const options: WindowOptions = {
  bounds: { x: 10, y: 20, width: 900, height: 600 },
  minimum: { width: 400, height: 300 },
  background: '#000',
  title: 'Vorn',
  page: { bridgeArguments: ['a', ''] },
};

/**
 * `ready` has to come first, as `createWindow` throws before it. The load gives the page a
 * document whose bridge can invoke and listen.
 */
async function openWindow() {
  const shell = new FakeShell();
  await shell.ready();
  const window = shell.createWindow(options);
  await window.page.load('file:///app/index.html');
  window.show();
  return { shell, window, page: window.page };
}

test('values cross as on the real way: absent apart from null, bytes as bytes, bulk texts in pieces', async () => {
  const { shell, page } = await openWindow();
  const sent: Clone[] = [undefined, null, { a: undefined, b: [1, new Uint8Array([1, 2])] }, 'text', undefined];
  shell.ipc.handle('echo', (_event, ...values) => values);
  // `toStrictEqual` is needed here: `toEqual` would take `{ a: undefined }` for `{}` and miss a
  // lost property.
  expect(await page.bridge.invoke('echo', ...sent)).toStrictEqual(sent);

  // The letter takes two bytes in UTF-8, so 100,000 of them make a `byteLength` of 200,000.
  const long = 'ж'.repeat(100_000);
  shell.ipc.handle('bulk', (_event, text) => [text instanceof BulkText && text.byteLength, text]);
  expect(await page.bridge.invokeBulk('bulk', long)).toEqual([200_000, long]);
});

test('a failure keeps its message and code; an unknown channel rejects', async () => {
  const { shell, page } = await openWindow();
  shell.ipc.handle('fails', () => Promise.reject(Object.assign(new Error('Disk full'), { code: 'ENOSPC' })));
  await expect(page.bridge.invoke('fails')).rejects.toMatchObject({ message: 'Disk full', code: 'ENOSPC' });
  await expect(page.bridge.invoke('unknown')).rejects.toThrow('unknown');
});

test('events reach the loaded document only', async () => {
  const { page } = await openWindow();
  const heard: Clone[] = [];
  page.bridge.on('news', (value) => heard.push(value));
  page.send('news', 1);
  // The listener belonged to the document that the reload ends, so 2 is sent to a page where
  // nobody listens.
  page.reload();
  page.send('news', 2);
  expect(heard).toEqual([1]);
});

test('a quit runs through its stages, and any veto stops it', async () => {
  const { shell, window } = await openWindow();
  const stages: string[] = [];
  let vetoed = true;
  shell.on('before-quit', () => stages.push('before-quit'));
  shell.on('will-quit', () => stages.push('will-quit'));
  window.onClose((attempt) => {
    stages.push('close');
    if (vetoed) attempt.preventDefault();
  });
  window.on('closed', () => stages.push('closed'));
  shell.quit();
  // The veto comes at the window's `close`, so neither `closed` nor `will-quit` follows. These two
  // entries are what `slice(2)` skips below.
  expect([stages, shell.ended]).toEqual([['before-quit', 'close'], false]);
  vetoed = false;
  shell.quit();
  // A window that may close does so in a microtask, so `closed` and `will-quit` are not there
  // until this turn is over.
  await Promise.resolve();
  expect(stages.slice(2)).toEqual(['before-quit', 'close', 'closed', 'will-quit']);
  expect(shell.ended).toBe(true);
});

test('a dialog without a prepared answer is a fault', async () => {
  const { shell } = await openWindow();
  const box = {
    type: 'question',
    title: 'Vorn',
    message: 'Sure?',
    buttons: ['No', 'Yes'],
    defaultId: 0,
    cancelId: 0,
  } as const;
  await expect(shell.messageBox(box)).rejects.toThrow('Sure?');
  shell.answers.messageBox = ({ buttons }) => buttons.indexOf('Yes');
  expect(await shell.messageBox(box)).toBe(1);
});

// The rows give the typed character and the place of the key. A Cyrillic letter is matched by its
// place, `KeyP`, while a Latin P counts even where the layout puts it on `KeyR`.
test.each([
  ['p', 'KeyP', { control: true, shift: true }],
  ['З', 'KeyP', { control: true, shift: true }],
  ['P', 'KeyR', { control: true, shift: true }],
])('%s on the key %s is the shortcut written with P', (key, code, held) => {
  const shell = new FakeShell();
  let runs = 0;
  const item = { label: 'Palette', accelerator: 'CmdOrCtrl+Shift+P', click: () => runs++ };
  shell.setMenu([{ label: 'View', submenu: [{ ...item, enabled: false }, item] }]);
  expect(shell.press(key, { code, ...held })).toBe(true);
  // Shift is missing here, so no item matches and the count stays at one.
  expect(shell.press(key, { code, control: true })).toBe(false);
  expect(runs).toBe(1);
});
