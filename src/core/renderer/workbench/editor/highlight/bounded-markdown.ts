import type { markdown } from '@codemirror/lang-markdown';
import type { Language } from '@codemirror/language';
import { boundLines } from './bounded-lines.ts';
import {
  MARKDOWN_BLANK_LINES,
  MARKDOWN_DEPTH,
  MARKDOWN_INLINE_UNITS,
  MARKDOWN_PARAGRAPH_UNITS,
  MARKDOWN_UNITS,
} from './limits.ts';
import { changedTree } from './tree.ts';

type Extension = NonNullable<NonNullable<Parameters<typeof markdown>[0]>['extensions']>;
type Configuration = Exclude<Extension, readonly unknown[]>;
type BlockParser = NonNullable<Configuration['parseBlock']>[number];
type Context = Parameters<NonNullable<BlockParser['parse']>>[0];
type Leaf = Parameters<NonNullable<BlockParser['leaf']>>[1];
type MarkdownParser = Context['parser'];
type Reading = ReturnType<MarkdownParser['createParse']>;

interface Pausing {
  /** Blank lines that the reading still passes before it pauses; endless once it is in a block. */
  blankLines?: number;
}

const pause = new Error('Reading goes on later');

/**
 * Ends what the grammar would read in one go, in time that grows with its square: a paragraph without an end goes on as the
 * next one, and what is nested deeper than anybody writes stays text.
 */
const boundedBlocks: Configuration = {
  parseBlock: [
    {
      name: 'Bounded',
      before: 'LinkReference',
      parse(context: Context & Pausing, line) {
        context.blankLines = Number.POSITIVE_INFINITY;
        if (context.depth < MARKDOWN_DEPTH) return false;
        context.addElement(
          context.elt('Paragraph', context.lineStart + line.pos, context.lineStart + line.text.length),
        );
        context.nextLine();
        return true;
      },
      leaf: () => ({ nextLine: (context, _line, leaf) => endLongLeaf(context, leaf), finish: () => false }),
    },
  ],
  wrap(reading) {
    pauseAmongBlankLines(innerReading(reading) as Context & Reading);
    return reading;
  },
};

function endLongLeaf(context: Context, leaf: Leaf): boolean {
  const { start, content, parsers } = leaf;
  // After each line a link's title is sought anew.
  if (content.length < (content.startsWith('[') ? MARKDOWN_INLINE_UNITS : MARKDOWN_PARAGRAPH_UNITS)) return false;
  if (parsers.some((parser) => parser.finish(context, leaf))) return true;
  const inside = context.parser.parseInline(content, start);
  context.addLeafElement(leaf, context.elt('Paragraph', start, start + content.length, inside));
  return true;
}

/** The lines between two blocks are passed in one go, with the marks of all the quotations around them. */
function pauseAmongBlankLines(context: Context & Pausing & Reading): void {
  const advance = context.advance.bind(context);
  const nextLine = context.nextLine.bind(context);
  context.advance = () => {
    context.blankLines = MARKDOWN_BLANK_LINES;
    try {
      return advance();
    } catch (error) {
      if (error !== pause) throw error;
      return null;
    }
  };
  context.nextLine = () => {
    if (!nextLine()) return false;
    if (--context.blankLines! < 0) throw pause;
    return true;
  };
}

/** Takes the text that was not read for plain. */
function toTheEnd(reading: Reading, readTo: number, length: number): Reading {
  return {
    get parsedPos() {
      return reading.parsedPos;
    },
    get stoppedAt() {
      return reading.stoppedAt;
    },
    stopAt: (position) => reading.stopAt(position),
    advance() {
      const tree = reading.advance();
      return tree && (reading.stoppedAt ?? readTo) >= readTo ? changedTree(tree, { length }) : tree;
    },
  };
}

export function isMarkdown(parser: Language['parser']): parser is MarkdownParser {
  return 'parseInline' in parser;
}

/** Without the readings of other languages inside. */
export function innerReading(reading: object): object {
  return 'baseParse' in reading ? innerReading(reading.baseParse as object) : reading;
}

export function boundMarkdown(language: { parser: Language['parser'] }): void {
  const parser = (language.parser as MarkdownParser).configure(boundedBlocks);
  language.parser = parser;
  const parseInline = parser.parseInline.bind(parser);
  parser.parseInline = (text, offset) => {
    if (text.length <= MARKDOWN_INLINE_UNITS) return parseInline(text, offset);
    const elements = [];
    for (let from = 0; from < text.length;) {
      const limit = from + MARKDOWN_INLINE_UNITS;
      const lineEnd = text.lastIndexOf('\n', limit);
      const to = lineEnd > from && limit < text.length ? lineEnd : limit;
      elements.push(...parseInline(text.slice(from, to), offset + from));
      from = to;
    }
    return elements;
  };
  const createParse = parser.createParse.bind(parser);
  parser.createParse = (input, fragments, ranges) => {
    const [{ from, to }] = ranges as [(typeof ranges)[0]];
    const readTo = from + MARKDOWN_UNITS;
    if (ranges.length > 1 || to <= readTo) return createParse(input, fragments, ranges);
    return toTheEnd(createParse(input, fragments, [{ from, to: readTo }]), readTo, to - from);
  };
  boundLines(parser, MARKDOWN_PARAGRAPH_UNITS);
}
