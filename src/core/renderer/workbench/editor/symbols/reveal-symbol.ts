import type { EditorView } from '@codemirror/view';
import type { DocumentSymbolNode } from '../../../model/symbols/contract.ts';
import { revealRange } from '../base/reveal-range.ts';
import { offsetOf } from '../base/text/positions.ts';

/** Puts the cursor before a symbol's name, in the middle of the editor. */
export function revealSymbol(view: EditorView, { selectionRange }: DocumentSymbolNode, focus: boolean): void {
  revealRange(view, offsetOf(view.state.doc, selectionRange.start));
  if (focus) view.focus();
}
