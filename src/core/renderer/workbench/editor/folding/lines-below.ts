import { foldEffect, foldedRanges, unfoldEffect } from '@codemirror/language';
import { EditorState, type StateEffect } from '@codemirror/state';

/** A line that comes right below the first one of a fold is folded with the others: it would part the two. */
export const foldLinesBelow = EditorState.transactionExtender.of(({ docChanged, startState, changes }) => {
  const folds = foldedRanges(startState);
  if (!docChanged || folds.size === 0) return null;
  const effects: StateEffect<unknown>[] = [];
  changes.iterChanges((place, end, start, _, inserted) => {
    if (place < end || inserted.lines === 1 || inserted.line(1).length > 0) return;
    folds.between(place, place, (from, to) => {
      if (from !== place) return;
      const fold = { from: changes.mapPos(from, 1), to: changes.mapPos(to, -1) };
      effects.push(unfoldEffect.of(fold), foldEffect.of({ from: start, to: fold.to }));
    });
  });
  return { effects };
});
