/** Which of the registered rules run on a document, and what the preview shows for the others. */
import { isRecord, membersOf } from '../../workers/argument-primitives/primitives.ts';
import { PLUGIN_MARKDOWN_AST_LIMITS } from './limits.ts';
import { listed } from './refusal.ts';
import {
  PLUGIN_MARKDOWN_FOREIGN_GRANTS,
  pluginMarkdownRuleAdmission,
  type PluginMarkdownDecision,
  type PluginMarkdownGrant,
} from './requirement-admission.ts';
import { PLUGIN_MARKDOWN_ORIGINS, PLUGIN_MARKDOWN_SOURCE_CLASSES } from './requirements.ts';

/** "offer": a notice that can enable it. "marker": a notice that it can't run. "remedy": a note in its place. */
export const PLUGIN_MARKDOWN_DISPOSITIONS = Object.freeze(['run', 'skip', 'offer', 'marker', 'remedy'] as const);
export type PluginMarkdownDisposition = (typeof PLUGIN_MARKDOWN_DISPOSITIONS)[number];

/** Of one document, for the plan. */
export const MAX_PLUGIN_MARKDOWN_SOURCE_LANGUAGES = PLUGIN_MARKDOWN_AST_LIMITS.batches * 4;

export interface PluginMarkdownLiveFacts {
  /** It is open in the window. */
  readonly document?: boolean | undefined;
  /** It lies in an open workspace folder. */
  readonly root?: boolean | undefined;
}

export interface PluginMarkdownDocumentFacts {
  readonly origin?: string | undefined;
  readonly ownerPluginId?: string | null | undefined;
  readonly sourceClass?: string | null | undefined;
  readonly live?: PluginMarkdownLiveFacts | undefined;
  readonly bindings?: readonly unknown[] | undefined;
  /** Rules that nothing names may be offered. */
  readonly offer?: boolean | undefined;
}

export interface PluginMarkdownAdmission<Rule> {
  readonly rule: Rule;
  readonly decision: PluginMarkdownDecision;
  readonly disposition: PluginMarkdownDisposition;
}

export function pluginMarkdownLiveGrants(rule: unknown, live: PluginMarkdownLiveFacts = {}): PluginMarkdownGrant[] {
  const served = listed(membersOf(rule)['grants']);
  return PLUGIN_MARKDOWN_FOREIGN_GRANTS.filter(
    (grant) => served.includes(grant) && (grant === 'editor-read' || membersOf(live)[grant] === true),
  );
}

/** One entry for each rule, in their order. Throws only for the languages, which are the window's own finding. */
export function planPluginMarkdownAdmissionsFromFacts<Rule>(
  facts: {
    readonly document?: PluginMarkdownDocumentFacts | undefined;
    readonly rules?: readonly Rule[] | undefined;
    readonly requirements?: readonly unknown[] | undefined;
  },
  fenceLanguages: readonly string[],
): readonly PluginMarkdownAdmission<Rule>[] {
  if (
    !Array.isArray(fenceLanguages) ||
    fenceLanguages.length > MAX_PLUGIN_MARKDOWN_SOURCE_LANGUAGES ||
    Array.from(fenceLanguages).some((language) => typeof language !== 'string')
  ) {
    throw new TypeError('Invalid host Markdown source facts');
  }
  const { document, rules, requirements } = facts;
  const common = {
    origin: PLUGIN_MARKDOWN_ORIGINS.find((origin) => origin === document?.origin) ?? null,
    sourceClass: PLUGIN_MARKDOWN_SOURCE_CLASSES.find((name) => name === document?.sourceClass) ?? null,
    ownerPluginId: typeof document?.ownerPluginId === 'string' ? document.ownerPluginId : null,
    fenceLanguages,
    bindings: listed(document?.bindings),
  };
  const mayOffer = common.origin === 'workspace' && document?.offer === true;
  return Object.freeze(
    listed(rules).map((rule) => {
      const grants = pluginMarkdownLiveGrants(rule, document?.live);
      const decision = pluginMarkdownRuleAdmission({ document: { ...common, grants }, rule, requirements });
      return Object.freeze({ rule, decision, disposition: dispositionOf(decision, rule, mayOffer) });
    }),
  );
}

function dispositionOf(decision: PluginMarkdownDecision, rule: unknown, mayOffer: boolean): PluginMarkdownDisposition {
  if (decision.admitted) return 'run';
  if (decision.requirementId !== null) return decision.optional ? 'marker' : 'remedy';
  const { provider, contractDigest } = membersOf(rule);
  const canBeBound = isRecord(provider) && typeof contractDigest === 'string';
  return mayOffer && canBeBound && decision.reason === 'markdown_requirement_not_declared' ? 'offer' : 'skip';
}
