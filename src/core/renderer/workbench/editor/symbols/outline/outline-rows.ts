/*
 * Flattens the symbol tree into the rows that the outline shows, with their nesting, their place
 * among siblings and their counts of errors and warnings. Where the caller has no keys or
 * diagnostic index, they are computed first; a filter then marks the nodes to show, and a walk
 * from parent to children emits the rows. All of it runs as generators that yield between items,
 * so the caller can spread a large document over many slices. The diagnostic index has to be
 * sorted, because the counts are found by binary search.
 */
import { comparePositions, type LspPosition, type LspRange } from '#contracts/shared/lsp/protocol.ts';
import type { LspDiagnostic } from '#contracts/shared/lsp/records.ts';
import { stableSortSteps } from '#core/shared/collections/stable-sort.ts';
import type { Steps } from '#core/shared/lifecycle/steps.ts';
import type { DocumentSymbolNode, SymbolTree } from '../../../../model/symbols/contract.ts';
import { symbolKeySteps } from '../../../../model/symbols/document-symbols.ts';
import { MAX_OUTLINE_ROWS } from '../limits.ts';

export type OutlineSort = 'position' | 'name' | 'kind';
export type SymbolKeys = ReadonlyMap<DocumentSymbolNode, string>;

/**
 * A flat list carries the tree: a row's children follow it directly, one `depth` deeper.
 */
export interface OutlineRow {
  readonly node: DocumentSymbolNode;
  readonly key: string;
  readonly depth: number;
  /** With a filter, only children that match count. */
  readonly hasChildren: boolean;
  readonly expanded: boolean;
  /** Of all that begin inside the symbol. */
  readonly errors: number;
  readonly warnings: number;
  /** Its place among its visible siblings, from one. */
  readonly position: number;
  readonly siblings: number;
}

/** Where a file's errors and warnings begin, in order. */
export interface DiagnosticIndex {
  readonly errors: readonly LspPosition[];
  readonly warnings: readonly LspPosition[];
}

export interface OutlineRowOptions {
  readonly sort: OutlineSort;
  readonly filter: string;
  readonly collapsed: ReadonlySet<string>;
  readonly diagnostics: Iterable<LspDiagnostic>;
  /** These two are computed where they are not known yet. */
  readonly keys?: SymbolKeys | undefined;
  readonly diagnosticIndex?: DiagnosticIndex | undefined;
}

type Comparison = (left: DocumentSymbolNode, right: DocumentSymbolNode) => number;

/**
 * Digits compare as numbers, so "item2" comes before "item10".
 */
const names = new Intl.Collator(undefined, { numeric: true });
const byName: Comparison = (left, right) => names.compare(left.name, right.name);
/**
 * Without a comparison the nodes keep the order in which they were handed in.
 */
const COMPARISONS: Readonly<Record<OutlineSort, Comparison | undefined>> = {
  position: undefined,
  name: byName,
  kind: (left, right) => left.kind - right.kind || byName(left, right),
};

export function* outlineDiagnosticSteps(diagnostics: Iterable<LspDiagnostic>): Steps<DiagnosticIndex> {
  const errors: LspPosition[] = [];
  const warnings: LspPosition[] = [];
  // A diagnostic without a severity counts as an error. Information and hints (3 and 4) are in
  // neither list.
  for (const { range, severity = 1 } of diagnostics) {
    if (severity === 1) errors.push(range.start);
    else if (severity === 2) warnings.push(range.start);
    yield;
  }
  return {
    errors: yield* stableSortSteps(errors, comparePositions),
    warnings: yield* stableSortSteps(warnings, comparePositions),
  };
}

/** The visible rows from top to bottom. A filter opens every branch that leads to a match. */
export function* outlineRowSteps(nodes: SymbolTree, options: OutlineRowOptions): Steps<OutlineRow[]> {
  const keys = options.keys ?? (yield* symbolKeySteps(nodes));
  const index = options.diagnosticIndex ?? (yield* outlineDiagnosticSteps(options.diagnostics));
  const compare = COMPARISONS[options.sort];
  const filter = options.filter.trim().toLowerCase();
  // Being in the map means that a node is shown; the value tells whether something below it
  // matches. No map at all means no filter.
  const matches = filter === '' ? undefined : new Map<DocumentSymbolNode, boolean>();
  if (matches) yield* matchSteps(nodes, filter, matches);

  const rows: OutlineRow[] = [];
  function* visit(level: SymbolTree, depth: number): Steps {
    // Siblings are sorted within their own level, so a child never leaves its parent.
    const sorted = compare ? yield* stableSortSteps(level, compare) : level;
    const visible = matches ? sorted.filter((node) => matches.has(node)) : sorted;
    for (const [at, node] of visible.entries()) {
      // One limit holds for the whole tree: once it is reached, each enclosing level stops at its
      // next node too. `siblings` still counts those that were cut off.
      if (rows.length >= MAX_OUTLINE_ROWS) return;
      const key = keys.get(node) ?? node.name;
      // A false from the map stands. A class that matches while its methods don't is therefore
      // shown as a leaf.
      const hasChildren = matches?.get(node) ?? node.children.length > 0;
      // A filter overrides the collapsed branches without changing the set, so they are closed
      // again when it is cleared.
      const expanded = hasChildren && (matches !== undefined || !options.collapsed.has(key));
      const errors = countInside(index.errors, node.range);
      const warnings = countInside(index.warnings, node.range);
      rows.push({
        node,
        key,
        depth,
        hasChildren,
        expanded,
        errors,
        warnings,
        position: at + 1,
        siblings: visible.length,
      });
      yield;
      if (expanded) yield* visit(node.children, depth + 1);
    }
  }
  yield* visit(nodes, 0);
  return rows;
}

/** Notes every node that is to be shown, and whether one below it matches. Answers whether there was any. */
function* matchSteps(level: SymbolTree, filter: string, matches: Map<DocumentSymbolNode, boolean>): Steps<boolean> {
  const before = matches.size;
  for (const node of level) {
    // Children are searched even if the node itself matches, as its value depends on them. With
    // the filter "get", a class "Store" with a method "getItem" gives false for the method and
    // true for the class.
    const isFoundBelow = yield* matchSteps(node.children, filter, matches);
    if (isFoundBelow || node.name.toLowerCase().includes(filter)) matches.set(node, isFoundBelow);
    yield;
  }
  // Entries are only added, so growth means a match in this level or below.
  return matches.size > before;
}

/** Both ends count: a missing bracket is reported at the very end of its symbol. */
function countInside(places: readonly LspPosition[], { start, end }: LspRange): number {
  // Answers how many places at the front satisfy `holds`. This needs sorted places and a condition
  // that, once false, stays false.
  const countWhile = (holds: (place: LspPosition) => boolean): number => {
    let low = 0;
    for (let high = places.length; low < high;) {
      const middle = (low + high) >> 1;
      if (holds(places[middle]!)) low = middle + 1;
      else high = middle;
    }
    return low;
  };
  const upToEnd = countWhile((place) => comparePositions(place, end) <= 0);
  return upToEnd - countWhile((place) => comparePositions(place, start) < 0);
}
