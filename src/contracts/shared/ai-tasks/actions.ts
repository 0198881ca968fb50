/**
 * An agent action: a bounded task that a plugin offers on a document, a test or a debug stop, and that ends in a
 * report. Every process judges its records by these checks, which never throw.
 */
import { isBoolean, isRecord } from '../records/members.ts';
import { distinct, either, listOf, oneOf, optional, shape, wholeNumber, type Tested } from '../records/shapes.ts';
import { agentActionHasSensitiveKeys, validateAgentActionGraph } from './graph.ts';
import { AGENT_ACTION_LIMITS as LIMITS } from './limits.ts';
import {
  isAgentSourceId,
  isAgentToken,
  isAgentWord,
  isExecutionAssociation,
  isPresentationText,
  isSha256Digest,
  isShortText,
  isSameExecutionAssociation,
} from './values.ts';

/**
 * Definitions and route requirements both carry this number, and isSchemaVersion accepts no other.
 * Raising it makes these checks refuse records that were stored with the old one.
 */
export const AGENT_ACTION_SCHEMA_VERSION = 1;
export const AGENT_ACTION_DEFINITION_KIND = 'agent.action-definition';

/**
 * A route must list "structured-result". The other words repeat what its workspace, verification
 * and delivery members say, and routeAgrees compares the two.
 */
export const AGENT_ACTION_ROUTE_CAPABILITIES = Object.freeze([
  'structured-result',
  'workspace-read',
  'workspace-isolated',
  'verification',
  'delivery',
] as const);
export const AGENT_ACTION_WORKSPACES = Object.freeze(['none', 'read-only', 'isolated'] as const);
export const AGENT_ACTION_PERMISSIONS = Object.freeze(['read', 'mutate', 'delivery'] as const);
export const AGENT_ACTION_RISKS = Object.freeze(['analysis', 'mutating-preparation', 'delivering'] as const);
/** "diagnose-and-prepare" also asks for a change; the person decides on it later. */
export const AGENT_ACTION_MODES = Object.freeze(['diagnose', 'diagnose-and-prepare'] as const);

/**
 * Bounds each list of references in a definition or a task, and also the subjects that a
 * definition declares.
 */
const MAX_REFERENCES = 32;
/**
 * Serves for byte bounds as well as versions, so every maxBytes here follows the same rule as a
 * version number.
 */
const isVersion = wholeNumber(1);
const isSchemaVersion = oneOf(AGENT_ACTION_SCHEMA_VERSION);
/**
 * The const type parameter keeps the literal words, so Tested gives a union instead of string.
 * Without repeats a list can't be longer than the words there are, hence the upper bound. An empty
 * list passes here.
 */
const someOf = <const Word extends string>(words: readonly Word[]) =>
  distinct(listOf(oneOf(...words), 0, words.length));

/**
 * Judges each member alone. Whether the members agree with each other is left to routeAgrees, so a
 * value that passes only this may still contradict itself.
 */
const isRouteRequirement = shape({
  schemaVersion: isSchemaVersion,
  capabilities: someOf(AGENT_ACTION_ROUTE_CAPABILITIES),
  workspace: oneOf(...AGENT_ACTION_WORKSPACES),
  permissions: someOf(AGENT_ACTION_PERMISSIONS),
  verification: isBoolean,
  delivery: isBoolean,
});
export type AgentActionRouteRequirement = Tested<typeof isRouteRequirement>;

const references = listOf(shape({ id: isAgentSourceId, version: isVersion }), 0, MAX_REFERENCES);
/**
 * Tells a record or a boolean from other values, and doesn't look at what the record says.
 */
const isDataSchema = either(isRecord, isBoolean);

const isSubjectSchema = shape({
  kind: isAgentWord,
  schemaId: isAgentWord,
  schemaVersion: isVersion,
  maxBytes: isVersion,
});
export type AgentActionSubjectSchema = Tested<typeof isSubjectSchema>;

const isDefinition = shape({
  schemaVersion: isSchemaVersion,
  kind: oneOf(AGENT_ACTION_DEFINITION_KIND),
  id: isAgentSourceId,
  ownerPlugin: isAgentToken,
  localId: isAgentToken,
  actionVersion: isVersion,
  presentation: shape({ title: isPresentationText, description: isPresentationText }),
  subjects: listOf(isSubjectSchema, 1, MAX_REFERENCES),
  requirements: shape({
    context: references,
    guidance: references,
    tools: references,
    verifiers: references,
    deliveries: references,
    route: isRouteRequirement,
    result: shape({ id: isAgentWord, version: isVersion, maxBytes: isVersion, dataSchema: isDataSchema }),
  }),
  risk: oneOf(...AGENT_ACTION_RISKS),
  descriptorRevision: isSha256Digest,
});
export type AgentActionDefinition = Tested<typeof isDefinition>;

/**
 * Shared by the subject of an invocation and the one that a task keeps, so that
 * isSameAgentActionSubject can compare either kind.
 */
const subjectIdentity = {
  kind: isAgentWord,
  schemaId: isAgentWord,
  schemaVersion: isVersion,
  id: isShortText,
  revision: isShortText,
};
/**
 * The data must be there, but null, false and 0 count as data. Only undefined is refused.
 */
const isSubject = shape({ ...subjectIdentity, data: (value): value is unknown => value !== undefined });
export type AgentActionSubject = Tested<typeof isSubject>;
/**
 * Leaves the data out because a task may keep a subject without it.
 */
type SubjectIdentity = Omit<AgentActionSubject, 'data'>;

const isInvocation = shape({
  actionId: isAgentSourceId,
  descriptorRevision: isSha256Digest,
  subject: isSubject,
  requestedMode: oneOf(...AGENT_ACTION_MODES),
  idempotencyKey: isAgentSourceId,
});
export type AgentActionInvocation = Tested<typeof isInvocation>;

/** What a task keeps of the action for which it was made. It may keep more of the definition's requirements. */
export const validateAgentActionTaskFacet = shape({
  actionId: isAgentSourceId,
  actionVersion: isVersion,
  descriptorRevision: isSha256Digest,
  subject: shape({ ...subjectIdentity, data: optional((value): value is unknown => value !== undefined) }),
  requestedMode: oneOf(...AGENT_ACTION_MODES),
  idempotencyKey: isAgentSourceId,
  requirements: shape({
    context: optional(references),
    guidance: optional(references),
    tools: optional(references),
    verifiers: optional(references),
    deliveries: optional(references),
    route: optional(isRouteRequirement),
    result: shape({
      id: isAgentWord,
      version: isVersion,
      maxBytes: optional(isVersion),
      dataSchema: optional(isDataSchema),
    }),
  }),
  association: isExecutionAssociation,
});

/** "owner/local-id". */
export function agentActionId(ownerPlugin: string, localId: string): string {
  // Joins without checking. A definition's check refuses an owner with "/" in it, which is what
  // lets agentActionOwner get the same owner back.
  return `${ownerPlugin}/${localId}`;
}

export function agentActionOwner(actionId: string): string {
  // "docs/fix/all" gives "docs". An id without "/" comes back whole, and split always yields a
  // first part here, so the assertion holds.
  return actionId.split('/', 1)[0]!;
}

export function validateAgentActionRouteRequirement(value: unknown): value is AgentActionRouteRequirement {
  // The order matters: the size is bounded before the members are walked, and routeAgrees reads
  // members that only isRouteRequirement has proved to exist.
  return (
    validateAgentActionGraph(value, LIMITS.routeRequirementBytes) && isRouteRequirement(value) && routeAgrees(value)
  );
}

/**
 * Keeps the capabilities, the permissions and the plain members of a route from contradicting each
 * other. Most rules hold both ways: "isolated" needs "workspace-isolated", and that capability
 * needs an isolated workspace. Reading is looser: "read-only" needs "workspace-read", but a route
 * with another workspace may list it too. A route that is "read-only" with the permission "mutate"
 * fails, since changes need isolation.
 */
function routeAgrees(route: AgentActionRouteRequirement): boolean {
  const can = (capability: (typeof route.capabilities)[number]): boolean => route.capabilities.includes(capability);
  return (
    can('structured-result') &&
    (route.workspace === 'isolated') === can('workspace-isolated') &&
    (route.workspace !== 'read-only' || can('workspace-read')) &&
    (!route.permissions.includes('mutate') || route.workspace === 'isolated') &&
    route.permissions.includes('delivery') === route.delivery &&
    route.verification === can('verification') &&
    route.delivery === can('delivery')
  );
}

/** Whether the declared risk fits the workspace and the deliveries. */
export function riskConsistent(definition: Readonly<Record<string, unknown>>): boolean {
  // The argument is an untyped record, so the parts that are read are checked here first. A
  // missing route or a list of deliveries that is no array gives false, not an error.
  const { risk, requirements } = definition;
  if (!isRecord(requirements)) return false;
  const { route, deliveries } = requirements;
  if (!isRecord(route) || !Array.isArray(deliveries)) return false;
  const isIsolated = route['workspace'] === 'isolated';
  if (risk === 'analysis') return !isIsolated && deliveries.length === 0;
  if (risk === 'mutating-preparation') return isIsolated && deliveries.length === 0;
  // Any risk but the two above ends here. For a definition that passed isDefinition this can only
  // be "delivering", which needs isolation, at least one delivery and a route that delivers.
  return isIsolated && deliveries.length > 0 && route['delivery'] === true;
}

export function validateAgentActionDefinition(
  value: unknown,
  expectedOwnerPlugin?: string,
): value is AgentActionDefinition {
  // Bounds and shape come first, because the later steps read nested members without looking
  // whether they exist. The id must be rebuilt exactly from owner and local id: owner "docs" with
  // local id "fix" allows only "docs/fix". The result's own maxBytes may not exceed what a report
  // may hold.
  return (
    validateAgentActionGraph(value, LIMITS.definitionBytes) &&
    isDefinition(value) &&
    !agentActionHasSensitiveKeys(value) &&
    value.id === agentActionId(value.ownerPlugin, value.localId) &&
    !value.ownerPlugin.includes('/') &&
    (expectedOwnerPlugin === undefined || value.ownerPlugin === expectedOwnerPlugin) &&
    routeAgrees(value.requirements.route) &&
    riskConsistent(value) &&
    value.requirements.result.maxBytes <= LIMITS.reportBytes
  );
}

/** Looks inside a subject's or a result's data, whose form is the action's own. */
export type AgentActionDataCheck = (data: unknown) => boolean;

/**
 * Without a definition only the form and the common size limit are judged. With one, the
 * definition itself must be valid and must declare the subject's schema.
 */
export function validateAgentActionSubject(
  value: unknown,
  definition?: unknown,
  validateData?: AgentActionDataCheck,
): value is AgentActionSubject {
  // validateData belongs to the caller and may throw. A throw counts as a refusal.
  try {
    if (!isSubject(value) || agentActionHasSensitiveKeys(value)) return false;
    if (definition === undefined) {
      if (!validateAgentActionGraph(value, LIMITS.subjectBytes)) return false;
    } else {
      if (!validateAgentActionDefinition(definition)) return false;
      // Kind, schema id and schema version must all be equal. Nothing forbids two equal
      // declarations, and then the first one's maxBytes counts.
      const schema = definition.subjects.find((declared) => isOfSchema(value, declared));
      // The bound is for the whole subject with its identity, not for its data alone.
      if (!schema || !validateAgentActionGraph(value, schema.maxBytes)) return false;
    }
    // Compared with true, so that a truthy answer of another type, such as a promise from an async
    // check, doesn't pass.
    return validateData === undefined || validateData(value.data) === true;
  } catch {
    return false;
  }
}

function isOfSchema(subject: SubjectIdentity, schema: Omit<AgentActionSubjectSchema, 'maxBytes'>): boolean {
  return (
    subject.kind === schema.kind &&
    subject.schemaId === schema.schemaId &&
    subject.schemaVersion === schema.schemaVersion
  );
}

/**
 * The revision is part of the identity: the same document at revision "3" and at "4" gives two
 * different subjects. Data is not compared.
 */
export function isSameAgentActionSubject(left: SubjectIdentity, right: SubjectIdentity): boolean {
  return isOfSchema(left, right) && left.id === right.id && left.revision === right.revision;
}

export interface AgentActionInvocationOptions {
  readonly ownerPlugin?: string;
  readonly validateSubjectData?: AgentActionDataCheck;
  /** The subject as it is now. An invocation for an older revision of it is refused. */
  readonly currentSubject?: SubjectIdentity;
}

/**
 * Without a definition this judges only form, size and sensitive keys, and none of the options has
 * an effect. With one, the invocation must name exactly that action and descriptor revision, so an
 * invocation made from an earlier descriptor is refused.
 */
export function validateAgentActionInvocation(
  value: unknown,
  definition?: unknown,
  options: AgentActionInvocationOptions = {},
): value is AgentActionInvocation {
  const { ownerPlugin, validateSubjectData, currentSubject } = options;
  if (!validateAgentActionGraph(value, LIMITS.invocationBytes) || !isInvocation(value)) return false;
  if (agentActionHasSensitiveKeys(value)) return false;
  if (definition === undefined) return true;
  // The subject is checked again here because only now is its declared schema, with its own
  // maxBytes, known. The last condition concerns the mode: "diagnose" goes with every risk, while
  // "diagnose-and-prepare" on an "analysis" action gives false, as there is no isolated workspace
  // for a change.
  return (
    validateAgentActionDefinition(definition, ownerPlugin) &&
    value.actionId === definition.id &&
    value.descriptorRevision === definition.descriptorRevision &&
    validateAgentActionSubject(value.subject, definition, validateSubjectData) &&
    (currentSubject === undefined || isSameAgentActionSubject(value.subject, currentSubject)) &&
    (value.requestedMode !== 'diagnose-and-prepare' ||
      (definition.risk !== 'analysis' && definition.requirements.route.workspace === 'isolated'))
  );
}

/** Whether a task and the action it was made for name the same owner, goal and association. */
export function validateAgentActionTaskBinding(task: unknown): boolean {
  // Reading members of an unknown value can throw, for example in a getter, and that too counts as
  // a refusal.
  try {
    if (!isRecord(task)) return false;
    const { kind, action, ownerPlugin, goalRef, origin, associations } = task;
    // A task of another kind passes as long as it carries no action, so true doesn't mean that the
    // task has one.
    if (kind !== 'plugin-action') return action === undefined || action === null;
    // The facet is checked first, since the later lines read its actionId and association. For the
    // action "docs/fix" the ownerPlugin and the origin's principalId must be "docs" and the goal's
    // id "docs/fix". Exactly one association is allowed, and it must be the one the action was
    // made for.
    return (
      validateAgentActionTaskFacet(action) &&
      ownerPlugin === agentActionOwner(action.actionId) &&
      isRecord(goalRef) &&
      goalRef['kind'] === 'agent-action' &&
      goalRef['id'] === action.actionId &&
      isRecord(origin) &&
      origin['kind'] === 'plugin' &&
      origin['principalId'] === ownerPlugin &&
      Array.isArray(associations) &&
      associations.length === 1 &&
      isExecutionAssociation(associations[0]) &&
      isSameExecutionAssociation(associations[0], action.association)
    );
  } catch {
    return false;
  }
}
