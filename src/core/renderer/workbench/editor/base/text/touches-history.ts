import { history, historyField, redo, undo } from '@codemirror/commands';
import { ChangeSet, EditorState, type ChangeDesc, type Transaction } from '@codemirror/state';

/** Whether any step that can be undone or redone changes the same places of the text. */
export function touchesHistory(state: EditorState, changes: ChangeDesc): boolean {
  // Without the editor's other extensions, which would follow each step.
  const bare = EditorState.create({
    doc: state.doc,
    extensions: [historyField.init(() => state.field(historyField)), history()],
  });
  return [undo, redo].some((command) => {
    let step: Transaction | undefined;
    const dispatch = (transaction: Transaction): void => void (step = transaction);
    let toStep = ChangeSet.empty(state.doc.length).desc;
    let isTouched = false;
    for (let now = bare; !isTouched && command({ state: now, dispatch }); now = step!.state) {
      const toNow = toStep.invertedDesc;
      step!.changes.iterChangedRanges((from, to) => {
        isTouched ||= changes.touchesRange(toNow.mapPos(from, -1), toNow.mapPos(to, 1)) !== false;
      });
      toStep = toStep.composeDesc(step!.changes.desc);
    }
    return isTouched;
  });
}
