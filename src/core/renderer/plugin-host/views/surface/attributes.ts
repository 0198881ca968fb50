/** What a plugin may write on its elements. */
import { ownRow } from '#contracts/plugin-api/contracts/own.ts';
import { PLUGIN_VIEW_LIMITS } from '#contracts/plugin-api/views/operations/limits.ts';
import * as markup from '#contracts/plugin-api/views/operations/markup.ts';
import { isWholeNumber } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import { sanitizeCss, withoutCssEscapes } from '../../../workbench/editor/preview/safety/sanitize-css.ts';

/** A plugin's "data-state" is stored as "data-p-state", so that it is never one that the workbench reads. */
const DATA_SCOPE = 'data-p-';
/** A title may be a protected text, which would become a size. */
const READS_ATTRIBUTES = /attr\s*\(/i;
const { attributeLength, canvasSize } = PLUGIN_VIEW_LIMITS;

export function isTextField(element: unknown): element is HTMLInputElement | HTMLTextAreaElement {
  return element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement;
}

export function createViewElement(document: Document, tag: string): HTMLElement {
  if (!markup.isPluginViewTag(tag as unknown)) throw new Error(`tag ${tag} is not allowed`);
  const element = document.createElement(tag);
  // A button's default type is submit, which would send a form around it.
  if (element instanceof HTMLButtonElement) element.type = 'button';
  // No more can be typed than an event carries.
  if (isTextField(element)) element.maxLength = attributeLength;
  return element;
}

/**
 * The value is judged before the element is touched, so a refusal throws and leaves the old
 * attribute in place. Null removes the attribute.
 */
export function setViewAttribute(element: HTMLElement, scope: string, name: string, value: string | null): void {
  const stored = storedValue(element, scope, name, value);
  const storedName = name.startsWith('data-') ? DATA_SCOPE + name.slice('data-'.length) : name;
  // By the style object: a page's policy may forbid the attribute.
  if (name === 'style' && stored !== null) element.style.cssText = stored;
  else if (stored === null) element.removeAttribute(storedName);
  else element.setAttribute(storedName, stored);
}

function storedValue(element: HTMLElement, scope: string, name: string, value: string | null): string | null {
  // The guards narrow this unknown copy, and `name` stays a plain string for the checks that
  // follow.
  const judged: unknown = name;
  if (markup.isPluginViewSvgAttribute(judged)) return value;
  if (markup.isPluginViewScopedIdAttribute(judged)) {
    if (value === null) return null;
    if (!markup.isPluginViewScopedIdValue(value)) throw new Error(`${name} value is not a valid identifier`);
    // The prefix keeps ids of different views apart: with scope "v1", "list" is stored as
    // "v1-list". References get the same prefix and so still match.
    return `${scope}-${value}`;
  }
  if (markup.isPluginViewScopedIdListAttribute(judged)) {
    if (value === null) return null;
    if (!markup.isPluginViewScopedIdListValue(value)) throw new Error(`${name} value is not a list of identifiers`);
    // Each id gets the prefix and each gap shrinks to one space: with scope "v1", " a  b " becomes
    // "v1-a v1-b".
    return value.trim().replace(/(\S+)(\s*)/g, (_all, id: string, gap: string) => `${scope}-${id}${gap && ' '}`);
  }
  if (!markup.isPluginViewAttributeName(judged)) throw new Error(`attribute ${name} is not allowed`);
  if (name === 'maxlength' && isTextField(element)) {
    // A text field always keeps a cap. "12" stays "12", but null, "abc", "-1" or a number above
    // `attributeLength` gives `attributeLength`, so removing the attribute can't lift it.
    return String(isWholeNumber(Number(value ?? Number.NaN), 0, attributeLength) ? Number(value) : attributeLength);
  }
  if (value === null) return null;
  if (name === 'type') assertType(element, value);
  if (name !== 'style') return value;
  const css = sanitizeCss(value);
  // Tested without CSS escapes, since a browser reads an escaped spelling of `attr` as the same
  // function. One hit empties the whole style, not just the declaration that holds it.
  return READS_ATTRIBUTES.test(withoutCssEscapes(css)) ? '' : css;
}

/**
 * Judges "type" by the element: a button takes one value, an input those of the allowed set, an
 * `ol` any value, and other elements refuse it.
 */
function assertType({ localName }: HTMLElement, value: string): void {
  if (localName === 'button') {
    if (value !== 'button') throw new Error('a plugin button is always type=button');
  } else if (localName === 'input') {
    if (!markup.VIEW_INPUT_TYPE_ALLOWED.has(value)) throw new Error(`input type ${value} is not allowed`);
  } else if (localName !== 'ol') {
    throw new Error(`type is not an attribute of ${localName}`);
  }
}

export function setViewProperty(element: HTMLElement, name: string, value: unknown): void {
  // The table gives either "canvas-size" or the name of a `typeof` result, against which the value
  // is compared below.
  const kind = ownRow<string>(markup.PLUGIN_VIEW_PROPERTIES, name);
  if (kind === undefined) throw new Error(`property ${name} is not allowed`);
  if (kind === 'canvas-size') {
    if (!(element instanceof HTMLCanvasElement)) throw new Error(`${name} is a property of a canvas only`);
    // Zero and `canvasSize` itself are both accepted; a fraction or a numeric string is not.
    if (!isWholeNumber(value, 0, canvasSize)) throw new Error(`${name} is not a canvas size`);
  } else if (typeof value !== kind) {
    throw new Error(`${name} must be a ${kind}`);
  }
  // It would replace the element's children, and with them nodes that are not released.
  if (name === 'value' && element instanceof HTMLOutputElement) throw new Error('an output takes its text by set-text');
  // Set as a property, because the "value" attribute of an input is only its default and wouldn't
  // replace what the person has typed.
  Object.assign(element, { [name]: value });
}
