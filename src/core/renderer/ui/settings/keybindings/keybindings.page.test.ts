/*
 * Checks the keybindings section in a real browser page, from a single key press to the import of
 * a foreign keymap. The first tests call `acceleratorFromEvent` directly; the others open the
 * settings through `showKeys`, act on the controls, and compare the texts on screen with the
 * patches that were emitted. The language is set to English before each test because the expected
 * texts are literal.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import type { KeymapImport } from '#contracts/shared/settings/snapshot.ts';
import { showSettings, type TestPaneOptions } from '../testing.ts';
import { acceleratorFromEvent, isRecordingKeys } from './key-recorder.ts';

beforeEach(() => setLanguage('en'));

/**
 * Each case below names only the modifiers it presses; these fill in the rest.
 */
const none = { metaKey: false, ctrlKey: false, altKey: false, shiftKey: false };

describe('a key press', () => {
  // On a Mac the Command key becomes CmdOrCtrl while Control keeps its own name, so both can stand
  // in one accelerator. The last four cases give null: a letter without a modifier, and three
  // codes that have no key name, whatever modifiers are held.
  test.each([
    [{ code: 'KeyK', ctrlKey: true }, false, 'Control+K'],
    [{ code: 'KeyK', metaKey: true }, true, 'CmdOrCtrl+K'],
    [{ code: 'KeyK', metaKey: true, ctrlKey: true }, true, 'CmdOrCtrl+Control+K'],
    [{ code: 'KeyK', metaKey: true }, false, 'Super+K'],
    [{ code: 'KeyK', ctrlKey: true, metaKey: true, altKey: true, shiftKey: true }, false, 'Super+Control+Alt+Shift+K'],
    [{ code: 'F5' }, false, 'F5'],
    [{ code: 'F5', shiftKey: true }, false, 'Shift+F5'],
    [{ code: 'Enter', altKey: true }, false, 'Alt+Return'],
    [{ code: 'KeyK' }, false, null],
    [{ code: 'Escape', ctrlKey: true }, false, null],
    [{ code: 'ShiftLeft', shiftKey: true }, false, null],
    [{ code: 'Numpad1', ctrlKey: true }, false, null],
  ])('%j, on a Mac: %s, is stored as %s', (press, isMac, accelerator) => {
    expect(acceleratorFromEvent({ ...none, ...press }, isMac)).toBe(accelerator);
  });
});

/**
 * `keys` looks the button up on each call, because a change of keys rebuilds the rows and an
 * element kept from before could be stale.
 */
function showKeys(options: TestPaneOptions = {}) {
  const shown = showSettings(options);
  shown.find('#settings-tab-keybindings').click();
  const keys = (action: string) => shown.find(`[data-command="${action}"] .settings-key`);
  return { ...shown, keys };
}

// The two cases cover both sources of conflicts: another command, and the list of keys that the
// text editor handles by itself.
test.each([
  ['Control+D', 'Also: Select next occurrence'],
  ['Alt+Up', 'Also: Move line up'],
])('keys that the editor uses, such as %s, are not taken without a word', (keys, warning) => {
  const { find } = showKeys({ settings: { keybindings: { save: keys } } });
  expect(find('[data-command="save"] .settings-key-conflict').textContent).toBe(warning);
});

test('a click records new keys, tells who has them too, and both can be reset', async () => {
  // The override of save is stored under its action here, as older builds did, and the second
  // entry belongs to a command unknown to the section.
  const { find, keys, patches } = showKeys({ settings: { keybindings: { save: 'F7', 'other.command': 'F8' } } });
  expect(keys('save').textContent).toBe('F7');
  keys('save').focus();
  // Enter on the focused button counts as a click and starts the recording.
  await userEvent.keyboard('{Enter}');
  const heard = vi.fn((event: KeyboardEvent) => isRecordingKeys(event));
  // The recorder stops the event at the button, so only a capturing listener on the window hears
  // it. It must ask during the event, while the button is still marked. With `once` it hears just
  // the press of Control, which has no key name of its own and lets the recording go on until N.
  window.addEventListener('keydown', heard, { capture: true, once: true });
  await userEvent.keyboard('{Control>}n{/Control}');
  expect(heard).toHaveReturnedWith(true);
  // The entry under the action is gone, the one under the command id is new, and the unknown
  // command is kept.
  expect(patches).toEqual([{ keybindings: { 'other.command': 'F8', 'builtin.save': 'Control+N' } }]);
  expect(document.activeElement).toBe(keys('save'));
  expect(keys('save').textContent).toBe('Ctrl+N');
  expect(find('[data-command="save"] .settings-key-conflict').textContent).toBe('Also: New file');
  find('[data-command="save"] [aria-label="Restore the default keys"]').click();
  expect(patches.at(-1)).toEqual({ keybindings: { 'other.command': 'F8' } });
  expect(keys('save').textContent).toBe('Ctrl+S');
  find('[data-command="save"] [aria-label="Take the keys away"]').click();
  // Taking the keys away stores an empty string, unlike the reset above, which leaves no entry.
  expect(patches.at(-1)).toEqual({ keybindings: { 'other.command': 'F8', 'builtin.save': '' } });
});

test('all keys are reset at once, after a question', async () => {
  const { keys, patches } = showKeys({ settings: { keybindings: { 'builtin.save': 'F7' } } });
  const reset = page.getByRole('button', { name: 'Restore all default keys' });
  await reset.click();
  await page.getByRole('dialog').getByRole('button', { name: 'Cancel' }).click();
  expect(patches).toEqual([]);
  await reset.click();
  await page.getByRole('dialog').getByRole('button', { name: 'Restore all default keys' }).click();
  // The reset goes on only after the dialog's promise has settled, so the text is polled.
  await expect.poll(() => keys('save').textContent).toBe('Ctrl+S');
  expect(patches).toEqual([{ keybindings: {} }]);
});

// The two end differently: Escape is handled by the recorder, whereas Tab passes through, moves
// the focus on and ends the recording by the blur.
test.each(['{Escape}', '{Tab}'])('%s ends the recording and leaves the keys', async (key) => {
  const { keys, patches } = showKeys();
  await userEvent.click(keys('save'));
  expect(keys('save').textContent).toBe('Press the keys…');
  await userEvent.keyboard(key);
  expect(keys('save').textContent).toBe('Ctrl+S');
  expect(patches).toEqual([]);
});

describe('an import', () => {
  // Together with the two counts added in `result`, 1 + 2 + 0 + 1 + 1 + 1 makes the 6 left out
  // that the text tells.
  const stats = { imported: 3, skippedUnknown: 1, skippedConditional: 2, skippedChord: 0, skippedConflict: 1 };
  const result: KeymapImport = {
    source: 'vscode',
    fileName: 'keybindings.json',
    stats: { ...stats, skippedInvalid: 1, skippedUnsupported: 1 },
    keybindings: {},
  };

  test('runs once, offers to choose a file when nothing is found, and tells the outcome', async () => {
    const importKeybindings = vi.fn(async (): Promise<KeymapImport | null> => null);
    const { find } = showKeys({ importKeybindings });
    const status = () => find('.settings-key-import [role=status]').textContent;
    const automatic = find('[data-keybinding-import="vscode"]');
    automatic.click();
    // This click comes while the first import is pending and is dropped, hence the single call
    // expected below.
    automatic.click();
    expect(status()).toBe('Importing…');
    await vi.waitFor(() => expect(status()).toBe('No keybindings of VS Code were found on this computer.'));
    expect(importKeybindings.mock.calls).toEqual([['vscode', 'auto']]);
    find('[data-keybinding-import-manual]').click();
    // The mock still answers null, but in manual mode that means no file was chosen.
    await vi.waitFor(() => expect(status()).toBe('No file was chosen.'));
    importKeybindings.mockResolvedValue(result);
    find('[data-keybinding-import-manual]').click();
    await vi.waitFor(() => expect(status()).toContain('Imported: 3. Left out: 6 '));
    // A success withdraws the offer to choose a file.
    expect(document.querySelector('[data-keybinding-import-manual]')).toBeNull();
  });

  test('that fails is told in place and as a notice', async () => {
    const { find, notices } = showKeys({
      importKeybindings: async () => {
        throw new Error('no valid keymap');
      },
    });
    find('[data-keybinding-import="jetbrains"]').click();
    await vi.waitFor(() => expect(notices).toEqual(['The keys could not be imported: no valid keymap']));
    // After a failure the offer to choose a file is for the source that failed.
    expect(find('[data-keybinding-import-manual]').dataset['keybindingImportManual']).toBe('jetbrains');
  });
});
