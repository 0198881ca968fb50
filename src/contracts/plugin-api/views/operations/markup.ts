/** The elements, attributes and properties of a plugin's view. None of them runs script or holds an address. */
import { textLike, wholeNumber } from '../../workers/argument-primitives/shapes.ts';
import { PLUGIN_VIEW_LIMITS } from './limits.ts';

function names(list: string): ReadonlySet<unknown> {
  return new Set(list.split(' '));
}

/** 0 is the view's root. */
export const isViewNodeId = wholeNumber();

const TAGS = names(
  'div span p pre code kbd samp b i u s em strong small sub sup mark abbr del ins time br wbr hr blockquote ' +
    'h1 h2 h3 h4 h5 h6 header footer section article aside nav figure figcaption details summary ul ol li dl dt dd ' +
    'table caption colgroup col thead tbody tfoot tr th td ' +
    'button input textarea select option optgroup label fieldset legend progress meter output canvas img',
);

const PLAIN_ATTRIBUTES = names(
  'class style title role lang dir hidden tabindex draggable spellcheck translate alt datetime open start reversed ' +
    'colspan rowspan span scope type value placeholder disabled readonly required checked selected multiple label ' +
    'min max step low high optimum minlength maxlength size rows cols wrap inputmode',
);
const SVG_ATTRIBUTES = names('viewBox preserveAspectRatio');
const ID_ATTRIBUTES = names('id for aria-activedescendant aria-errormessage');
const ID_LIST_ATTRIBUTES = names(
  'headers aria-controls aria-describedby aria-details aria-flowto aria-labelledby aria-owns',
);
/** Listed, because each new one that names an element would reach outside the view. */
const ARIA_STATES = names(
  'atomic autocomplete busy checked colcount colindex colspan current description disabled expanded haspopup hidden ' +
    'invalid keyshortcuts label level live modal multiline multiselectable orientation placeholder posinset pressed ' +
    'readonly relevant required roledescription rowcount rowindex rowspan selected setsize sort valuemax valuemin ' +
    'valuenow valuetext',
);
const DATA_ATTRIBUTE = /^data-[a-z][a-z0-9-]{0,63}$/;

export const VIEW_INPUT_TYPE_ALLOWED = names(
  'text search password number checkbox radio range color date time datetime-local email url tel',
);

export const PLUGIN_VIEW_PROPERTIES = Object.freeze({
  scrollLeft: 'number',
  scrollTop: 'number',
  tabIndex: 'number',
  selectedIndex: 'number',
  width: 'canvas-size',
  height: 'canvas-size',
  checked: 'boolean',
  indeterminate: 'boolean',
  disabled: 'boolean',
  readOnly: 'boolean',
  hidden: 'boolean',
  draggable: 'boolean',
  open: 'boolean',
  value: 'string',
  title: 'string',
} as const);

export function isPluginViewTag(tag: unknown): tag is string {
  return TAGS.has(tag);
}

/** One that is neither of the three special sorts below. */
export function isPluginViewAttributeName(name: unknown): name is string {
  if (typeof name !== 'string') return false;
  if (name.startsWith('aria-')) return ARIA_STATES.has(name.slice('aria-'.length));
  return PLAIN_ATTRIBUTES.has(name) || DATA_ATTRIBUTE.test(name);
}

export function isPluginViewSvgAttribute(name: unknown): name is string {
  return SVG_ATTRIBUTES.has(name);
}

/** It names an element, so the window stores its value under the view's scope. */
export function isPluginViewScopedIdAttribute(name: unknown): name is string {
  return ID_ATTRIBUTES.has(name);
}

export function isPluginViewScopedIdListAttribute(name: unknown): name is string {
  return ID_LIST_ATTRIBUTES.has(name);
}

/** The plugin's own name for an element: what it gives as `id`. */
export const isPluginViewScopedIdValue = textLike(/^\w[\w.:-]*$/, 128);

export function isPluginViewScopedIdListValue(value: unknown): value is string {
  if (typeof value !== 'string' || value.length > PLUGIN_VIEW_LIMITS.attributeLength) return false;
  return value.trim().split(/\s+/).every(isPluginViewScopedIdValue);
}

export const CLASS_TOKEN_RE = /^[A-Za-z_-][\w-]*$/;
export const isClassToken = textLike(CLASS_TOKEN_RE, 64);
/** Class tokens with spaces between them. */
export const isClassList = textLike(/^[A-Za-z_-][\w -]*$/, 128);
