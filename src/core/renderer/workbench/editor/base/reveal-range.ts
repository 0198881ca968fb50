import { EditorView } from '@codemirror/view';
import { isTyping } from '../../../ui/kit/keyboard.ts';

/**
 * Selects a range, or puts the caret at its start, and brings it into the middle. What comes late finds the person typing
 * there again, and leaves their caret alone.
 */
export function revealRange(view: EditorView, anchor: number, head = anchor): void {
  if (isTyping(view.contentDOM)) return;
  view.dispatch({ selection: { anchor, head }, effects: EditorView.scrollIntoView(anchor, { y: 'center' }) });
}
