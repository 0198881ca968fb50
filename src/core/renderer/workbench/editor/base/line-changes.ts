import type { Text } from '@codemirror/state';
import { diffLines } from '#contracts/shared/diff/line-diff.ts';

interface Replacement {
  readonly from: number;
  readonly to: number;
  readonly insert: string;
}

/**
 * What turns one text into another line by line, so that everything tied to lines that stay is kept. Takes time with
 * the length of both.
 */
export function lineChanges(before: Text, after: Text): Replacement[] {
  const changes: Replacement[] = [];
  /** Whole lines with their breaks; the last line of a text is taken to have one too. */
  let block: Replacement | undefined;
  let at = 0;
  const finishBlock = (): void => {
    if (block) changes.push(withinText(block, before.length));
    block = undefined;
  };
  for (const { kind, leftText, rightText } of diffLines(before.toString(), after.toString())) {
    if (kind === 'equal' || kind === 'changed') finishBlock();
    if (kind === 'changed') changes.push({ from: at, to: at + leftText.length, insert: rightText });
    const start = block ?? { from: at, to: at, insert: '' };
    if (kind === 'added') block = { ...start, insert: `${start.insert}${rightText}\n` };
    else at += leftText.length + 1;
    if (kind === 'removed') block = { ...start, to: at };
  }
  finishBlock();
  return changes;
}

/** The break after the last line isn't there: the one before it goes or comes in its place. */
function withinText({ from, to, insert }: Replacement, length: number): Replacement {
  if (to <= length) return { from, to, insert };
  return from === 0
    ? { from, to: length, insert: insert.slice(0, -1) }
    : { from: from - 1, to: length, insert: `\n${insert}`.slice(0, -1) };
}
