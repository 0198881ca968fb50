import type { ViewSurface } from './contract.ts';
import { cutText } from './event-data.ts';
import { PROTECTED_TEXT_SELECTOR } from './host-text.ts';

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
  if (isInside && !root.querySelector(`${PROTECTED_TEXT_SELECTOR}, [data-view-masked]`)) {
    return cutText(selection.toString());
  }
  if (!root.contains(range.startContainer)) range.setStart(root, 0);
  if (!root.contains(range.endContainer)) range.setEnd(root, root.childNodes.length);
  // A range's text has no line breaks of the layout, but also no shadow root and no field's value.
  return cutText(range.toString());
}
