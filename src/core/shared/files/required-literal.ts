/** Shorter texts occur nearly everywhere and would spare no work. */
const SHORTEST = 3;

/**
 * A text that every match of an expression holds, or nothing when none is plain to see. Looking for
 * it first spares the expression on most texts; some expressions need a hundred times as long.
 */
export function requiredLiteral(source: string): string | undefined {
  let best = '';
  let run = '';
  const endRun = (): void => {
    if (run.length > best.length) best = run;
    run = '';
  };
  for (let at = 0; at < source.length; at += 1) {
    const character = source.charAt(at);
    if (character === '|') return undefined;
    if (character === '\\') {
      at += 1;
      const escaped = source.charAt(at);
      // Those name a character by a number or a property: what follows them is no text.
      if (/[\dcukpPx]/.test(escaped)) return undefined;
      if (/\w/.test(escaped)) endRun();
      else run += escaped;
    } else if ('*?{'.includes(character)) {
      run = run.slice(0, -1);
      endRun();
      // A brace that opens no quantifier stands for itself.
      if (character === '{') at += (/^\{\d+(?:,\d*)?\}/.exec(source.slice(at))?.[0].length ?? 1) - 1;
    } else if ('([.^$+'.includes(character)) {
      endRun();
      if (character === '[') at = endOfClass(source, at);
      if (character === '(') at = endOfGroup(source, at);
    } else {
      run += character;
    }
  }
  endRun();
  return best.length >= SHORTEST ? best : undefined;
}

function endOfClass(source: string, start: number): number {
  let at = start + 1;
  while (at < source.length && source.charAt(at) !== ']') at += source.charAt(at) === '\\' ? 2 : 1;
  return at;
}

function endOfGroup(source: string, start: number): number {
  let at = start + 1;
  while (at < source.length && source.charAt(at) !== ')') {
    const character = source.charAt(at);
    if (character === '(') at = endOfGroup(source, at);
    else if (character === '[') at = endOfClass(source, at);
    at += character === '\\' ? 2 : 1;
  }
  return at;
}
