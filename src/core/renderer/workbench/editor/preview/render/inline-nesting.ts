import type { MarkdownIt, Token } from 'markdown-it';
import { INLINE_DEPTH } from '../limits.ts';

/** Draws a text's emphasis and links only down to a depth that nobody writes by hand. */
export function limitNesting(parser: MarkdownIt): void {
  parser.core.ruler.push('inline-depth', ({ tokens }) => {
    for (const token of tokens) if (token.children) token.children = withoutDeepMarks(token.children);
  });
}

function withoutDeepMarks(tokens: readonly Token[]): Token[] {
  let depth = 0;
  return tokens.filter(({ nesting }) => {
    if (nesting < 0) depth--;
    const isShown = nesting === 0 || depth < INLINE_DEPTH;
    if (nesting > 0) depth++;
    return isShown;
  });
}
