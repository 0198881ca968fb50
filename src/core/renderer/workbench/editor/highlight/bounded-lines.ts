import type { Language } from '@codemirror/language';

type Parser = Language['parser'];
type Input = Parameters<Parser['createParse']>[0];

/** Grammars that read line by line may look from every word to the line's end. They get an endless line as several. */
export function boundLines(parser: Parser, units: number): void {
  changeChunks(parser, (text) => text.slice(0, units));
}

/** Other grammars read a string or a name in one go. An endless line of theirs has a line break now and then. */
export function boundWords(parser: Parser, units: number): void {
  changeChunks(parser, (text) => (text.length > units ? `${text.slice(0, units - 1)}\n` : text));
}

/** The component asks for the rest of a line from any place in it. */
function changeChunks(parser: Parser, change: (text: string) => string): void {
  const createParse = parser.createParse.bind(parser);
  parser.createParse = (input, fragments, ranges) => {
    const changed: Input = {
      length: input.length,
      lineChunks: input.lineChunks,
      chunk: (from) => change(input.chunk(from)),
      read: (from, to) => input.read(from, to),
    };
    return createParse(changed, fragments, ranges);
  };
}
