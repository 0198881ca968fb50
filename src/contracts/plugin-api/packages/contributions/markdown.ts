/** "contributes.markdown": the fences, documents and rules with which a plugin takes part in the preview. */
import { asText } from '../../contracts/own.ts';
import {
  MAX_PLUGIN_MARKDOWN_FENCES,
  MAX_PLUGIN_MARKDOWN_TRIGGERS,
  PLUGIN_MARKDOWN_RULE_LIMITS,
} from '../../views/markdown/limits.ts';
import {
  isPluginMarkdownFenceLanguage,
  PLUGIN_MARKDOWN_SPAN_KINDS,
  pluginMarkdownRuleIssue,
  type PluginMarkdownPhase,
} from '../../views/markdown/rules.ts';
import { hasOnlyKeys, isRecord } from '../../workers/argument-primitives/primitives.ts';
import { distinct, listOf, oneOf, optional, text } from '../../workers/argument-primitives/shapes.ts';
import { manifestIssue, type PluginManifestIssue } from '../manifest-issue.ts';
import {
  manifestContribution,
  manifestProperty,
  manifestRows,
  manifestValues,
  type PluginManifestRecord,
} from '../manifest-reading.ts';
import { isRepeat, optionalListIssue } from './rows.ts';

/**
 * The whole set of fields a rule may have. `markdownRulesIssue` refuses a rule with any other, so
 * a new field must be added here before a manifest can use it.
 */
export const PLUGIN_MARKDOWN_RULE_FIELDS = Object.freeze([
  'id',
  'phase',
  'priority',
  'fences',
  'triggers',
  'spans',
  'hoverPreview',
]);

export interface PluginMarkdownDeclaredRule {
  readonly id: string;
  readonly pluginId: string;
  readonly phase: PluginMarkdownPhase;
  readonly priority: number;
  readonly fences: readonly string[];
  readonly triggers: readonly string[];
  /**
   * Absent, not empty, when the rule names no spans, whereas `fences` and `triggers` are then
   * empty lists.
   */
  readonly spans?: readonly string[];
  readonly hoverPreview: 'none' | 'provider';
}

export interface PluginMarkdownContribution {
  /** The plugin renders whole documents. */
  readonly documents?: true;
  readonly fences?: readonly string[];
  /**
   * A rule as written needs only its id; `pluginMarkdownRules` supplies the rest. `pluginId` is
   * left out because it is taken from the manifest and not from the rule.
   */
  readonly rules?: readonly (Partial<Omit<PluginMarkdownDeclaredRule, 'pluginId'>> & { readonly id: string })[];
}

const isHoverPreview = optional(oneOf('none', 'provider'));
/**
 * No kind may repeat, so the number of kinds is also the longest list possible.
 */
const areSpans = distinct(listOf(oneOf(...PLUGIN_MARKDOWN_SPAN_KINDS), 0, PLUGIN_MARKDOWN_SPAN_KINDS.length));
/**
 * An empty list passes, as it does for the spans: whether a rule selects anything is judged in
 * `selectorIssue` over the three lists together.
 */
const areTriggers = listOf(text(2, 64), 0, MAX_PLUGIN_MARKDOWN_TRIGGERS);

export function pluginMarkdownContributionIssue(markdown: unknown): PluginManifestIssue | null {
  if (markdown === undefined) return null;
  if (!isRecord(markdown) || !hasOnlyKeys(markdown, ['fences', 'documents', 'rules'])) {
    return manifestIssue('markdownObject');
  }
  const { documents, rules, fences } = markdown;
  // A flag that is either `true` or absent; a written `false` is refused.
  if (documents !== undefined && documents !== true) return manifestIssue('markdownDocuments');
  // The rules are checked first, so when both parts are wrong the issue is about the rules.
  return markdownRulesIssue(rules) ?? fencesIssue(fences);
}

function markdownRulesIssue(rules: unknown): PluginManifestIssue | null {
  const ids = new Set<string>();
  const max = PLUGIN_MARKDOWN_RULE_LIMITS.perPackage;
  const list = { invalid: 'markdownRules', tooLong: 'markdownRulesLimit', max, nonEmpty: true } as const;
  return optionalListIssue(rules, list, (rule) => {
    // Read before the row is known to be a record, so that the refusals below can name the rule.
    // It is empty text when the row has no id.
    const id = asText(manifestProperty(rule, 'id') ?? '');
    // The issue that `pluginMarkdownRuleIssue` returns serves only as a yes or no here; the
    // manifest's own `markdownRule` is reported in its place.
    if (!isRecord(rule) || pluginMarkdownRuleIssue(rule)) return manifestIssue('markdownRule', { id });
    if (!hasOnlyKeys(rule, PLUGIN_MARKDOWN_RULE_FIELDS) || !isHoverPreview(rule['hoverPreview'])) {
      return manifestIssue('markdownRule', { id });
    }
    // The id is recorded before the selectors are looked at, and a repeated id is reported ahead
    // of any fault in them.
    return isRepeat(ids, id) ? manifestIssue('markdownRuleDuplicate', { id }) : selectorIssue(id, rule);
  });
}

/**
 * Requires at least one fence, trigger or span. A rule with `spans: ['inline-math']` and nothing
 * else counts 0 + 0 + 1 and goes on, while one with three empty or missing lists is refused.
 */
function selectorIssue(id: string, rule: PluginManifestRecord): PluginManifestIssue | null {
  // The defaults replace only undefined. A `null` stays and fails the array test that follows,
  // which also has to come before the lengths are added up.
  const { fences = [], triggers = [], spans = [] } = rule;
  if (!Array.isArray(fences) || !Array.isArray(triggers) || !Array.isArray(spans)) {
    return manifestIssue('markdownRule', { id });
  }
  const refusal = manifestIssue('markdownRuleSelector', { id });
  if (fences.length + triggers.length + spans.length === 0 || !areSpans(spans)) return refusal;
  // The lengths are bounded before the loop, so an overlong list is refused without a walk through
  // it.
  if (fences.length > MAX_PLUGIN_MARKDOWN_FENCES || triggers.length > MAX_PLUGIN_MARKDOWN_TRIGGERS) return refusal;
  // A bad fence gets an issue that names the language; bad spans and triggers share the general
  // refusal.
  for (const language of fences) {
    if (!isPluginMarkdownFenceLanguage(language)) return manifestIssue('markdownFence', { language });
  }
  return areTriggers(triggers) ? null : refusal;
}

/**
 * Checks the plugin's own fences, not those of its rules. The two are kept apart, so a language
 * may appear both here and in a rule.
 */
function fencesIssue(fences: unknown): PluginManifestIssue | null {
  const seen = new Set<string>();
  const max = MAX_PLUGIN_MARKDOWN_FENCES;
  const list = { invalid: 'markdownFences', tooLong: 'markdownFencesLimit', max, nonEmpty: true } as const;
  return optionalListIssue(fences, list, (language) => {
    if (!isPluginMarkdownFenceLanguage(language)) return manifestIssue('markdownFence', { language });
    return isRepeat(seen, language) ? manifestIssue('markdownFenceDuplicate', { language }) : null;
  });
}

/** The rules of an admitted manifest with their defaults filled in. Their members are not checked again. */
export function pluginMarkdownRules(manifest: unknown): PluginMarkdownDeclaredRule[] {
  const pluginId = asText(manifestProperty(manifest, 'id') ?? '');
  const rules = manifestRows(manifestProperty(manifestContribution(manifest, 'markdown'), 'rules'));
  // `slice` gives each row arrays of its own, so a change to a row doesn't reach the manifest's
  // lists.
  const copy = (list: unknown) => manifestValues(list).slice() as string[];
  // A rule `{ id: 'a', spans: [], hoverPreview: 'yes' }` becomes phase "transform", priority 0,
  // empty fences and triggers, no `spans` key and hover preview "none". Anything but the exact
  // "provider" reads as "none".
  return rules.map(({ id, phase, priority, fences, triggers, spans, hoverPreview }) => ({
    id: asText(id),
    pluginId,
    phase: (phase ?? 'transform') as PluginMarkdownPhase,
    priority: (priority ?? 0) as number,
    fences: copy(fences),
    triggers: copy(triggers),
    ...(manifestValues(spans).length > 0 && { spans: copy(spans) }),
    hoverPreview: hoverPreview === 'provider' ? 'provider' : 'none',
  }));
}

/** The fence languages that a plugin draws whole. Those of its rules come with `pluginMarkdownRules`. */
export function pluginMarkdownFences(manifest: unknown): string[] {
  const fences = manifestValues(manifestProperty(manifestContribution(manifest, 'markdown'), 'fences'));
  // Drops what is no fence language and keeps each of the others once, in the order of its first
  // mention.
  return [...new Set(fences.filter(isPluginMarkdownFenceLanguage))];
}

const isText = (value: unknown): boolean => typeof value === 'string';
/**
 * Without an upper bound, because `pluginMarkdownRules` copies lists of whatever length it finds.
 */
const areTexts = listOf(isText, 0, Infinity);

/** The form of a row of `pluginMarkdownRules`, which copies whatever the manifest held. */
export function isPluginMarkdownDeclaredRule(value: unknown): value is PluginMarkdownDeclaredRule {
  if (!isRecord(value)) return false;
  // The default lets a row without `spans` pass, which is how `pluginMarkdownRules` writes a rule
  // that has none.
  const { id, pluginId, phase, priority, fences, triggers, spans = [], hoverPreview } = value;
  return (
    [id, pluginId, phase].every(isText) &&
    typeof priority === 'number' &&
    [fences, triggers, spans].every(areTexts) &&
    isHoverPreview(hoverPreview)
  );
}
