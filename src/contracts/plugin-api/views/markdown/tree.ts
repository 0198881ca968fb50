/** The checks of what a rule answers. Each gives null or one sentence, and one sentence refuses the whole answer. */
import { asText, ownRow } from '../../contracts/own.ts';
import { manifestProperty } from '../../packages/manifest-reading.ts';
import { isRecord, isWholeNumber } from '../../workers/argument-primitives/primitives.ts';
import { unknownMember } from '../closed.ts';
import { bytesOf } from '../json-size.ts';
import { PLUGIN_MARKDOWN_AST_LIMITS, PLUGIN_MARKDOWN_PREVIEW_LIMITS } from './limits.ts';
import {
  classesIssue,
  PLUGIN_MARKDOWN_FIELD_RULES,
  PLUGIN_MARKDOWN_NODE_SHAPES,
  REQUIRED_FIRST,
  type PluginMarkdownNode,
  type PluginMarkdownNodeShape,
} from './nodes.ts';

/** Replaces a range of the source that the rule was given, in UTF-16 units. */
export interface PluginMarkdownPatch {
  /**
   * Must be a whole number. No separate test against the source length exists for it; the limit is
   * put on `to`.
   */
  readonly from: number;
  /**
   * May equal the source length but not pass it: in a source of 10 units, 10 is accepted and 11
   * refused.
   */
  readonly to: number;
  /**
   * Judged with the default tree limits, since a patch brings none of its own.
   */
  readonly node: PluginMarkdownNode;
}

interface TreeLimits {
  readonly depth: number;
  readonly nodes: number;
}

/**
 * Shared by the two places that can find a stray title: the parent that holds it, and the entry
 * point when it is the root.
 */
const MISPLACED_TITLE = 'calloutTitle is only the first child of a callout';

/**
 * Walks the tree depth first and stops at the first issue, so the sentence describes the earliest
 * fault in document order, not a full list. The input is untyped; a caller may cast it to a node
 * only after getting null.
 */
export function pluginMarkdownAstIssue(root: unknown, limits: TreeLimits = PLUGIN_MARKDOWN_AST_LIMITS): string | null {
  // One counter for the whole walk, so the node limit holds across branches. An object that
  // appears twice in the tree counts twice.
  let nodes = 0;

  function walk(node: unknown, level: number): string | null {
    // Tested before anything else is read, which also ends the recursion for an object that
    // contains itself. The root is level 1, so with a depth of 3 a great-grandchild of the root is
    // refused.
    if (level > limits.depth) return `nodes may nest ${limits.depth} deep`;
    if (!isRecord(node)) return 'every node must be an object';
    if (++nodes > limits.nodes) return `a tree may hold ${limits.nodes} nodes`;
    const type = asText(node['type']);
    const shape = ownRow(PLUGIN_MARKDOWN_NODE_SHAPES, node['type']);
    if (!shape) return `${type} is not a markdown node`;
    // The relation between fields is looked at only once each field has passed its own test.
    const issue = fieldsIssue(type, shape, node) ?? relationIssue(type, node);
    const { children } = node;
    if (issue || children === undefined) return issue;
    if (!shape.children) return `${type} holds no children`;
    if (!Array.isArray(children)) return `${type}.children must be a list`;
    for (const [index, child] of children.entries()) {
      // Tested here because only the parent knows its own type and the child's position. In a
      // callout a title at index 0 goes on to the walk, while one at index 1 is refused.
      if (isCalloutTitle(child) && (type !== 'callout' || index > 0)) return MISPLACED_TITLE;
      const childIssue = walk(child, level + 1);
      if (childIssue) return childIssue;
    }
    return null;
  }

  // The root has no parent to refuse a misplaced title, so that case is handled before the walk.
  return isCalloutTitle(root) ? MISPLACED_TITLE : walk(root, 1);
}

function isCalloutTitle(node: unknown): boolean {
  return manifestProperty(node, 'type') === 'calloutTitle';
}

/**
 * Gives the first issue among a node's own members, without looking into its children. A member
 * set to undefined is treated like one left out.
 */
function fieldsIssue(type: string, shape: PluginMarkdownNodeShape, node: Record<string, unknown>): string | null {
  const stranger = unknownMember(node, ['type', ...shape.fields, ...(shape.children ? ['children'] : [])]);
  if (stranger !== undefined) return `${type} has no field ${stranger}`;
  for (const [index, field] of shape.fields.entries()) {
    const value = node[field];
    if (value === undefined) {
      // Only the first field of a shape can be required, so the order of `fields` matters: a name
      // in REQUIRED_FIRST stays optional when it is listed later.
      if (index === 0 && REQUIRED_FIRST.has(field)) return `${type} must carry ${field}`;
    } else if (field === 'classes') {
      const issue = classesIssue(type, value);
      if (issue) return issue;
    } else {
      // Each rule pairs a test with the words that finish the sentence after "must".
      const [test, demand] = PLUGIN_MARKDOWN_FIELD_RULES[field];
      if (!test(value)) return `${type}.${field} must ${demand}`;
    }
  }
  return null;
}

function relationIssue(type: string, { resource, source, fromLine, toLine }: Record<string, unknown>): string | null {
  // The two sides are equal when both members are missing or both are present, so one comparison
  // refuses both cases.
  if (type === 'image' && (resource === undefined) === (source === undefined)) {
    return 'image must carry a staged resource or a source, not both';
  }
  const backwards = isWholeNumber(fromLine) && isWholeNumber(toLine) && toLine < fromLine;
  return backwards ? 'transclusion.toLine must not come before fromLine' : null;
}

/** UTF-8 bytes of the tree's JSON text. */
export const pluginMarkdownAstBytes = bytesOf;

/** Every node of a tree that has passed its check, parents first. */
export function* pluginMarkdownNodesOf(root: PluginMarkdownNode): Generator<PluginMarkdownNode, void, undefined> {
  // Recurses with no depth limit of its own, which is why the tree must have been checked before.
  yield root;
  for (const child of root.children ?? []) yield* pluginMarkdownNodesOf(child);
}

/**
 * Applies the general tree check with the preview's own limits, then the rules that need the whole
 * tree: weight, number of images and absence of preview keys.
 */
export function pluginMarkdownPreviewTreeIssue(
  tree: unknown,
  limits: TreeLimits & { readonly bytes: number; readonly images: number } = PLUGIN_MARKDOWN_PREVIEW_LIMITS,
): string | null {
  // Has to come first: the steps below go through the whole tree and rely on its shape, and the
  // cast to a node holds only after this.
  const issue = pluginMarkdownAstIssue(tree, limits);
  if (issue) return issue;
  if (pluginMarkdownAstBytes(tree) > limits.bytes) return `a preview may weigh ${limits.bytes} bytes`;
  const nodes = [...pluginMarkdownNodesOf(tree as PluginMarkdownNode)];
  if (nodes.filter(({ type }) => type === 'image').length > limits.images) {
    return `a preview may hold ${limits.images} images`;
  }
  return nodes.some(({ previewKey }) => previewKey !== undefined) ? 'a preview carries no preview keys' : null;
}

/**
 * Checks the members and the range before the node, so a bad range is reported without walking the
 * tree. Without `sourceLength` the end of the range is not held against any source.
 */
export function pluginMarkdownPatchIssue(patch: unknown, sourceLength?: number): string | null {
  if (!isRecord(patch)) return 'a patch must be an object';
  const stranger = unknownMember(patch, ['from', 'to', 'node']);
  if (stranger !== undefined) return `a patch has no field ${stranger}`;
  const { from, to, node } = patch;
  if (!isWholeNumber(from) || !isWholeNumber(to, from)) return 'a patch must name a source range';
  if (sourceLength !== undefined && to > sourceLength) return 'a patch must stay inside the source it was given';
  return pluginMarkdownAstIssue(node);
}
