import { expandReplacement } from '#core/shared/files/text-replacement.ts';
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

/** The edits that replace every match in a text. A match that would stay as it is gives none. */
export function replacementEdits(text: string, rules: ReplacementRules): TextEdit[] {
  const matcher = literalMatcher(rules.query, rules);
  const positions = new PositionReader(text);
  const edits: TextEdit[] = [];
  for (const match of text.matchAll(matcher)) {
    const newText = rules.regex ? expandReplacement(rules.replacement, match) : rules.replacement;
    if (newText === match[0]) continue;
    const start = positions.at(match.index);
    edits.push({ range: { start, end: positions.at(match.index + match[0].length) }, newText });
  }
  return edits;
}
