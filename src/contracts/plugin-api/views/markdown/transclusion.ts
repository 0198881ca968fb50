/** What a document may include of others: inside one folder, without cycles, within a budget for the whole group. */
import { isWholeNumber, membersOf } from '../../workers/argument-primitives/primitives.ts';
import { PLUGIN_MARKDOWN_TRANSCLUSION_LIMITS } from './limits.ts';
import { unrefused, type PluginMarkdownRefusal, type Unrefused } from './refusal.ts';

/** A sibling is entered with the including document's `chain`, and the `visited` and `bytes` of the group so far. */
export interface PluginMarkdownTransclusionBudget {
  readonly root: string;
  /** The documents being expanded, outermost first. */
  readonly chain: readonly string[];
  readonly visited: readonly string[];
  readonly bytes: number;
  readonly limits: Readonly<Record<keyof typeof PLUGIN_MARKDOWN_TRANSCLUSION_LIMITS, number>>;
}

export type PluginMarkdownTransclusionEntry =
  | Unrefused<{ admitted: true; budget: PluginMarkdownTransclusionBudget }>
  | (PluginMarkdownRefusal & { readonly admitted: false });

export function pluginMarkdownTransclusionBudget(root: string): PluginMarkdownTransclusionBudget {
  const none = Object.freeze([]);
  return Object.freeze({ root, chain: none, visited: none, bytes: 0, limits: PLUGIN_MARKDOWN_TRANSCLUSION_LIMITS });
}

export function enterPluginMarkdownTransclusion(
  budget: PluginMarkdownTransclusionBudget,
  target: { readonly key: string; readonly resolvedPath: string; readonly bytes: number },
): PluginMarkdownTransclusionEntry {
  const { key, resolvedPath, bytes } = membersOf(target);
  const { root, chain, visited, limits } = budget;
  if (!isFilled(key) || !isFilled(resolvedPath) || !isWholeNumber(bytes)) {
    return refuse('markdown_transclusion_invalid_target', 'an include names a resolved document');
  }
  if (resolvedPath.split(/[/\\]/).includes('..')) {
    return refuse('markdown_transclusion_invalid_target', 'an include path was never resolved');
  }
  if (!isInsideRoot(resolvedPath, root)) {
    return refuse('markdown_transclusion_root_escape', 'that document is outside this root');
  }
  if (chain.includes(key)) {
    return refuse('markdown_transclusion_cycle', `${key} is already being expanded: ${[...chain, key].join(' -> ')}`);
  }
  if (chain.length >= limits.depth) {
    return refuse('markdown_transclusion_depth_exceeded', `includes may nest ${limits.depth} deep`);
  }
  if (visited.length >= limits.inclusions) {
    return refuse('markdown_transclusion_budget_exceeded', `a group may include ${limits.inclusions} documents`);
  }
  if (budget.bytes + bytes > limits.bytes) {
    return refuse('markdown_transclusion_budget_exceeded', `a group may include ${limits.bytes} bytes`);
  }
  const entered = {
    ...budget,
    chain: Object.freeze([...chain, key]),
    visited: Object.freeze([...visited, key]),
    bytes: budget.bytes + bytes,
  };
  return unrefused({ admitted: true as const, budget: Object.freeze(entered) });
}

function refuse(reason: string, detail: string): PluginMarkdownTransclusionEntry {
  return Object.freeze({ admitted: false, reason, detail });
}

function isFilled(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}

/** Under a drive or a share neither case nor the kind of slash counts; elsewhere a backslash is part of a name. */
function isInsideRoot(path: string, root: string): boolean {
  if (!isFilled(root)) return false;
  const isWindows = /^(?:[a-z]:|\\\\)/i.test(root);
  const comparable = (text: string) => (isWindows ? text.replaceAll('\\', '/').toLowerCase() : text);
  return comparable(path).startsWith(comparable(root).replace(/\/?$/, '/'));
}
