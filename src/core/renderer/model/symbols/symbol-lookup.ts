/** Which symbols lie around a place: a binary search on each level, in tables that are built once for a tree. */
import { comparePositions, type LspPosition, type LspRange } from '#contracts/shared/lsp/protocol.ts';
import { stableSortSteps } from '#core/shared/collections/stable-sort.ts';
import { finishSteps, type Steps } from '#core/shared/lifecycle/steps.ts';
import type { DocumentSymbolNode, SymbolTree } from './contract.ts';
import { MAX_SYMBOL_DEPTH } from './limits.ts';

type LookupMode = 'point' | 'line';

/** A place where a symbol begins or ends. Of several symbols the first of the list wins. */
interface SymbolBoundary {
  readonly position: LspPosition;
  readonly exact: DocumentSymbolNode | null;
  /** From behind this place up to the next boundary. */
  readonly after: DocumentSymbolNode | null;
}

const tables = new WeakMap<SymbolTree, Readonly<Record<LookupMode, readonly SymbolBoundary[]>>>();
const preparedRoots = new WeakSet<SymbolTree>();

/** Run it before a tree is published: otherwise the first question does it at once. */
export function* prepareSymbolLookupSteps(nodes: SymbolTree): Steps {
  if (preparedRoots.has(nodes)) return;
  const waiting = [nodes];
  for (let siblings = waiting.pop(); siblings; siblings = waiting.pop()) {
    for (const { children } of siblings) {
      if (children.length > 0) waiting.push(children);
      yield;
    }
    if (tables.has(siblings)) continue;
    tables.set(siblings, { point: yield* boundaries(siblings, 'point'), line: yield* boundaries(siblings, 'line') });
  }
  preparedRoots.add(nodes);
}

/** The symbols whose range holds a place, the outermost first. */
export function symbolChainAt(nodes: SymbolTree, position: LspPosition): DocumentSymbolNode[] {
  return chain(nodes, position, 'point');
}

/** The symbols that are named above a line and reach it, the outermost first. The line counts from zero. */
export function symbolChainForLine(nodes: SymbolTree, line: number): DocumentSymbolNode[] {
  return chain(nodes, { line, character: 0 }, 'line');
}

function chain(nodes: SymbolTree, position: LspPosition, mode: LookupMode): DocumentSymbolNode[] {
  if (!preparedRoots.has(nodes)) finishSteps(prepareSymbolLookupSteps(nodes));
  const found: DocumentSymbolNode[] = [];
  for (let siblings = nodes; siblings.length > 0 && found.length < MAX_SYMBOL_DEPTH;) {
    const node = first(tables.get(siblings)?.[mode] ?? [], position);
    if (!node) break;
    found.push(node);
    siblings = node.children;
  }
  return found;
}

function first(table: readonly SymbolBoundary[], position: LspPosition): DocumentSymbolNode | null {
  let low = 0;
  for (let high = table.length; low < high;) {
    const middle = (low + high) >> 1;
    if (comparePositions(table[middle]!.position, position) <= 0) low = middle + 1;
    else high = middle;
  }
  const boundary = table[low - 1];
  if (!boundary) return null;
  return comparePositions(boundary.position, position) === 0 ? boundary.exact : boundary.after;
}

function intervalOf({ range, selectionRange }: DocumentSymbolNode, mode: LookupMode): LspRange {
  if (mode === 'point') return range;
  return { start: { line: selectionRange.start.line, character: 1 }, end: { line: range.end.line, character: 0 } };
}

function* boundaries(siblings: SymbolTree, mode: LookupMode): Steps<SymbolBoundary[]> {
  const unsorted: { readonly position: LspPosition; readonly index: number; readonly enters: boolean }[] = [];
  for (const [index, node] of siblings.entries()) {
    const { start, end } = intervalOf(node, mode);
    if (comparePositions(start, end) <= 0) {
      unsorted.push({ position: start, index, enters: true }, { position: end, index, enters: false });
    }
    yield;
  }
  const events = yield* stableSortSteps(unsorted, (left, right) => comparePositions(left.position, right.position));
  const table: SymbolBoundary[] = [];
  const active = new Set<number>();
  // A symbol that has ended leaves the heap only when it comes to the top.
  const heap: number[] = [];
  const winner = (): DocumentSymbolNode | null => (heap.length > 0 ? siblings[heap[0]!]! : null);
  for (const [at, { position, index, enters }] of events.entries()) {
    if (enters) {
      active.add(index);
      pushIndex(heap, index);
    } else {
      active.delete(index);
    }
    yield;
    const next = events[at + 1];
    if (next && comparePositions(next.position, position) === 0) continue;
    const exact = winner();
    while (heap.length > 0 && !active.has(heap[0]!)) {
      popLeast(heap);
      yield;
    }
    table.push({ position, exact, after: winner() });
  }
  return table;
}

function pushIndex(heap: number[], index: number): void {
  let at = heap.length;
  for (let parent = (at - 1) >> 1; at > 0 && heap[parent]! > index; parent = (at - 1) >> 1) {
    heap[at] = heap[parent]!;
    at = parent;
  }
  heap[at] = index;
}

function popLeast(heap: number[]): void {
  const last = heap.pop()!;
  if (heap.length === 0) return;
  let at = 0;
  for (let child = 1; child < heap.length; child = 2 * at + 1) {
    if (child + 1 < heap.length && heap[child + 1]! < heap[child]!) child += 1;
    if (heap[child]! >= last) break;
    heap[at] = heap[child]!;
    at = child;
  }
  heap[at] = last;
}
