import type { Language } from '@codemirror/language';

type Parser = Language['parser'];
type Input = Parameters<Parser['createParse']>[0];

/** Grammars that read line by line may look from every word to the line's end. They get an endless line as several. */
export function boundLines(parser: Parser, units: number): void {
  const createParse = parser.createParse.bind(parser);
  parser.createParse = (input, fragments, ranges) => createParse(withShortLines(input, units), fragments, ranges);
}

function withShortLines(input: Input, units: number): Input {
  return {
    length: input.length,
    lineChunks: input.lineChunks,
    chunk: (from) => input.chunk(from).slice(0, units),
    read: (from, to) => input.read(from, to),
  };
}
