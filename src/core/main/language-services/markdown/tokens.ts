import { MAX_MARKDOWN_TOKENS } from '../limits.ts';

/** What the Markdown server reads of a parser's token. */
export interface MarkdownToken {
  readonly type: string;
  readonly markup: string;
  /** Its first line, and the line after its last. */
  readonly map: readonly number[] | null;
  readonly content: string;
  readonly children?: readonly MarkdownToken[] | null;
}

/** The server has the text itself, so only that of headings and HTML blocks goes along. */
export function projectMarkdownTokens(tokens: readonly MarkdownToken[], budget = MAX_MARKDOWN_TOKENS): MarkdownToken[] {
  const project = ({ type, markup, map }: MarkdownToken, content: string): MarkdownToken => ({
    type,
    markup,
    map,
    content,
  });
  const projected: MarkdownToken[] = [];
  let remaining = budget;
  let isInHeading = false;
  for (const token of tokens) {
    if (remaining-- <= 0) break;
    if (token.type === 'heading_open' || token.type === 'heading_close') isInHeading = token.type === 'heading_open';
    if (token.type === 'inline' && isInHeading) {
      const children = (token.children ?? []).slice(0, remaining).map((child) => project(child, child.content));
      remaining -= children.length;
      projected.push({ ...project(token, token.content), children });
    } else {
      projected.push(project(token, token.type === 'html_block' ? token.content : ''));
    }
  }
  return projected;
}
