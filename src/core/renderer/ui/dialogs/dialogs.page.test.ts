/*
 * Drives the dialogs in a browser page with keys, clicks and pointer events, then checks what
 * their promises answer and where the focus ends up. A test opens a dialog without awaiting it,
 * acts on it, and awaits the answer only afterwards, since the promise stays pending until then.
 * The tests share one `app` element that stands for the window behind the dialogs. After each test
 * no dialog may be left, `app` must be usable again and its button must hold the focus, so a test
 * has to settle what it opens.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import { failOnLeaks } from '#core/shared/lifecycle/testing.ts';
import { element } from '../kit/element.ts';
import '../kit/styles.ts';
import { guardKeyboard } from '../kit/keyboard.ts';
import { HotkeyRegistry } from '../commands/hotkey-registry.ts';
import { showQuickPick } from '../quick-pick/quick-pick.ts';
import { aboutDialog } from './about-dialog.ts';
import { confirmAgentRunDialog } from './agent-run-dialog.ts';
import { chooseDialog, confirmUnsavedDialog } from './choose-dialog.ts';
import { confirmDialog } from './confirm-dialog.ts';
import { pickDialog, pickManyDialog } from './pick-dialog.ts';
import { promptDialog } from './prompt-dialog.ts';

failOnLeaks();

const keys = (text: string) => userEvent.keyboard(text);
/**
 * The texts come in document order, which lets a test check the order of titles, rows and buttons
 * as well.
 */
const shown = (selector: string) => [...document.querySelectorAll(selector)].map((found) => found.textContent);
const focused = () => document.activeElement?.textContent;
/**
 * The event bubbles, so a press on the title also reaches the overlay's listener, but with the
 * title as its target.
 */
const press = (selector: string) =>
  document.querySelector(selector)?.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
/**
 * Compares the whole text of a button. Without a match nothing is clicked, and the test fails only
 * at a later expectation.
 */
const click = (text: string) =>
  [...document.querySelectorAll<HTMLElement>('.app-modal button')]
    .find((button) => button.textContent === text)
    ?.click();

const app = element('main', { id: 'app' }, element('button', {}, 'behind'));
// The language is set anew since one test switches it to Russian. `app` must be in the document
// before its button can take the focus, and that button is what a closing dialog gives the focus
// back to.
beforeEach(() => {
  setLanguage('en');
  document.body.append(app);
  app.querySelector('button')?.focus();
});
// An `app` that is still inert would mean that a closed shell went on covering the page.
afterEach(() => {
  expect(shown('.app-modal')).toEqual([]);
  expect([focused(), app.inert]).toEqual(['behind', false]);
  app.remove();
});

test('a question that comes while the person types gets none of the keys, which go to the text', async () => {
  guardKeyboard();
  const field = app.appendChild(element('textarea'));
  field.focus();
  await keys('a');
  const answered = confirmDialog('Delete it?', { ok: 'Delete' });
  // The blank, "y" and both Enters land in the field, Tab is held back, and Escape doesn't cancel
  // because the dialog doesn't cover the window yet.
  await keys(' {Enter}y{Tab}{Tab}{Enter}{Escape}');
  expect(shown('.app-modal-title')).toEqual(['Delete it?']);
  expect(field.value).toBe('a \ny\n');
  // Only once the typing has stopped.
  await new Promise((resolve) => setTimeout(resolve, 1_050));
  // The focus is on the box itself by now: the first Tab reaches Cancel, the second Delete.
  await keys('{Tab}{Tab}{Enter}');
  expect(await answered).toBe(true);
  expect(document.activeElement).toBe(field);
  field.remove();
  // The field had the focus before the dialog, so the button must get it back by hand for the
  // check after the test.
  app.querySelector('button')?.focus();
});

describe('a confirmation', () => {
  test.each([
    ['its button', () => click('Delete'), true],
    ['Enter', () => keys('{Enter}'), true],
    ['Cancel', () => click('Cancel'), false],
    ['Escape', () => keys('{Escape}'), false],
    ['a press beside it', () => press('.app-modal-overlay'), false],
  ])('is answered by %s', async (_, act, answer) => {
    const answered = confirmDialog('Delete it?', { ok: 'Delete', danger: true });
    expect(focused()).toBe('Delete');
    // A press inside the box must not cancel; if it did, the rows that expect `true` would fail.
    press('.app-modal-title');
    await act();
    expect(await answered).toBe(answer);
  });

  // The page's listener counts no key because the shell takes Escape in the capture phase at the
  // window and stops it there. The late focus fails because `app` is inert.
  test('keeps Escape and late focus from the window, and its third button leaves it open', async () => {
    const onPage = vi.fn();
    document.addEventListener('keydown', onPage);
    const extra = vi.fn();
    const answered = confirmDialog('Go on?', { extra: { label: 'Copy', action: extra } });
    app.querySelector('button')?.focus();
    expect(focused()).toBe('Continue');
    click('Copy');
    await keys('{Escape}');
    expect(await answered).toBe(false);
    expect([extra.mock.calls.length, onPage.mock.calls.length]).toEqual([1, 0]);
    document.removeEventListener('keydown', onPage);
  });
});

// The same two keys are sent twice. First the dialog swallows F5 and Escape closes it alone; then,
// with the dialog gone, F5 runs its command and Escape closes the quick pick.
test('a dialog above a quick pick takes the keys: one Escape closes one of them, and no command runs', async () => {
  const run = vi.fn(() => true);
  const hotkeys = new HotkeyRegistry({ platform: 'linux', run, isTakenByFocus: () => false });
  hotkeys.setBindings([['F5', 'debug-start']]);
  const picked = showQuickPick({ placeholder: 'Find', items: [] });
  const answered = confirmDialog('Go on?');
  await keys('{F5}{Escape}');
  expect(await answered).toBe(false);
  expect([shown('.quick-pick').length, run.mock.calls.length]).toEqual([1, 0]);
  await keys('{F5}{Escape}');
  expect(await picked).toBeNull();
  expect(run).toHaveBeenCalledWith('debug-start');
  hotkeys.dispose();
});

test('Alt alone opens the menu, and no command with Alt does, whichever key is released first', async () => {
  const openMenu = vi.fn();
  const hotkeys = new HotkeyRegistry({ platform: 'linux', run: () => true, isTakenByFocus: () => false, openMenu });
  hotkeys.setBindings([['Alt+Z', 'toggle-word-wrap']]);
  await keys('{Alt>}z{/Alt}');
  // Here Alt is released while z is still down; in the line above, z is released first.
  await keys('{Alt>}{z>}{/Alt}{/z}');
  expect(openMenu).not.toHaveBeenCalled();
  await keys('{Alt>}{/Alt}');
  expect(openMenu).toHaveBeenCalledOnce();
  hotkeys.dispose();
});

test('dialogs take turns, and code that waits for one runs before the next opens', async () => {
  const log: unknown[] = [];
  // Logs the titles on screen at the moment the answer arrives. Had the third dialog opened by
  // then, "Third" would stand between `false` and `null`.
  const first = confirmDialog('First').then((answer) => log.push(answer, ...shown('.app-modal-title')));
  const gone = new AbortController();
  const second = promptDialog('Second', { signal: gone.signal }).then((answer) => log.push(answer));
  const third = confirmDialog('Third');
  expect(shown('.app-modal-title')).toEqual(['First']);
  // The second dialog is still waiting when it is withdrawn. It answers `null` after the first one
  // and doesn't hold up the third.
  gone.abort();
  await keys('{Escape}');
  await Promise.all([first, second]);
  expect(log).toEqual([false, null]);
  await vi.waitFor(() => expect(shown('.app-modal-title')).toEqual(['Third']));
  await keys('{Escape}');
  expect(await third).toBe(false);
  // With a signal that is already aborted the answer comes without a key being pressed.
  expect(await confirmDialog('Late', { signal: gone.signal })).toBe(false);
});

test('a signal closes an open dialog', async () => {
  const controller = new AbortController();
  const answered = pickDialog('Pick', [{ value: 'a', label: 'A' }], { signal: controller.signal });
  controller.abort();
  expect(await answered).toBeNull();
});

// The title carries its own translations, the buttons call `t` again, and the hint is a plain
// string, so only "Plain" stays the same.
test('texts given as functions or with translations follow the language, and others stay', async () => {
  const answered = confirmUnsavedDialog({ en: 'Save it?', ru: 'Сохранить?' }, 'Plain');
  expect(shown('.app-modal :is(h2, p, button)')).toEqual(['Save it?', 'Plain', 'Save', "Don't save", 'Cancel']);
  setLanguage('ru');
  expect(shown('.app-modal :is(h2, p, button)')).toEqual([
    'Сохранить?',
    'Plain',
    'Сохранить',
    'Не сохранять',
    'Отмена',
  ]);
  await keys('{Enter}');
  expect(await answered).toBe('save');
});

// `danger` decides the class and `primary` the focus, so B gets the dangerous look and still takes
// the focus.
test('a choice focuses its primary answer, also a dangerous one', async () => {
  const options = [
    { id: 'a', label: 'A' },
    { id: 'b', label: 'B', primary: true, danger: true },
  ];
  const answered = chooseDialog('Which?', { options, dismissId: 'none', details: '$ rm -r build' });
  expect([focused(), document.activeElement?.className]).toEqual(['B', 'welcome-btn app-danger']);
  click('A');
  expect(await answered).toBe('a');
});

test('an agent says what it wants to run', async () => {
  const answered = confirmAgentRunDialog({
    title: 'Helper',
    command: 'npm test',
    cwd: '/work',
    sendsOutput: true,
    capabilities: ['read-files', 'network'],
  });
  expect(shown('.app-modal-details')[0]?.split('\n')).toEqual([
    'Command: npm test',
    'Folder: /work',
    'Receives the terminal output: yes',
    'It can:',
    '  · read files',
    '  · use the network',
  ]);
  await keys('{Escape}');
  expect(await answered).toBe('cancel');
});

// The prompt opens with "old" in it, yet " b " answers "b" and not "old b": what is typed replaces
// the old value. Two blanks trim to an empty text, which answers `null` unless `allowEmpty` is
// set.
describe('a prompt', () => {
  test.each([
    ['trims the text', {}, ' b {Enter}', 'b'],
    ['answers nothing for blanks', {}, '  {Enter}', null],
    ['may be left empty', { allowEmpty: true }, '  {Enter}', ''],
    ['keeps the blanks of a password', { password: true }, ' b {Enter}', ' b '],
    ['takes lines until Ctrl+Enter', { multiline: true }, 'a{Enter}b{Control>}{Enter}{/Control}', 'a\nb'],
  ])('%s', async (_, options, typed, answer) => {
    const answered = promptDialog('Name', { value: 'old', ...options });
    await keys(typed);
    expect(await answered).toBe(answer);
  });
});

describe('a picker', () => {
  const options = ['a', 'b', 'c'].map((value) => ({ value, label: value.toUpperCase(), hint: `Hint ${value}` }));

  test('goes round its rows from the current one', async () => {
    const answered = pickDialog('Pick', options, { current: 'b' });
    expect(focused()).toBe('BHint b');
    // From B: down to C, down past the end to A, up past the start to C.
    await keys('{ArrowDown}{ArrowDown}{ArrowUp}{Enter}');
    expect(await answered).toBe('c');
  });

  test('leaves an open group first, and filters across groups', async () => {
    // The option without a group is listed under "Other".
    const grouped = [...options.map((option) => ({ ...option, group: 'Letters' })), { value: '1', label: 'One' }];
    const answered = pickDialog('Pick', grouped, { filter: true });
    const rows = () => shown('.app-modal-option-text');
    expect(rows()).toEqual(['Letters', 'Other']);
    await keys('{Enter}');
    expect(rows()).toEqual(['Letters', 'AHint a', 'BHint b', 'CHint c']);
    // Escape inside a group goes back to the groups and doesn't close the picker.
    await keys('{Escape}');
    expect(rows()).toEqual(['Letters', 'Other']);
    await keys('zz');
    expect(shown('.app-modal-empty:not([hidden])')).toEqual(['Nothing matches']);
    // With the filter emptied again, "hint b" finds B by its hint, whatever the case of the
    // letters, without a group being opened.
    await keys('{Backspace}{Backspace}hint b{Enter}');
    expect(await answered).toBe('b');
  });

  test('of many values keeps to their number', async () => {
    const answered = pickManyDialog('Pick', options, { selected: ['a'], max: 2 });
    // Enter toggles a row: A is taken out, then B and C go in, which makes two.
    await keys('{Enter}{ArrowDown}{Enter}{ArrowDown}{Enter}');
    // Back on A, a third value would exceed `max`, so this Enter changes nothing.
    await keys('{ArrowUp}{ArrowUp}{Enter}');
    click('Choose');
    expect(await answered).toEqual({ values: ['b', 'c'] });
  });
});

test('the about box copies its summary and stays open', async () => {
  const copy = vi.fn();
  const components = [{ name: 'Chromium', version: '150' }];
  const closed = aboutDialog(
    { version: '1.0', commit: 'abc', components, platform: 'linux', architecture: 'x64' },
    copy,
  );
  click('Copy');
  expect(copy).toHaveBeenCalledWith('Vorn 1.0 (abc) · Chromium 150 · linux x64');
  // The dialog is still open after the copy; Enter presses the focused OK button, and only then
  // does `closed` settle.
  await keys('{Enter}');
  await closed;
});
