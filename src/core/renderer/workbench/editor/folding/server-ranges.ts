import { StateEffect, StateField, type EditorState } from '@codemirror/state';
import type { EditorView } from '@codemirror/view';

/** A folding range of a language server: lines and columns count from zero, and the end line lies below the start line. */
export interface ServerFoldRange {
  readonly startLine: number;
  readonly endLine: number;
  readonly startCharacter?: number;
  readonly endCharacter?: number;
  readonly kind?: string;
}

/** A folding range on the text: `from` is the end of its first line. */
export interface FoldRange {
  readonly from: number;
  readonly to: number;
  readonly kind: string | null;
}

const replaceRanges = StateEffect.define<readonly FoldRange[] | null>();

/** The language server's ranges in text order; null when it gave none. */
export const lspFoldRangesField = StateField.define<readonly FoldRange[] | null>({
  create: () => null,
  update(ranges, { effects, docChanged, changes }) {
    const replacement = effects.find((effect) => effect.is(replaceRanges));
    if (replacement) return replacement.value;
    if (!ranges || !docChanged) return ranges;
    return ranges
      .map(({ from, to, kind }) => ({ from: changes.mapPos(from, 1), to: changes.mapPos(to, -1), kind }))
      .filter(({ from, to }) => to > from)
      .sort(byPosition);
  },
});

/** Places a server's ranges on the current text; those outside it are dropped. */
export function resolveLspFoldRanges({ doc }: EditorState, ranges: readonly ServerFoldRange[]): FoldRange[] {
  const resolved = ranges.flatMap(({ startLine, endLine, endCharacter, kind }) => {
    if (startLine >= doc.lines || endLine >= doc.lines) return [];
    const from = doc.line(startLine + 1).to;
    const last = doc.line(endLine + 1);
    const to = endCharacter === undefined ? last.to : Math.min(last.to, last.from + endCharacter);
    return to > from ? [{ from, to, kind: kind ?? null }] : [];
  });
  return resolved.sort(byPosition);
}

/** Replaces an editor's server ranges; null for none. */
export function pushLspFoldRanges(view: EditorView, ranges: readonly FoldRange[] | null): void {
  view.dispatch({ effects: replaceRanges.of(ranges) });
}

/** The furthest range that starts on a line. */
export function lspRangeOnLine(
  state: EditorState,
  lineStart: number,
  lineEnd: number,
): { from: number; to: number } | null {
  const ranges = state.field(lspFoldRangesField, false) ?? [];
  let furthest: FoldRange | null = null;
  for (let index = firstFrom(ranges, lineStart); index < ranges.length && ranges[index]!.from <= lineEnd; index++) {
    const range = ranges[index]!;
    if (!furthest || range.to > furthest.to) furthest = range;
  }
  return furthest && { from: furthest.from, to: furthest.to };
}

/** The order in which a range comes before those that it contains. */
export function byPosition(left: FoldRange, right: FoldRange): number {
  return left.from - right.from || right.to - left.to;
}

function firstFrom(ranges: readonly FoldRange[], offset: number): number {
  let low = 0;
  let high = ranges.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (ranges[middle]!.from < offset) low = middle + 1;
    else high = middle;
  }
  return low;
}
