import type { IndexPair } from './distant-pairs.ts';

/** Remembering every step up to here takes 8 MB. */
const MAX_LEFT_OUT = 2000;

export interface FoundPairs {
  readonly pairs: readonly IndexPair[];
  /** How much of either list is dealt with. */
  readonly end: IndexPair;
  readonly isWhole: boolean;
  /** What the search cost. */
  readonly cells: number;
}

/**
 * Pairs equal items of two lists so that as few items as possible are left out. Where those are too many, it answers
 * the way that leads furthest. Costs little where the lists are much alike, however long they are.
 */
export function fewestLeftOut(left: Int32Array, right: Int32Array): FoundPairs {
  /**
   * How far into the left list one comes with so many items left out: row by row with one item more, and in a row from
   * all left out on the right to all on the left.
   */
  const rows: Int32Array[] = [];
  for (let count = 0; count <= MAX_LEFT_OUT; count++) {
    const row = new Int32Array(count + 1);
    for (let column = 0; column <= count; column++) {
      const lead = 2 * column - count;
      let at = startOf(rows, count, column);
      while (at < left.length && at - lead < right.length && left[at] === right[at - lead]) at++;
      row[column] = at;
      if (at >= left.length && at - lead >= right.length) {
        rows.push(row);
        return trace(rows, column, true);
      }
    }
    rows.push(row);
  }
  return trace(rows, furthestColumn(rows.at(-1)!, left.length, right.length), false);
}

/** Where the step to a column ends, before the equal items that follow. */
function startOf(rows: readonly Int32Array[], count: number, column: number): number {
  const previous = rows[count - 1];
  if (!previous) return 0;
  return isLeftOutRight(previous, column) ? previous[column]! : previous[column - 1]! + 1;
}

function isLeftOutRight(previous: Int32Array, column: number): boolean {
  return column === 0 || (column < previous.length && previous[column - 1]! < previous[column]!);
}

function furthestColumn(row: Int32Array, leftLength: number, rightLength: number): number {
  let furthest = 0;
  let reach = -1;
  for (const [column, at] of row.entries()) {
    const other = at - (2 * column - (row.length - 1));
    if (at > leftLength || other > rightLength || at + other <= reach) continue;
    furthest = column;
    reach = at + other;
  }
  return furthest;
}

function trace(rows: readonly Int32Array[], column: number, isWhole: boolean): FoundPairs {
  const last = rows.length - 1;
  const at = rows[last]![column]!;
  const end: IndexPair = [at, at - (2 * column - last)];
  const pairs: IndexPair[] = [];
  for (let count = last; count >= 0; count--) {
    const lead = 2 * column - count;
    const start = startOf(rows, count, column);
    for (let item = rows[count]![column]! - 1; item >= start; item--) pairs.push([item, item - lead]);
    if (count > 0 && !isLeftOutRight(rows[count - 1]!, column)) column--;
  }
  return { pairs: pairs.toReversed(), end, isWhole, cells: ((last + 1) * (last + 2)) / 2 };
}
