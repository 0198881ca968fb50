import type { LspPosition } from '#contracts/shared/lsp/protocol.ts';

/** What may stand in a name, in any script. A text is looked at by its UTF-16 units, as positions count them. */
export const IDENTIFIER_PART = /^[\p{L}\p{Nd}\p{Mn}\p{Mc}\p{Pc}$\u200c\u200d]$/u;

/** Whether the character that this unit belongs to is part of a name. */
function isPartAt(text: string, index: number): boolean {
  const unit = text.charCodeAt(index);
  const isSecondHalf = unit >= 0xdc00 && unit < 0xe000;
  const character = text.codePointAt(isSecondHalf ? index - 1 : index);
  return character !== undefined && IDENTIFIER_PART.test(String.fromCodePoint(character));
}

/** The name at a position, or right before it. */
export function ideIdentifierAt(text: string, { line, character }: LspPosition): string | null {
  const content = text.split(/\r\n|\r|\n/, line + 1)[line];
  if (content === undefined) return null;
  let start = Math.min(character, content.length);
  if (!isPartAt(content, start)) start -= 1;
  if (start < 0 || !isPartAt(content, start)) return null;
  let end = start + 1;
  while (start > 0 && isPartAt(content, start - 1)) start -= 1;
  while (end < content.length && isPartAt(content, end)) end += 1;
  const identifier = content.slice(start, end);
  return /^\p{Nd}/u.test(identifier) ? null : identifier;
}

export function mentionsIdentifier(text: string, identifier: string): boolean {
  for (let at = text.indexOf(identifier); at >= 0; at = text.indexOf(identifier, at + 1)) {
    const end = at + identifier.length;
    if ((at === 0 || !isPartAt(text, at - 1)) && (end === text.length || !isPartAt(text, end))) return true;
  }
  return false;
}
