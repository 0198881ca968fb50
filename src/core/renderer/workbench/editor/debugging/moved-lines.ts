import type { ChangeDesc, Text } from '@codemirror/state';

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
