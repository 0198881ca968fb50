import { findClusterBreak } from '@codemirror/state';
import { commonItems, NO_PARTNER } from '#contracts/shared/diff/common-items.ts';
import { fewestLeftOut } from '#contracts/shared/diff/fewest-left-out.ts';
import { documentEdit } from '#core/shared/lsp/document-edit.ts';

/** What comparing word by word may cost in all, as the squares of the lengths: some ten milliseconds. */
const MAX_WORD_COST = 16_000_000;

/** More lines are compared only as far as few of them differ. The others would take longer than a blink. */
const MAX_COMPARED_LINES = 50_000;

/** Names, blanks, line breaks and single signs, each with the marks that belong to it. */
const WORDS = /[\p{L}\p{N}\p{M}_]+|[^\S\n]+|\n|(?:.\p{M}*\u200D)*.\p{M}*/gsu;

export interface TextChange {
  readonly from: number;
  readonly to: number;
  readonly insert: string;
}

/** The numbers of some lines, counted from zero; the last one is no part. */
interface Block {
  readonly leftFrom: number;
  readonly leftTo: number;
  readonly rightFrom: number;
  readonly rightTo: number;
}

/**
 * Finds what turns lines into others: whole lines first, then words within those that differ, so that whatever stands at
 * a word stays there. No change begins or ends within a character.
 */
export class ChangeSearch {
  /** In the order of the text. */
  readonly changes: TextChange[] = [];
  readonly #before: readonly string[];
  readonly #after: readonly string[];
  /** Where each line begins, and one after the last would. */
  readonly #starts: Int32Array;
  readonly #keepsBreaks: boolean;
  #wordCost = 0;

  /**
   * The first line begins at `start`. A line that comes or goes takes the break before it along, as if typed; with
   * `keepsBreaks` it takes its own, and the others keep theirs.
   */
  constructor(before: readonly string[], after: readonly string[], start: number, keepsBreaks: boolean) {
    this.#before = before;
    this.#after = after;
    this.#starts = new Int32Array(before.length + 1);
    this.#starts[0] = start;
    for (let line = 0; line < before.length; line++) {
      this.#starts[line + 1] = this.#starts[line]! + before[line]!.length + 1;
    }
    this.#keepsBreaks = keepsBreaks;
    this.#compareLines({ leftFrom: 0, leftTo: before.length, rightFrom: 0, rightTo: after.length }, false);
  }

  #compareLines({ leftFrom, leftTo, rightFrom, rightTo }: Block, ignoresEnds: boolean): void {
    const formOf = (line: string): string => (ignoresEnds ? line.trim() : line);
    const left = this.#before.slice(leftFrom, leftTo).map(formOf);
    const right = this.#after.slice(rightFrom, rightTo).map(formOf);
    let leftAt = leftFrom;
    let rightAt = rightFrom;
    const compareUpTo = (leftEnd: number, rightEnd: number): void =>
      this.#compareBlock({ leftFrom: leftAt, leftTo: leftEnd, rightFrom: rightAt, rightTo: rightEnd }, ignoresEnds);
    for (const [index, partner] of commonTexts(left, right).entries()) {
      if (partner === NO_PARTNER) continue;
      const [line, other] = [leftFrom + index, rightFrom + partner];
      compareUpTo(line, other);
      if (ignoresEnds) this.#compareEnds(this.#starts[line]!, this.#before[line]!, this.#after[other]!);
      leftAt = line + 1;
      rightAt = other + 1;
    }
    compareUpTo(leftTo, rightTo);
  }

  #compareBlock(block: Block, isLast: boolean): void {
    const { leftFrom, leftTo, rightFrom, rightTo } = block;
    const [removed, added] = [leftTo - leftFrom, rightTo - rightFrom];
    if (removed === 0 || added === 0) {
      this.#replaceLines(block);
      return;
    }
    const isOneLine = removed === 1 && added === 1;
    const isLong = (this.#starts[leftTo]! - this.#starts[leftFrom]!) ** 2 > MAX_WORD_COST;
    if (this.#keepsBreaks && !isOneLine) this.#compareEachLine(block);
    else if (isOneLine) this.#compareTexts(leftFrom, this.#before[leftFrom]!, this.#after[rightFrom]!);
    else if (isLong && !isLast) this.#compareLines(block, true);
    else if (isLong && removed === added) this.#compareEachLine(block);
    else {
      const before = this.#before.slice(leftFrom, leftTo).join('\n');
      this.#compareTexts(leftFrom, before, this.#after.slice(rightFrom, rightTo).join('\n'));
    }
  }

  #compareTexts(line: number, before: string, after: string): void {
    const { start, end, text } = differenceOf(before, after);
    const from = this.#starts[line]! + start;
    const cost = (end - start + text.length) ** 2;
    if (this.#wordCost + cost > MAX_WORD_COST) {
      this.#add(from, end - start, text);
      return;
    }
    this.#wordCost += cost;
    this.#compareWords(from, before.slice(start, end), text);
  }

  #compareEachLine({ leftFrom, leftTo, rightFrom, rightTo }: Block): void {
    while (leftFrom < leftTo && rightFrom < rightTo) {
      this.#compareBlock({ leftFrom, leftTo: ++leftFrom, rightFrom, rightTo: ++rightFrom }, true);
    }
    this.#replaceLines({ leftFrom, leftTo, rightFrom, rightTo });
  }

  #compareWords(from: number, before: string, after: string): void {
    const left = before.match(WORDS) ?? [];
    const right = after.match(WORDS) ?? [];
    let removed = '';
    let added = '';
    let rightAt = 0;
    let at = from;
    const replace = (): void => {
      this.#replace(at, removed, added);
      at += removed.length;
      removed = added = '';
    };
    for (const [index, partner] of commonTexts(left, right).entries()) {
      if (partner === NO_PARTNER) removed += left[index]!;
      else {
        while (rightAt < partner) added += right[rightAt++]!;
        replace();
        at += right[rightAt++]!.length;
      }
    }
    added = right.slice(rightAt).join('');
    replace();
  }

  /** Of lines that are equal but for the blanks at their ends. */
  #compareEnds(start: number, before: string, after: string): void {
    const [left, right] = [before.trimStart(), after.trimStart()];
    const { length } = left.trimEnd();
    const indent = before.length - left.length;
    this.#replace(start, before.slice(0, indent), after.slice(0, after.length - right.length));
    this.#replace(start + indent + length, left.slice(length), right.slice(length));
  }

  /** Lines that come or go. */
  #replaceLines({ leftFrom, leftTo, rightFrom, rightTo }: Block): void {
    const from = this.#starts[leftFrom]!;
    const length = this.#starts[leftTo]! - from;
    const lines = this.#after.slice(rightFrom, rightTo);
    if (this.#keepsBreaks ? leftTo === this.#before.length : from > 0) {
      this.#add(from - 1, length, lines.map((line) => `\n${line}`).join(''));
    } else this.#add(from, length, lines.map((line) => `${line}\n`).join(''));
  }

  #replace(from: number, before: string, after: string): void {
    if (before === after) return;
    const { start, end, text } = differenceOf(before, after);
    this.#add(from + start, end - start, text);
  }

  #add(from: number, length: number, insert: string): void {
    if (length > 0 || insert !== '') this.changes.push({ from, to: from + length, insert });
  }
}

/** For each text the index of its equal in the other list, in order, or `NO_PARTNER`. */
function commonTexts(left: readonly string[], right: readonly string[]): Int32Array {
  const partners = new Int32Array(left.length).fill(NO_PARTNER);
  if (left.length + right.length > MAX_COMPARED_LINES) {
    const isEqual = (i: number, j: number): boolean => left[i] === right[j];
    fewestLeftOut(left.length, right.length, isEqual).pairs((i, j) => (partners[i] = j));
    return partners;
  }
  // What the other side lacks only costs time.
  const numbers = new Map(left.map((text) => [text, 0]));
  const rightAt = indexesOf(right, (text) => numbers.has(text));
  for (const index of rightAt) numbers.set(right[index]!, index + 1);
  const leftAt = indexesOf(left, (text) => numbers.get(text) !== 0);
  const [one, other] = [numbersOf(left, leftAt, numbers), numbersOf(right, rightAt, numbers)];
  const found = commonItems({
    leftLength: one.length,
    rightLength: other.length,
    isEqual: (i, j) => one[i] === other[j],
    numbered: (ofLeft, ofRight) => ({
      left: one.subarray(ofLeft.from, ofLeft.to),
      right: other.subarray(ofRight.from, ofRight.to),
      count: right.length + 1,
    }),
  });
  for (const [index, partner] of found.entries()) {
    if (partner !== NO_PARTNER) partners[leftAt[index]!] = rightAt[partner]!;
  }
  return partners;
}

function indexesOf(texts: readonly string[], isWanted: (text: string) => boolean): readonly number[] {
  return texts
    .keys()
    .filter((index) => isWanted(texts[index]!))
    .toArray();
}

function numbersOf(
  texts: readonly string[],
  indexes: readonly number[],
  numbers: ReadonlyMap<string, number>,
): Int32Array {
  return Int32Array.from(indexes, (index) => numbers.get(texts[index]!)!);
}

/** The one replacement between two texts, of whole characters with all their marks. */
function differenceOf(before: string, after: string): { start: number; end: number; text: string } {
  const edit = documentEdit(before, after);
  let { start } = edit;
  let tail = before.length - edit.end;
  const isWhole = (one: number, other: number): boolean =>
    isBetweenCharacters(before, one) && isBetweenCharacters(after, other);
  while (!isWhole(start, start)) start--;
  while (!isWhole(before.length - tail, after.length - tail)) tail--;
  return { start, end: before.length - tail, text: after.slice(start, after.length - tail) };
}

function isBetweenCharacters(text: string, offset: number): boolean {
  return offset === 0 || findClusterBreak(text, findClusterBreak(text, offset, false)) === offset;
}
