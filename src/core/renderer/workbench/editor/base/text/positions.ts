import type { Text } from '@codemirror/state';
import { MAX_HIT_LINE_LENGTH } from '#core/shared/files/limits.ts';
import type { TextPosition } from '#core/shared/text/text-edits.ts';

/** The offset of a place; beyond the text's or the line's end it is the end. */
export function offsetOf(doc: Text, { line, character }: TextPosition): number {
  if (line >= doc.lines) return doc.length;
  const { from, to } = doc.line(Math.max(line + 1, 1));
  return wholeOffset(doc, Math.min(from + Math.max(character, 0), to));
}

/** An offset that others name, or the one before it where that lies within a character. */
export function wholeOffset(doc: Text, offset: number): number {
  return (doc.sliceString(offset - 1, offset + 1).codePointAt(0) ?? 0) > 0xffff ? offset - 1 : offset;
}

/** Where a line that somebody saw is now: the nearest one that begins like it, or else the one of its number. */
export function lineNow(doc: Text, seen: { readonly line: number; readonly text: string }): number {
  for (let distance = 0; distance <= Math.max(seen.line, doc.lines - seen.line); distance++) {
    for (const line of [seen.line + distance, seen.line - distance]) {
      if (line >= 0 && line < doc.lines && doc.line(line + 1).text.slice(0, MAX_HIT_LINE_LENGTH) === seen.text)
        return line;
    }
  }
  return seen.line;
}

/** The place of an offset, as language servers count it. */
export function positionAtOffset(doc: Text, offset: number): TextPosition {
  const { number, from } = doc.lineAt(offset);
  return { line: number - 1, character: offset - from };
}
