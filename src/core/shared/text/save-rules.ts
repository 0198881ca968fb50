import { normalizeEol, type LineEnding } from './line-endings.ts';

/** What a person's settings change in a text when it is saved. */
export interface SaveRules {
  readonly trimTrailingWhitespace: boolean;
  readonly insertFinalNewline: boolean;
  readonly eol: LineEnding;
}

/** The text as it is written. Applying the rules again changes nothing. */
export function applySaveRules(text: string, rules: SaveRules): string {
  let result = text;
  if (rules.trimTrailingWhitespace)
    result = normalizeEol(result, 'lf').split('\n').map(lineWithoutEndBlanks).join('\n');
  if (rules.insertFinalNewline) {
    result = normalizeEol(result, 'lf');
    if (result !== '' && !result.endsWith('\n')) result += '\n';
  }
  return normalizeEol(result, rules.eol);
}

/** A line without the blanks and tabs at its end. */
export function lineWithoutEndBlanks(line: string): string {
  let end = line.length;
  while (line[end - 1] === ' ' || line[end - 1] === '\t') end--;
  return end < line.length ? line.slice(0, end) : line;
}
