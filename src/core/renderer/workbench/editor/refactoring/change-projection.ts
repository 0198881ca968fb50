import { diffLines, type DiffRow } from '#contracts/shared/diff/line-diff.ts';
import { documentEdit, type DocumentEdit } from '#core/shared/lsp/document-edit.ts';
import { leadingText } from '#core/shared/text/leading-text.ts';
import { PositionReader, type TextEdit } from '#core/shared/text/text-edits.ts';
import { DIFF_CONTEXT, EXCERPT_CHARS, MAX_SHOWN_LINES, WHOLE_WORDS_CHARS } from './limits.ts';
import { applyTextEditsToText } from './text-edits.ts';

/** One change in a line: what stands around it, what goes and what comes. */
export interface ChangeExcerpt {
  /** Counted from one. */
  readonly line: number;
  readonly prefix: string;
  readonly removed: string;
  readonly inserted: string;
  readonly suffix: string;
}

export function changeExcerpt(lines: readonly string[], edit: TextEdit): ChangeExcerpt {
  const { range, newText } = changedPart(lines, edit);
  const { start, end } = range;
  const text = (lines[start.line] ?? '').replace(/\r$/, '');
  const isOneLine = start.line === end.line;
  const removed = clip(isOneLine ? text.slice(start.character, end.character) : `${text.slice(start.character)}…`);
  const inserted = clip(newText.replaceAll(/\r?\n/g, '⏎'));
  return {
    line: start.line + 1,
    prefix: leadingText(text.slice(0, start.character), removed === '' ? 0 : inserted.length),
    removed,
    inserted,
    suffix: isOneLine ? clip(text.slice(end.character).trimEnd()) : '',
  };
}

/**
 * Of an edit of several lines, since agents give a whole text anew, whose first line tells nothing; and of long names that
 * differ in a word, which is what a narrow list would cut off.
 */
function changedPart(lines: readonly string[], edit: TextEdit): TextEdit {
  const { start, end } = edit.range;
  const isOneLine = start.line === end.line;
  if (isOneLine && end.character - start.character + edit.newText.length <= WHOLE_WORDS_CHARS) return edit;
  const replaced = lines.slice(start.line, end.line + 1).map((line) => line.replace(/\r$/, ''));
  if (end.line < lines.length) replaced.push(replaced.pop()!.slice(0, end.character));
  const before = replaced.join('\n').slice(start.character);
  const after = edit.newText.replaceAll('\r\n', '\n');
  const change = isOneLine ? changedWords(before, after) : documentEdit(before, after);
  const reader = new PositionReader(before);
  const placeOf = (offset: number): TextEdit['range']['start'] => {
    const { line, character } = reader.at(offset);
    return { line: start.line + line, character: line === 0 ? start.character + character : character };
  };
  return { range: { start: placeOf(change.start), end: placeOf(change.end) }, newText: change.text };
}

/** What differs, from the beginning of a word in a name to the end of one. */
function changedWords(before: string, after: string): DocumentEdit {
  let { start, end } = documentEdit(before, after);
  const shift = after.length - before.length;
  while (!isWordEdge(before, start) || !isWordEdge(after, start)) start -= 1;
  while (!isWordEdge(before, end) || !isWordEdge(after, end + shift)) end += 1;
  return { start, end, text: after.slice(start, end + shift) };
}

/** Names join their words by capitals or signs. */
function isWordEdge(text: string, at: number): boolean {
  if (at <= 0 || at >= text.length) return true;
  return /^(?:[^\p{Lu}]\p{Lu}|[^\p{L}\p{N}].|.[^\p{L}\p{N}])$/su.test(text.slice(at - 1, at + 1));
}

function clip(text: string): string {
  return text.length > EXCERPT_CHARS ? `${text.slice(0, EXCERPT_CHARS)}…` : text;
}

export interface ChangedPlaces {
  /** The rows of each place, with the lines around it. */
  readonly places: readonly (readonly DiffRow[])[];
  /** There are more places than are shown. */
  readonly isCut: boolean;
}

/**
 * Compares a text with what edits make of it, only where they change it. The edits stand in the order of the text and
 * don't overlap.
 */
export function changedPlaces(lines: readonly string[], edits: readonly TextEdit[]): ChangedPlaces {
  const places: (readonly DiffRow[])[] = [];
  let shown = 0;
  let shift = 0;
  for (let index = 0; index < edits.length;) {
    if (shown >= MAX_SHOWN_LINES) return { places, isCut: true };
    const first = Math.min(Math.max(0, edits[index]!.range.start.line - DIFF_CONTEXT), lines.length - 1);
    let last = first;
    let end = index;
    for (; end < edits.length && last - first < MAX_SHOWN_LINES; end++) {
      const { range } = edits[end]!;
      if (end > index && range.start.line - DIFF_CONTEXT > last + 1) break;
      last = Math.max(last, range.end.line + DIFF_CONTEXT);
    }
    last = Math.min(last, lines.length - 1);
    const before = lines.slice(first, last + 1).join('\n');
    const rows = diffLines(
      before,
      applyTextEditsToText(
        before,
        edits.slice(index, end).map((edit) => up(edit, first)),
      ),
    );
    if (rows.some(({ kind }) => kind !== 'equal')) places.push(rows.map((row) => renumber(row, first, first + shift)));
    for (const { kind } of rows) shift += kind === 'added' ? 1 : kind === 'removed' ? -1 : 0;
    shown += last - first;
    index = end;
  }
  return { places, isCut: false };
}

/** The same edit in a text that lacks the first lines. */
function up({ range: { start, end }, newText }: TextEdit, lines: number): TextEdit {
  return {
    range: { start: { ...start, line: start.line - lines }, end: { ...end, line: end.line - lines } },
    newText,
  };
}

function renumber(row: DiffRow, left: number, right: number): DiffRow {
  const { leftLine, rightLine } = row;
  return {
    ...row,
    leftLine: leftLine === null ? null : leftLine + left,
    rightLine: rightLine === null ? null : rightLine + right,
  };
}
