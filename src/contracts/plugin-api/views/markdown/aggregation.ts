/** Deciding between the answers of several rules for one document, and what one answer may carry. */
import { isRecord, membersOf } from '../../workers/argument-primitives/primitives.ts';
import { PLUGIN_MARKDOWN_AST_LIMITS, PLUGIN_MARKDOWN_PREVIEW_LIMITS } from './limits.ts';
import { listed } from './refusal.ts';
import { PLUGIN_MARKDOWN_PHASES } from './rules.ts';
import { pluginMarkdownAstBytes, pluginMarkdownNodesOf, type PluginMarkdownPatch } from './tree.ts';

/**
 * The root of a walk has depth 0, so nodes at depth 64 are still visited and their children are
 * not.
 */
const MAX_WALKED_DEPTH = 64;

export interface PluginMarkdownOrderedRule {
  readonly id: string;
  readonly pluginId: string;
  readonly phase?: string;
  readonly priority?: number;
}

export interface PluginMarkdownAppliedPatch<Rule> {
  readonly rule: Rule;
  readonly patch: PluginMarkdownPatch;
}

export interface PluginMarkdownRefusedPatch<Rule> extends PluginMarkdownAppliedPatch<Rule> {
  readonly reason: 'markdown_transform_overlap' | 'markdown_transform_capacity_exceeded';
  /**
   * The rule whose applied patch holds the range, or null when the patch was refused for capacity.
   */
  readonly beatenBy: Rule | null;
}

export interface PluginMarkdownAggregate<Rule> {
  /** In source order. */
  readonly applied: readonly PluginMarkdownAppliedPatch<Rule>[];
  readonly refused: readonly PluginMarkdownRefusedPatch<Rule>[];
  readonly bytes: number;
  readonly nodes: number;
}

/**
 * Earlier phase first, then higher priority, then plugin id, then rule id. A zero falls through to
 * the next criterion, so only rules equal in all four tie.
 */
export function comparePluginMarkdownRules(left: PluginMarkdownOrderedRule, right: PluginMarkdownOrderedRule): number {
  // A rule without a phase counts as 'transform'. A phase that isn't in the list gets -1 and sorts
  // ahead of all known ones.
  const place = ({ phase = 'transform' }) => PLUGIN_MARKDOWN_PHASES.findIndex((known) => known === phase);
  // Compares code units, so the order is the same in every locale: 'B' comes before 'a'.
  const byUnits = (one: string, other: string) => Number(one > other) - Number(one < other);
  return (
    place(left) - place(right) ||
    (right.priority ?? 0) - (left.priority ?? 0) ||
    byUnits(left.pluginId, right.pluginId) ||
    byUnits(left.id, right.id)
  );
}

/** Every patch, which has passed its check, ends as applied or as refused. Ranges that only touch don't overlap. */
export function aggregatePluginMarkdownPatches<Rule extends PluginMarkdownOrderedRule>(
  answers: readonly { readonly rule: Rule; readonly patches: readonly PluginMarkdownPatch[] }[],
  limits: { readonly aggregateBytes: number; readonly nodes: number } = PLUGIN_MARKDOWN_AST_LIMITS,
): PluginMarkdownAggregate<Rule> {
  const applied: PluginMarkdownAppliedPatch<Rule>[] = [];
  const refused: PluginMarkdownRefusedPatch<Rule>[] = [];
  // `furthest` is the largest end among the applied patches. A patch that starts there or later
  // can't overlap any of them.
  let [bytes, nodes, furthest] = [0, 0, 0];
  // This order decides who wins a contested range, since earlier patches are placed first.
  // `toSorted` leaves the caller's list as it was.
  for (const { rule, patches } of answers.toSorted((left, right) =>
    comparePluginMarkdownRules(left.rule, right.rule),
  )) {
    for (const patch of patches) {
      // Most answers come in source order, and need no search.
      const winner =
        patch.from >= furthest
          ? undefined
          : applied.find(({ patch: taken }) => taken.from < patch.to && patch.from < taken.to);
      // With 0..5 and 10..15 taken, a patch 5..10 fits between them, while 4..10 loses to the
      // first because 4 < 5.
      if (winner) {
        refused.push({ rule, patch, reason: 'markdown_transform_overlap', beatenBy: winner.rule });
        continue;
      }
      const size = pluginMarkdownAstBytes(patch.node);
      const count = [...pluginMarkdownNodesOf(patch.node)].length;
      // The loop goes on after a refusal for capacity. The refused patch claims no range and no
      // budget, so a smaller one later may still be applied, even at the same place.
      if (bytes + size > limits.aggregateBytes || nodes + count > limits.nodes) {
        refused.push({ rule, patch, reason: 'markdown_transform_capacity_exceeded', beatenBy: null });
        continue;
      }
      applied.push({ rule, patch });
      [bytes, nodes, furthest] = [bytes + size, nodes + count, Math.max(furthest, patch.to)];
    }
  }
  // Patches were placed in rule order and are sorted by position only now; `refused` stays in rule
  // order.
  return { applied: applied.sort((left, right) => left.patch.from - right.patch.from), refused, bytes, nodes };
}

/** Null, or a code, a colon and a sentence. */
export function pluginMarkdownPreviewAnnotationIssue(
  rule: { readonly hoverPreview?: string },
  patches: unknown,
  limits: { readonly annotations: number } = PLUGIN_MARKDOWN_PREVIEW_LIMITS,
): string | null {
  // Shared by all patches of the call, so both the limit and the search for duplicates cover the
  // whole group.
  const seen = new Set<string>();
  for (const patch of listed(patches)) {
    const { from, to, node } = membersOf(patch);
    for (const { previewKey } of walk(node)) {
      // Nodes without a key are passed over, so a rule that declares no preview fails only once it
      // actually annotates something.
      if (typeof previewKey !== 'string') continue;
      if (rule.hoverPreview !== 'provider') return 'markdown_preview_not_declared: this rule declares no hover preview';
      // Comes before the duplicate check, so once the limit is reached even a repeated key is
      // reported as exceeding it.
      if (seen.size >= limits.annotations) {
        return `markdown_preview_annotation_limit: a group may annotate ${limits.annotations} links`;
      }
      // The JSON text keeps the parts apart: 1, 23 and 12, 3 can't be confused. The same key is
      // allowed again in a patch with another range.
      const anchor = JSON.stringify([from, to, previewKey]);
      if (seen.has(anchor)) return 'markdown_preview_annotation_duplicate: one anchor carries one key once';
      seen.add(anchor);
    }
  }
  return null;
}

/** The generated images that the patches draw, each once. */
export function pluginMarkdownPatchResources(
  patches: unknown,
): readonly { readonly handle: string; readonly revision: string }[] {
  const found = new Map<string, { readonly handle: string; readonly revision: string }>();
  for (const patch of listed(patches)) {
    for (const { type, resource } of walk(membersOf(patch)['node'])) {
      const { handle, revision } = membersOf(resource);
      if (type !== 'image' || typeof handle !== 'string' || typeof revision !== 'string') continue;
      // The separator keeps handle and revision from running together. One handle with two
      // revisions counts as two images.
      found.set(`${handle}\0${revision}`, Object.freeze({ handle, revision }));
    }
  }
  return Object.freeze([...found.values()]);
}

/**
 * Yields a node before its children and skips whatever isn't a record. Being lazy, it stops as
 * soon as a caller returns from its loop.
 */
function* walk(node: unknown, depth = 0): Generator<Record<string, unknown>, void, undefined> {
  if (!isRecord(node) || depth > MAX_WALKED_DEPTH) return;
  yield node;
  for (const child of listed(node['children'])) yield* walk(child, depth + 1);
}
