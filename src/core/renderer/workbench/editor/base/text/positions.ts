import type { Text } from '@codemirror/state';
import type { TextPosition } from '#core/shared/text/text-edits.ts';

/** The offset of a place; beyond the text's or the line's end it is the end. */
export function offsetOf(doc: Text, { line, character }: TextPosition): number {
  if (line >= doc.lines) return doc.length;
  const { from, to } = doc.line(Math.max(line + 1, 1));
  return Math.min(from + Math.max(character, 0), to);
}

/** The place of an offset, as language servers count it. */
export function positionAtOffset(doc: Text, offset: number): TextPosition {
  const { number, from } = doc.lineAt(offset);
  return { line: number - 1, character: offset - from };
}
