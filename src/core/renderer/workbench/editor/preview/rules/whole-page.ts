import { element } from '../../../../ui/kit/element.ts';
import { hydratePreview } from '../plugin-documents.ts';
import { renderMarkdown } from '../render/render-markdown.ts';
import { sanitizeToFragment } from '../safety/sanitize-markup.ts';
import { expandMarkdownTransclusions, type TransclusionOptions } from './transclusion.ts';
import { renderMarkdownTransforms, showLocalImages } from './transforms.ts';

/**
 * Draws a workspace document with its rules and embeds out of sight, so that it can take the place of the drawing
 * before at once. Nothing when neither has a part in it.
 */
export async function drawWholePage(
  path: string,
  source: string,
  options: TransclusionOptions & { readonly visible: boolean; readonly noticesPlace: HTMLElement },
): Promise<HTMLElement | undefined> {
  const { resources, current, visible, noticesPlace } = options;
  const page = element('div', { class: 'markdown-page' });
  const isTransformed = await renderMarkdownTransforms(page, path, source, current, {
    resources,
    visible,
    noticesPlace,
  });
  if (!isTransformed) {
    if (!source.includes('![[') || !current()) return undefined;
    page.append(sanitizeToFragment(await renderMarkdown(source, resources.signal)));
    hydratePreview(page);
    showLocalImages(page, path, resources);
  }
  const embedded = await expandMarkdownTransclusions(page, path, source, options);
  return isTransformed || embedded > 0 ? page : undefined;
}
