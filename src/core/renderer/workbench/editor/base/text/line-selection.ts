import { EditorSelection } from '@codemirror/state';
import type { BlockInfo, EditorView } from '@codemirror/view';

/** Chooses whole lines by their numbers: one with a press, several when it is dragged on or made with Shift. */
export function selectLines(view: EditorView, line: BlockInfo, event: Event): boolean {
  if (!(event instanceof MouseEvent) || event.button !== 0) return false;
  const { anchor, head } = view.state.selection.main;
  // Lines that were chosen upwards begin after the break of the first one.
  const first = event.shiftKey ? view.lineBlockAt(anchor > head ? anchor - 1 : anchor) : line;
  select(view, first, line);
  view.focus();
  const released = new AbortController();
  const { signal } = released;
  const follow = ({ buttons, clientY }: MouseEvent): void => {
    if ((buttons & 1) === 0) released.abort();
    else select(view, first, view.lineBlockAtHeight(clientY - view.documentTop));
  };
  window.addEventListener('mousemove', follow, { signal });
  window.addEventListener('mouseup', () => released.abort(), { signal });
  event.preventDefault();
  return true;
}

function select(view: EditorView, first: BlockInfo, last: BlockInfo): void {
  const { length } = view.state.doc;
  const afterBreak = ({ to }: BlockInfo): number => Math.min(length, to + 1);
  const isUpwards = last.from < first.from;
  const range = isUpwards
    ? EditorSelection.range(afterBreak(first), last.from)
    : EditorSelection.range(first.from, afterBreak(last));
  if (!range.eq(view.state.selection.main) || view.state.selection.ranges.length > 1)
    view.dispatch({ selection: range, userEvent: 'select.pointer' });
}
