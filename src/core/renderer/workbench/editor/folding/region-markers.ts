import { RangeSet, RangeValue, StateField, type EditorState, type Range, type Text } from '@codemirror/state';
import { MARKER_LINE_UNITS } from './limits.ts';

/** The comment signs before which a region's name may stand. */
const SIGNS = String.raw`^\s*(?:\/\/+|\/\*+|<!--+|--+|;+|%+|'|#+)\s*`;
const REGION_START = new RegExp(String.raw`${SIGNS}(?:#|pragma\s+)?region\b|^\s*#Region\b|<editor-fold\b`);
const REGION_END = new RegExp(
  String.raw`${SIGNS}(?:#|pragma\s+)?endregion\b|^\s*#(?:EndRegion|End Region)\b|<\/editor-fold>`,
);

/** Whether a line opens a region, such as "//#region Name" or "# region Name". */
export function isRegionStart(text: string): boolean {
  return REGION_START.test(text);
}

export function isRegionEnd(text: string): boolean {
  return REGION_END.test(text);
}

class RegionMarker extends RangeValue {
  readonly opens: boolean;

  constructor(opens: boolean) {
    super();
    this.opens = opens;
  }

  override eq(other: RegionMarker): boolean {
    return this.opens === other.opens;
  }
}

const opener = new RegionMarker(true);
const closer = new RegionMarker(false);

/**
 * Where the marker lines start. An edit looks at its own lines only: an opener without an end would
 * otherwise have the rest of the text searched at every keystroke.
 */
export const regionMarkers = StateField.define<RangeSet<RegionMarker>>({
  create: ({ doc }) => RangeSet.of(markersIn(doc, 0, doc.length)),
  update(markers, { docChanged, changes, newDoc }) {
    if (!docChanged) return markers;
    let result = markers.map(changes);
    changes.iterChangedRanges((_fromOld, _toOld, from, to) => {
      const start = newDoc.lineAt(from).from;
      const end = newDoc.lineAt(to).to;
      const add = markersIn(newDoc, start, end);
      if (result.size > 0 || add.length > 0) {
        result = result.update({ filterFrom: start, filterTo: end, filter: () => false, add });
      }
    });
    return result;
  },
});

const regionEnds = new WeakMap<RangeSet<RegionMarker>, ReadonlyMap<number, number>>();

/** The region that opens on a line: from the end of that line to the end of its closing line. */
export function regionRangeAt(state: EditorState, lineStart: number): { from: number; to: number } | null {
  const markers = state.field(regionMarkers, false);
  if (!markers) return null;
  let ends = regionEnds.get(markers);
  if (!ends) regionEnds.set(markers, (ends = pairMarkers(markers)));
  const end = ends.get(lineStart);
  return end === undefined ? null : { from: state.doc.lineAt(lineStart).to, to: state.doc.lineAt(end).to };
}

function markersIn(doc: Text, from: number, to: number): Array<Range<RegionMarker>> {
  const found: Array<Range<RegionMarker>> = [];
  const first = doc.lineAt(from);
  let start = first.from;
  for (const text of doc.iterLines(first.number, doc.lineAt(to).number + 1)) {
    // Most lines hold neither word, and a search for plain text is quick.
    if (text.length <= MARKER_LINE_UNITS && (text.includes('egion') || text.includes('editor-fold'))) {
      if (isRegionStart(text)) found.push(opener.range(start));
      else if (isRegionEnd(text)) found.push(closer.range(start));
    }
    start += text.length + 1;
  }
  return found;
}

/** Maps each opener that has an end of its own to it. */
function pairMarkers(markers: RangeSet<RegionMarker>): ReadonlyMap<number, number> {
  const ends = new Map<number, number>();
  const open: number[] = [];
  for (const cursor = markers.iter(); cursor.value; cursor.next()) {
    if (cursor.value.opens) open.push(cursor.from);
    else if (open.length > 0) ends.set(open.pop()!, cursor.from);
  }
  return ends;
}
