/** Makes bounded trees and lists of whatever a server answers to "textDocument/documentSymbol". */
import { isPlainRecord } from '#contracts/shared/channels/checks.ts';
import { comparePositions, isLspPosition, type LspRange } from '#contracts/shared/lsp/protocol.ts';
import { stableSortSteps } from '#core/shared/collections/stable-sort.ts';
import type { Steps } from '#core/shared/lifecycle/steps.ts';
import type { DocumentSymbolNode, FlatDocumentSymbol, SymbolTree } from './contract.ts';
import { MAX_DOCUMENT_SYMBOLS, MAX_SYMBOL_DEPTH, MAX_SYMBOL_NAME_LENGTH } from './limits.ts';

const LAST_KIND = 26;
const VARIABLE_KIND = 13;

/**
 * One object is handed down through the whole recursion, so the limit holds for the tree and not
 * for each level.
 */
interface Budget {
  left: number;
}

/**
 * The flat form is nested only after its nodes exist, so their child lists must stay writable
 * until then.
 */
interface GrowingNode extends DocumentSymbolNode {
  readonly children: DocumentSymbolNode[];
}

/** The tree of an answer in either of its forms. Anything but a list has no symbols. */
export function* normalizeDocumentSymbolSteps(answer: unknown): Steps<DocumentSymbolNode[]> {
  if (!Array.isArray(answer)) return [];
  const budget = { left: MAX_DOCUMENT_SYMBOLS };
  // The first entry alone decides the form. In a mixed list, entries that lack the range of the
  // chosen form are skipped.
  return yield* isInformation(answer) ? information(answer, budget) : hierarchical(answer, 0, budget);
}

/** The rows of an answer, or of a tree, in the order in which they came; parents before their children. */
export function* flattenDocumentSymbolSteps(answer: unknown): Steps<FlatDocumentSymbol[]> {
  const rows: FlatDocumentSymbol[] = [];
  if (Array.isArray(answer)) yield* flatten(answer, isInformation(answer), 0, rows);
  return rows;
}

/** Names that outlive an edit, such as "/5:Tide/6:height#1" for the second method of that name. */
export function* symbolKeySteps(nodes: SymbolTree): Steps<Map<DocumentSymbolNode, string>> {
  const keys = new Map<DocumentSymbolNode, string>();
  function* visit(siblings: SymbolTree, parentKey: string, depth: number): Steps {
    const counts = new Map<string, number>();
    for (const node of siblings) {
      const name = `${node.kind}:${node.name}`;
      // Counted within one list of siblings: three of the same name end in "height", "height#1"
      // and "height#2". Equal names under different parents differ by the parent's key, and a new
      // sibling of another name shifts none of them.
      const earlier = counts.get(name) ?? 0;
      counts.set(name, earlier + 1);
      const key = `${parentKey}/${name}${earlier > 0 ? `#${earlier}` : ''}`;
      keys.set(node, key);
      yield;
      // Nodes at or below the depth limit get no key.
      if (node.children.length > 0 && depth + 1 < MAX_SYMBOL_DEPTH) yield* visit(node.children, key, depth + 1);
    }
  }
  yield* visit(nodes, '', 0);
  return keys;
}

function* hierarchical(entries: readonly unknown[], depth: number, budget: Budget): Steps<DocumentSymbolNode[]> {
  const nodes: DocumentSymbolNode[] = [];
  for (const entry of entries) {
    yield;
    // The cut follows the order of arrival, as sorting comes later. An early entry's descendants
    // can use up the budget before its later siblings are reached.
    if (budget.left <= 0) break;
    if (!isPlainRecord(entry)) continue;
    const name = asName(entry['name']);
    const range = asRange(entry['range']);
    // Either range fills in for the other; an entry is dropped for its ranges only when both are
    // unusable.
    const selectionRange = asRange(entry['selectionRange']) ?? range;
    // A skipped entry takes its children with it and costs nothing of the budget.
    if (name === null || !selectionRange) continue;
    // Paid before the children are visited, so that a parent is counted ahead of them.
    budget.left -= 1;
    const { children, detail, kind } = entry;
    const hasChildren = depth + 1 < MAX_SYMBOL_DEPTH && Array.isArray(children);
    nodes.push({
      name,
      detail: asDetail(detail),
      kind: asKind(kind),
      range: range ?? selectionRange,
      selectionRange,
      children: hasChildren ? yield* hierarchical(children, depth + 1, budget) : [],
    });
  }
  // Being stable, the sort keeps the server's order among symbols that begin at the same place.
  return yield* stableSortSteps(nodes, byStart);
}

function* information(entries: readonly unknown[], budget: Budget): Steps<DocumentSymbolNode[]> {
  const nodes: GrowingNode[] = [];
  for (const entry of entries) {
    yield;
    if (budget.left <= 0) break;
    if (!isPlainRecord(entry)) continue;
    const name = asName(entry['name']);
    const range = locationRange(entry);
    if (name === null || !range) continue;
    budget.left -= 1;
    const detail = asDetail(entry['containerName']);
    nodes.push({ name, detail, kind: asKind(entry['kind']), range, selectionRange: range, children: [] });
  }
  const roots: DocumentSymbolNode[] = [];
  const enclosing: GrowingNode[] = [];
  for (const node of yield* stableSortSteps(nodes, byStart)) {
    while (enclosing.length > 0 && comparePositions(enclosing.at(-1)!.range.end, node.range.end) < 0) enclosing.pop();
    // A node that would sit deeper than the limit becomes a root instead of being lost.
    const parent = enclosing.length < MAX_SYMBOL_DEPTH ? enclosing.at(-1) : undefined;
    (parent?.children ?? roots).push(node);
    enclosing.push(node);
    yield;
  }
  return roots;
}

function* flatten(entries: readonly unknown[], isFlat: boolean, depth: number, rows: FlatDocumentSymbol[]): Steps {
  for (const entry of entries) {
    yield;
    // This leaves one level only, but each outer level meets the same check at its next entry.
    if (rows.length >= MAX_DOCUMENT_SYMBOLS) return;
    if (!isPlainRecord(entry)) continue;
    const { name, children } = entry;
    const range = isFlat ? locationRange(entry) : asRange(entry['selectionRange']);
    if (typeof name !== 'string' || !range) continue;
    const detail = asDetail(entry[isFlat ? 'containerName' : 'detail']);
    // The flat form has no tree to take a depth from, so a row with a container is set at 1 and
    // one without at 0.
    rows.push({ name, detail, kind: asKind(entry['kind']), range, depth: isFlat && detail !== '' ? 1 : depth });
    if (!isFlat && Array.isArray(children) && depth + 1 < MAX_SYMBOL_DEPTH) {
      yield* flatten(children, false, depth + 1, rows);
    }
  }
}

function isInformation([first]: readonly unknown[]): boolean {
  return isPlainRecord(first) && isPlainRecord(first['location']);
}

function locationRange({ location }: Record<string, unknown>): LspRange | null {
  return isPlainRecord(location) ? asRange(location['range']) : null;
}

/** Unlike `lspRange`, takes a range that is written backwards. */
function asRange(value: unknown): LspRange | null {
  if (!isPlainRecord(value)) return null;
  const { start: one, end: other } = value;
  if (!isLspPosition(one) || !isLspPosition(other)) return null;
  // A range from 5:3 to 2:0 comes out as 2:0 to 5:3, so later comparisons may count on the start
  // not being after the end.
  const [start, end] = comparePositions(one, other) > 0 ? [other, one] : [one, other];
  // Copies just the four numbers, so nothing else of the server's objects stays in the tree.
  return { start: { line: start.line, character: start.character }, end: { line: end.line, character: end.character } };
}

/** A name takes one line, and is not blank. */
function asName(value: unknown): string | null {
  // Cut to length before white space is folded, so the result may be shorter than the limit. A
  // value that is no string ends as null, like a blank one.
  return asDetail(value).replaceAll(/\s+/g, ' ').trim() || null;
}

function asDetail(value: unknown): string {
  return typeof value === 'string' ? value.slice(0, MAX_SYMBOL_NAME_LENGTH) : '';
}

function asKind(value: unknown): number {
  // 0, 27, 2.5 and the text "6" all fail this and become 13, the protocol's kind for a variable.
  const isKnown = typeof value === 'number' && Number.isInteger(value) && value >= 1 && value <= LAST_KIND;
  return isKnown ? value : VARIABLE_KIND;
}

function byStart(left: DocumentSymbolNode, right: DocumentSymbolNode): number {
  return comparePositions(left.range.start, right.range.start);
}
