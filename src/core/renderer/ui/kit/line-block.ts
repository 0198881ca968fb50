import './line-block.css';

/** Where a block among an editor's lines begins, and how wide it can be before it reaches the minimap. */
export function roomForLineBlock(editor: { readonly scrollDOM: HTMLElement; readonly contentDOM: HTMLElement }): {
  readonly left: number;
  readonly width: number;
} {
  const { scrollDOM, contentDOM } = editor;
  const left = contentDOM.offsetLeft;
  const reserved = Number.parseFloat(getComputedStyle(scrollDOM).paddingRight) || 0;
  return { left, width: Math.max(0, scrollDOM.clientWidth - left - reserved) };
}
