import type { EditorState, Text } from '@codemirror/state';
import type { LspRange, LspTextEdit } from '#contracts/shared/lsp/protocol.ts';
import { offsetOf, positionAtOffset } from '../../base/text/positions.ts';
import type { Span } from '../../contract.ts';
import { serverEditsToChanges, type EditorChange } from '../text-edit-changes.ts';

/** Null for a range beyond the text. The start of the line after the last one is the text's end. */
export function spanOf(doc: Text, { start, end }: LspRange): Span | null {
  const isInside = start.line < doc.lines && (end.line < doc.lines || (end.line === doc.lines && end.character === 0));
  return isInside ? { from: offsetOf(doc, start), to: offsetOf(doc, end) } : null;
}

export function rangeOf(doc: Text, { from, to }: Span): LspRange {
  return { start: positionAtOffset(doc, from), end: positionAtOffset(doc, to) };
}

/** All or nothing: null when an edit lies beyond the text or overlaps another. */
export function editChanges({ doc }: EditorState, edits: readonly LspTextEdit[]): EditorChange[] | null {
  if (edits.some(({ range }) => spanOf(doc, range) === null)) return null;
  const changes = serverEditsToChanges(doc, edits);
  return changes.length === edits.length ? changes : null;
}
