import type { EditorState } from '@codemirror/state';
import type { EditorView } from '@codemirror/view';

interface PointerPosition {
  readonly view: EditorView;
  readonly state: EditorState;
  readonly x: number;
  readonly y: number;
  readonly offset: number | null;
}

const positions = new WeakMap<Event, PointerPosition>();

/** The document offset at a screen point, measured once however many handlers of the event ask. */
export function editorPointerOffset(
  view: EditorView,
  event: Event,
  { x, y }: { readonly x: number; readonly y: number },
): number | null {
  const known = positions.get(event);
  if (known && known.view === view && known.state === view.state && known.x === x && known.y === y) {
    return known.offset;
  }
  const offset = view.posAtCoords({ x, y });
  positions.set(event, { view, state: view.state, x, y, offset });
  return offset;
}
