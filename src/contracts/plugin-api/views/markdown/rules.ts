/** What a Markdown rule is called, when it runs, and by what it selects its part of a document. */
import { isRecord, isWholeNumber } from '../../workers/argument-primitives/primitives.ts';
import { oneOf, textLike } from '../../workers/argument-primitives/shapes.ts';
import { PLUGIN_MARKDOWN_RULE_LIMITS } from './limits.ts';

/** In the order in which their patches are taken. */
export const PLUGIN_MARKDOWN_PHASES = Object.freeze(['prepare', 'transform', 'decorate'] as const);
export type PluginMarkdownPhase = (typeof PLUGIN_MARKDOWN_PHASES)[number];

export const PLUGIN_MARKDOWN_SPAN_KINDS = Object.freeze(['inline-math'] as const);

/** The id of a rule or of a requirement. */
export const isPluginMarkdownLocalName = textLike(/^[a-z][a-z0-9._-]*$/, 64);
/** A language that a plugin may claim. Each is the target of an activation event. */
export const isPluginMarkdownFenceLanguage = textLike(/^[a-z][a-z0-9._-]*$/, 32);

const isPhase = oneOf(...PLUGIN_MARKDOWN_PHASES);

/** The members that every form of a rule has. Its selector is the manifest's to check. */
export function pluginMarkdownRuleIssue(rule: unknown): string | null {
  if (!isRecord(rule)) return 'a rule must be an object';
  const { id, phase, priority } = rule;
  const { min, max } = PLUGIN_MARKDOWN_RULE_LIMITS.priority;
  if (!isPluginMarkdownLocalName(id)) return 'a rule id must be a lower-case name';
  if (phase !== undefined && !isPhase(phase)) return `a phase must be one of ${PLUGIN_MARKDOWN_PHASES.join(', ')}`;
  if (priority !== undefined && !isWholeNumber(priority, min, max)) {
    return `a priority must be an integer from ${min} to ${max}`;
  }
  return null;
}
