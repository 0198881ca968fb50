import type { EditorView } from '@codemirror/view';
import './line-block.css';

export interface LineBlockRoom {
  /** Between the gutters and the block, in pixels. */
  readonly indent?: number;
  readonly rightMargin: number;
  readonly mostWidth?: number;
}

/** Fits a block among an editor's lines into what shows of them: long lines make the text wider than that. */
export function fitLineBlock(
  { scrollDOM, contentDOM }: EditorView,
  block: HTMLElement,
  { indent = 0, rightMargin, mostWidth = Infinity }: LineBlockRoom,
): void {
  const left = contentDOM.offsetLeft + indent;
  // A minimap has its room there.
  const padding = Number.parseFloat(getComputedStyle(scrollDOM).paddingRight) || 0;
  const room = scrollDOM.clientWidth - left - padding - rightMargin;
  block.style.left = `${left}px`;
  block.style.maxWidth = `${Math.max(0, Math.min(mostWidth, room))}px`;
}

/** The same from now on. The caller ends it with the block. */
export function keepLineBlockFitted(view: EditorView, block: HTMLElement, room: LineBlockRoom): ResizeObserver {
  const sizes = new ResizeObserver(() => fitLineBlock(view, block, room));
  sizes.observe(view.scrollDOM);
  return sizes;
}
