/*
 * Offers a document to the registered renderers one after another and shows the first answer that
 * is a string. That markup is sanitised before it enters the page, then gets its links, remote
 * images and plugin fences, and last its code colours, which arrive later without being waited
 * for. Clicks on marked elements go back to the renderer that drew the document. Because plugins
 * and language loading take time, results are checked against the current state before they are
 * written.
 */
import { highlightCodeReady, loadCodeLanguage } from '../highlight/code-highlight.ts';
import type { DocumentRenderer } from './contract.ts';
import { hydrateClaimedPluginFences, languageOf } from './plugin-fences.ts';
import { documentRenderers, fences, requestDocumentOwner, requestFenceOwner } from './registries.ts';
import { hydrateRemoteImages } from './safety/remote-images.ts';
import type { MarkdownSource } from './render/render-request.ts';
import { bindPreviewLinks } from './safety/safe-links.ts';
import { sanitizeMarkup } from './safety/sanitize-markup.ts';
import { sanitizeSvg } from './safety/sanitize-svg.ts';

/**
 * Holds the latest renderer for each root, so a redraw by another plugin changes who gets the
 * clicks without a second listener.
 */
const actionOwners = new WeakMap<HTMLElement, DocumentRenderer>();

/** Lets plugins draw a document into `root`, in turn. False when none did, or when the drawing is no longer wanted. */
export async function renderPluginDocument(
  root: HTMLElement,
  path: string,
  source: MarkdownSource,
  stillCurrent: () => boolean,
): Promise<boolean> {
  requestDocumentOwner();
  for (const renderer of documentRenderers) {
    let markup: unknown;
    try {
      markup = await renderer.render(path, String(source));
    } catch (error) {
      // After a failure the markup stays undefined, so the next renderer gets its turn.
      console.error(`[markdown] ${renderer.pluginId} failed to render ${path}`, error);
    }
    if (typeof markup !== 'string') continue;
    // Checked after the wait and before the first write, so an outdated answer cannot replace
    // newer content.
    if (!stillCurrent()) return false;
    root.innerHTML = sanitizeMarkup(markup);
    hydratePreview(root);
    void highlightCodeBlocks(root, stillCurrent);
    bindPluginActions(root, renderer);
    return true;
  }
  return false;
}

/** Brings sanitised markup to life: links, remote images and the fences that plugins draw. */
export function hydratePreview(root: ParentNode, ownerPluginId?: string): void {
  bindPreviewLinks(root);
  hydrateRemoteImages(root);
  hydrateClaimedPluginFences(root, fences, requestFenceOwner, sanitizeSvg, ownerPluginId);
}

/** Colours the code of a document that a plugin rendered. */
async function highlightCodeBlocks(root: HTMLElement, current: () => boolean): Promise<void> {
  for (const block of root.querySelectorAll<HTMLElement>('pre > code[class*="language-"]')) {
    const language = languageOf(block);
    // Fences that a plugin has claimed are left alone, as their text is the source of a drawing.
    if (language === '' || fences.has(language) || block.dataset['highlighted'] === 'true') continue;
    const code = block.textContent;
    const markup = await highlightCode(code, language);
    if (!current()) return;
    // While the language loaded, the block may have been removed or its text changed; old colours
    // would then overwrite new text.
    if (markup === undefined || !root.contains(block) || block.textContent !== code) continue;
    block.innerHTML = markup;
    block.dataset['highlighted'] = 'true';
  }
}

async function highlightCode(code: string, language: string): Promise<string | undefined> {
  try {
    await loadCodeLanguage(language);
    return highlightCodeReady(code, language);
  } catch {
    return undefined;
  }
}

/** Tells the plugin that rendered a document which of its elements a person used. */
function bindPluginActions(root: HTMLElement, owner: DocumentRenderer): void {
  const isBound = actionOwners.has(root);
  actionOwners.set(root, owner);
  if (isBound) return;
  root.addEventListener('click', (event) => {
    const target = event.target instanceof Element ? event.target : null;
    const marked = target?.closest<HTMLElement>('[data-plugin-action]');
    // The search for a marked element can climb past the root, hence the containment check. Clicks
    // inside a plugin's fence do not reach the document's renderer.
    if (!marked || !root.contains(marked) || marked.closest('.md-plugin-fence')) return;
    event.preventDefault();
    // Names lose just their prefix and keep their hyphens: data-item-id arrives as "item-id", and
    // "plugin-action" is passed along too.
    const data = [...marked.attributes].filter(({ name }) => name.startsWith('data-'));
    actionOwners
      .get(root)
      ?.action(
        marked.dataset['pluginAction']!,
        Object.fromEntries(data.map(({ name, value }) => [name.slice(5), value])),
      );
  });
}
