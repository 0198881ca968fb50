import type { ChangeDesc, Text, Transaction } from '@codemirror/state';

/** Where a line is after an edit, by its number, which counts from one. Undefined for a line that was deleted. */
export function lineAfterEdit(line: number, changes: ChangeDesc, before: Text, after: Text): number | undefined {
  if (line > before.lines) return line;
  const { from, to } = before.line(line);
  let moved: number | undefined = after.lineAt(changes.mapPos(from, 1)).number;
  changes.iterChangedRanges((fromA, toA, fromB, toB) => {
    const isWhole = fromA <= from && toA >= to && (fromA < from || toA > to);
    if (!isWhole) return;
    // Of a text that was replaced over several lines, each keeps its place among them.
    const replaced = after.lineAt(fromB).number + line - before.lineAt(fromA).number;
    moved = fromB === toB ? undefined : Math.min(replaced, after.lineAt(toB).number);
  });
  return moved;
}

/** Tells where a transaction leaves each line, as `lineAfterEdit` does. Null when no line moves, as while typing. */
export function lineMoves({
  changes,
  docChanged,
  newDoc,
  startState: { doc },
}: Transaction): ((line: number) => number | undefined) | null {
  let isMoving = false;
  if (docChanged) {
    changes.iterChanges((from, to, _from, _to, inserted) => {
      isMoving ||= inserted.lines > 1 || doc.lineAt(from).to < to;
    });
  }
  return isMoving ? (line) => lineAfterEdit(line, changes, doc, newDoc) : null;
}

/** Spans of whole lines where a transaction leaves them. Those whose lines are gone are left out. */
export function movedSpans<Span extends { readonly from: number; readonly to: number }>(
  spans: readonly Span[],
  transaction: Transaction,
): readonly Span[] {
  const lineNow = spans.length > 0 ? lineMoves(transaction) : null;
  if (!lineNow) return spans;
  return spans.flatMap((span) => {
    const [from, to] = [lineNow(span.from), lineNow(span.to)];
    return from === undefined && to === undefined
      ? []
      : { ...span, from: from ?? to!, to: Math.max(from ?? to!, to ?? from!) };
  });
}
