/*
 * Keeps at most one underlined range in the editor's state, set or cleared by the last
 * `setHyperlinkRange` effect of a transaction.
 */
import { StateEffect, StateField } from '@codemirror/state';
import { Decoration, EditorView, type DecorationSet } from '@codemirror/view';

/** Underlines the range that a click would follow; null removes the underline. */
export const setHyperlinkRange = StateEffect.define<{ readonly from: number; readonly to: number } | null>();

const underline = Decoration.mark({ class: 'cm-lsp-hyperlink' });

export const hyperlinkField = StateField.define<DecorationSet>({
  create: () => Decoration.none,
  update(current, transaction) {
    const effect = transaction.effects.findLast((each) => each.is(setHyperlinkRange));
    if (effect) {
      const range = effect.value;
      const { length } = transaction.state.doc;
      // Positions are checked against the text after the transaction; an empty or outlying range
      // clears the underline.
      if (!range || range.from < 0 || range.from >= range.to || range.to > length) return Decoration.none;
      return Decoration.set(underline.range(range.from, range.to));
    }
    // An edit drops the underline instead of moving it.
    return transaction.docChanged ? Decoration.none : current;
  },
  provide: (field) => EditorView.decorations.from(field),
});
