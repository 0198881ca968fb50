import { EditorSelection, type ChangeSet, type EditorState, type Text } from '@codemirror/state';
import { documentEdit, type DocumentEdit } from '#core/shared/lsp/document-edit.ts';
import { ChangeSearch, type TextChange } from './change-search.ts';
import { oddBreaksOf } from './line-breaks.ts';
import { sharedEnds } from './shared-length.ts';

/** The marks of an editor are moved over each change: more of them would hold the window. */
const MAX_CHANGES_AT_ONCE = 2000;

/**
 * What turns one text into another, in order and as little as can be found in a moment: carets, folds, marks and undo
 * steps stay at the text around them. With `keepsBreaks` a line that stays keeps its own line break.
 */
export function textChanges(before: Text, after: Text, keepsBreaks = false): readonly TextChange[] {
  if (before.eq(after)) return [];
  const head = commonLength(before, after, 1);
  const tail = Math.min(commonLength(before, after, -1), before.length - head, after.length - head);
  const { from } = before.lineAt(head);
  // With one more line, which both texts have, none that comes or goes is the last.
  const to = tail === 0 ? before.length : before.lineAt(before.length - tail + 1).to;
  const end = after.length - (before.length - to);
  return new ChangeSearch(linesOf(before, from, to), linesOf(after, from, end), from, keepsBreaks).changes;
}

function linesOf(text: Text, from: number, to: number): readonly string[] {
  return from === to ? [''] : text.slice(from, to).toJSON();
}

/** Changes of others for an editor's text, each as little as it can be: many tools answer the whole text anew. */
export function finerChanges(state: EditorState, changes: readonly TextChange[]): readonly TextChange[] {
  const { doc } = state;
  return changes.flatMap((change) => {
    const { from, to, insert } = change;
    if (doc.lineAt(from).to >= to) return change;
    const finer = textChanges(doc.slice(from, to), state.toText(insert), oddBreaksOf(state).size > 0);
    return finer.map((each) => ({ from: from + each.from, to: from + each.to, insert: each.insert }));
  });
}

/** The part of a transaction that makes such changes, however many they are, and keeps each caret at its text. */
export function changeInPlaces(
  state: EditorState,
  changes: readonly TextChange[],
): { readonly changes: ChangeSet; readonly selection: EditorSelection } {
  const { doc, selection } = state;
  const all = state.changes(changes);
  const ranges = selection.ranges.map((range) =>
    // What comes before the first line moves the caret there like any other.
    range.to === 0 && doc.length > 0 ? EditorSelection.cursor(all.mapPos(0, 1)) : range.map(all),
  );
  return {
    changes: changes.length > MAX_CHANGES_AT_ONCE ? state.changes(fewerChanges(doc, changes)) : all,
    selection: EditorSelection.create(ranges, selection.mainIndex),
  };
}

function fewerChanges(doc: Text, changes: readonly TextChange[]): readonly TextChange[] {
  const size = Math.ceil(changes.length / MAX_CHANGES_AT_ONCE);
  return Array.from({ length: Math.ceil(changes.length / size) }, (_, group) => {
    const joined = changes.slice(group * size, (group + 1) * size);
    const pieces = joined.map(
      ({ from, insert }, index) => doc.sliceString(joined[index - 1]?.to ?? from, from) + insert,
    );
    return { from: joined[0]!.from, to: joined.at(-1)!.to, insert: pieces.join('') };
  });
}

/** The length of the whole lines that two texts share at their start, or at their end for direction -1. */
function commonLength(left: Text, right: Text, direction: 1 | -1): number {
  const leftPieces = left.iter(direction);
  const rightPieces = right.iter(direction);
  let length = 0;
  while (!leftPieces.next().done && !rightPieces.next().done && leftPieces.value === rightPieces.value) {
    length += leftPieces.value.length;
  }
  return length;
}

/**
 * The one replacement between two states of a document, character by character. After some typing it reads only the
 * branches that changed.
 */
export function editBetween(before: Text, after: Text): DocumentEdit {
  const { head, tail } = sharedEnds(before, after);
  const { start, end, text } = documentEdit(
    before.sliceString(head, before.length - tail),
    after.sliceString(head, after.length - tail),
  );
  return { start: head + start, end: head + end, text };
}
