import { TREE_FALLBACK_VIEWPORT_ROWS, TREE_OVERSCAN_ROWS, TREE_ROW_HEIGHT_PX } from '../limits.ts';

interface TreeViewport {
  /** The rows to draw; `end` is the first one that isn't. */
  readonly start: number;
  readonly end: number;
  readonly topSpacerPx: number;
  readonly bottomSpacerPx: number;
  readonly totalHeightPx: number;
  /** The nearest offset that the rows allow. */
  readonly scrollTop: number;
}

/** Which rows are near the visible area. Measures that aren't finite numbers count as unknown. */
export function calculateTreeViewport(
  rowCount: number,
  scrollTop: number,
  viewportHeight: number,
  rowHeight: number = TREE_ROW_HEIGHT_PX,
  overscan: number = TREE_OVERSCAN_ROWS,
  tailPadding = 0,
): TreeViewport {
  const count = Math.max(0, Math.floor(finite(rowCount, 0)));
  const height = Math.max(1, finite(rowHeight, TREE_ROW_HEIGHT_PX));
  const known = finite(viewportHeight, 0);
  const viewport = Math.max(height, known > 0 ? known : height * TREE_FALLBACK_VIEWPORT_ROWS);
  const extra = Math.max(0, Math.floor(finite(overscan, 0)));
  const totalHeightPx = count * height;
  const farthest = Math.max(0, totalHeightPx + Math.max(0, finite(tailPadding, 0)) - viewport);
  const offset = Math.min(Math.max(0, finite(scrollTop, 0)), farthest);
  const start = Math.max(0, Math.min(count, Math.floor(offset / height) - extra));
  const end = Math.min(count, Math.ceil((offset + viewport) / height) + extra);
  return {
    start,
    end,
    topSpacerPx: start * height,
    bottomSpacerPx: Math.max(0, (count - end) * height),
    totalHeightPx,
    scrollTop: offset,
  };
}

function finite(value: number, fallback: number): number {
  return Number.isFinite(value) ? value : fallback;
}
