import { EditorSelection } from '@codemirror/state';
import { EditorView } from '@codemirror/view';

/**
 * Types at all cursors in one step. The editor component adds one cursor's change after another, which takes a tenth of
 * a second with a thousand of them.
 */
export const typeAtManyCursors = EditorView.inputHandler.of((view, from, to, text) => {
  const { selection } = view.state;
  const { main, mainIndex, ranges } = selection;
  const isPlainTyping = from === main.from && to === main.to && !view.composing && !view.state.readOnly;
  if (ranges.length === 1 || !isPlainTyping) return false;
  const changes = view.state.changes(ranges.map((range) => ({ from: range.from, to: range.to, insert: text })));
  const cursors = ranges.map((range) => EditorSelection.cursor(changes.mapPos(range.to, 1)));
  view.dispatch({
    changes,
    selection: EditorSelection.create(cursors, mainIndex),
    userEvent: 'input.type',
    scrollIntoView: true,
  });
  return true;
});
