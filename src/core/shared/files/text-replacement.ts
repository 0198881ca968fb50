import { utf8Length } from '#contracts/shared/json/utf8.ts';
import { MAX_SEARCH_REPLACED_FILE_BYTES } from './limits.ts';

export interface ReplacedText {
  readonly text: string;
  readonly replacements: number;
}

/**
 * Replaces every match in a text. Throws when the result would grow beyond what a rewritten file may
 * hold, before it takes the memory.
 */
export function replaceTextBounded(
  content: string,
  matcher: RegExp,
  replacement: string,
  expandCaptures: boolean,
): ReplacedText {
  const pieces: string[] = [];
  let bytes = 0;
  const append = (piece: string): void => {
    bytes += utf8Length(piece);
    if (bytes > MAX_SEARCH_REPLACED_FILE_BYTES) {
      throw new RangeError(`Replacement output exceeds ${MAX_SEARCH_REPLACED_FILE_BYTES} bytes`);
    }
    pieces.push(piece);
  };
  let replacements = 0;
  let copiedTo = 0;
  matcher.lastIndex = 0;
  for (let match = matcher.exec(content); match; match = matcher.exec(content)) {
    append(content.slice(copiedTo, match.index));
    if (expandCaptures) appendExpandedReplacement(replacement, match, append);
    else append(replacement);
    replacements += 1;
    copiedTo = match.index + match[0].length;
    if (match[0] === '') matcher.lastIndex += 1;
  }
  append(content.slice(copiedTo));
  return { text: pieces.join(''), replacements };
}

/** Writes a replacement whose "$1", "$<name>", "$&" and "$$" stand for parts of a match. */
export function appendExpandedReplacement(
  template: string,
  match: RegExpExecArray,
  append: (piece: string) => void,
): void {
  let copiedTo = 0;
  for (const token of template.matchAll(/\$(?:([$&])|<([^>]*)>|(\d{1,2}))/g)) {
    const [whole, sign, name, number] = token;
    append(template.slice(copiedTo, token.index));
    if (sign === '$') append('$');
    else if (sign === '&') append(match[0]);
    else if (name !== undefined) append(match.groups?.[name] ?? '');
    else append(match[Number(number)] ?? '');
    copiedTo = token.index + whole.length;
  }
  append(template.slice(copiedTo));
}
