import type { ViewSurface } from './contract.ts';
import { cutText } from './event-data.ts';
import { PROTECTED_TEXT_SELECTOR } from './host-text.ts';

const HIDDEN = `${PROTECTED_TEXT_SELECTOR}, [data-view-masked]`;

/** A selection that is dragged could be dropped where the plugin reads it. */
export function keepSecretsInPlace(event: DragEvent, root: HTMLElement): void {
  const { target, dataTransfer } = event;
  const selection = root.ownerDocument.getSelection();
  const isHidden = target instanceof Element && target.matches('[data-view-masked]');
  const isOfSelection =
    !(target instanceof HTMLElement && target.draggable) && dataTransfer?.types.includes('text/plain');
  const holdsHidden = (): boolean =>
    Array.from(root.querySelectorAll(HIDDEN)).some((hidden) => selection?.containsNode(hidden, true));
  if (isHidden || (isOfSelection && holdsHidden())) event.preventDefault();
}

/** Empty unless the selection starts in the view. Nothing outside the view, and nothing protected, is part of it. */
export function viewSelectionText(surface: ViewSurface): string {
  const { root } = surface;
  const selection = root.ownerDocument.getSelection();
  if (!selection?.rangeCount || !root.contains(selection.anchorNode)) return '';
  const { activeElement } = root.ownerDocument;
  // The page gives a focused field's selection as its own.
  if (activeElement?.matches('[data-view-masked]')) return '';
  const range = selection.getRangeAt(0).cloneRange();
  const isInside = root.contains(selection.focusNode);
  if (isInside && !root.querySelector(HIDDEN)) {
    return cutText(selection.toString());
  }
  if (!root.contains(range.startContainer)) range.setStart(root, 0);
  if (!root.contains(range.endContainer)) range.setEnd(root, root.childNodes.length);
  // A range's text has no line breaks of the layout, but also no shadow root and no field's value.
  return cutText(range.toString());
}
