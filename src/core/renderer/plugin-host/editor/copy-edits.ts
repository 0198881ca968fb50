/** What brings a plugin's copy of a document, which is cut at a length, from one state of the document to the next. */
import type { Text } from '@codemirror/state';
import { documentEdit } from '#core/shared/lsp/document-edit.ts';
import { sharedEnds } from '../../workbench/editor/base/text/shared-length.ts';

/** Reading more than this many copies' worth of two documents costs more than it can save. */
const MOST_COPIES_READ = 4;

export interface CopyEdit {
  readonly from: number;
  readonly to: number;
  readonly insert: string;
}

/** To be applied in order. The copy is never longer than `limit` in between. */
export function copyEdits(before: Text, after: Text, limit: number): CopyEdit[] {
  const [held, wanted] = [Math.min(before.length, limit), Math.min(after.length, limit)];
  const { head, tail } = sharedEnds(before, after);
  if (head >= limit) return [];
  const between = (beforeEnd: number, afterEnd: number): CopyEdit => {
    const { start, end, text } = documentEdit(before.sliceString(head, beforeEnd), after.sliceString(head, afterEnd));
    return { from: head + start, to: head + end, insert: text };
  };
  const isNear = Math.max(before.length, after.length) - head - tail <= MOST_COPIES_READ * limit;
  const edit = isNear ? between(before.length - tail, after.length - tail) : null;
  if (!edit || edit.to > limit || edit.from + edit.insert.length > limit) return changing([between(held, wanted)]);

  // A key also moves the place where the text is cut. As one edit, that would be all the text behind the caret.
  const growth = after.length - before.length;
  const end = held + growth;
  if (end > limit) return [{ from: limit - growth, to: held, insert: '' }, edit];
  return changing([edit, { from: end, to: end, insert: after.sliceString(end, wanted) }]);
}

function changing(edits: readonly CopyEdit[]): CopyEdit[] {
  return edits.filter(({ from, to, insert }) => from < to || insert !== '');
}
