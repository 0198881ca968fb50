import type { SearchQuery } from '@codemirror/search';
import type { EditorState, Text } from '@codemirror/state';
import { MAX_MATCHES, SEARCH_STEP_UNITS } from './limits.ts';

/** The matches of one query in one revision of a text. */
export interface Matches {
  readonly ranges: ReadonlyArray<{ readonly from: number; readonly to: number }>;
  /** There were more than are counted. */
  readonly capped: boolean;
}

/** Collects matches in small steps, and no more than are counted. */
export function* collectMatches(query: SearchQuery, state: EditorState): Generator<void, Matches, void> {
  const ranges: Array<{ from: number; to: number }> = [];
  if (!query.valid) return { ranges, capped: false };
  for (const [start, end] of searchWindows(query, state.doc)) {
    const cursor = query.getCursor(state, start, end);
    for (let next = cursor.next(); !next.done; next = cursor.next()) {
      if (ranges.length === MAX_MATCHES) return { ranges, capped: true };
      ranges.push({ from: next.value.from, to: next.value.to });
    }
    yield;
  }
  return { ranges, capped: false };
}

/** Runs of whole lines, or the whole text for a query whose match may hold a line break. */
function* searchWindows(query: SearchQuery, doc: Text): Generator<readonly [number, number]> {
  const spansLines = query.regexp ? /\\[sWDnr]|\n|\[\^/.test(query.search) : query.search.includes('\n');
  for (let start = 0; start <= doc.length;) {
    const end = spansLines ? doc.length : doc.lineAt(Math.min(doc.length, start + SEARCH_STEP_UNITS)).to;
    yield [start, end];
    start = end + 1;
  }
}
