/** Small faults that a good test notices, put into one line of a program. */

const SWAPS: readonly (readonly [pattern: RegExp, replacement: string])[] = [
  [/===/, '!=='],
  [/!==/, '==='],
  [/(?<![=!<>])==(?!=)/, '!='],
  [/!=(?!=)/, '=='],
  [/<=/, '>'],
  [/>=/, '<'],
  [/(?<![<=-])<(?![<=])/, '>='],
  [/(?<![=>-])>(?![>=])/, '<='],
  [/\btrue\b/, 'false'],
  [/\bfalse\b/, 'true'],
  [/\bTrue\b/, 'False'],
  [/\bFalse\b/, 'True'],
  [/&&/, '||'],
  [/\|\|/, '&&'],
  [/\band\b/, 'or'],
  [/\bor\b/, 'and'],
  [/(?<=[\w)\]] ?)\+(?![+=])/, '-'],
  [/(?<=[\w)\]] ?)-(?![-=>])/, '+'],
  [/(?<=[\w)\]] ?)\*(?![*=])/, '+'],
  // Texts can be joined, but not subtracted.
  [/(?<![\w.])([a-z]\w*) \+ [a-z]\w*(?![\w.([])/i, '$1 + $1'],
];

/** The line with one fault in it, in as many ways as there are. */
export function mutationsOfLine(line: string): string[] {
  const mutated = SWAPS.flatMap(([pattern, replacement]) =>
    pattern.test(line) ? [line.replace(pattern, replacement)] : [],
  );
  const number = /(?<![\w.])(\d+)(?![\w.])/.exec(line);
  if (number) {
    const { index } = number;
    mutated.push(`${line.slice(0, index)}${Number(number[1]) + 1}${line.slice(index + number[1]!.length)}`);
  }
  const text = /(['"])(?:(?!\1)[^\\])+\1/.exec(line);
  if (text) mutated.push(line.replace(text[0], `${text[1]}${text[1]}`));
  return mutated;
}

/** Whole texts, each with one fault in one of the lines, which count from 1. */
export function* mutationsOf(source: string, lines: readonly number[]): Generator<string> {
  const rows = source.split('\n');
  for (const line of lines) {
    const row = rows[line - 1];
    for (const mutated of row === undefined ? [] : mutationsOfLine(row)) {
      yield rows.with(line - 1, mutated).join('\n');
    }
  }
}
