/** A plugin's wish that another plugin's Markdown rule runs inside its own views. */
import { isPluginId } from '../../contracts/identity.ts';
import { asText, ownRow } from '../../contracts/own.ts';
import { manifestContribution, manifestRows, type PluginManifestRecord } from '../../packages/manifest-reading.ts';
import { isRecord } from '../../workers/argument-primitives/primitives.ts';
import { unknownMember } from '../closed.ts';
import { isPluginViewContractDigest } from '../ids.ts';
import { PLUGIN_MARKDOWN_REQUIREMENT_LIMITS } from './limits.ts';
import { isPluginMarkdownCodeLanguage } from './nodes.ts';
import { isPluginMarkdownLocalName } from './rules.ts';

/**
 * Checks the requirement rows of a manifest, and projects them into frozen records with defaults
 * filled in. The check answers with the first problem as a sentence, or with null, and hands
 * provider, choice and conditions of a row to a function each. Reading does not repeat it, so a
 * manifest has to be checked before its requirements are used. Both paths share one projection,
 * and duplicates are therefore found on the same normalised values that readers receive later.
 */
export const PLUGIN_MARKDOWN_ORIGINS = Object.freeze(['owner-view', 'workspace', 'transcluded'] as const);
export const PLUGIN_MARKDOWN_SOURCE_CLASSES = Object.freeze(['inline', 'resource'] as const);
export const PLUGIN_MARKDOWN_REQUIREMENT_CONDITIONS = Object.freeze([
  'origin',
  'sourceClass',
  'fenceLanguage',
] as const);
export type PluginMarkdownCondition = (typeof PLUGIN_MARKDOWN_REQUIREMENT_CONDITIONS)[number];

/**
 * `fenceLanguage` has no entry because its values are no fixed list; conditionValueIssue tests
 * those with a predicate.
 */
const CONDITION_SETS: Readonly<Record<string, readonly string[]>> = {
  origin: PLUGIN_MARKDOWN_ORIGINS,
  sourceClass: PLUGIN_MARKDOWN_SOURCE_CLASSES,
};
/**
 * Typed as unknown so that a selection can be looked up before it is known to be text.
 */
const SELECTIONS: readonly unknown[] = ['single', 'user'];
const REQUIREMENT_FIELDS = ['id', 'provider', 'ruleId', 'contractDigest', 'optional', 'selection', 'when'];
export const PLUGIN_MARKDOWN_PROVIDER_FIELDS = Object.freeze(['publisher', 'id']);

export interface PluginMarkdownProvider {
  readonly publisher: string;
  readonly id: string;
}

export interface PluginMarkdownRequirement {
  readonly id: string;
  readonly provider: PluginMarkdownProvider;
  readonly ruleId: string;
  readonly contractDigest: string;
  readonly optional: boolean;
  /** "single" or "user" in an admitted manifest. */
  readonly selection: string;
  readonly when?: Readonly<Partial<Record<PluginMarkdownCondition, readonly string[]>>>;
}

/** A row of "contributes.markdownRequirements". */
export type PluginMarkdownRequirementDeclaration = Omit<PluginMarkdownRequirement, 'optional'> & {
  readonly optional?: boolean;
};

interface RequirementLimits {
  readonly perPackage: number;
  readonly conditionValues: number;
}

/**
 * Stops at the first problem. A missing contribution is valid, and the length is tested before the
 * loop, which bounds the work on an oversized list.
 */
export function pluginMarkdownRequirementsIssue(
  rows: unknown,
  limits: RequirementLimits = PLUGIN_MARKDOWN_REQUIREMENT_LIMITS,
): string | null {
  if (rows === undefined || rows === null) return null;
  if (!Array.isArray(rows)) return 'markdownRequirements must be a list';
  if (rows.length > limits.perPackage) return `a package may declare ${limits.perPackage} markdown requirements`;
  const ids = new Set<string>();
  const coordinates = new Set<string>();
  for (const row of rows) {
    if (!isRecord(row)) return 'every markdown requirement must be an object';
    const stranger = unknownMember(row, REQUIREMENT_FIELDS);
    if (stranger !== undefined) return `a markdown requirement has no field ${stranger}`;
    const { id } = row;
    // From here on the id is fit to be kept in the set and quoted in the messages of the later
    // checks.
    if (!isPluginMarkdownLocalName(id)) return 'a markdown requirement id must be a lower-case local name';
    if (ids.has(id)) return `${id} is declared twice`;
    ids.add(id);
    const issue = providerIssue(row['provider']) ?? choiceIssue(id, row);
    if (issue) return issue;
    // Has to follow providerIssue, since the projection casts the provider without looking at it.
    const { provider, ruleId, contractDigest } = projected(row);
    // The digest is part of the coordinate: `p/q#r@d1` and `p/q#r@d2` may stand side by side,
    // while a second `p/q#r@d1` is refused even under another id.
    const coordinate = `${provider.publisher}/${provider.id}#${ruleId}@${contractDigest}`;
    if (coordinates.has(coordinate)) return `${coordinate} is required twice`;
    coordinates.add(coordinate);
    const whenIssue = conditionsIssue(row['when'], limits);
    if (whenIssue) return whenIssue;
  }
  return null;
}

export function isPluginMarkdownRequirementsManifest(manifest: unknown): boolean {
  return pluginMarkdownRequirementsIssue(manifestContribution(manifest, 'markdownRequirements')) === null;
}

export function providerIssue(provider: unknown): string | null {
  if (!isRecord(provider)) return 'a markdown requirement names a provider as { publisher, id }';
  const stranger = unknownMember(provider, PLUGIN_MARKDOWN_PROVIDER_FIELDS);
  if (stranger !== undefined) return `a markdown requirement provider has no field ${stranger}`;
  // Reports the first bad field, so with both wrong the message speaks of the publisher.
  const unnamed = PLUGIN_MARKDOWN_PROVIDER_FIELDS.find((field) => !isPluginId(provider[field]));
  return unnamed ? `a markdown requirement provider ${unnamed} must be a package name` : null;
}

/**
 * Expects an id that has already been checked, as every message begins with it.
 */
function choiceIssue(id: string, { ruleId, contractDigest, optional, selection }: PluginManifestRecord): string | null {
  if (!isPluginMarkdownLocalName(ruleId)) return `${id} must name one provider rule id`;
  if (!isPluginViewContractDigest(contractDigest)) return `${id} needs that rule's digest`;
  if (optional !== undefined && typeof optional !== 'boolean') return `${id} is required or optional`;
  // The last line would refuse "all" as well; this one only adds the reason.
  if (selection === 'all') return `${id} may not select all: one fragment has one recipient`;
  return SELECTIONS.includes(selection) ? null : `${id} must select ${SELECTIONS.join(' or ')}`;
}

export function conditionsIssue(
  when: unknown,
  limits: RequirementLimits = PLUGIN_MARKDOWN_REQUIREMENT_LIMITS,
): string | null {
  // Only undefined counts as left out here, whereas the list of rows may also be null.
  if (when === undefined) return null;
  if (!isRecord(when)) return 'a markdown requirement condition set must be an object';
  for (const [name, values] of Object.entries(when)) {
    // An unknown name must stop here, because conditionValueIssue would take it for a fence
    // language.
    if (!PLUGIN_MARKDOWN_REQUIREMENT_CONDITIONS.some((known) => known === name)) {
      return `${name} is not a markdown requirement condition`;
    }
    // An empty list could never match a document, so a condition without a wish has to be left
    // out.
    if (!Array.isArray(values) || values.length === 0) return `${name} must name at least one value`;
    if (values.length > limits.conditionValues) return `${name} may name ${limits.conditionValues} values`;
    for (const [index, value] of values.entries()) {
      if (typeof value !== 'string') return `${name} must name its values as text`;
      // In `inline, resource, inline` the third value has index 2 but is first found at 0, so it
      // is a repeat.
      if (values.indexOf(value) < index) return `${name} names ${value} twice`;
      const issue = conditionValueIssue(name, value);
      if (issue) return issue;
    }
  }
  return null;
}

/**
 * Expects a known condition name: whatever has no fixed set is judged as a highlighter language.
 */
export function conditionValueIssue(name: string, value: string): string | null {
  const allowed = ownRow(CONDITION_SETS, name);
  if (allowed) return allowed.includes(value) ? null : `${name} must be one of ${allowed.join(', ')}`;
  return isPluginMarkdownCodeLanguage(value) ? null : 'fenceLanguage must name a highlighter';
}

/** Trusts the admission: a row is skipped only when it names no provider, id or rule. */
export function pluginMarkdownRequirements(manifest: unknown): readonly PluginMarkdownRequirement[] {
  // The projection reads members of the provider, so rows without one must be gone before it runs.
  const rows = manifestRows(manifestContribution(manifest, 'markdownRequirements')).filter(
    ({ id, provider, ruleId }) => isRecord(provider) && typeof id === 'string' && typeof ruleId === 'string',
  );
  return Object.freeze(rows.map(projected));
}

/**
 * Callers make sure that the provider is a record. `optional` is true only for a literal true, and
 * a missing digest or selection becomes empty text. The copy of `when` is one level deep: the
 * lists in it are still the manifest's own.
 */
function projected(row: PluginManifestRecord): PluginMarkdownRequirement {
  const { id, ruleId, contractDigest, optional, selection, when } = row;
  const provider = row['provider'] as PluginManifestRecord;
  return Object.freeze({
    id: asText(id),
    provider: Object.freeze({ publisher: asText(provider['publisher']), id: asText(provider['id']) }),
    ruleId: asText(ruleId),
    contractDigest: asText(contractDigest ?? ''),
    optional: optional === true,
    selection: asText(selection ?? ''),
    ...(isRecord(when) && { when: Object.freeze({ ...when }) }),
  });
}
