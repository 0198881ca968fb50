/*
 * Turns the parsed JSON of a heap snapshot into nodes and groups by name. Two tables check and
 * read the flat cells; from them come the nodes and the edges that keep objects alive. The
 * dominators found over both then fill in the retained sizes and serve as the tree for grouping.
 */
import { PROFILE_VIEW_LIMITS as LIMITS } from '../limits.ts';
import type { HeapNode, HeapProfile } from '../profile-document.ts';
import {
  profileAmount,
  profileArray,
  profileLimit,
  profileNumber,
  profileRecord,
  profileText,
} from '../profile-parser/fields.ts';
import { type HeapEdges, retainedSizes } from './dominators.ts';
import { grouped } from './groups.ts';

const MAX_META_ENTRIES = 64;
/** Their name says what they are. That of any other type is content: a string's text, a function's own name. */
const NAMED_TYPES = new Set(['object', 'native', 'synthetic']);

/** One of the two flat tables. Which fields a row has differs between versions of V8. */
class Table {
  readonly rows: number;
  readonly width: number;
  readonly #cells: readonly unknown[];
  readonly #fields: readonly string[];
  readonly #types: readonly string[];
  readonly #typeColumn: number;

  constructor(file: Readonly<Record<string, unknown>>, kind: 'node' | 'edge') {
    const meta = profileRecord(profileRecord(file['snapshot'])['meta']);
    this.#fields = profileArray(meta[`${kind}_fields`], MAX_META_ENTRIES).map(profileText);
    // Needs `#fields`, so it comes after them. It also refuses an empty field list, which keeps
    // the width above zero for the division below.
    this.#typeColumn = this.column('type');
    // The types run parallel to the fields; the entry in the type column is itself the list of
    // type names.
    const types = profileArray(meta[`${kind}_types`], MAX_META_ENTRIES)[this.#typeColumn];
    this.#types = profileArray(types, MAX_META_ENTRIES).map(profileText);
    this.width = this.#fields.length;
    this.#cells = profileArray(file[`${kind}s`], Infinity);
    this.rows = this.#cells.length / this.width;
    profileLimit(this.rows <= LIMITS[`${kind}s`], `heap ${kind} limit ${LIMITS[`${kind}s`]}`);
    profileLimit(Number.isInteger(this.rows), `heap ${kind} table length`);
  }

  column(field: string): number {
    profileLimit(this.#fields.includes(field), `heap field ${field}`);
    return this.#fields.indexOf(field);
  }

  at(row: number, column: number): number {
    return profileAmount(this.#cells[row * this.width + column]);
  }

  typeOf(row: number): string {
    return profileText(this.#types[this.at(row, this.#typeColumn)]);
  }
}

function readNodes(table: Table, texts: readonly unknown[]): HeapNode[] {
  const [id, name, size] = [table.column('id'), table.column('name'), table.column('self_size')];
  // Lets all nodes of such a type share one string.
  const typeNames = new Map<string, string>();
  const nameOf = (row: number): string => {
    const type = table.typeOf(row);
    if (NAMED_TYPES.has(type)) return profileText(texts[table.at(row, name)]) || (row === 0 ? '(root)' : `(${type})`);
    if (!typeNames.has(type)) typeNames.set(type, `(${type})`);
    return typeNames.get(type)!;
  };
  return Array.from({ length: table.rows }, (_, row) => {
    const shallow = table.at(row, size);
    // Retained starts as the node's own size; `retainedSizes` adds what the node dominates.
    return { id: profileNumber(table.at(row, id)), name: nameOf(row), shallow, retained: shallow, parent: null };
  });
}

/** A weak edge holds nothing. A shortcut repeats a longer way, except at the root, where it leads to the globals. */
function readStrongEdges(nodes: Table, edges: Table): HeapEdges {
  const [edgeCount, toNode] = [nodes.column('edge_count'), edges.column('to_node')];
  const targets = new Int32Array(edges.rows);
  const starts = new Int32Array(nodes.rows + 1);
  let edge = 0;
  let kept = 0;
  for (let row = 0; row < nodes.rows; row += 1) {
    // Edges have no source of their own: they lie in the order of the nodes, and each node owns
    // the next `edge_count` of them.
    const end = edge + nodes.at(row, edgeCount);
    profileLimit(Number.isInteger(end) && end <= edges.rows, 'heap edge count');
    for (; edge < end; edge += 1) {
      const type = edges.typeOf(edge);
      // `to_node` is a position among the cells, not a row: with six fields to a node, 12 means
      // row 2. A remainder means damage.
      const target = edges.at(edge, toNode) / nodes.width;
      profileLimit(Number.isInteger(target) && target < nodes.rows, 'heap edge target');
      // Kept edges close up, so `kept` falls behind `edge`, and `starts` counts only kept ones.
      if (type !== 'weak' && (type !== 'shortcut' || row === 0)) targets[kept++] = target;
    }
    starts[row + 1] = kept;
  }
  // Edges left over belong to no node, so the counts don't fit the table.
  profileLimit(edge === edges.rows, 'heap edge count');
  return { starts, targets };
}

/** Reads a heap snapshot of V8. */
export function parseHeapSnapshot(value: unknown): HeapProfile {
  const file = profileRecord(value);
  const [nodeTable, edgeTable] = [new Table(file, 'node'), new Table(file, 'edge')];
  const nodes = readNodes(nodeTable, profileArray(file['strings'], LIMITS.edges));
  const dominators = retainedSizes(nodes, readStrongEdges(nodeTable, edgeTable));
  // The dominators fit what `grouped` wants of parents: the root has itself, an unreached node -1.
  return { kind: 'heap', retention: 'strong-edges', nodes, constructors: grouped(nodes, dominators) };
}
