import type { Text } from '@codemirror/state';
import { diffLines } from '#contracts/shared/diff/line-diff.ts';
import { documentEdit, type DocumentEdit } from '#core/shared/lsp/document-edit.ts';
import { LINE_CHANGES_UNITS } from '../limits.ts';
import { sharedEnds } from './shared-length.ts';

export interface Replacement {
  readonly from: number;
  readonly to: number;
  readonly insert: string | Text;
}

interface LineBlock extends Replacement {
  readonly insert: string;
}

/**
 * What turns one text into another line by line, so that everything tied to lines that stay is kept. Only very long
 * texts are compared as `smallestChange` does.
 */
export function lineChanges(before: Text, after: Text): readonly Replacement[] {
  if (before.length + after.length > LINE_CHANGES_UNITS) return [smallestChange(before, after)];
  const changes: Replacement[] = [];
  /** Whole lines with their breaks; the last line of a text is taken to have one too. */
  let block: LineBlock | undefined;
  let at = 0;
  const finishBlock = (): void => {
    if (block) changes.push(withinText(block, before.length));
    block = undefined;
  };
  for (const { leftLine, rightLine } of diffLines(before.toString(), after.toString())) {
    const left = leftLine === null ? undefined : before.line(leftLine);
    const right = rightLine === null ? undefined : after.line(rightLine);
    if (left && right) {
      finishBlock();
      if (left.text !== right.text) changes.push({ from: left.from, to: left.to, insert: right.text });
    } else {
      const { from, to, insert } = block ?? { from: at, to: at, insert: '' };
      block = { from, to: left ? left.to + 1 : to, insert: right ? `${insert}${right.text}\n` : insert };
    }
    if (left) at = left.to + 1;
  }
  finishBlock();
  return changes;
}

/** The break after the last line isn't there: the one before it goes or comes in its place. */
function withinText({ from, to, insert }: LineBlock, length: number): Replacement {
  if (to <= length) return { from, to, insert };
  return from === 0
    ? { from, to: length, insert: insert.slice(0, -1) }
    : { from: from - 1, to: length, insert: `\n${insert}`.slice(0, -1) };
}

/** The changed lines between two texts as one change, so that folds, marks and earlier undo steps outside them survive. */
export function smallestChange(before: Text, after: Text): Replacement {
  const from = commonLength(before, after, 1);
  const tail = Math.min(commonLength(before, after, -1), before.length - from, after.length - from);
  return { from, to: before.length - tail, insert: after.slice(from, after.length - tail) };
}

/** The length of the whole lines that two texts share at their start, or at their end for direction -1. */
function commonLength(left: Text, right: Text, direction: 1 | -1): number {
  const leftPieces = left.iter(direction);
  const rightPieces = right.iter(direction);
  let length = 0;
  while (!leftPieces.next().done && !rightPieces.next().done && leftPieces.value === rightPieces.value) {
    length += leftPieces.value.length;
  }
  return length;
}

/**
 * The one replacement between two states of a document, character by character. After some typing it reads only the
 * branches that changed.
 */
export function editBetween(before: Text, after: Text): DocumentEdit {
  const { head, tail } = sharedEnds(before, after);
  const { start, end, text } = documentEdit(
    before.sliceString(head, before.length - tail),
    after.sliceString(head, after.length - tail),
  );
  return { start: head + start, end: head + end, text };
}
