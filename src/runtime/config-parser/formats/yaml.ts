import {
  isCollection,
  isMap,
  isPair,
  isScalar,
  parseAllDocuments,
  Scalar,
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
  keyOf,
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
/** Takes in the members of another mapping. */
const MERGE_KEY = '<<';

/**
 * One document of block mappings. What can't be addressed, such as a list, an alias or a text of several lines, is
 * passed over. A line added beside it may still change it, so the content is compared before an edit is offered.
 */
export function parseYaml(text: string): CstDocument {
  const doc = newDoc('yaml', text);
  const [document, ...more] = parseAllDocuments(text, { schema: 'failsafe', uniqueKeys: false, logLevel: 'silent' });
  if (more.length > 0) refuse('unsupported-construct');
  if (document && document.errors.length > 0) refuse('syntax');
  doc.content = () => document?.toJS() as unknown;
  const root = (document?.contents ?? null) as Node | null;
  if (root === null || isEmptyScalar(root)) {
    const isNewLine = text.length === textStart(text) || text.endsWith('\n');
    addContainer(doc, [], text.length, '', isNewLine ? '' : doc.nl, doc.nl);
    return doc;
  }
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

/** Nothing for a mapping that takes no new member. */
function addMapping(doc: CstDocument, path: ConfigPath, mapping: YAMLMap): CstContainer | undefined {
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
    const end = endOf(text, value);
    const isAddressed = isMap(value)
      ? !value.flow || value.items.length === 0
      : isScalar(value) && !isBlockScalar(value) && !text.slice(value.range![0], end).includes('\n');
    const kind = isMap(value) ? 'map' : isCollection(value) ? 'list' : 'scalar';
    const refusal = value.tag || !isAddressed ? 'unsupported-construct' : undefined;
    addEntry(doc, member, [start, end], [value.range![0], end], kind, refusal);
    if (refusal === undefined && isMap(value)) {
      if (!value.flow) {
        const container = addMapping(doc, member, value);
        if (container) container.afterKey = colon + 1;
      } else addEmptyMapping(doc, member, indent + INDENT_STEP, [colon + 1, ...spanOf(value)]);
    }
  }
  const at = lineEnd(text, endOf(text, mapping));
  // A new member could hide what the mapping has from elsewhere.
  if (doc.scopes.get(keyOf(path))?.has(MERGE_KEY)) return undefined;
  // Readers disagree about the last break of a text that ends without one, and a new line would settle it.
  if (at === text.length && isBlockScalar(lastOf(mapping))) return undefined;
  return addContainer(doc, path, at, indent, doc.nl, '');
}

/** The last thing in a node. The range of a block collection reaches past its comments. */
function lastOf(node: Node): Node {
  if (!isCollection(node) || node.flow || node.items.length === 0) return node;
  const last = node.items.at(-1) as Node | Pair<Node, Node | null>;
  return lastOf(isPair<Node, Node | null>(last) ? (last.value ?? last.key) : last);
}

/** Without the empty lines that the range of a block of text takes in. */
function endOf(text: string, node: Node): number {
  const last = lastOf(node);
  const [start, end] = spanOf(last);
  return isBlockScalar(last) ? start + text.slice(start, end).trimEnd().length : end;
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
