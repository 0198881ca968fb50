/*
 * Checks in a browser that the menu of a text field edits as the keyboard does, and that opening
 * it does not count as leaving the field. Each test installs the menu, opens it by a dispatched
 * contextmenu event and removes it again at the end.
 */
import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import { element } from '../ui/kit/element.ts';
import { promptDialog } from '../ui/dialogs/prompt-dialog.ts';
import { showQuickPick } from '../ui/quick-pick/quick-pick.ts';
import { installFieldMenu } from './field-menu.ts';

// The entries are found by their English labels, so the language is set before a menu opens.
setLanguage('en');

test('a right click in a text field offers what its keys do', async () => {
  let clipboard = '';
  // Holds what the menu runs in the background, so that `choose` can wait for the clipboard before
  // the test goes on.
  const done: Promise<unknown>[] = [];
  const stop = installFieldMenu({
    host: {
      platform: 'linux',
      clipboardReadText: async () => clipboard,
      clipboardWriteText: async (text: string) => void (clipboard = text),
    },
    runBackground: (_label, operation) => void done.push(operation()),
  });
  const typed = vi.fn();
  const field = element('input', { type: 'text', value: 'one two', oninput: () => typed(field.value) });
  document.body.append(field);
  const choose = async (label: string): Promise<void> => {
    field.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true }));
    const entries = [...document.querySelectorAll<HTMLElement>('.ctx-item')];
    entries.find(({ textContent }) => textContent.startsWith(label))!.click();
    await Promise.all(done);
  };
  field.focus();
  // Characters 0 to 4 are 'one ' with its space, which leaves exactly 'two' after the cut.
  field.setSelectionRange(0, 4);
  await choose('Cut');
  expect([field.value, clipboard]).toEqual(['two', 'one ']);
  await choose('Select all');
  await choose('Paste');
  expect(field.value).toBe('one ');
  // Undo brings 'two' back only if the paste was an edit the browser recorded. Setting the field's
  // value from a script would not be undone this way.
  document.execCommand('undo');
  expect(field.value).toBe('two');
  // Cut, paste and undo each fire one input event. Selecting all changes no text and fires none.
  expect(typed.mock.calls).toEqual([['two'], ['one '], ['two']]);
  stop();
  field.remove();
});

test('the menu of a field neither leaves the field nor what holds it', async () => {
  const host = { platform: 'linux', clipboardReadText: async () => '', clipboardWriteText: async () => {} };
  const stop = installFieldMenu({ host, runBackground: () => {} });
  const left = vi.fn();
  const name = element('input', { type: 'text', value: 'half typed', onblur: left });
  document.body.append(name);
  const openAndEscape = async (field: Element): Promise<void> => {
    field.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true }));
    // Focus really does move into the menu, which is what makes the unheard blur below worth
    // checking.
    expect(document.activeElement?.role).toBe('menu');
    await userEvent.keyboard('{Escape}');
    expect(document.activeElement).toBe(field);
  };
  await openAndEscape(name);
  expect(left).not.toHaveBeenCalled();

  const answers = [() => promptDialog('Name'), () => showQuickPick({ placeholder: 'Find', items: [] })] as const;
  // Each Escape may close one layer only: the first the menu, with focus back in the field, the
  // second the dialog or pick, which then answers null.
  for (const ask of answers) {
    const answer = ask();
    await vi.waitFor(() => expect(document.activeElement).not.toBe(name));
    await openAndEscape(document.activeElement!);
    await userEvent.keyboard('{Escape}');
    expect(await answer).toBeNull();
  }
  // Both dialogs did take the focus away, so the handler works and its earlier silence was no
  // accident.
  expect(left).toHaveBeenCalled();
  stop();
  name.remove();
});
