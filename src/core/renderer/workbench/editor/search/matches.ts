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
  let from = 0;
  for (const { end, reach } of searchWindows(query, state.doc)) {
    const cursor = query.getCursor(state, from, reach);
    for (let next = cursor.next(); !next.done && next.value.from < end; next = cursor.next()) {
      if (ranges.length === MAX_MATCHES) return { ranges, capped: true };
      ranges.push({ from: next.value.from, to: next.value.to });
    }
    from = Math.max(end, ranges.at(-1)?.to ?? 0);
    yield;
  }
  return { ranges, capped: false };
}

/** The first match from a place on, or else the first of all. Those that were not collected are looked for. */
export function firstMatchFrom(
  start: number,
  query: SearchQuery,
  state: EditorState,
  { ranges, capped }: Matches,
): Matches['ranges'][number] | undefined {
  const known = ranges.find(({ from }) => from >= start);
  if (known || !capped) return known ?? ranges[0];
  const next = query.getCursor(state, start).next();
  return next.done ? ranges[0] : next.value;
}

/**
 * Where the matches of a step begin at the latest, and how far they may reach: a few letters more for a word, and to a
 * line's end for a pattern, or to that of the text if it may match a line break.
 */
function* searchWindows({ regexp, search }: SearchQuery, doc: Text): Generator<{ end: number; reach: number }> {
  const isWhole = spansLines(search);
  const length = search.normalize('NFKD').length;
  for (let end = 0; end <= doc.length;) {
    end += SEARCH_STEP_UNITS;
    if (regexp) end = isWhole || end >= doc.length ? doc.length + 1 : doc.lineAt(end).to + 1;
    yield { end, reach: Math.min(doc.length, regexp ? end - 1 : end + length) };
  }
}

/** Whether a pattern may match a line break. */
export function spansLines(pattern: string): boolean {
  return /\\[sWDnr]|\n|\[\^/.test(pattern);
}
