import type { Text } from '@codemirror/state';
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

/** The place of an offset, as language servers count it. */
export function positionAtOffset(doc: Text, offset: number): TextPosition {
  const { number, from } = doc.lineAt(offset);
  return { line: number - 1, character: offset - from };
}
