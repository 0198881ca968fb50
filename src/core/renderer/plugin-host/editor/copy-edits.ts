/** What brings a plugin's copy of a document, which is cut at a length, from one state of the document to the next. */
import type { Text } from '@codemirror/state';
import { sharedLength } from '../../workbench/editor/base/text/shared-length.ts';

/** Equal blocks are passed by the engine's own comparison, far faster than character by character. */
const BLOCK = 2048;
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
  const head = sharedLength(before, after, 1);
  if (head >= limit) return [];
  const tail = Math.min(sharedLength(before, after, -1), before.length - head, after.length - head);
  const between = (beforeEnd: number, afterEnd: number): CopyEdit => {
    const { from, to, insert } = editBetween(before.sliceString(head, beforeEnd), after.sliceString(head, afterEnd));
    return { from: head + from, to: head + to, insert };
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

function editBetween(before: string, after: string): CopyEdit {
  const shorter = Math.min(before.length, after.length);
  const from = commonLength(shorter, (start, end) => before.slice(start, end) === after.slice(start, end));
  const tailOf = (text: string, start: number, end: number): string =>
    text.slice(text.length - end, text.length - start);
  const tail = commonLength(shorter - from, (start, end) => tailOf(before, start, end) === tailOf(after, start, end));
  return { from, to: before.length - tail, insert: after.slice(from, after.length - tail) };
}

function commonLength(most: number, isEqual: (start: number, end: number) => boolean): number {
  let length = 0;
  for (const step of [BLOCK, 1]) while (length + step <= most && isEqual(length, length + step)) length += step;
  return length;
}
