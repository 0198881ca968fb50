/*
 * Resizes the outline while its upper edge is dragged, and stores the height once at the end.
 * During a drag only the element's style changes; a release persists a changed height, while a
 * cancelled or replaced drag puts the former style back.
 */
import { MIN_OUTLINE_PX, MIN_TREE_PX } from '../limits.ts';

export interface OutlineSashOptions {
  readonly enabled: () => boolean;
  /** The element whose height changes, and the panel that it shares with the files. */
  readonly content: HTMLElement;
  readonly panel: HTMLElement;
  readonly height: () => number;
  readonly persist: (height: number) => void;
}

/** Lets the outline's upper edge be dragged. Answers what ends that. */
export function installOutlineSash(sash: HTMLElement, options: OutlineSashOptions): () => void {
  const { content, panel } = options;
  let abandonDrag: (() => void) | undefined;

  function startDrag(press: PointerEvent): void {
    if (press.button !== 0 || !options.enabled()) return;
    // A second press can come before the first drag has ended, so that one is undone first.
    abandonDrag?.();
    press.preventDefault();
    const listeners = new AbortController();
    // One signal removes all three document listeners, however the drag ends.
    const { signal } = listeners;
    const styleBefore = content.style.height;
    // An element without layout measures 0; the stored height then stands in.
    const start = content.offsetHeight || options.height();
    // A panel of 500px allows 340px. In one of 200px the minimum of 80px wins over the 40px that
    // would be left.
    const limit = Math.max(MIN_OUTLINE_PX, panel.clientHeight - MIN_TREE_PX);
    let height = start;
    const move = ({ clientY }: PointerEvent): void => {
      // Moving up makes the outline taller: from 200px, a press at 400 dragged to 350 gives 250px.
      height = Math.min(limit, Math.max(MIN_OUTLINE_PX, Math.round(start + press.clientY - clientY)));
      content.style.height = `${height}px`;
    };
    const end = (isKept: boolean): void => {
      listeners.abort();
      abandonDrag = undefined;
      sash.classList.remove('dragging');
      if (isKept && height !== start) options.persist(height);
      else content.style.height = styleBefore;
    };
    abandonDrag = () => end(false);
    sash.classList.add('dragging');
    // Listening on the document keeps the drag going when the pointer leaves the narrow sash.
    document.addEventListener('pointermove', move, { signal });
    document.addEventListener('pointerup', () => end(true), { signal });
    document.addEventListener('pointercancel', () => end(false), { signal });
  }

  sash.addEventListener('pointerdown', startDrag);
  return () => {
    abandonDrag?.();
    sash.removeEventListener('pointerdown', startDrag);
  };
}
