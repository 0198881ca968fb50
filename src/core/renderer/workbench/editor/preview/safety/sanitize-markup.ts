import DOMPurify, { type Config } from 'dompurify';
import { safeInlineStyle } from '../render/inline-style.ts';

/** Pictures that came with the document or that the window made itself: nothing is fetched for them. */
export const ALLOWED_IMAGE = /^(?:blob:|data:image\/(?:png|jpeg|gif|webp|avif|bmp|x-icon)[;,])/i;

/** Shapes are allowed only as formulas need them. */
const SHAPES = ['svg', 'g', 'path', 'line', 'rect'];
const SHAPE_ATTRIBUTES = (
  'viewBox preserveAspectRatio xmlns d x y x1 x2 y1 y2 fill fill-opacity stroke stroke-width ' +
  'stroke-linecap stroke-linejoin transform'
).split(' ');

const CONFIG: Config = {
  USE_PROFILES: { html: true, mathMl: true },
  ADD_TAGS: SHAPES,
  ADD_ATTR: SHAPE_ATTRIBUTES,
  // Names would shadow the page's own, and the rest loads or sends something, or leaves its place.
  FORBID_TAGS: ['style', 'form', 'dialog', 'audio', 'video', 'source', 'track', 'picture', 'map', 'area'],
  FORBID_ATTR: [
    'id',
    'name',
    'srcset',
    'poster',
    'background',
    'popover',
    'popovertarget',
    'autofocus',
    'contenteditable',
  ],
};

const FRAGMENT_CONFIG = { ...CONFIG, RETURN_DOM_FRAGMENT: true } as const;

let isHookInstalled = false;

/** Adds the window's own rules to the sanitiser, once. */
export function installHook(): void {
  if (isHookInstalled) return;
  isHookInstalled = true;
  DOMPurify.addHook('uponSanitizeAttribute', (_, data) => {
    if (data.attrName === 'style') data.attrValue = safeInlineStyle(data.attrValue);
  });
  DOMPurify.addHook('afterSanitizeAttributes', (element) => {
    const source = element.getAttribute('src');
    if (source !== null && !(element.nodeName === 'IMG' && ALLOWED_IMAGE.test(source))) element.removeAttribute('src');
  });
}

/** Markup that is safe to show in the window. */
export function sanitizeMarkup(markup: string): string {
  installHook();
  return DOMPurify.sanitize(markup, CONFIG);
}

/** Elements that are safe to show in the window: the same as `sanitizeMarkup`, without a second parse. */
export function sanitizeToFragment(markup: string): DocumentFragment {
  installHook();
  return DOMPurify.sanitize(markup, FRAGMENT_CONFIG) ?? document.createDocumentFragment();
}
