/*
 * Draws a one-pixel line from top to bottom for each configured column, in a layer of its own
 * beneath the text. The positions are measured from the page whenever the editor's geometry or
 * viewport changes.
 */
import type { Extension } from '@codemirror/state';
import { EditorView, layer, RectangleMarker } from '@codemirror/view';
import type { EditorContext } from '../contract.ts';

const rulerTheme = EditorView.theme({
  '.cm-rulers': { pointerEvents: 'none' },
  '.cm-ruler': { backgroundColor: 'var(--border)' },
});

/** Hairlines at the columns of the setting, below the text. */
export function rulers({ settings }: EditorContext): Extension {
  const columns = settings.rulers;
  if (columns.length === 0) return [];
  return [
    rulerTheme,
    layer({
      above: false,
      class: 'cm-rulers',
      update: (update) => update.geometryChanged || update.viewportChanged,
      markers: (view) => rulerMarkers(view, columns),
    }),
  ];
}

function rulerMarkers(view: EditorView, columns: readonly number[]): RectangleMarker[] {
  const { scrollDOM, contentDOM, documentTop, defaultCharacterWidth, contentHeight } = view;
  const scroller = scrollDOM.getBoundingClientRect();
  const line = contentDOM.querySelector('.cm-line');
  const padding = line ? Number.parseFloat(getComputedStyle(line).paddingLeft) : 0;
  // Page positions become positions within the scrolled content: the scroller's own edge is taken
  // off and what is scrolled away is added. With text beginning at 50 and characters 8 wide,
  // column 80 lands at 690.
  const left = contentDOM.getBoundingClientRect().left + padding - scroller.left + scrollDOM.scrollLeft;
  const top = documentTop - scroller.top + scrollDOM.scrollTop;
  // A short text still gets lines down to the bottom of the editor.
  const height = Math.max(contentHeight, scrollDOM.clientHeight);
  return columns.map(
    (column) => new RectangleMarker('cm-ruler', left + column * defaultCharacterWidth, top, 1, height),
  );
}
