/** Whether one rule may run on one document. Outside its own plugin's views a requirement must name it. */
import { asText } from '../../contracts/own.ts';
import { isRecord, membersOf } from '../../workers/argument-primitives/primitives.ts';
import { PREGRANT_BINDING_KIND, STORED_BINDING_KIND } from './bindings.ts';
import { listed } from './refusal.ts';
import { PLUGIN_MARKDOWN_ORIGINS } from './requirements.ts';

/**
 * Admission narrows step by step: the shape of the input, the document's origin, the plugin's own
 * view, and last the requirement rows that name the rule. Each such row becomes a decision of its
 * own, first from its conditions and grants, then from the saved binding, and one admitted row is
 * enough. No state is kept between calls; document, rule and rows are handed down from function to
 * function. Objections travel as pairs, or null for none, until they are frozen into a decision.
 */
type Members = Readonly<Record<string, unknown>>;

/** A rule reads the documents that it runs on, so on those of others it needs all of these, live. */
export const PLUGIN_MARKDOWN_FOREIGN_GRANTS = Object.freeze(['editor-read', 'document', 'root'] as const);
export type PluginMarkdownGrant = (typeof PLUGIN_MARKDOWN_FOREIGN_GRANTS)[number];

/** The kinds of binding that switch a rule on for a workspace's documents. */
export const PLUGIN_MARKDOWN_WORKSPACE_BINDINGS: readonly string[] = Object.freeze([
  STORED_BINDING_KIND,
  PREGRANT_BINDING_KIND,
]);

/**
 * Listed in the order in which the checks run. `markdown_requirement_digest_changed` has two
 * sources: the requirement differs from the rule, or the binding differs from the requirement.
 */
export type PluginMarkdownAdmissionReason =
  | 'markdown_requirement_invalid_input'
  | 'markdown_requirement_not_declared'
  | 'markdown_requirement_origin_not_named'
  | 'markdown_requirement_digest_changed'
  | 'markdown_requirement_source_class_not_named'
  | 'markdown_requirement_language_not_named'
  | 'markdown_requirement_grant_missing'
  | 'markdown_requirement_unbound';

export interface PluginMarkdownDecision {
  readonly admitted: boolean;
  readonly reason: PluginMarkdownAdmissionReason | null;
  readonly detail: string | null;
  /** The requirement that it rests on. `optional` and `selection` are that one's. */
  readonly requirementId: string | null;
  /**
   * Absent when the decision rests on no requirement, as in the owner's own view or on invalid
   * input.
   */
  readonly optional?: boolean;
  readonly selection?: string;
}

type Objection = readonly [PluginMarkdownAdmissionReason, string];

/** Never throws: what is malformed is refused. */
export function pluginMarkdownRuleAdmission(request: {
  readonly document?: unknown;
  readonly rule?: unknown;
  readonly requirements?: unknown;
}): PluginMarkdownDecision {
  const { document, rule, requirements } = membersOf(request);
  const invalid = (detail: string) => decide(['markdown_requirement_invalid_input', detail]);
  const undeclared = (detail: string) => decide(['markdown_requirement_not_declared', detail]);
  if (!isRecord(document) || !isRecord(rule)) return invalid('admission needs a document and a rule');
  const origin = PLUGIN_MARKDOWN_ORIGINS.find((known) => known === document['origin']);
  if (!origin) return invalid(`${asText(document['origin'])} is not a document origin`);
  const { id, pluginId, provider, contractDigest } = rule;
  // Has to precede the owner check: a rule and a document that both lack a plugin id would
  // otherwise compare undefined with undefined and pass as owner.
  if (typeof pluginId !== 'string' || pluginId === '') return invalid('a rule must name the package it came from');
  // The owner's own view needs no requirement, digest, grant or binding. An owner view of another
  // plugin goes on to the requirements.
  if (origin === 'owner-view' && document['ownerPluginId'] === pluginId) return decide(null);
  if (!isRecord(provider) || typeof contractDigest !== 'string') {
    return undeclared(`${pluginId} carries no provider coordinate`);
  }
  const decisions = listed(requirements)
    .filter((row) => namesRule(row, rule))
    .map((row) => admitRow(row, document, rule, origin));
  // An admitted row wins wherever it stands. If all refuse, the first one's reason is reported:
  // with row A lacking the origin and row B lacking a grant, the caller reads about A.
  return (
    decisions.find(({ admitted }) => admitted) ??
    decisions[0] ??
    undeclared(`no requirement names ${asText(provider['publisher'])}/${asText(provider['id'])}#${asText(id)}`)
  );
}

/** For a requirement and for a binding alike. The digest takes no part in naming. */
function namesRule(row: unknown, rule: Members): row is Members {
  if (!isRecord(row) || !isRecord(row['provider'])) return false;
  const { publisher, id } = membersOf(rule['provider']);
  // Because the digest is left out, a widened rule still finds its rows and is refused as changed,
  // not as undeclared.
  return row['ruleId'] === rule['id'] && row['provider']['publisher'] === publisher && row['provider']['id'] === id;
}

function admitRow(row: Members, document: Members, rule: Members, origin: string): PluginMarkdownDecision {
  // The binding is consulted only when the conditions raise nothing, so a wrong origin is reported
  // before a missing binding.
  return decide(conditionObjection(row, document, rule, origin) ?? bindingObjection(row, document, rule, origin), row);
}

function conditionObjection(row: Members, document: Members, rule: Members, origin: string): Objection | null {
  const id = asText(row['id']);
  const { origin: origins, sourceClass, fenceLanguage } = membersOf(row['when']);
  // Unlike the two conditions below, the origin is mandatory: without a list here the row matches
  // no document.
  if (!listed(origins).includes(origin)) {
    return ['markdown_requirement_origin_not_named', `${id} does not name a ${origin} document`];
  }
  if (row['contractDigest'] !== rule['contractDigest']) {
    return ['markdown_requirement_digest_changed', `${id} names another contract of ${asText(rule['id'])}`];
  }
  if (Array.isArray(sourceClass) && !sourceClass.includes(document['sourceClass'])) {
    const detail = `${id} does not name ${asText(document['sourceClass'])} source`;
    return ['markdown_requirement_source_class_not_named', detail];
  }
  const languages = listed(document['fenceLanguages']);
  // One shared language suffices. A document without fence languages fails this condition, while a
  // row without the condition skips it.
  if (Array.isArray(fenceLanguage) && !fenceLanguage.some((language) => languages.includes(language))) {
    return ['markdown_requirement_language_not_named', `${id} names no block of this document`];
  }
  // Names the first gap in the constant's order: with `editor-read` and `root` granted, the detail
  // asks for `document`.
  const missing = PLUGIN_MARKDOWN_FOREIGN_GRANTS.find((grant) => !listed(document['grants']).includes(grant));
  return missing ? ['markdown_requirement_grant_missing', `a ${origin} document needs ${missing}`] : null;
}

function bindingObjection(row: Members, document: Members, rule: Members, origin: string): Objection | null {
  const id = asText(row['id']);
  const binding = bindingFor(document['bindings'], row, rule);
  if (!binding) {
    // A transcluded document or a foreign owner view gets by without a binding unless the
    // requirement leaves the selection to the user.
    const needsOne = origin === 'workspace' || row['selection'] === 'user';
    return needsOne ? ['markdown_requirement_unbound', `${id} has no saved binding`] : null;
  }
  // The requirement already equals the rule's digest at this point, so passing here means that all
  // three agree. It applies even where no binding was needed.
  if (binding['contractDigest'] !== row['contractDigest']) {
    return ['markdown_requirement_digest_changed', `${id} was bound to another contract`];
  }
  if (origin === 'workspace' && !PLUGIN_MARKDOWN_WORKSPACE_BINDINGS.some((kind) => kind === binding['kind'])) {
    return ['markdown_requirement_unbound', `${id} has no user-enabled workspace binding`];
  }
  return null;
}

function bindingFor(bindings: unknown, row: Members, rule: Members): Members | null {
  const named = listed(bindings).filter((binding) => namesRule(binding, rule));
  // Naming the rule is not enough: a binding saved for one requirement does not count for another
  // one on the same rule.
  return named.find(({ requirementId }) => requirementId === row['id']) ?? null;
}

/**
 * A null objection admits. Without a row the decision carries no requirement id.
 */
function decide(objection: Objection | null, row?: Members): PluginMarkdownDecision {
  const [reason, detail] = objection ?? [null, null];
  return Object.freeze({
    admitted: objection === null,
    reason,
    detail,
    requirementId: row ? asText(row['id']) : null,
    ...(row && { optional: row['optional'] === true, selection: asText(row['selection']) }),
  });
}
