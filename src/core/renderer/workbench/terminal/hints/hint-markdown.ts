/*
 * Renders Markdown, sanitises the result into a fragment, and binds links last, on the very nodes
 * that the caller will insert.
 */
import { renderPlainMarkdown } from '../../editor/preview/render/render-markdown.ts';
import { bindPreviewLinks } from '../../editor/preview/safety/safe-links.ts';
import { sanitizeToFragment } from '../../editor/preview/safety/sanitize-markup.ts';

/** An agent's words, sanitised. */
export async function renderHintMarkdown(source: string): Promise<DocumentFragment> {
  const content = sanitizeToFragment(await renderPlainMarkdown(source));
  bindPreviewLinks(content);
  return content;
}
