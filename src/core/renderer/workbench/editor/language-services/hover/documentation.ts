import { element } from '../../../../ui/kit/element.ts';
import { renderPlainMarkdown } from '../../preview/render/render-markdown.ts';
import { bindPreviewLinks } from '../../preview/safety/safe-links.ts';
import { sanitizeToFragment } from '../../preview/safety/sanitize-markup.ts';
import type { MarkupPart } from './markup.ts';

/** Pictures written into the text itself. Of most sorts the renderer would show the source, which can be long. */
const EMBEDDED_PICTURE = /!\[([^\]\n]*)\]\(data:[^)\s]*\)/g;

/** Shows a server's markup. It reaches the page as text or sanitised, and loads nothing. */
export async function renderLanguageDocumentation(
  parts: readonly MarkupPart[],
  renderMarkdown: (source: string) => Promise<string> = renderPlainMarkdown,
): Promise<HTMLElement> {
  const root = element('div', { class: 'cm-lsp-documentation' });
  // One after the other: the render pool has few places, and previews need theirs.
  for (const part of parts) {
    if (part.kind === 'code') {
      root.append(element('pre', {}, element('code', { class: `language-${part.language}` }, part.value)));
    } else {
      root.append(part.kind === 'markdown' ? await markdownBlock(part.value, renderMarkdown) : textBlock(part.value));
    }
  }
  return root;
}

export function textBlock(text: string): HTMLElement {
  return element('div', { class: 'cm-lsp-text' }, text);
}

async function markdownBlock(source: string, render: (source: string) => Promise<string>): Promise<HTMLElement> {
  try {
    const content = sanitizeToFragment(await render(source.replace(EMBEDDED_PICTURE, '$1')));
    bindPreviewLinks(content);
    for (const picture of content.querySelectorAll('img, .remote-image')) {
      picture.replaceWith(picture.getAttribute('alt') || picture.textContent);
    }
    return element('div', { class: 'cm-lsp-markdown' }, content);
  } catch (error) {
    console.warn('[lsp] documentation renderer unavailable; showing source', error);
    return textBlock(source);
  }
}
