/** The rows that a log's editor shows, and what follows from them for its text. */
import type { PluginViewTextLog } from '#contracts/plugin-api/views/operations/widget-properties.ts';
import { EditorSelection, type EditorState, type Range, type Text } from '@codemirror/state';
import { Decoration, type DecorationSet, type EditorView } from '@codemirror/view';
import { clamp } from '../drawings.ts';
import './ansi.css';
import type { TextLogRow } from './ingestion.ts';
import type { LinePresentation } from './line-slices.ts';

/** Its document has a line for each row, and one more for the pending row, empty when there is none. */
export interface LogContent {
  readonly rows: readonly TextLogRow[];
  readonly pending: TextLogRow | null;
  readonly timestamps: boolean;
}

/**
 * A row without a timestamp has the same presentation in both fields, so the choice matters only
 * for rows that begin with one.
 */
export function present(row: TextLogRow, timestamps: boolean): LinePresentation {
  return timestamps ? row.shown : row.hidden;
}

export function firstSequence({ rows, pending }: LogContent): number {
  return (rows[0] ?? pending)?.sequence ?? 0;
}

/** Lines count from 1. */
function rowOfLine({ rows, pending }: LogContent, line: number): TextLogRow | null {
  return rows[line - 1] ?? pending;
}

/** Keeps the selection on its rows when the whole document is replaced. */
export function mapSelection(state: EditorState, before: LogContent, after: LogContent, text: Text): EditorSelection {
  function map(position: number): number {
    const old = state.doc.lineAt(position);
    const row = rowOfLine(before, old.number);
    if (!row) return position === 0 ? 0 : text.length;
    const number = row.sequence - firstSequence(after) + 1;
    if (number < 1) return 0;
    if (number > text.lines) return text.length;
    const line = text.line(number);
    const now = rowOfLine(after, number) ?? row;
    // Both lengths are of the same row, so the shift is the timestamp's length alone, even if a
    // pending row has grown. When 25 characters are hidden, column 30 becomes 5 and column 10 is
    // clamped to 0.
    const shift = present(now, after.timestamps).text.length - present(now, before.timestamps).text.length;
    return line.from + clamp(position - old.from + shift, 0, line.length);
  }
  const { ranges, mainIndex } = state.selection;
  return EditorSelection.create(
    ranges.map(({ anchor, head }) => EditorSelection.range(map(anchor), map(head))),
    mainIndex,
  );
}

/** Of the visible text only. The classes are the plugin's; the default look hangs on the data attributes. */
export function logDecorations(
  view: EditorView,
  content: LogContent,
  classes: PluginViewTextLog['classes'],
  matchOf: (row: TextLogRow) => 'current' | 'other' | undefined,
): DecorationSet {
  const { doc } = view.state;
  const decorations: Range<Decoration>[] = [];
  // One line can lie in several visible ranges, yet it gets its line decoration once.
  let decoratedLine = 0;
  for (const range of view.visibleRanges) {
    for (let number = doc.lineAt(range.from).number; number <= doc.lineAt(range.to).number; number++) {
      const row = rowOfLine(content, number);
      if (!row) continue;
      const line = doc.line(number);
      if (number > decoratedLine) decorations.push(lineDecoration(classes, matchOf(row)).range(line.from));
      decoratedLine = number;
      const from = Math.max(0, range.from - line.from);
      const to = Math.min(line.length, range.to - line.from);
      const { spans } = present(row, content.timestamps);
      for (let index = firstSpanAfter(spans, from); index < spans.length && spans[index]!.from < to; index++) {
        const span = spans[index]!;
        // The default look needs no mark, and the editor refuses an empty one, which an empty
        // range would give.
        if (span.classes === '' || from === to) continue;
        const names = span.classes.replace(/\S+/g, (token) => classes.ansiPrefix + token);
        const mark = Decoration.mark({ class: names, attributes: { 'data-ansi': span.classes } });
        decorations.push(mark.range(line.from + Math.max(span.from, from), line.from + Math.min(span.to, to)));
      }
    }
  }
  return Decoration.set(decorations, true);
}

function lineDecoration(classes: PluginViewTextLog['classes'], match: string | undefined): Decoration {
  if (!match) return Decoration.line({ class: classes.line });
  return Decoration.line({ class: `${classes.line} ${classes.match}`, attributes: { 'data-match': match } });
}

/**
 * Halves the list, which works because the ends of the spans rise. With ends 4, 9 and 12, offset 4
 * gives index 1, and an offset of 12 or more gives the length.
 */
function firstSpanAfter(spans: LinePresentation['spans'], offset: number): number {
  let low = 0;
  for (let high = spans.length; low < high;) {
    const middle = (low + high) >>> 1;
    if (spans[middle]!.to > offset) high = middle;
    else low = middle + 1;
  }
  return low;
}
