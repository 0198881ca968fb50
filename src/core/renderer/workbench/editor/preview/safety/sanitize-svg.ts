import { sanitizeCss } from './sanitize-css.ts';

export interface SvgPolicy {
  /** Largest text of a drawing, in UTF-8 bytes. */
  readonly maxBytes: number;
  /** Most elements that a drawing keeps. */
  readonly maxElements: number;
}

/** Room for a large diagram; the browser still draws one of this size at once. */
export const SVG_POLICY: SvgPolicy = { maxBytes: 4_194_304, maxElements: 20_000 };

/** Elements that run, load or ask for something, or that change attributes after they were checked. */
export const BLOCKED_SVG_ELEMENTS: ReadonlySet<string> = new Set(
  (
    'script foreignobject iframe frame frameset object embed applet audio video source track canvas portal ' +
    'link meta base form button input select textarea template slot noscript handler listener set animate discard'
  ).split(' '),
);

/** Attributes whose values may name another resource by `url(…)`. */
export const URL_VALUE_ATTRIBUTES: ReadonlySet<string> = new Set(
  (
    'fill stroke filter mask clip-path marker marker-start marker-mid marker-end cursor color-profile ' +
    'mask-image background background-image'
  ).split(' '),
);

const FRAGMENT = /^#[\w:.-]+$/;
const URL_VALUE = /url\s*\(/i;
const LOCAL_URL_VALUE = /^url\(\s*(["']?)#[\w:.-]+\1\s*\)(?:\s+(?:none|currentcolor|#[0-9a-f]{3,8}|[a-z]+))?$/i;

/** Parses a drawing, takes out everything active or from elsewhere, and answers it as text. */
export function sanitizeSvg(svg: string | null | undefined, policy = SVG_POLICY): string {
  const text = svg ?? '';
  if (text === '' || text.length > policy.maxBytes || new TextEncoder().encode(text).length > policy.maxBytes) {
    throw new Error('SVG exceeds the content policy');
  }
  const parsed = new DOMParser().parseFromString(text, 'image/svg+xml');
  const root = parsed.documentElement;
  if (parsed.querySelector('parsererror') || root.localName.toLowerCase() !== 'svg') {
    throw new Error('Invalid SVG document');
  }
  return new XMLSerializer().serializeToString(sanitizeSvgTree(root, policy));
}

/** Cleans a drawing in place. When it throws, the tree is only partly clean and must not be used. */
export function sanitizeSvgTree<Root extends Element>(root: Root, policy = SVG_POLICY): Root {
  const pending: Element[] = [root];
  let count = 0;
  for (let element = pending.pop(); element; element = pending.pop()) {
    if (BLOCKED_SVG_ELEMENTS.has(element.localName.toLowerCase())) {
      element.remove();
      continue;
    }
    count++;
    if (count > policy.maxElements) throw new Error('SVG exceeds the element policy');
    pending.push(...element.children);
    if (element.localName.toLowerCase() === 'style') element.textContent = sanitizeCss(element.textContent);
    for (const attribute of Array.from(element.attributes)) cleanAttribute(element, attribute);
  }
  return root;
}

function cleanAttribute(element: Element, attribute: Attr): void {
  const qualified = attribute.name.toLowerCase();
  const name = qualified.slice(qualified.lastIndexOf(':') + 1);
  const prefix = qualified.includes(':') ? qualified.slice(0, qualified.indexOf(':')) : '';
  const value = attribute.value.trim();
  const isRefused =
    name.startsWith('on') ||
    name === 'src' ||
    name === 'srcdoc' ||
    (prefix === 'xlink' && name !== 'href') ||
    (name === 'href' && !FRAGMENT.test(value)) ||
    (URL_VALUE_ATTRIBUTES.has(name) && URL_VALUE.test(value) && !LOCAL_URL_VALUE.test(value));
  if (isRefused) element.removeAttributeNode(attribute);
  else if (name === 'style') attribute.value = sanitizeCss(value);
}
