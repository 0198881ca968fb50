import type { SessionLayout } from '#contracts/shared/workspace/session.ts';

/** A group in its column; weights are the growth factors of the elements. */
export interface LayoutEntry<Group> {
  readonly group: Group;
  height: number;
}

export interface LayoutColumn<Group> {
  width: number;
  readonly entries: LayoutEntry<Group>[];
}

export type Side = 'left' | 'right' | 'up' | 'down';

/** The groups column by column, each from top to bottom: their indices in a session. */
export function groupsOf<Group>(columns: readonly LayoutColumn<Group>[]): Group[] {
  return columns.flatMap((column) => column.entries.map((entry) => entry.group));
}

/** Puts a new group beside another one, with the same share of the space. */
export function insertGroup<Group>(columns: LayoutColumn<Group>[], beside: Group, side: Side, group: Group): void {
  const column = columns.findIndex(({ entries }) => entries.some((entry) => entry.group === beside));
  const neighbour = columns[column];
  if (!neighbour) return;
  if (side === 'left' || side === 'right') {
    const at = side === 'left' ? column : column + 1;
    columns.splice(at, 0, { width: neighbour.width, entries: [{ group, height: 1 }] });
    return;
  }
  const row = neighbour.entries.findIndex((entry) => entry.group === beside);
  neighbour.entries.splice(side === 'up' ? row : row + 1, 0, { group, height: neighbour.entries[row]!.height });
}

export function removeGroup<Group>(columns: LayoutColumn<Group>[], group: Group): void {
  columns.forEach((column, index) => {
    const row = column.entries.findIndex((entry) => entry.group === group);
    if (row < 0) return;
    column.entries.splice(row, 1);
    if (column.entries.length === 0) columns.splice(index, 1);
  });
  balance(columns);
}

/** Brings the weights to an average of one, in their proportions: a sum below one would leave space unused. */
function balance(columns: readonly LayoutColumn<unknown>[]): void {
  const width = columns.reduce((sum, column) => sum + column.width, 0) / columns.length;
  for (const column of columns) {
    column.width /= width;
    const height = column.entries.reduce((sum, entry) => sum + entry.height, 0) / column.entries.length;
    for (const entry of column.entries) entry.height /= height;
  }
}

/**
 * The weights of two neighbours after the divider between them moved. Their sum stays, and neither gets less than the
 * least weight; null when there is no room for two of that.
 */
export function resizedPair(
  first: number,
  second: number,
  delta: number,
  least: number,
): readonly [first: number, second: number] | null {
  const sum = first + second;
  if (sum < 2 * least) return null;
  const grown = Math.min(Math.max(first + delta, least), sum - least);
  return [grown, sum - grown];
}

/** The layout as a session keeps it; undefined for a single group. */
export function toSessionLayout(columns: readonly LayoutColumn<unknown>[]): SessionLayout | undefined {
  let index = 0;
  const parts = columns.map(({ entries }): SessionLayout => {
    const indices = entries.map(() => index++);
    if (indices.length === 1) return indices[0]!;
    return { direction: 'column', parts: indices, sizes: entries.map((entry) => entry.height) };
  });
  if (index < 2) return undefined;
  return { direction: 'row', parts, sizes: columns.map((column) => column.width) };
}

/** The columns of a stored layout. What is nested deeper than groups in columns stands below one another. */
export function fromSessionLayout(layout: SessionLayout): LayoutColumn<number>[] {
  const columns = columnsOf(layout).filter(({ entries }) => entries.length > 0);
  balance(columns);
  return columns;
}

function columnsOf(layout: SessionLayout): LayoutColumn<number>[] {
  if (typeof layout === 'number') return [{ width: 1, entries: [{ group: layout, height: 1 }] }];
  if (layout.direction === 'column') return [columnOf(layout, 1)];
  return layout.parts.map((part, at) => columnOf(part, weight(layout.sizes[at])));
}

function columnOf(layout: SessionLayout, width: number): LayoutColumn<number> {
  if (typeof layout === 'number') return { width, entries: [{ group: layout, height: 1 }] };
  const entries = layout.parts.flatMap((part, at) =>
    indicesOf(part).map((group) => ({ group, height: weight(layout.sizes[at]) })),
  );
  return { width, entries };
}

function indicesOf(layout: SessionLayout): readonly number[] {
  return typeof layout === 'number' ? [layout] : layout.parts.flatMap(indicesOf);
}

function weight(size: number | undefined): number {
  return size !== undefined && Number.isFinite(size) && size > 0 ? size : 1;
}
