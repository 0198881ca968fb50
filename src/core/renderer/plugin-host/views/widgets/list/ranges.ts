/** Which rows of a virtual list are seen, and which are worth asking for. */
import type { PluginViewVirtualList } from '#contracts/plugin-api/views/operations/widget-properties.ts';
import { clamp } from '../drawings.ts';

export interface RowRange {
  readonly first: number;
  readonly count: number;
}

type Geometry = Pick<PluginViewVirtualList, 'total' | 'rowHeightPx' | 'overscan' | 'windowRows'>;

export function viewportRange({ total, rowHeightPx }: Geometry, scrollTop: number, clientHeight: number): RowRange {
  const first = clamp(Math.floor(scrollTop / rowHeightPx), 0, total - 1);
  return { first, count: Math.min(Math.ceil(clientHeight / rowHeightPx) + 1, total - first) };
}

/** Where a page is too small for both, the overscan gives way to the visible rows. */
export function neededRange({ total, overscan, windowRows }: Geometry, visible: RowRange): RowRange {
  const count = Math.min(visible.count + 2 * overscan, windowRows, total);
  const lead = clamp(Math.floor((count - visible.count) / 2), 0, overscan);
  return { first: clamp(visible.first - lead, 0, total - count), count };
}

export function liesInside(inner: RowRange, outer: RowRange | undefined): boolean {
  return outer !== undefined && inner.first >= outer.first && inner.first + inner.count <= outer.first + outer.count;
}
