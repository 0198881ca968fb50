/*
 * Runs the editor's menu entries against a real editor view and a clipboard made of a plain
 * variable. Both the text and the clipboard are checked, once with an immediate answer and once
 * with a late one.
 */
import { expect, test, vi } from 'vitest';
import { setLanguage } from '#contracts/shared/i18n/translation.ts';
import type { MenuCommand } from '../ui/menus/context-menu.ts';
import { openTestEditor } from '../workbench/editor/testing.ts';
import { textMenuEntries } from './text-menu.ts';

// The selection is 0 to 3, "one". A click at 1 falls inside it, so the paste replaces the word; a
// click at 7 falls outside, so the cursor moves there first and the paste is appended. The pasted
// line break arrives as a single "\n", while the clipboard keeps its own.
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
      // The operations are collected so that the test can wait for them before it looks at the
      // text.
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

test('what is pasted late goes where the person asked for it', async () => {
  const { view } = openTestEditor({ doc: 'one two' });
  view.dispatch({ selection: { anchor: 3 } });
  const clipboard = Promise.withResolvers<string>();
  const done: Promise<unknown>[] = [];
  const host = { platform: 'linux', clipboardReadText: () => clipboard.promise, clipboardWriteText: vi.fn() } as const;
  const runBackground = (_label: string, operation: () => Promise<unknown>) => void done.push(operation());
  const entries = textMenuEntries({ host, runBackground }, view, 3);
  (entries.find((each) => each !== 'sep' && each.label === 'Paste') as MenuCommand).action();
  // Two characters go in at the front, so the place asked for moves from 3 to 5, and the person
  // now has "two" selected at 6 to 9. The late "!" has to land at 5 and leave that word alone.
  view.dispatch({ changes: { from: 0, insert: '> ' }, selection: { anchor: 6, head: 9 } });
  clipboard.resolve('!');
  await Promise.all(done);
  expect(view.state.doc.toString()).toBe('> one! two');
});
