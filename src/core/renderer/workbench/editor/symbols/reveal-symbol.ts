import { EditorView } from '@codemirror/view';
import type { DocumentSymbolNode } from '../../../model/symbols/contract.ts';
import { offsetOf } from '../base/text/positions.ts';

/** Puts the cursor before a symbol's name, in the middle of the editor. */
export function revealSymbol(view: EditorView, { selectionRange }: DocumentSymbolNode, focus: boolean): void {
  const anchor = offsetOf(view.state.doc, selectionRange.start);
  view.dispatch({ selection: { anchor }, effects: EditorView.scrollIntoView(anchor, { y: 'center' }) });
  if (focus) view.focus();
}
