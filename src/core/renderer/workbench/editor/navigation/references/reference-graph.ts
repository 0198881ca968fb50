/** A search as a tree of kinds, files and lines, and the rows of it that are shown. */
import { stableSortSteps } from '#core/shared/collections/stable-sort.ts';
import { baseName } from '#core/shared/files/base-name.ts';
import type { Steps } from '#core/shared/lifecycle/steps.ts';
import type { ReferenceEntry, ReferenceResult } from '../contract.ts';
import { PREVIEW_AFTER, PREVIEW_BEFORE } from '../limits.ts';
import { REFERENCE_KINDS, type ReferenceKind } from './classification.ts';

/**
 * The text of one line cut in three, so that the match can be marked without searching for it
 * again.
 */
export interface LinePreview {
  readonly before: string;
  readonly match: string;
  readonly after: string;
}

/**
 * One node of the tree. A group has its kind's name as label, a file its base name with the folder
 * as detail, and a line its number with the shown path as detail. Only lines have an entry and a
 * preview.
 */
export interface GraphRecord {
  /** Unique, and the same whenever the search is prepared again. */
  readonly key: string;
  readonly type: 'group' | 'file' | 'line';
  readonly kind: ReferenceKind;
  readonly level: number;
  readonly label: string;
  readonly detail: string;
  readonly path: string;
  readonly count: number;
  readonly preview?: LinePreview;
  readonly entry?: ReferenceEntry;
  readonly parent?: GraphRecord;
  readonly children: GraphRecord[];
}

/**
 * Depends on neither the filter nor what is expanded, so ReferenceTree can keep it and project it
 * again after each toggle.
 */
export interface ReferenceGraph {
  readonly roots: readonly GraphRecord[];
  readonly byKey: ReadonlyMap<string, GraphRecord>;
  /**
   * A kind without entries is absent, not zero.
   */
  readonly counts: ReadonlyMap<ReferenceKind, number>;
  readonly files: number;
}

export interface ReferenceProjection {
  readonly graph: ReferenceGraph;
  readonly rows: readonly GraphRecord[];
  /** The index of each shown record, by its key. */
  readonly positions: ReadonlyMap<string, number>;
  /** The indices of the lines, ascending. */
  readonly navigable: readonly number[];
  /**
   * Holds the shown groups and files only. Lines are never in it.
   */
  readonly expanded: ReadonlyMap<string, boolean>;
}

/**
 * For the line '    foo(bar);' and the characters 8 to 11, before is 'foo(', match is 'bar' and
 * after is ');'.
 */
export function linePreview({ lineText: line, range: { start, end } }: ReferenceEntry): LinePreview {
  // The range may reach past the text, for example when the line is empty because the file could
  // not be read; all three parts are then empty.
  const from = Math.min(start.character, line.length);
  // A match that ends on a later line is cut at the end of its first line, and an end before the
  // start gives an empty match.
  const to = end.line === start.line ? Math.max(from, Math.min(end.character, line.length)) : line.length;
  // The indentation goes before the length is measured, so it uses up none of PREVIEW_BEFORE.
  const before = line.slice(0, from).trimStart();
  return {
    before: before.length > PREVIEW_BEFORE ? `…${before.slice(-PREVIEW_BEFORE)}` : before,
    match: line.slice(from, to),
    after: line.slice(to, to + PREVIEW_AFTER) + (line.length > to + PREVIEW_AFTER ? '…' : ''),
  };
}

/** The entries of each file are in the order of its text already. */
export function* prepareReferenceGraph(
  { entries }: Pick<ReferenceResult, 'entries'>,
  displayPath: (filePath: string) => string,
  kindLabel: (kind: ReferenceKind) => string,
): Steps<ReferenceGraph> {
  const paths = new Map<string, string>();
  // Every kind gets its map up front. That fixes the order of the groups and is what the lookup by
  // kind in the loop relies on.
  const byKind = new Map(REFERENCE_KINDS.map((kind) => [kind, new Map<string, ReferenceEntry[]>()]));
  const counts = new Map<ReferenceKind, number>();
  for (const entry of entries) {
    const { filePath, kind } = entry;
    const files = byKind.get(kind)!;
    if (!paths.has(filePath)) paths.set(filePath, displayPath(filePath));
    // push answers the new length, which is at least 1, so the right side runs only when the file
    // has no list yet.
    if (!files.get(filePath)?.push(entry)) files.set(filePath, [entry]);
    counts.set(kind, (counts.get(kind) ?? 0) + 1);
    yield;
  }
  const roots: GraphRecord[] = [];
  const byKey = new Map<string, GraphRecord>();
  // Enters a record in byKey and under its parent, so parents must be added before their children.
  // A record without a parent becomes a root.
  const add = (fields: Omit<GraphRecord, 'children'>): GraphRecord => {
    const record = { ...fields, children: [] };
    byKey.set(record.key, record);
    (record.parent?.children ?? roots).push(record);
    return record;
  };
  for (const [kind, files] of byKind) {
    if (files.size === 0) continue;
    const label = kindLabel(kind);
    const group = add({
      key: kind,
      type: 'group',
      kind,
      level: 1,
      label,
      detail: '',
      path: label,
      count: counts.get(kind)!,
    });
    // Files are ordered by the path that is shown, while the keys stay the real paths.
    for (const path of yield* stableSortSteps([...files.keys()], (a, b) =>
      paths.get(a)!.localeCompare(paths.get(b)!),
    )) {
      const [shown, lines] = [paths.get(path)!, files.get(path)!];
      // 'src/a/b.ts' gives 'src/a'. A path without a slash gives -1, which is raised to 0 and
      // leaves the folder empty.
      const folder = shown.slice(0, Math.max(0, shown.lastIndexOf('/')));
      const texts = { label: baseName(path), detail: folder, path };
      // The key holds the kind as well, since one file can stand under several kinds.
      const file = add({
        ...texts,
        key: `${kind}:${path}`,
        type: 'file',
        kind,
        level: 2,
        count: lines.length,
        parent: group,
      });
      for (const entry of lines) {
        const { line, character } = entry.range.start;
        let key = `${line}:${character}:${file.key}`;
        // Two entries of one kind can start at the same place. The second key gets a '+' in front
        // and a third gets '++', which comes out the same again for the same order of entries.
        while (byKey.has(key)) key = `+${key}`;
        const own = { label: String(line + 1), detail: shown, path, preview: linePreview(entry) };
        add({ ...own, key, type: 'line', kind, level: 3, count: 1, entry, parent: file });
        yield;
      }
    }
  }
  // Counts distinct files, so one that stands under two kinds counts once.
  return { roots, byKey, counts, files: paths.size };
}

/**
 * Walks the graph depth first and lists the records that are shown. The filter is asked for the
 * roots only, since whatever is below a root has the same kind.
 */
export function* projectVisibleReferences(
  graph: ReferenceGraph,
  open: (key: string) => boolean,
  shown: (kind: ReferenceKind) => boolean,
): Steps<ReferenceProjection> {
  const rows: GraphRecord[] = [];
  const navigable: number[] = [];
  const positions = new Map<string, number>();
  const expanded = new Map<string, boolean>();
  function* visit(record: GraphRecord): Steps {
    // Taken before the push, so the length is the index that this record is about to get.
    positions.set(record.key, rows.length);
    if (record.entry) navigable.push(rows.length);
    else expanded.set(record.key, open(record.key));
    rows.push(record);
    yield;
    // A line has no value in expanded and a closed record has false, so neither is descended into,
    // and what lies below a closed record gets no position.
    if (expanded.get(record.key)) for (const child of record.children) yield* visit(child);
  }
  for (const root of graph.roots) if (shown(root.kind)) yield* visit(root);
  return { graph, rows, positions, navigable, expanded };
}
