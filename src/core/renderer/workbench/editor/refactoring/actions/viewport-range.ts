import type { EditorView } from '@codemirror/view';
import type { LspRange } from '#contracts/shared/lsp/protocol.ts';
import { VIEWPORT_MARGIN_LINES } from '../limits.ts';

/** The whole lines in view and some on each side, as language servers count them. */
export function viewportRange({ state: { doc }, viewport }: EditorView): LspRange {
  const first = Math.max(1, doc.lineAt(viewport.from).number - VIEWPORT_MARGIN_LINES);
  const last = doc.line(Math.min(doc.lines, doc.lineAt(viewport.to).number + VIEWPORT_MARGIN_LINES));
  return { start: { line: first - 1, character: 0 }, end: { line: last.number - 1, character: last.length } };
}
