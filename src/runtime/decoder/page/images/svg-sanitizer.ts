/** Makes an SVG document one that runs no script and loads nothing from outside itself, wherever it is opened. */
import { unreadable } from './raster.ts';

const XHTML = 'http://www.w3.org/1999/xhtml';
/** "set" and "animate" can give an element any attribute later. */
const SVG_FORBIDDEN: ReadonlySet<string> = new Set(
  'script foreignobject iframe embed object audio video handler listener set animate'.split(' '),
);
const SVG_REFERENCE = /^(?:#|data:(?:image\/(?:png|jpeg|gif|webp|avif|bmp)|font\/[\w-]+)[;,])/i;

function withoutEscapes(css: string): string {
  return css.replace(/\\(?:([\da-f]{1,6})(?:\r\n|\s)?|([^]))/gi, (_whole, code?: string, plain?: string) =>
    code ? String.fromCodePoint(Math.min(Number.parseInt(code, 16), 0x10_ffff)) : plain!,
  );
}

function loadsFromOutside(css: string): boolean {
  const plain = withoutEscapes(css);
  return (
    /@import|\b(?:image-set|image|src)\(/i.test(plain) ||
    plain
      .matchAll(/url\(\s*["']?/gi)
      .some(({ index, 0: start }) => !SVG_REFERENCE.test(plain.slice(index + start.length, index + start.length + 64)))
  );
}

/** Plain imports and addresses are taken out. Styles that still reach outside hide it on purpose, and go whole. */
function containedStyles(css: string): string {
  const cut = css
    .replace(/@import\s*(?:url\([^)]*\)|"[^"]*"|'[^']*')?[^;]*;?/gi, '')
    .replace(/url\([^()]*\)/gi, (address) => (loadsFromOutside(address) ? 'none' : address));
  return loadsFromOutside(cut) ? '' : cut;
}

/** By local name: any prefix can stand for XLink. */
function isAllowed({ localName, value }: Attr): boolean {
  const name = localName.toLowerCase();
  if (name.startsWith('on') || name === 'base' || name === 'ping') return false;
  return name === 'href' || name === 'src' ? SVG_REFERENCE.test(value.trim()) : !loadsFromOutside(value);
}

/** The sanitised root element. What stood beside it, such as the link to a style sheet, is left behind. */
export function sanitizedSvgRoot(bytes: Uint8Array): Element {
  const parsed = new DOMParser().parseFromString(new TextDecoder().decode(bytes), 'image/svg+xml');
  const root = parsed.documentElement;
  if (parsed.querySelector('parsererror') || root.localName.toLowerCase() !== 'svg') throw unreadable();
  const elements = [...parsed.querySelectorAll('*')];
  for (const element of elements) {
    const name = element.localName.toLowerCase();
    if (SVG_FORBIDDEN.has(name) || element.namespaceURI === XHTML) element.remove();
    if (name === 'style') element.textContent = containedStyles(element.textContent);
    for (const child of Array.from(element.childNodes)) if (child instanceof ProcessingInstruction) child.remove();
    for (const attribute of Array.from(element.attributes)) {
      if (attribute.localName === 'style') attribute.value = containedStyles(attribute.value);
      else if (!isAllowed(attribute)) element.removeAttributeNode(attribute);
    }
  }
  return root;
}

export function svgBytesOf(root: Element): Uint8Array {
  return new TextEncoder().encode(new XMLSerializer().serializeToString(root));
}

export function sanitizeSvgForRaster(bytes: Uint8Array): Uint8Array {
  return svgBytesOf(sanitizedSvgRoot(bytes));
}
