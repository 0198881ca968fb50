import { history, historyField, redo, undo } from '@codemirror/commands';
import { type ChangeSet, EditorState, type Transaction } from '@codemirror/state';

/** Whether any step that can be undone or redone changes the same places of the text. */
export function touchesHistory(state: EditorState, changes: ChangeSet): boolean {
  // Without the editor's other extensions, which would follow each step.
  const bare = EditorState.create({
    doc: state.doc,
    extensions: [historyField.init(() => state.field(historyField)), history()],
  });
  return [undo, redo].some((command) => {
    const places: Array<{ from: number; to: number }> = [];
    changes.iterChangedRanges((from, to) => places.push({ from, to }));
    let step: Transaction | undefined;
    const dispatch = (transaction: Transaction): void => void (step = transaction);
    for (let now = bare; command({ state: now, dispatch }); now = step!.state) {
      for (const place of places) {
        if (step!.changes.touchesRange(place.from, place.to) !== false) return true;
        place.from = step!.changes.mapPos(place.from, -1);
        place.to = step!.changes.mapPos(place.to, 1);
      }
    }
    return false;
  });
}
