import sax from 'sax';
import { MAX_REPORT_XML_DEPTH } from '../limits.ts';

export interface XmlNode {
  readonly name: string;
  readonly attributes: Readonly<Record<string, string>>;
  readonly children: XmlNode[];
  text: string;
}

/** The root of a whole, well-formed document. A document type is passed over; no entity is fetched or expanded. */
export function parseReportXml(text: string): XmlNode {
  const document: XmlNode = { name: '', attributes: {}, children: [], text: '' };
  const open = [document];
  const top = (): XmlNode => open.at(-1) ?? document;
  const parser = sax.parser(true);
  parser.onerror = (error) => {
    throw error;
  };
  parser.onopentag = ({ name, attributes }) => {
    if (open.length > MAX_REPORT_XML_DEPTH) throw new Error('nested too deeply');
    const node = { name, attributes: attributes as Record<string, string>, children: [], text: '' };
    top().children.push(node);
    open.push(node);
  };
  parser.onclosetag = () => void open.pop();
  parser.ontext = parser.oncdata = (piece) => void (top().text += piece);
  parser.write(text).close();
  const [root] = document.children;
  if (!root || open.length > 1) throw new Error('the document is cut');
  return root;
}

/** The outermost nodes of a name, in the order of the document. */
export function nodesNamed(within: XmlNode, name: string): XmlNode[] {
  return within.children.flatMap((child) => (child.name === name ? [child] : nodesNamed(child, name)));
}
