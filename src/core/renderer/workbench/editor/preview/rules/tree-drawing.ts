/** Draws a plugin's node tree element by element. No markup is parsed, so nothing in it can become script or style. */
import {
  PLUGIN_MARKDOWN_CONTAINER_TAGS as TAGS,
  type PluginMarkdownNode,
} from '#contracts/plugin-api/views/markdown/nodes.ts';
import { failureText } from '#core/shared/text/failure-text.ts';
import { element, type ElementAttributes, type ElementChild } from '../../../../ui/kit/element.ts';
import { FORMULA_EXPANSIONS, FORMULA_SIZE_EMS } from '../limits.ts';
import type { DrawingResources } from './resource-generation.ts';

type Tree = PluginMarkdownNode;

/** These place the classes of their parts themselves. */
const WITH_PARTS: ReadonlySet<string> = new Set(['callout', 'math', 'taskItem', 'transclusion']);

/** The tree has passed its check. Its links are made safe afterwards, by `bindPreviewLinks`. */
export function renderMarkdownAst(node: Tree, resources: DrawingResources = {}): Node {
  const drawn = drawNode(node, resources);
  if (drawn instanceof HTMLElement) decorate(drawn, node);
  return drawn;
}

function decorate(drawn: HTMLElement, node: Tree): void {
  if (!WITH_PARTS.has(node.type)) drawn.classList.add(...partClasses(node, 'root'));
  if (node.anchorId !== undefined) drawn.dataset['mdAnchor'] = node.anchorId;
}

function partClasses({ classes }: Tree, ...parts: (string | false)[]): string[] {
  return parts.flatMap((part) => (part && classes?.[part]?.split(' ')) || []);
}

function classed<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  tokens: readonly string[],
  attributes: ElementAttributes = {},
  ...children: readonly ElementChild[]
): HTMLElementTagNameMap[Tag] {
  return element(tag, { ...attributes, class: tokens.join(' ') || undefined }, ...children);
}

function appendChildren<Parent extends HTMLElement>(
  parent: Parent,
  children: readonly Tree[] = [],
  resources: DrawingResources,
): Parent {
  for (const child of children) parent.append(renderMarkdownAst(child, resources));
  return parent;
}

function drawNode(node: Tree, resources: DrawingResources): Node {
  const { type, value = '', language, level = 1 } = node;
  const filled = (parent: HTMLElement): HTMLElement => appendChildren(parent, node.children, resources);
  const code = (): HTMLElement => element('code', { class: language && `language-${language}` }, value);
  switch (type) {
    case 'text':
      return document.createTextNode(value);
    case 'break':
      return element('br');
    case 'thematicBreak':
      return element('hr');
    case 'code':
      return code();
    case 'codeBlock':
      return element('pre', {}, code());
    case 'heading':
      return filled(element(`h${level >= 1 && level <= 6 ? level : 1}` as 'h1'));
    case 'list':
      return filled(element(node.ordered ? 'ol' : 'ul'));
    case 'tableCell': {
      const cell = element('td');
      if (node.align) cell.style.textAlign = node.align;
      return filled(cell);
    }
    case 'math':
      return drawMath(node, resources);
    case 'callout':
      return drawCallout(node, resources);
    case 'taskItem': {
      const { checked = false, taskKey } = node;
      const box = classed('input', partClasses(node, 'box'), { type: 'checkbox', checked, 'data-task-key': taskKey });
      const item = filled(classed('li', partClasses(node, 'item', checked && 'done'), {}, box, ' '));
      box.ariaLabel = item.textContent.trim();
      return item;
    }
    case 'transclusion':
      return drawSlot(node);
    case 'link':
      return filled(element('a', { href: node.href ?? '', title: node.title, 'data-preview-key': node.previewKey }));
    case 'image':
      return drawImage(node, resources);
    default:
      // A callout's title is drawn by its callout alone.
      if (type === 'calloutTitle' || !Object.hasOwn(TAGS, type)) return document.createDocumentFragment();
      return filled(classed(TAGS[type] as 'span', node.header ? ['md-ast-header-row'] : []));
  }
}

function drawImage({ source, resource, alt = '', title, width }: Tree, resources: DrawingResources): Node {
  const src = source === undefined ? resource && resources.imageUrl?.(resource) : undefined;
  if (source === undefined && !src) return document.createTextNode(alt);
  const image = element('img', { alt, title, src, 'data-md-image-source': source });
  if (width !== undefined) image.width = width;
  return image;
}

function drawMath(node: Tree, { isCurrent = () => true }: DrawingResources): HTMLElement {
  const { value = '', display = false } = node;
  const place = classed(display ? 'div' : 'span', partClasses(node, 'root', display && 'block'), {}, value);
  async function typeset(): Promise<void> {
    try {
      const { default: katex } = await import('katex');
      if (!isCurrent()) return;
      const limits = { maxSize: FORMULA_SIZE_EMS, maxExpand: FORMULA_EXPANSIONS, strict: false, trust: false };
      // Its drawing into an element would throw where this draws the error in place.
      place.innerHTML = katex.renderToString(value, {
        displayMode: display,
        output: 'mathml',
        throwOnError: false,
        ...limits,
      });
    } catch (error) {
      const message = failureText(error);
      if (isCurrent()) place.replaceChildren(classed('code', partClasses(node, 'error'), {}, message));
    }
  }
  void typeset();
  return place;
}

function drawCallout(node: Tree, resources: DrawingResources): HTMLElement {
  const { fold, kind, glyph = '', children = [] } = node;
  const isFoldable = fold !== undefined;
  const ownTitle = children[0]?.type === 'calloutTitle' ? children[0] : undefined;
  const title = classed('span', partClasses(node, 'title'), {}, !ownTitle && node.title);
  const head = classed(
    isFoldable ? 'summary' : 'div',
    partClasses(node, 'head'),
    {},
    classed('span', partClasses(node, 'glyph'), {}, glyph),
    appendChildren(title, ownTitle?.children, resources),
    isFoldable && classed('span', partClasses(node, 'fold'), { 'aria-hidden': true }, '›'),
  );
  const tokens = partClasses(node, 'root', 'kind', isFoldable && 'foldable');
  const box = classed(
    isFoldable ? 'details' : 'blockquote',
    tokens,
    { open: fold === 'open', 'data-callout': kind },
    head,
  );
  return appendChildren(box, children.slice(ownTitle ? 1 : 0), resources);
}

function drawSlot(node: Tree): HTMLElement {
  const { target = '', fromLine, toLine, head, title } = node;
  const marks = {
    'data-transclusion-target': target,
    'data-transclusion-from': fromLine,
    'data-transclusion-to': toLine,
  };
  const slot = classed('div', ['md-transclusion-slot', ...partClasses(node, 'root')], marks);
  if (head === undefined) slot.append(title ?? '');
  else {
    const opening = { 'data-transclusion-open-class': partClasses(node, 'open').join(' ') || undefined };
    slot.append(
      classed('div', ['md-transclusion-head', ...partClasses(node, 'head')], opening, head),
      classed('div', ['md-transclusion-body', ...partClasses(node, 'body')], {}, title),
    );
  }
  return slot;
}
