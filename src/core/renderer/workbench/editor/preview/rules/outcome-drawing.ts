/** Draws a document from the plugins' nodes and the ordinary Markdown between them. */
import { element } from '../../../../ui/kit/element.ts';
import { hydratePreview } from '../plugin-documents.ts';
import { renderMarkdownSegments } from '../render/render-markdown.ts';
import type { MarkdownSegment } from '../render/render-request.ts';
import { bindPreviewLinks } from '../safety/safe-links.ts';
import { sanitizeToFragment } from '../safety/sanitize-markup.ts';
import { bindMarkdownPreviews, recordMarkdownPatch } from './hover-previews.ts';
import { markdownTransformRemedyElement } from './notices.ts';
import type { TransformOutcome, TransformPass } from './pipeline.ts';
import { ruleKey, taskToggles } from './registry.ts';
import { renderMarkdownAst } from './tree-drawing.ts';

/** Only grows, so that a plugin can tell which drawing a toggle came from. */
let lastSourceRevision = 0;
/**
 * The listeners sit on the root itself, which outlives its replaced children, so each root gets
 * them once and not with each drawing.
 */
const bound = new WeakSet<HTMLElement>();
/** The page of an embed is a root inside a root. */
const handled = new WeakSet<Event>();

/** A drawing that is overtaken leaves the root as it was. */
export async function drawAggregatedMarkdown(
  root: HTMLElement,
  { applied, remedies }: Pick<TransformOutcome, 'applied' | 'remedies'>,
  { source, context, resources, current }: Omit<TransformPass, 'entries' | 'path'>,
): Promise<void> {
  // Taken before the wait, so that drawings under way at the same time carry different numbers.
  const sourceRevision = ++lastSourceRevision;
  const pieces: (MarkdownSegment & { draw(): HTMLElement })[] = [
    ...applied.map(({ rule: { pluginId, id: ruleId }, patch: { from, to, node } }) => ({
      from,
      to,
      draw() {
        const marks = { 'data-plugin': pluginId, 'data-rule': ruleId, 'data-source-revision': sourceRevision };
        const drawn = element(
          'div',
          { class: 'md-plugin-node', ...marks },
          renderMarkdownAst(node, resources.resourcesFor(pluginId)),
        );
        recordMarkdownPatch(drawn, { pluginId, ruleId, from, to, sourceRevision });
        bindPreviewLinks(drawn);
        return drawn;
      },
    })),
    ...remedies.map((remedy) => ({
      from: remedy.from,
      to: remedy.to,
      draw: () => markdownTransformRemedyElement(remedy),
    })),
  ].toSorted((one, other) => one.from - other.from || one.to - other.to);
  // The added entry stands for the end of the source and closes the last gap. Pieces 10–20 and
  // 30–40 in a source of 50 units leave 0–10, 20–30 and 40–50; a gap of mere white space is
  // dropped.
  const gaps = [...pieces, { from: source.length }]
    .map(({ from }, index) => ({ from: pieces[index - 1]?.to ?? 0, to: from }))
    .filter(({ from, to }) => source.slice(from, to).trim() !== '');
  const markups = gaps.length > 0 ? await renderMarkdownSegments(source, gaps, resources.signal) : [];
  // Nothing below waits, so no newer drawing can come between this check and the change of the
  // root.
  if (!current()) return;

  const drawnGaps = gaps.map((gap, index) => ({
    ...gap,
    draw() {
      const drawn = element('div', {}, sanitizeToFragment(markups[index]!));
      hydratePreview(drawn, context.ownerPluginId ?? undefined);
      return drawn;
    },
  }));
  const drawing = document.createDocumentFragment();
  // A piece of no length shares its start with the gap behind it. The sort is stable and pieces
  // stand first in the list, so the piece is drawn first.
  for (const part of [...pieces, ...drawnGaps].toSorted((one, other) => one.from - other.from))
    drawing.append(part.draw());
  root.replaceChildren(drawing);
  bindMarkdownPreviews(root, bindPreviewLinks);
  if (bound.has(root)) return;
  bound.add(root);
  bindMarkdownTaskToggles(root);
  bindMarkdownAnchors(root);
}

/**
 * Reads the marks that the drawing put on the nearest wrapper. Ordinary Markdown has none and
 * gives undefined; a revision that is missing or no number becomes 0.
 */
function pluginNodeOf(drawn: Element): { readonly key: string; readonly sourceRevision: number } | undefined {
  const { plugin, rule = '', sourceRevision } = drawn.closest<HTMLElement>('.md-plugin-node')?.dataset ?? {};
  return plugin
    ? { key: ruleKey({ pluginId: plugin, id: rule }), sourceRevision: Number(sourceRevision) || 0 }
    : undefined;
}

/** A rule's link leads to what the same rule marked, on the same page. */
function bindMarkdownAnchors(root: HTMLElement): void {
  root.addEventListener('click', (event) => {
    const link = event.target instanceof Element ? event.target.closest('a[href^="#"]') : null;
    // Letters, digits, underscores and hyphens alone get through, so the name can stand in the
    // selector below without escaping: #step-1 gives step-1, while #1st gives nothing.
    const name = /^#([A-Za-z][\w-]{0,63})$/.exec(link?.getAttribute('href') ?? '')?.[1];
    const key = link && pluginNodeOf(link)?.key;
    // A click in an embed reaches the embed's root first. If that one found the target, the outer
    // root sees the default prevented and does not scroll again.
    if (!link || !name || !key || event.defaultPrevented) return;
    const target = [...root.querySelectorAll(`[data-md-anchor="${name}"]`)].find(
      (each) =>
        pluginNodeOf(each)?.key === key && each.closest('.md-transclusion') === link.closest('.md-transclusion'),
    );
    if (!target) return;
    event.preventDefault();
    target.scrollIntoView({ block: 'start' });
  });
}

/** The preview edits nothing: a task changes only through the plugin that drew it. */
function bindMarkdownTaskToggles(root: HTMLElement): void {
  root.addEventListener('change', (event) => {
    const box = event.target;
    if (!(box instanceof HTMLInputElement) || box.dataset['taskKey'] === undefined || handled.has(event)) return;
    // The event bubbles on to the outer root. Taken twice, it would call the toggle twice, or flip
    // a refused box back again.
    handled.add(event);
    const node = pluginNodeOf(box);
    // The box has already changed when this event comes, so its state is the wanted one. Without a
    // toggle it is set back, which raises no new change event.
    const toggle = node && taskToggles.get(node.key);
    if (toggle) toggle(box.dataset['taskKey'], box.checked, node.sourceRevision);
    else box.checked = !box.checked;
  });
}
