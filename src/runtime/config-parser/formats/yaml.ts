import {
  isCollection,
  isMap,
  isPair,
  isScalar,
  parseAllDocuments,
  Scalar,
  visit,
  type Node,
  type Pair,
  type YAMLMap,
} from 'yaml';
import { PLUGIN_CONFIG_CST_LIMITS as LIMITS } from '#contracts/plugin-api/configuration/formats.ts';
import {
  addContainer,
  addEntry,
  claim,
  isBlank,
  lineEnd,
  lineStart,
  newDoc,
  textStart,
  type ConfigPath,
  type CstContainer,
  type CstDocument,
} from '../document.ts';
import { refuse } from '../refusal.ts';

const INDENT_STEP = '  ';

/**
 * One document of block mappings. A text with an anchor, an alias or a scalar of several lines is refused whole: a line
 * added beside one of these may change it. Sequences and flow collections are passed over.
 */
export function parseYaml(text: string): CstDocument {
  const doc = newDoc('yaml', text);
  const [document, ...more] = parseAllDocuments(text, { schema: 'failsafe', uniqueKeys: false, logLevel: 'silent' });
  if (more.length > 0) refuse('unsupported-construct');
  if (document && document.errors.length > 0) refuse('syntax');
  const root = (document?.contents ?? null) as Node | null;
  if (root === null || isEmptyScalar(root)) {
    const isNewLine = text.length === textStart(text) || text.endsWith('\n');
    addContainer(doc, [], text.length, '', isNewLine ? '' : doc.nl, doc.nl);
    return doc;
  }
  visit(root, {
    Alias: () => refuse('unsupported-construct'),
    Node(_, node) {
      const isLong = isScalar(node) && text.slice(...spanOf(node)).includes('\n');
      if (node.anchor !== undefined || isLong || isBlockScalar(node)) refuse('unsupported-construct');
    },
  });
  if (!isMap(root) || root.tag) refuse('unsupported-construct');
  if (!root.flow) addMapping(doc, [], root);
  else if (root.items.length === 0) addEmptyRoot(doc, spanOf(root));
  return doc;
}

function spanOf(node: Node): [start: number, end: number] {
  return [node.range![0], node.range![1]];
}

function isEmptyScalar(node: unknown): boolean {
  return isScalar(node) && node.range![0] === node.range![1];
}

function isBlockScalar(node: Node): boolean {
  return isScalar(node) && (node.type === Scalar.BLOCK_LITERAL || node.type === Scalar.BLOCK_FOLDED);
}

function addMapping(doc: CstDocument, path: ConfigPath, mapping: YAMLMap): CstContainer {
  if (path.length >= LIMITS.depth) refuse('too-large');
  const { text } = doc;
  let indent = '';
  for (const pair of mapping.items as Pair<Node, Node | null>[]) {
    const { key, value } = pair;
    if (!isScalar(key) || key.tag || isEmptyScalar(key)) refuse('unsupported-construct');
    const [start, keyEnd] = spanOf(key);
    indent = text.slice(lineStart(text, start), start);
    if (!isBlank(indent)) refuse('unsupported-construct');
    const name = String(key.value);
    claim(doc, path, name);
    const member = [...path, name];
    const colon = text.indexOf(':', keyEnd);
    if (!value) refuse('unsupported-construct');
    const end = endOf(value);
    const isAddressed = isScalar(value) || (isMap(value) && (!value.flow || value.items.length === 0));
    const kind = isScalar(value) ? 'scalar' : isMap(value) ? 'map' : 'list';
    const refusal = value.tag || !isAddressed ? 'unsupported-construct' : undefined;
    addEntry(doc, member, [start, end], [value.range![0], end], kind, refusal);
    if (refusal === undefined && isMap(value)) {
      if (!value.flow) addMapping(doc, member, value).afterKey = colon + 1;
      else addEmptyMapping(doc, member, indent + INDENT_STEP, [colon + 1, ...spanOf(value)]);
    }
  }
  const at = lineEnd(text, endOf(mapping));
  return addContainer(doc, path, at, indent, doc.nl, '');
}

/** Where the last thing in a node ends. The range of a block collection reaches past its comments. */
function endOf(node: Node): number {
  if (!isCollection(node) || node.flow || node.items.length === 0) return node.range![1];
  const last = node.items.at(-1) as Node | Pair<Node, Node | null>;
  return endOf(isPair<Node, Node | null>(last) ? (last.value ?? last.key) : last);
}

/** The braces go when the first member comes, and a comment behind them stays on the key's line. */
function addEmptyMapping(
  doc: CstDocument,
  path: ConfigPath,
  indent: string,
  [afterKey, start, end]: [afterKey: number, start: number, end: number],
): void {
  const { text, nl } = doc;
  if (!isBlank(text.slice(afterKey, start)) || !isBlank(text.slice(start + 1, end - 1))) return;
  const until = lineEnd(text, end);
  addContainer(doc, path, afterKey, indent, text.slice(end, until) + nl, '').until = until;
}

function addEmptyRoot(doc: CstDocument, [start, end]: [start: number, end: number]): void {
  const { text } = doc;
  const isAlone = start === lineStart(text, start) && isBlank(text.slice(end, lineEnd(text, end)));
  if (isAlone) addContainer(doc, [], start, '', '', '').until = end;
}
