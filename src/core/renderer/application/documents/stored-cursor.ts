import type { Text } from '@codemirror/state';
import { type SessionTab, TEXT_AFTER_CURSOR, type TextAfterCursor } from '#contracts/shared/workspace/session.ts';
import { wholeCharacters } from '#core/shared/text/whole-characters.ts';
import { positionAtOffset } from '../../workbench/editor/contract.ts';

export type StoredCursor = Required<Pick<SessionTab, 'cursorLine' | 'cursorColumn'>>;

export function cursorAt(text: Text, offset: number): StoredCursor {
  const { line, character } = positionAtOffset(text, offset);
  return { cursorLine: line + 1, cursorColumn: character + 1 };
}

export function textAfterCursor(text: Text, offset: number): TextAfterCursor {
  const length = text.length - offset;
  return { length, start: wholeCharacters(text.sliceString(offset, offset + TEXT_AFTER_CURSOR), length) };
}

/**
 * Where the cursor stands in an unsaved text. That is stored by itself, so that after a crash it may hold more or less of
 * what was typed than when the cursor was stored; what came behind the cursor still does. Undefined if it doesn't.
 */
export function cursorIn(text: Text, after: TextAfterCursor | undefined): StoredCursor | undefined {
  if (!after || after.length < 0 || after.length > text.length) return undefined;
  const offset = text.length - after.length;
  const isBehind = text.sliceString(offset, offset + after.start.length) === after.start;
  return isBehind ? cursorAt(text, offset) : undefined;
}
