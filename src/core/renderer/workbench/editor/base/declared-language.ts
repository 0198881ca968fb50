/*
 * Turns a grammar of word lists and signs into a CodeMirror stream language. The tokenizer carries
 * no state from line to line, so no token spans a line break.
 */
import { StreamLanguage, type StringStream } from '@codemirror/language';
import type { DeclaredGrammar } from '../contract.ts';

/** The line-by-line grammar that a plugin describes by word lists and signs. */
export function declaredLanguage(grammar: DeclaredGrammar): StreamLanguage<null> {
  const keywords = lowerCased(grammar.keywords);
  const types = lowerCased(grammar.types);
  const { lineComment = '', operators = '', strings = true, numbers = true } = grammar;

  function nextToken(stream: StringStream): string | null {
    if (stream.eatSpace()) return null;
    if (lineComment && stream.match(lineComment)) {
      stream.skipToEnd();
      return 'comment';
    }
    // An unclosed string runs to the end of its line.
    if (strings && stream.match(/^(?:"[^"]*"?|'[^']*'?)/)) return 'string';
    // A minus before a digit belongs to the number: `3-1` reads as `3` and `-1`.
    if (numbers && stream.match(/^-?\d+(?:\.\d+)?/)) return 'number';
    const word = stream.match(/^[A-Za-z_][\w-]*/);
    if (word) {
      const name = stream.current().toLowerCase();
      // Lists and word are both lower-cased, so case never matters; keywords win over types.
      return keywords.has(name) ? 'keyword' : types.has(name) ? 'typeName' : 'variableName';
    }
    return operators.includes(stream.next()!) ? 'operator' : null;
  }

  return StreamLanguage.define<null>({ startState: () => null, token: nextToken });
}

function lowerCased(words: readonly string[] = []): ReadonlySet<string> {
  return new Set(words.map((word) => word.toLowerCase()));
}
