import './line-block.css';

interface Editor {
  readonly scrollDOM: HTMLElement;
  readonly contentDOM: HTMLElement;
}

/** Where a block among an editor's lines begins, and how wide it can be before it reaches the minimap. */
export function roomForLineBlock({ scrollDOM, contentDOM }: Editor): { readonly left: number; readonly width: number } {
  const left = contentDOM.offsetLeft;
  const reserved = Number.parseFloat(getComputedStyle(scrollDOM).paddingRight) || 0;
  return { left, width: Math.max(0, scrollDOM.clientWidth - left - reserved) };
}

/** Keeps a sticky block within what shows of the text, until the answer is disconnected. */
export function fitLineBlock(
  editor: Editor,
  block: HTMLElement,
  { before = 0, after = 12, mostWidth = Infinity }: { before?: number; after?: number; mostWidth?: number } = {},
): ResizeObserver {
  const sizes = new ResizeObserver(() => {
    const { left, width } = roomForLineBlock(editor);
    block.style.left = `${left + before}px`;
    block.style.maxWidth = `${Math.max(0, Math.min(mostWidth, width - before - after))}px`;
  });
  sizes.observe(editor.scrollDOM);
  return sizes;
}
