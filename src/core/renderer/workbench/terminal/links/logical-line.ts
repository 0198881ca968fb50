import type { IBuffer, IBufferCellPosition } from '@xterm/xterm';
import { TERMINAL_POLICY } from '#core/shared/terminal/policy.ts';

export const MAX_TERMINAL_LINK_LOGICAL_ROWS = TERMINAL_POLICY.links.logicalRows;
export const MAX_TERMINAL_LINK_TEXT_UNITS = TERMINAL_POLICY.links.textUnits;

/** A line as it was printed, with the first and last cell of the character of each of its units, counted from 1. */
export interface LogicalLine {
  readonly text: string;
  readonly starts: readonly IBufferCellPosition[];
  readonly ends: readonly IBufferCellPosition[];
}

/** The line of which a row, counted from 1, is a part. Nothing rather than a line whose cells are not sure. */
export function logicalBufferLine(
  buffer: Pick<IBuffer, 'length' | 'getLine'>,
  y: number,
  columns: number,
): LogicalLine | undefined {
  if (!Number.isSafeInteger(y) || y < 1 || y > buffer.length || columns < 1) return undefined;
  const isWrapped = (row: number): boolean => row < buffer.length && buffer.getLine(row)?.isWrapped === true;
  let first = y - 1;
  let last = first;
  while (isWrapped(first)) {
    if (--first < 0 || last - first >= MAX_TERMINAL_LINK_LOGICAL_ROWS) return undefined;
  }
  while (isWrapped(last + 1)) {
    if (++last - first >= MAX_TERMINAL_LINK_LOGICAL_ROWS) return undefined;
  }

  let text = '';
  const starts: IBufferCellPosition[] = [];
  const ends: IBufferCellPosition[] = [];
  for (let row = first; row <= last; row++) {
    const line = buffer.getLine(row);
    if (!line) return undefined;
    let width = Math.min(columns, line.length);
    // A wide character that did not fit has left the last cell empty, which is no blank of the text.
    const isPushedDown =
      row < last &&
      buffer
        .getLine(row + 1)
        ?.getCell(0)
        ?.getWidth() === 2;
    const lastCell = line.getCell(width - 1);
    if (isPushedDown && lastCell?.getChars() === '' && lastCell.getWidth() === 1) width -= 1;
    text += line.translateToString(row === last, 0, width);
    if (text.length > MAX_TERMINAL_LINK_TEXT_UNITS) return undefined;
    for (let column = 0; column < width && starts.length < text.length; column++) {
      const cell = line.getCell(column);
      if (!cell || cell.getWidth() === 0) continue;
      for (let units = cell.getChars().length || 1; units > 0; units--) {
        starts.push({ x: column + 1, y: row + 1 });
        ends.push({ x: column + cell.getWidth(), y: row + 1 });
      }
    }
    if (starts.length !== text.length) return undefined;
  }
  return { text, starts, ends };
}
