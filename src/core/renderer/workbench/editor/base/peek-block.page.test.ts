/*
 * Checks the one block place of a view through the page itself, by the element's neighbour or by
 * whether it is connected, not through the editor's state.
 */
import { expect, test, vi } from 'vitest';
import { element } from '../../../ui/kit/element.ts';
import { openTestEditor } from '../testing.ts';
import { hidePeekBlock, showPeekBlock } from './peek-block.ts';

test('a block sits under its line, follows edits, and beyond the end sits under the last line', async () => {
  const { view } = openTestEditor({ doc: 'one\ntwo\nthree' });
  const block = element('div', {}, 'peek');
  const attached = vi.fn(() => expect(block.isConnected).toBe(true));
  showPeekBlock(view, 5, block, 40, attached);
  // The callback is queued as a microtask while the block is drawn, so it has run only after this
  // wait.
  await Promise.resolve();
  expect(attached).toHaveBeenCalledOnce();
  // Offset 5 lies in `two`, so the block was set at that line's end, 7; five more characters
  // before it move it to 12.
  view.dispatch({ changes: { from: 0, insert: 'zero\n' } });
  expect(block.previousElementSibling?.textContent).toBe('two');
  showPeekBlock(view, 999, block, 40, () => undefined);
  expect(block.previousElementSibling?.textContent).toBe('three');
});

test('a second block displaces the first, whose owner can no longer close the place', () => {
  const { view } = openTestEditor({ doc: 'one\ntwo' });
  const [first, second] = [element('div'), element('div')];
  const displaced = vi.fn(() => hidePeekBlock(view, first));
  showPeekBlock(view, 0, first, 40, () => undefined, displaced);
  // Showing the same element again renews the place without telling its owner.
  showPeekBlock(view, 0, first, 40, () => undefined, displaced);
  expect(displaced).not.toHaveBeenCalled();
  showPeekBlock(view, 0, second, 40, () => undefined, displaced);
  hidePeekBlock(view, first);
  expect([first.isConnected, second.isConnected]).toEqual([false, true]);
  hidePeekBlock(view);
  expect(second.isConnected).toBe(false);
  // The one call came when `second` took over; closing tells no owner.
  expect(displaced).toHaveBeenCalledOnce();
});
