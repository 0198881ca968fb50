/** Remembering every step up to here takes 2 MB. */
const MAX_LEFT_OUT = 1000;

/** What a search for the fewest left out items found. */
export interface LeftOutSearch {
  /** Calls for each pair of equal items, the last ones first. */
  pairs(found: (left: number, right: number) => void): void;
  /** Both lists are dealt with to their ends. */
  readonly isWhole: boolean;
  readonly leftEnd: number;
  readonly rightEnd: number;
  /** What the search cost. */
  readonly cells: number;
}

/**
 * Pairs equal items of two lists so that as few items as possible are left out. Where those are too many, it answers
 * the way that leads furthest. Costs little where the lists are much alike, however long they are.
 */
export function fewestLeftOut(
  leftLength: number,
  rightLength: number,
  isEqual: (left: number, right: number) => boolean,
): LeftOutSearch {
  /**
   * How far into the left list one comes with so many items left out: row by row with one item more, and in a row from
   * all left out on the right to all on the left.
   */
  const rows: Int32Array[] = [];
  for (let count = 0; count <= MAX_LEFT_OUT; count++) {
    const row = new Int32Array(count + 1);
    rows.push(row);
    for (let column = 0; column <= count; column++) {
      const lead = 2 * column - count;
      let at = startOf(rows, count, column);
      while (at < leftLength && at - lead < rightLength && isEqual(at, at - lead)) at++;
      row[column] = at;
      if (at >= leftLength && at - lead >= rightLength) return searchOf(rows, column, true);
    }
  }
  return searchOf(rows, furthestColumn(rows.at(-1)!, leftLength, rightLength), false);
}

/** Where the step to a column ends, before the equal items that follow. */
function startOf(rows: readonly Int32Array[], count: number, column: number): number {
  if (count === 0) return 0;
  const previous = rows[count - 1]!;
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

function searchOf(rows: readonly Int32Array[], lastColumn: number, isWhole: boolean): LeftOutSearch {
  const last = rows.length - 1;
  const leftEnd = rows[last]![lastColumn]!;
  return {
    isWhole,
    leftEnd,
    rightEnd: leftEnd - (2 * lastColumn - last),
    cells: ((last + 1) * (last + 2)) / 2,
    pairs(found) {
      let column = lastColumn;
      for (let count = last; count >= 0; count--) {
        const lead = 2 * column - count;
        const start = startOf(rows, count, column);
        for (let item = rows[count]![column]! - 1; item >= start; item--) found(item, item - lead);
        if (count > 0 && !isLeftOutRight(rows[count - 1]!, column)) column--;
      }
    },
  };
}
