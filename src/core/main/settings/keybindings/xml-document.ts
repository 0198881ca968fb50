/*
 * Turns XML text into a tree of element names and attributes, and looks elements up in it. The sax
 * callbacks run while `write` is working and share a stack of open elements: an opening tag joins
 * the children of the top one and becomes the top itself, a closing tag takes it off. Text between
 * tags is not kept.
 */
import { parser as createParser } from 'sax';
import { t } from '#contracts/shared/i18n/translation.ts';
import { MAX_XML_DEPTH } from './limits.ts';

export interface XmlElement {
  readonly name: string;
  readonly attributes: Readonly<Record<string, string>>;
  readonly children: readonly XmlElement[];
}

interface OpenElement extends XmlElement {
  readonly children: XmlElement[];
}

/** The root element of a well-formed document without declarations of its own, which could expand. */
export function parseXml(text: string): XmlElement {
  if (/<!(?:DOCTYPE|ENTITY)/i.test(text)) throw new Error(t('settings.keysImportInvalidXml'));
  const root: OpenElement = { name: '', attributes: {}, children: [] };
  const open = [root];
  const parser = createParser(true);
  parser.onerror = (error) => {
    throw error;
  };
  parser.onopentag = ({ name, attributes }) => {
    // The stack starts with the nameless root, so its length is the depth of the tag being opened:
    // 1 for the document's own root. A depth of exactly `MAX_XML_DEPTH` still passes.
    if (open.length > MAX_XML_DEPTH) throw new Error('nested too deeply');
    const element = { name, attributes: attributes as Record<string, string>, children: [] };
    open.at(-1)?.children.push(element);
    open.push(element);
  };
  parser.onclosetag = () => void open.pop();
  try {
    parser.write(text).close();
  } catch (error) {
    throw new Error(t('settings.keysImportInvalidXml'), { cause: error });
  }
  const element = root.children[0];
  if (!element) throw new Error(t('settings.keysImportInvalidXml'));
  return element;
}

/** The first element of a name, in the order of the document. */
export function findElement(within: XmlElement, name: string): XmlElement | null {
  if (within.name === name) return within;
  for (const child of within.children) {
    const found = findElement(child, name);
    if (found) return found;
  }
  return null;
}
