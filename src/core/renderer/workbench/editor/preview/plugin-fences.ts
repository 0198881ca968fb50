import { failureText } from '#core/shared/text/failure-text.ts';
import { element } from '../../../ui/kit/element.ts';
import { containSvg } from './safety/contained-svg.ts';
import type { FenceImage, FenceOwner } from './contract.ts';
import { FENCE_IMAGE_MS } from './limits.ts';
import { sanitizeSvgTree } from './safety/sanitize-svg.ts';

const CANDIDATES = 'div.md-plugin-fence[data-fence-language], pre > code[class*="language-"]';

/**
 * Hands the fences under `root` to the plugins that draw them. In a view that belongs to a plugin only that plugin's own
 * fences are drawn.
 */
export function hydrateClaimedPluginFences(
  root: ParentNode,
  owners: ReadonlyMap<string, FenceOwner>,
  requestOwner: (language: string) => void,
  sanitizeSvg: (svg: string) => string,
  ownerPluginId?: string,
): void {
  for (const fence of root.querySelectorAll<HTMLElement>(CANDIDATES)) {
    if (fence.dataset['drawn'] === 'true') continue;
    const language = languageOf(fence);
    const owner = owners.get(language);
    if (ownerPluginId !== undefined && owner?.pluginId !== ownerPluginId) continue;
    if (!owner) {
      if (language !== '') requestOwner(language);
      continue;
    }
    const source = fence.textContent;
    const place = fence.localName === 'div' ? fence : element('div', { class: 'md-plugin-fence' });
    place.dataset['fenceLanguage'] = language;
    place.dataset['drawn'] = 'true';
    if (place !== fence) fence.parentElement!.replaceWith(place);
    void drawFence(place, owner, language, source, sanitizeSvg);
  }
}

/** The language of a fence or code block in lower case; empty when it names none. */
export function languageOf(fence: HTMLElement): string {
  const named = fence.dataset['fenceLanguage'] ?? /(?:^|\s)language-([\w-]+)/.exec(fence.className)?.[1] ?? '';
  return named.toLowerCase();
}

async function drawFence(
  place: HTMLElement,
  owner: FenceOwner,
  language: string,
  source: string,
  sanitizeSvg: (svg: string) => string,
): Promise<void> {
  try {
    const drawing = await owner.render(language, source);
    if (typeof drawing === 'string') place.replaceChildren(containSvg(parseDrawing(sanitizeSvg(drawing))));
    else place.replaceChildren(showImage(drawing, `${language} diagram`));
    place.classList.add('md-plugin-fence-drawn');
  } catch (error) {
    place.classList.add('md-plugin-fence-failed');
    place.textContent = `${language}: ${failureText(error)}`;
  }
}

/** The page reads markup by other rules than the sanitiser's parser did, so its own tree is cleaned once more. */
function parseDrawing(markup: string): Element {
  const template = document.createElement('template');
  template.innerHTML = markup;
  const drawing = template.content.firstElementChild;
  if (drawing?.localName !== 'svg') throw new Error('Invalid SVG document');
  return sanitizeSvgTree(drawing);
}

function showImage({ imageUrl, release }: FenceImage, alt: string): HTMLImageElement {
  const timer = setTimeout(release, FENCE_IMAGE_MS);
  const settle = (): void => {
    clearTimeout(timer);
    release();
  };
  return element('img', { alt, src: imageUrl, onload: settle, onerror: settle });
}
