import { stableSortSteps } from '#core/shared/collections/stable-sort.ts';
import type { QuickPickItem, QuickPickList, ScoredRow } from './contract.ts';
import { fuzzyScore } from './fuzzy-score.ts';
import { LABEL_BONUS, MAX_QUICK_PICK_ITEMS, WORK_PER_STEP } from './limits.ts';

interface RankedRow<Item extends QuickPickItem> extends ScoredRow<Item> {
  /** The item's place in its source. */
  readonly order: number;
}

/**
 * The rows to show for a query: pinned items as they come, then the best of the others. Without a query, or when the
 * source has filtered already, these keep the order of the source.
 */
export function* rankQuickPickSteps<Item extends QuickPickItem>(
  items: QuickPickList<Item>,
  query: string,
  preFiltered = false,
): Generator<void, readonly ScoredRow<Item>[], void> {
  const lowerQuery = query.trim().toLowerCase();
  const keepsOrder = preFiltered || lowerQuery === '';
  const pinned: ScoredRow<Item>[] = [];
  const rows: RankedRow<Item>[] = [];
  let work = 0;
  for (let order = 0; order < items.length; order += 1) {
    const item = 'itemAt' in items ? items.itemAt(order) : items[order];
    if (!item) continue;
    if (item.pinned) {
      pinned.push({ item, score: 0, matches: [] });
    } else if (!item.disabled) {
      if (!keepsOrder) {
        const match = scoreItem(lowerQuery, item);
        if (match) retain(rows, { item, order, ...match });
      } else if (rows.length < MAX_QUICK_PICK_ITEMS) {
        rows.push({ item, order, score: 0, matches: [] });
      } else {
        break;
      }
    }
    work += item.label.length + lowerQuery.length;
    if (work < WORK_PER_STEP) continue;
    work = 0;
    yield;
  }
  const byRank = (one: RankedRow<Item>, other: RankedRow<Item>): number =>
    other.score - one.score || one.order - other.order;
  return [...pinned, ...(keepsOrder ? rows : yield* stableSortSteps(rows, byRank))];
}

function scoreItem(lowerQuery: string, item: QuickPickItem) {
  const inLabel = fuzzyScore(lowerQuery, item.label);
  if (inLabel) return { score: inLabel.score + LABEL_BONUS, matches: inLabel.matches };
  const description = item.searchText ?? item.description;
  const inDescription = description ? fuzzyScore(lowerQuery, description) : null;
  return inDescription && { score: inDescription.score, matches: [] };
}

/**
 * Keeps a row if it is among the best so far. `heap` is a binary heap with the worst kept row at its root, so that a
 * list of any length costs little room.
 */
function retain<Row extends { readonly score: number }>(heap: Row[], row: Row): void {
  if (heap.length < MAX_QUICK_PICK_ITEMS) {
    heap.push(row);
    siftUp(heap, heap.length - 1);
  } else if (row.score > scoreAt(heap, 0)) {
    heap[0] = row;
    siftDown(heap);
  }
}

function siftUp<Row extends { readonly score: number }>(heap: Row[], start: number): void {
  let position = start;
  while (position > 0) {
    const parent = (position - 1) >> 1;
    if (scoreAt(heap, parent) <= scoreAt(heap, position)) return;
    swap(heap, parent, position);
    position = parent;
  }
}

function siftDown<Row extends { readonly score: number }>(heap: Row[]): void {
  let position = 0;
  for (;;) {
    const left = 2 * position + 1;
    const worse = scoreAt(heap, left + 1) < scoreAt(heap, left) ? left + 1 : left;
    if (scoreAt(heap, worse) >= scoreAt(heap, position)) return;
    swap(heap, worse, position);
    position = worse;
  }
}

/** Past the end of the heap nothing is worse. */
function scoreAt(heap: readonly { readonly score: number }[], position: number): number {
  return heap[position]?.score ?? Number.POSITIVE_INFINITY;
}

function swap<Row>(heap: Row[], one: number, other: number): void {
  const row = heap[one] as Row;
  heap[one] = heap[other] as Row;
  heap[other] = row;
}
