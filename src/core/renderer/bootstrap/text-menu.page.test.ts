import { expect, test, vi } from 'vitest';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import type { MenuCommand } from '../ui/menus/context-menu.ts';
import { openTestEditor } from '../workbench/editor/testing.ts';
import { textMenuEntries } from './text-menu.ts';

test.each([
  ['Cut', 1, ' two', 'one'],
  ['Copy', 1, 'one two', 'one'],
  ['Paste', 1, 'a\nb two', 'a\r\nb'],
  ['Paste', 7, 'one twoa\nb', 'a\r\nb'],
])('a right click offers to %s at %i', async (label, offset, text, clipboard) => {
  setLanguage('en');
  let copied = 'a\r\nb';
  const { view } = openTestEditor({ doc: 'one two' });
  view.dispatch({ selection: { anchor: 0, head: 3 } });
  const done: Promise<unknown>[] = [];
  const entries = textMenuEntries(
    {
      host: {
        platform: 'linux',
        clipboardReadText: async () => copied,
        clipboardWriteText: vi.fn(async (written: string) => void (copied = written)),
      },
      runBackground: (_label, operation) => void done.push(operation()),
    },
    view,
    offset,
  );
  const entry = entries.find((each) => each !== 'sep' && each.label === label) as MenuCommand;
  expect(entry.disabled).toBe(false);
  entry.action();
  await Promise.all(done);
  expect([view.state.doc.toString(), copied]).toEqual([text, clipboard]);
});
