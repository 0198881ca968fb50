import { getIndentUnit } from '@codemirror/language';
import type { EditorState, Text } from '@codemirror/state';
import { MAX_BLANK_LINES, MAX_BLOCK_LINES, MAX_GUIDE_LEVELS } from './limits.ts';

/** The width of a blank line, and of a neighbour that is not there. */
const NO_WIDTH = -1;

/** The block of indentation that holds the cursor: the index of its guide, and its first and last line. */
export interface IndentBlock {
  readonly guide: number;
  readonly from: number;
  readonly to: number;
}

interface ContentLine {
  readonly line: number;
  readonly width: number;
}

/** Columns of white space before a line's text, tabs reaching to their stops; negative for a line without text. */
export function indentColumns(text: string, tabSize: number): number {
  let columns = 0;
  for (const character of text) {
    if (character === ' ') columns++;
    else if (character === '\t') columns += tabSize - (columns % tabSize);
    else return columns;
  }
  return NO_WIDTH;
}

export function indentUnitColumns(state: EditorState): number {
  return Math.max(1, getIndentUnit(state));
}

/** How many guides each line of a span shows. Blank lines take theirs from the text above and below. */
export function guideLevels(doc: Text, fromLine: number, toLine: number, tabSize: number, unit: number): number[] {
  const widths: number[] = [];
  for (const text of doc.iterLines(fromLine, toLine + 1)) widths.push(indentColumns(text, tabSize));
  const widthsBelow: number[] = Array.from(widths);
  let below = contentLine(doc, toLine + 1, 1, tabSize)?.width ?? NO_WIDTH;
  for (let index = widths.length - 1; index >= 0; index--) {
    widthsBelow[index] = below;
    if (widths[index]! >= 0) below = widths[index]!;
  }
  let above = contentLine(doc, fromLine - 1, -1, tabSize)?.width ?? NO_WIDTH;
  return widths.map((width, index) => {
    if (width < 0) return blankLineLevels(above, widthsBelow[index]!, unit);
    above = width;
    return levelsOf(width, unit);
  });
}

/** A line that heads or closes deeper lines belongs to their block, not to the one around it. */
export function activeIndentBlock(state: EditorState): IndentBlock | null {
  const { doc, tabSize } = state;
  const unit = indentUnitColumns(state);
  const cursor = doc.lineAt(state.selection.main.head);
  const previous = contentLine(doc, cursor.number - 1, -1, tabSize);
  const next = contentLine(doc, cursor.number + 1, 1, tabSize);
  const width = indentColumns(cursor.text, tabSize);
  const level =
    width < 0 ? blankLineLevels(previous?.width ?? NO_WIDTH, next?.width ?? NO_WIDTH, unit) : levelsOf(width, unit);
  const seed = width < 0 ? undefined : [next, previous].find((other) => other && levelsOf(other.width, unit) > level);
  const guide = seed ? level : level - 1;
  if (guide < 0) return null;
  const start = seed ?? { line: cursor.number, width };
  return { guide, from: blockEnd(state, start, -1, guide), to: blockEnd(state, start, 1, guide) };
}

function blockEnd(state: EditorState, start: ContentLine, step: 1 | -1, guide: number): number {
  const { doc, tabSize } = state;
  const unit = indentUnitColumns(state);
  let edge = start.width < 0 ? undefined : start;
  for (let line = start.line + step, walked = 0; line >= 1 && line <= doc.lines; line += step, walked++) {
    if (walked >= MAX_BLOCK_LINES) return line - step;
    const width = indentColumns(doc.line(line).text, tabSize);
    if (width < 0) continue;
    if (levelsOf(width, unit) > guide) {
      edge = { line, width };
      continue;
    }
    if (!edge) return line - step;
    const between = step < 0 ? blankLineLevels(width, edge.width, unit) : blankLineLevels(edge.width, width, unit);
    return between > guide ? line - step : edge.line;
  }
  return (edge ?? start).line;
}

/** The nearest line with text at or beyond a line. */
function contentLine(doc: Text, start: number, step: 1 | -1, tabSize: number): ContentLine | undefined {
  for (let line = start; line >= 1 && line <= doc.lines && Math.abs(line - start) <= MAX_BLANK_LINES; line += step) {
    const width = indentColumns(doc.line(line).text, tabSize);
    if (width >= 0) return { line, width };
  }
  return undefined;
}

function levelsOf(width: number, unit: number): number {
  return Math.min(MAX_GUIDE_LEVELS, Math.ceil(width / unit));
}

/** Between two depths a blank line lies just inside the shallower line's block. */
function blankLineLevels(above: number, below: number, unit: number): number {
  if (above < 0 || below < 0) return 0;
  const [upper, lower] = [levelsOf(above, unit), levelsOf(below, unit)];
  return upper === lower ? upper : Math.min(upper, lower) + 1;
}
