import type { ChangeSet, Text } from '@codemirror/state';
import { LINE_HEIGHT_PX, MAX_LINE_CHARS, WIDTH_PX } from './limits.ts';

const MARGIN_PX = 2;
const COLUMN_PX = (WIDTH_PX - 2 * MARGIN_PX) / MAX_LINE_CHARS;

/** The height of a line in the strip: a fraction of a pixel in a long text, which always fits whole. */
export function rowStep(height: number, lines: number): number {
  return Math.min(LINE_HEIGHT_PX, height / Math.max(1, lines));
}

/** One bar for each line with text. Where lines share a pixel row, one of them stands for all: a key pays for the strip's height, not the text's. */
export function paintContent(context: CanvasRenderingContext2D, doc: Text, height: number, color: string): void {
  const step = rowStep(height, doc.lines);
  const rows = step >= 1 ? doc.lines : Math.floor(height);
  const rowHeight = Math.max(1, step);
  context.fillStyle = color;
  context.globalAlpha = 0.55;
  for (let row = 0; row < rows; row++) {
    const { text } = doc.line(Math.min(doc.lines, lineOfRow(row, step)));
    const indent = text.search(/\S/);
    if (indent < 0) continue;
    const length = Math.min(text.trimEnd().length, MAX_LINE_CHARS);
    const left = MARGIN_PX + Math.min(indent, MAX_LINE_CHARS) * COLUMN_PX;
    context.fillRect(left, row * rowHeight, Math.max(1, (length - indent) * COLUMN_PX), Math.max(1, step - 1));
  }
}

/** Whether an edit may have changed a bar. In a long text most lines have none, and typing in them costs no drawing. */
export function changesBars(before: Text, after: Text, changes: ChangeSet, height: number): boolean {
  const step = rowStep(height, after.lines);
  if (step >= 1 || before.lines !== after.lines) return true;
  let [start, end] = [after.length, 0];
  changes.iterChangedRanges((_oldFrom, _oldTo, from, to) => ([start, end] = [Math.min(start, from), to]));
  const [first, last] = [after.lineAt(start).number, after.lineAt(end).number];
  let row = Math.floor((first - 1) * step);
  while (lineOfRow(row, step) < first) row++;
  return lineOfRow(row, step) <= last;
}

function lineOfRow(row: number, step: number): number {
  return Math.floor(row / Math.min(1, step)) + 1;
}
