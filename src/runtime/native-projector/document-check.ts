/** Whether a projector document is one that the engine can run, within bounds. */
import { ownRow } from '#contracts/plugin-api/contracts/own.ts';
import {
  isNumber,
  isRecord,
  isString,
  isWholeNumber,
  membersOf,
} from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import {
  listOf,
  oneOf,
  optional,
  shape,
  text,
  textLike,
  wholeNumber,
  type AnyTest,
} from '#contracts/plugin-api/workers/argument-primitives/shapes.ts';
import {
  PLUGIN_NATIVE_PROJECTOR_FORMATS,
  PLUGIN_NATIVE_PROTECTED_CLASSES,
} from '#core/shared/plugin-api/native/projectors/descriptor.ts';
import { PLUGIN_NATIVE_PROJECTOR_LIMITS as LIMITS } from '#core/shared/plugin-api/native/projectors/limits.ts';

export interface ProjectorIssue {
  readonly code: string;
  /**
   * A key of the document, the name of a set, or the place of a node, such as `root.0`.
   */
  readonly where: string;
}

const DOCUMENT_KEYS = ['id', 'format', 'protected', 'truncations', 'root'];
/**
 * Takes at least two parts joined by full stops, and a version without a leading zero: `a.b@1`
 * passes, `a@1` and `a.b@01` do not.
 */
const isProjectorId = textLike(/^[a-z][a-z0-9-]*(?:\.[a-z][a-z0-9-]*)+@[1-9]\d*$/, 128);
const isKey = textLike(/^[A-Za-z][A-Za-z0-9_-]*$/, 64);
const isSet = shape({ class: oneOf(...PLUGIN_NATIVE_PROTECTED_CLASSES), maxBytes: wholeNumber(0, LIMITS.setBytes) });
const isLength = wholeNumber(1, LIMITS.textChars);
const isCount = wholeNumber(1, LIMITS.listItems);
const isSeparator = text(0, 16);

function isSegment(segment: unknown): boolean {
  // A number is an index into a list, so it stays below the most items that a list may have.
  if (typeof segment !== 'string') return isWholeNumber(segment, 0, LIMITS.listItems - 1);
  // A name is 1 to 128 printable ASCII characters, which lets the wildcard `*` through as well.
  return segment !== '__proto__' && /^[ -~]{1,128}$/.test(segment);
}

/**
 * An empty path passes. A rule that needs a segment, as `to` of a lift does, tests for that
 * itself.
 */
export function pathIssue(path: unknown, where: string): ProjectorIssue | null {
  const isPath = Array.isArray(path) && path.length <= LIMITS.pathSegments && path.every(isSegment);
  return isPath ? null : { code: 'projector_path', where };
}

/** The rules of each kind. The paths and nodes that they meet are noted, to be checked in their turn. */
function nodeRules(sets: readonly string[], truncations: readonly unknown[], paths: unknown[], children: unknown[]) {
  // `push` returns the new length, so this test passes for every value. It only notes the path,
  // which `rootIssue` hands to `pathIssue` afterwards.
  const path: AnyTest = (value) => paths.push(value) > 0;
  // Passes every value too; the child is judged when the walk in `rootIssue` reaches it.
  const node: AnyTest = (value) => children.push(value) > 0;
  const many = (test: AnyTest) => listOf(test, 0, LIMITS.nodes);
  const rows = (...tests: AnyTest[]) =>
    many((row) => Array.isArray(row) && row.length === tests.length && tests.every((test, at) => test(row[at])));
  // A node may name only sets that the document itself declares.
  const set = oneOf(...sets);
  const leaf = { set, max: isLength, flag: optional(oneOf('credential-shape')) };
  // `truncation` has to be one of the names in the document's own `truncations`.
  const bounded = { max: isCount, truncation: (name: unknown) => truncations.includes(name) };
  return {
    first: { node },
    optional: { node },
    object: { fields: rows(isKey, path, node) },
    text: { max: isLength },
    number: {},
    is: {
      value: (value: unknown) =>
        value === null || typeof value === 'boolean' || isNumber(value) || isString(value, 256),
    },
    list: { ...bounded, item: node },
    entries: { ...bounded, keyName: isKey, valueName: isKey, key: node, value: node },
    join: { separator: isSeparator, item: node },
    concat: { separator: isSeparator, parts: rows(path, node) },
    protected: { ...leaf, decode: optional(oneOf('base64-utf8')) },
    assignment: { ...leaf, separator: text(1, 16), nameMax: isLength },
    entity: { kind: isKey, displayName: path, hidden: rows(isKey, path) },
    copy: {
      keep: optional(many((entry) => path(isRecord(entry) ? entry['leaf'] : entry))),
      lift: optional(many(shape({ from: path, to: (to: unknown) => path(to) && Array.isArray(to) && to.length > 0 }))),
      protect: optional(
        many(shape({ path, set: (name: unknown) => name === null || set(name), split: optional(text(1, 16)) })),
      ),
      maxNodes: wholeNumber(1, LIMITS.copyNodes),
      maxDepth: wholeNumber(1, LIMITS.copyDepth),
    },
  };
}

/**
 * Walks the tree level by level and answers the first issue it meets. It uses a list instead of
 * recursion, so a deeply nested document cannot exhaust the call stack.
 */
function rootIssue(root: unknown, sets: readonly string[], truncations: readonly unknown[]): ProjectorIssue | null {
  const waiting = [{ node: root, depth: 0, where: 'root' }];
  // The loop also visits what is pushed while it runs, which is how the children get their turn.
  for (const { node, depth, where } of waiting) {
    // The count includes nodes that are queued but not yet visited, so a very wide node ends the
    // walk early. The root has depth 0, and a node at exactly `LIMITS.depth` is still allowed.
    if (waiting.length > LIMITS.nodes || depth > LIMITS.depth) return { code: 'projector_size', where };
    const [paths, children]: [unknown[], unknown[]] = [[], []];
    // The rules are made anew for each node, because their tests write into this node's own two
    // arrays.
    const rules = ownRow<Record<string, AnyTest>>(nodeRules(sets, truncations, paths, children), membersOf(node)['t']);
    // Running the tests is what fills `paths` and `children`, so this must come before either is
    // read.
    if (!rules || !shape({ ...rules, t: isKey })(node)) return { code: 'projector_node', where };
    const issue = paths.map((path) => pathIssue(path, where)).find(Boolean);
    if (issue) return issue;
    // The numbers count child nodes in the order they were noted. For an `object` with two fields,
    // the node of the second is `root.1`, and that node's first child is `root.1.0`.
    waiting.push(...children.map((child, index) => ({ node: child, depth: depth + 1, where: `${where}.${index}` })));
  }
  return null;
}

/**
 * Answers the first issue, or null if there is none. The sets and truncations are checked before
 * the root, because the rules for its nodes rely on their names.
 */
export function pluginNativeProjectorIssue(document: unknown): ProjectorIssue | null {
  if (!isRecord(document)) return { code: 'projector_document', where: '' };
  const stranger = Object.keys(document).find((key) => !DOCUMENT_KEYS.includes(key));
  if (stranger !== undefined) return { code: 'projector_document', where: stranger };
  const { id, format, protected: sets, truncations, root } = document;
  if (!isProjectorId(id)) return { code: 'projector_id', where: 'id' };
  if (!oneOf(...PLUGIN_NATIVE_PROJECTOR_FORMATS)(format)) return { code: 'projector_format', where: 'format' };
  if (!isRecord(sets) || Object.keys(sets).length > LIMITS.sets) return { code: 'projector_set', where: 'protected' };
  const badSet = Object.keys(sets).find((name) => !isKey(name) || !isSet(sets[name]));
  if (badSet !== undefined) return { code: 'projector_set', where: badSet };
  // The list test comes first, so the comparison after it has a real list to count. Two equal
  // names leave a `Set` of one, which is less than the length of 2, and so duplicates are refused.
  if (!listOf(isKey, 0, LIMITS.truncations)(truncations) || new Set(truncations).size < truncations.length) {
    return { code: 'projector_truncation', where: 'truncations' };
  }
  return rootIssue(root, Object.keys(sets), truncations);
}
