/*
 * Holds the marked ranges as decorations in the editor's state. The last `setDocumentHighlights`
 * effect of a transaction replaces them all; without one, an edit moves them along with their
 * text.
 */
import { StateEffect, StateField, type EditorState } from '@codemirror/state';
import { Decoration, EditorView, type DecorationSet } from '@codemirror/view';
import type { DocumentHighlight } from '../contract.ts';

/** Replaces the marked occurrences of the symbol under the cursor. */
export const setDocumentHighlights = StateEffect.define<readonly DocumentHighlight[]>();

const marks = {
  1: Decoration.mark({ class: 'cm-lsp-highlight' }),
  2: Decoration.mark({ class: 'cm-lsp-highlight-read' }),
  3: Decoration.mark({ class: 'cm-lsp-highlight-write' }),
};

export const documentHighlightField = StateField.define<DecorationSet>({
  create: () => Decoration.none,
  update(current, transaction) {
    const effect = transaction.effects.findLast((each) => each.is(setDocumentHighlights));
    if (effect) return decorate(transaction.state, effect.value);
    return transaction.docChanged ? current.map(transaction.changes) : current;
  },
  provide: (field) => EditorView.decorations.from(field),
});

function decorate(state: EditorState, highlights: readonly DocumentHighlight[]): DecorationSet {
  // Drops ranges that are empty or leave the document, as 8 to 12 does in a text of length 10:
  // CodeMirror refuses empty marks. It also needs the ranges in order, hence the sorting.
  const valid = highlights
    .filter(({ from, to }) => from >= 0 && from < to && to <= state.doc.length)
    .sort((left, right) => left.from - right.from || left.to - right.to);
  // An absent or unknown kind gets the plain mark.
  return Decoration.set(valid.map(({ from, to, kind }) => (marks[kind] ?? marks[1]).range(from, to)));
}
