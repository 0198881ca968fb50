import { utf8Length } from '#contracts/shared/json/utf8.ts';
import { MAX_SEARCH_REPLACED_FILE_BYTES } from './limits.ts';

/** A match, in UTF-16 units, and what takes its place. */
export interface MatchReplacement {
  readonly start: number;
  readonly end: number;
  readonly newText: string;
}

export interface ReplacedText {
  readonly text: string;
  readonly replacements: number;
}

/**
 * What replaces every match in a text. Throws a `RangeError` when the whole text would grow beyond what a rewritten
 * file may hold, before it takes the memory.
 */
export function boundedReplacements(
  content: string,
  matcher: RegExp,
  replacement: string,
  expandCaptures: boolean,
): MatchReplacement[] {
  const found: MatchReplacement[] = [];
  let bytes = 0;
  const counted = (piece: string): string => {
    bytes += utf8Length(piece);
    if (bytes <= MAX_SEARCH_REPLACED_FILE_BYTES) return piece;
    throw new RangeError(`Replacement output exceeds ${MAX_SEARCH_REPLACED_FILE_BYTES} bytes`);
  };
  let copiedTo = 0;
  for (const match of content.matchAll(matcher)) {
    counted(content.slice(copiedTo, match.index));
    const pieces: string[] = [];
    if (expandCaptures) appendExpandedReplacement(replacement, match, (piece) => pieces.push(counted(piece)));
    else pieces.push(counted(replacement));
    copiedTo = match.index + match[0].length;
    found.push({ start: match.index, end: copiedTo, newText: pieces.join('') });
  }
  // A text without a match stays as it is, however long.
  if (found.length > 0) counted(content.slice(copiedTo));
  return found;
}

/** A text with every match replaced, within the bounds of {@link boundedReplacements}. */
export function replaceTextBounded(...request: Parameters<typeof boundedReplacements>): ReplacedText {
  const [content] = request;
  const found = boundedReplacements(...request);
  const pieces = found.flatMap(({ start, newText }, index) => [
    content.slice(found[index - 1]?.end ?? 0, start),
    newText,
  ]);
  return { text: pieces.join('') + content.slice(found.at(-1)?.end ?? 0), replacements: found.length };
}

/** Writes a replacement whose "$1", "$<name>", "$&" and "$$" stand for parts of a match. */
function appendExpandedReplacement(template: string, match: RegExpExecArray, append: (piece: string) => void): void {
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
