import { boundedReplacements } from '#core/shared/files/text-replacement.ts';
import { literalMatcher } from '#core/shared/files/text-search.ts';
import { PositionReader, type TextEdit } from '#core/shared/text/text-edits.ts';

/** A search for text to replace, as the host understands it. */
export interface ReplacementRules {
  readonly query: string;
  readonly replacement: string;
  readonly caseSensitive: boolean;
  readonly wholeWord: boolean;
  readonly regex: boolean;
}

/**
 * The edits that replace every match in a text. A match that would stay as it is gives none. Throws a `RangeError` when
 * the text would grow too large to be written.
 */
export function replacementEdits(text: string, rules: ReplacementRules): TextEdit[] {
  const matcher = literalMatcher(rules.query, rules);
  const positions = new PositionReader(text);
  return boundedReplacements(text, matcher, rules.replacement, rules.regex)
    .filter(({ start, end, newText }) => newText !== text.slice(start, end))
    .map(({ start, end, newText }) => ({ range: { start: positions.at(start), end: positions.at(end) }, newText }));
}
