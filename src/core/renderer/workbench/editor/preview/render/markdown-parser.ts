import type { default as Engine, MarkdownIt } from 'markdown-it';
import { limitNesting } from './inline-nesting.ts';
import { installMath } from './math.ts';
import { installTaskLists } from './task-lists.ts';

export type MarkdownEngine = typeof Engine;

/** Answers markup for a fence's code, or an empty text to draw it plain. */
export type HighlightHook = (code: string, language: string) => string;

let pending: Promise<MarkdownEngine> | undefined;

/** Loads the parser once; after a failure the next call tries again. */
export function loadMarkdownEngine(): Promise<MarkdownEngine> {
  pending ??= import('markdown-it').then(
    (module) => module.default,
    (error: unknown) => {
      pending = undefined;
      throw error;
    },
  );
  return pending;
}

/** A parser for documents that nobody vouches for: HTML in them is shown as text. */
export function createMarkdownParser(MarkdownParser: MarkdownEngine, highlight: HighlightHook): MarkdownIt {
  const parser = new MarkdownParser({ html: false, linkify: true, highlight });
  installTaskLists(parser);
  installMath(parser);
  limitNesting(parser);
  markHeadingLines(parser);
  // A wide table scrolls in its own box.
  parser.renderer.rules['table_open'] = () => '<div class="markdown-table"><table>\n';
  parser.renderer.rules['table_close'] = () => '</table></div>\n';
  return parser;
}

/** With `marksLines` in a render's environment, headings name the line of the source in which they stand. */
function markHeadingLines(parser: MarkdownIt): void {
  parser.core.ruler.push('heading_lines', ({ env, tokens }) => {
    if (env?.['marksLines'] !== true) return;
    for (const token of tokens)
      if (token.type === 'heading_open' && token.map) token.attrSet('data-line', String(token.map[0]));
  });
}

/** The first word after a fence's opening, which names its language; empty when there is none. */
export function fenceLanguage(info: string): string {
  return info.trim().split(/\s+/, 1)[0] ?? '';
}
