import type { MarkdownIt } from 'markdown-it';
import { fenceLanguage } from './markdown-parser.ts';

/** The languages of fences that plugins draw, in lower case. */
export interface FenceLanguages {
  has(language: string): boolean;
}

const REMOTE_ADDRESS = /^https?:\/\//i;

/** Draws images from other machines as buttons: nothing is fetched before a person asks for it. */
export function deferRemoteImages(parser: MarkdownIt): void {
  const { rules } = parser.renderer;
  const { escapeHtml } = parser.utils;
  const drawImage = rules['image'];
  rules['image'] = (tokens, index, options, env, renderer) => {
    const token = tokens[index]!;
    const address = String(token.attrGet('src') ?? '');
    if (!REMOTE_ADDRESS.test(address)) {
      // The sanitiser takes the address away; the preview reads the file by this name.
      if (!address.startsWith('data:')) token.attrSet('data-md-image-source', address);
      return drawImage?.(tokens, index, options, env, renderer) ?? renderer.renderToken(tokens, index, options);
    }
    const label = renderer.renderInlineAsText(token.children ?? [], options, env) || address;
    const escaped = escapeHtml(address);
    const attributes = `type="button" class="remote-image" data-remote-src="${escaped}" title="${escaped}"`;
    return `<button ${attributes}>${escapeHtml(label)}</button>`;
  };
}

/** Leaves the fences of these languages to their plugins. */
export function deferMarkdownFences(parser: MarkdownIt, owners: FenceLanguages): void {
  const { rules } = parser.renderer;
  const { escapeHtml } = parser.utils;
  const drawFence = rules['fence'];
  rules['fence'] = (tokens, index, options, env, renderer) => {
    const { info, content } = tokens[index]!;
    const language = fenceLanguage(info).toLowerCase();
    if (language === '' || !owners.has(language)) {
      return drawFence?.(tokens, index, options, env, renderer) ?? renderer.renderToken(tokens, index, options);
    }
    return `<div class="md-plugin-fence" data-fence-language="${escapeHtml(language)}">${escapeHtml(content)}</div>\n`;
  };
}
