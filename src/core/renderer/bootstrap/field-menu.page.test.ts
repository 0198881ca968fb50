import { expect, test, vi } from 'vitest';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import { element } from '../ui/kit/element.ts';
import { installFieldMenu } from './field-menu.ts';

test('a right click in a text field offers what its keys do', async () => {
  setLanguage('en');
  let clipboard = '';
  const done: Promise<unknown>[] = [];
  const stop = installFieldMenu({
    host: {
      platform: 'linux',
      readClipboard: async () => clipboard,
      writeClipboard: async (text: string) => void (clipboard = text),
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
  field.setSelectionRange(0, 4);
  await choose('Cut');
  expect([field.value, clipboard]).toEqual(['two', 'one ']);
  await choose('Select all');
  await choose('Paste');
  expect(field.value).toBe('one ');
  document.execCommand('undo');
  expect(field.value).toBe('two');
  expect(typed.mock.calls).toEqual([['two'], ['one '], ['two']]);
  stop();
  field.remove();
});
