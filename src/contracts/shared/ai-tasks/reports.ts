/** The report in which an agent action ends, and how a task's ledger holds it to its task, attempt and context. */
import { isRecord } from '../records/members.ts';
import { distinct, listOf, nullable, oneOf, shape, text, wholeNumber, type Tested } from '../records/shapes.ts';
import {
  AGENT_ACTION_MODES,
  AGENT_ACTION_SCHEMA_VERSION,
  validateAgentActionDefinition,
  validateAgentActionTaskFacet,
  type AgentActionDataCheck,
} from './actions.ts';
import { agentActionHasSensitiveKeys, validateAgentActionGraph } from './graph.ts';
import { AGENT_ACTION_LIMITS as LIMITS, AI_TASK_GRAPH_LIMITS } from './limits.ts';
import { matchesPluginToolSchema } from './tool-schema.ts';
import { isAgentSourceId, isAgentTaskId, isAgentToken, isAgentWord, isSha256Digest, isShortText } from './values.ts';

/** The form of what the workbench's own actions answer: the agent's report is the JSON text in `reportJson`. */
export const IDE_ASSISTANT_REPORT = Object.freeze({ id: 'vorn.ide-assistant.report', version: 1 });

/** Of one task. */
export const AGENT_ACTION_LEDGER_REPORT_LIMIT = 64;

export const AGENT_REPORT_STATES = Object.freeze(['complete', 'partial', 'failed', 'cancelled'] as const);
export const AGENT_REPORT_COMPLETENESS = Object.freeze(['complete', 'partial', 'unknown'] as const);
export const AGENT_PROPOSED_CHANGE_STATES = Object.freeze(['none', 'prepared', 'unavailable'] as const);
export const AGENT_REPORT_VERIFICATION_STATES = Object.freeze([
  'not-requested',
  'unavailable',
  'passed',
  'failed',
  'blocked',
] as const);
export const AGENT_REPORT_DELIVERY_STATES = Object.freeze([
  'not-requested',
  'unavailable',
  'ready',
  'pending-approval',
  'succeeded',
  'failed',
  'conflict',
  'cancelled',
] as const);

const isVersion = wholeNumber(1);
const texts = listOf(isShortText, 0, 256);

/**
 * Tests each member by itself; whether the members agree with one another is left to isCoherent.
 * safeEvidenceUri can be named here above its definition because function declarations are
 * hoisted, but the constants it reads are set further down, so it must not be called while the
 * module is still loading.
 */
const isReport = shape({
  schemaVersion: oneOf(AGENT_ACTION_SCHEMA_VERSION),
  actionId: isAgentSourceId,
  descriptorRevision: isSha256Digest,
  taskId: isAgentTaskId,
  taskGeneration: isVersion,
  attemptId: isAgentToken,
  /** The digest of what the attempt was given to read. */
  contextRevision: isSha256Digest,
  subjectId: isShortText,
  subjectRevision: isShortText,
  reportRevision: isVersion,
  digest: isSha256Digest,
  state: oneOf(...AGENT_REPORT_STATES),
  completeness: shape({ state: oneOf(...AGENT_REPORT_COMPLETENESS) }),
  conclusion: shape({
    summary: text(0, LIMITS.reportBytes),
    limitations: texts,
    evidence: listOf(shape({ label: isShortText, uri: safeEvidenceUri }), 0, 256),
  }),
  result: shape({ schemaId: isAgentWord, schemaVersion: isVersion, data: isRecord }),
  proposedChange: shape({
    state: oneOf(...AGENT_PROPOSED_CHANGE_STATES),
    artifactDigest: nullable(isSha256Digest),
    /** The paths of the changed files. */
    files: listOf(isShortText, 0, AI_TASK_GRAPH_LIMITS.maxArrayItems),
  }),
  verification: shape({ state: oneOf(...AGENT_REPORT_VERIFICATION_STATES), reportId: nullable(isAgentToken) }),
  delivery: shape({
    state: oneOf(...AGENT_REPORT_DELIVERY_STATES),
    recordIds: distinct(listOf(isAgentToken, 0, 256)),
  }),
});
export type AgentActionReport = Tested<typeof isReport>;

/**
 * The four values by which validateAgentActionReportCollection recognises the last report of an
 * entry.
 */
const isReportReference = shape({
  schemaId: isAgentWord,
  schemaVersion: isVersion,
  reportRevision: isVersion,
  digest: isSha256Digest,
});

/** What a task's ledger keeps of the request that the task was made for, and of its latest report. */
export const isAgentActionLedgerState = shape({
  schemaVersion: oneOf(AGENT_ACTION_SCHEMA_VERSION),
  invocation: shape({
    actionId: isAgentSourceId,
    actionVersion: isVersion,
    descriptorRevision: isSha256Digest,
    subjectKind: isAgentWord,
    subjectSchemaId: isAgentWord,
    subjectSchemaVersion: isVersion,
    subjectId: isShortText,
    subjectRevision: isShortText,
    requestedMode: oneOf(...AGENT_ACTION_MODES),
    idempotencyKey: isAgentSourceId,
  }),
  route: nullable(isRecord),
  context: nullable(isRecord),
  report: nullable(isReportReference),
});
export type AgentActionLedgerState = Tested<typeof isAgentActionLedgerState>;

const SAFE_SCHEMES: readonly string[] = ['https:', 'vorn:', 'workspace:'];
/**
 * Found anywhere in a parameter's name and in either case, so "X-Api-Key" and "access_token"
 * match, and so does a harmless "maxTokens".
 */
const SECRET_PARAMETER = /token|secret|password|credential|authorization|api[_-]?key/i;

/** A link that a report may show: to the web, the workbench or the project, and with no secret in it. Null is none. */
export function safeEvidenceUri(value: unknown): value is string | null {
  if (value === null) return true;
  // canParse has to come before the constructor below, which throws on what it can't read. No base
  // is given, so a relative path such as "a" ends here.
  if (typeof value !== 'string' || value.length > LIMITS.shortTextBytes || !URL.canParse(value)) return false;
  // searchParams holds decoded names: "api%5Fkey" is tested as "api_key".
  const { protocol, username, password, searchParams } = new URL(value);
  return (
    SAFE_SCHEMES.includes(protocol) &&
    username === '' &&
    password === '' &&
    ![...searchParams].some(([name]) => SECRET_PARAMETER.test(name))
  );
}

/**
 * A letter must follow the "<" or "</", which is why "a < b" and "a <1>" are ordinary text.
 */
const TAG_START = /<\/?[A-Za-z]/;
const ACTIVE_SCHEME = /^(?:data|file|javascript|vbscript):/i;
const ADDRESS = /^[A-Za-z][A-Za-z0-9+.-]*:\/\//;

function isSafeText(value: string): boolean {
  // Two searches in the place of one expression, whose time would grow with the square of a text full of "<a".
  const tag = TAG_START.exec(value);
  // The first opening is enough, since a ">" after any later opening also comes after the first.
  // In "x </script >" the match "</s" starts at 2 and is 3 long, and the last ">" is at 11, which
  // is not below 5, so the text is refused.
  if (tag && value.lastIndexOf('>') >= tag.index + tag[0].length) return false;
  return !ACTIVE_SCHEME.test(value) && (!ADDRESS.test(value) || safeEvidenceUri(value));
}

/** No text in it could act as markup or as a link of its own. */
export function stringsAreSafe(root: unknown): boolean {
  // A list of values still to visit takes the place of recursion, so deep nesting can't exhaust
  // the call stack.
  const values = [root];
  const reached = new Set<object>();
  while (values.length > 0) {
    const value = values.pop();
    if (typeof value === 'string' && !isSafeText(value)) return false;
    if (typeof value !== 'object' || value === null) continue;
    // Refuses a cycle, which would otherwise keep the loop going for ever, and also an object that
    // is merely used twice, as in [a, a].
    if (reached.has(value)) return false;
    reached.add(value);
    for (const key of Reflect.ownKeys(value)) {
      const member = Object.getOwnPropertyDescriptor(value, key);
      // Reading the descriptor shows an accessor without running it. Accessors and symbol keys are
      // refused; members that are not enumerable are visited like the others.
      if (typeof key !== 'string' || !member || !('value' in member)) return false;
      values.push(member.value);
    }
  }
  return true;
}

/** Without the JSON text of an assistant's report: it is read and never shown as it stands, and code may hold tags. */
function shownOf(report: AgentActionReport): unknown {
  const { reportJson, ...data } = report.result.data;
  // Only a string under the assistant's own schema id is left out. The same member under another
  // schema, or with a value of another type, stays in and is checked with the rest. The report
  // itself is not changed, as the result is a copy.
  const isJson = report.result.schemaId === IDE_ASSISTANT_REPORT.id && typeof reportJson === 'string';
  return isJson ? { ...report, result: { ...report.result, data } } : report;
}

/**
 * In these states a report of the verification must be named, and in the others it must be null.
 */
const VERIFIED: readonly string[] = ['passed', 'failed', 'blocked'];
/**
 * In these states no delivery record may be listed. The states 'failed', 'conflict' and
 * 'cancelled' are left out because they may come with records or without.
 */
const UNDELIVERED: readonly string[] = ['unavailable', 'not-requested', 'ready', 'pending-approval'];

/**
 * Holds the members to one another once isReport has settled their types. The lines are
 * independent, and the first contradiction refuses the report.
 */
function isCoherent(report: AgentActionReport): boolean {
  const { completeness, conclusion, result, proposedChange, verification, delivery } = report;
  const isPrepared = proposedChange.state === 'prepared';
  if (report.state === 'complete' && completeness.state !== 'complete') return false;
  // Whatever is not known to be complete has to say why: a 'failed' report of 'unknown'
  // completeness needs at least one limitation.
  if (completeness.state !== 'complete' && conclusion.limitations.length === 0) return false;
  if (Object.keys(result.data).length === 0) return false;
  // Comparing two booleans refuses both halves of the contradiction: a prepared change without a
  // digest, and a digest without a prepared change.
  if (isPrepared !== (proposedChange.artifactDigest !== null)) return false;
  // The ">" binds more tightly than the "!==". A prepared change with 0 files gives true !== false
  // and is refused, as are files listed without a prepared change.
  if (isPrepared !== proposedChange.files.length > 0) return false;
  if (VERIFIED.includes(verification.state) !== (verification.reportId !== null)) return false;
  // A delivery that succeeded must show at least one record; this return settles that case, so the
  // line below deals only with the other states.
  if (delivery.state === 'succeeded') return delivery.recordIds.length > 0;
  return !UNDELIVERED.includes(delivery.state) || delivery.recordIds.length === 0;
}

/**
 * Judges a report in steps: size and form, then content, then agreement with the action's
 * definition, and last the caller's own check of the data. Without the two optional arguments only
 * the report itself is judged, and its data is not held to the declared schema.
 */
export function validateAgentActionReport(
  value: unknown,
  definition?: unknown,
  validateResultData?: AgentActionDataCheck,
): value is AgentActionReport {
  try {
    // The order matters: the graph check applies the byte limit first, and isReport gives the
    // types on which the checks below rely.
    if (!validateAgentActionGraph(value, LIMITS.reportBytes) || !isReport(value)) return false;
    if (agentActionHasSensitiveKeys(value) || !stringsAreSafe(shownOf(value)) || !isCoherent(value)) return false;
    const { result } = value;
    if (definition !== undefined) {
      // A definition that is given but invalid refuses the report; it is not treated as if none
      // had been given.
      if (!validateAgentActionDefinition(definition)) return false;
      const declared = definition.requirements.result;
      const isOfDefinition =
        value.actionId === definition.id &&
        value.descriptorRevision === definition.descriptorRevision &&
        result.schemaId === declared.id &&
        result.schemaVersion === declared.version &&
        validateAgentActionGraph(result.data, declared.maxBytes) &&
        matchesPluginToolSchema(result.data, declared.dataSchema);
      if (!isOfDefinition) return false;
    }
    // Only true itself counts. An answer that is merely truthy, such as the promise of an async
    // check, refuses the report.
    return validateResultData === undefined || validateResultData(result.data) === true;
  } catch {
    // An exception, for instance from the caller's check, counts as a refusal, so callers need no
    // handling of their own.
    return false;
  }
}

/**
 * Copies from a valid facet the members that the ledger keeps, flattening the subject.
 * validateAgentActionLedgerBinding compares exactly the members returned here, so one that is
 * added to the ledger's invocation must be added here too, or it is never compared.
 */
function invocationOf(action: unknown): AgentActionLedgerState['invocation'] | null {
  if (!validateAgentActionTaskFacet(action)) return null;
  const { subject } = action;
  return {
    actionId: action.actionId,
    actionVersion: action.actionVersion,
    descriptorRevision: action.descriptorRevision,
    subjectKind: subject.kind,
    subjectSchemaId: subject.schemaId,
    subjectSchemaVersion: subject.schemaVersion,
    subjectId: subject.id,
    subjectRevision: subject.revision,
    requestedMode: action.requestedMode,
    idempotencyKey: action.idempotencyKey,
  };
}

/** The state with which the ledger begins to follow an action's task; null for a task of another kind. */
export function createAgentActionLedgerState(task: {
  readonly kind: string;
  readonly action?: unknown;
}): AgentActionLedgerState | null {
  if (task.kind !== 'plugin-action') return null;
  const invocation = invocationOf(task.action);
  const state = invocation && {
    schemaVersion: AGENT_ACTION_SCHEMA_VERSION,
    invocation,
    route: null,
    context: null,
    report: null,
  };
  // The new state passes the same check that judges a stored one. An invalid facet leaves the
  // state null and throws here, whereas the validators answer false.
  if (!state || !validateAgentActionLedgerBinding(task, state)) {
    throw new TypeError('Cannot derive action ledger state from an invalid task facet');
  }
  return state as AgentActionLedgerState;
}

/** Whether the state tells of the request that the task was made for. */
export function validateAgentActionLedgerBinding(task: unknown, state: unknown): boolean {
  try {
    if (!isRecord(task)) return false;
    const { kind, action } = task;
    // Mirrors createAgentActionLedgerState, which gives null for a task of another kind.
    if (kind !== 'plugin-action') return state === null;
    if (!validateAgentActionTaskFacet(action) || !isAgentActionLedgerState(state)) return false;
    const { invocation, report } = state;
    // The empty object would satisfy every comparison below, but it can't arise here: the facet
    // was already found valid, so invocationOf doesn't return null.
    const expected = Object.entries(invocationOf(action) ?? {});
    const given: Readonly<Record<string, unknown>> = invocation;
    const { result } = action.requirements;
    return (
      expected.every(([name, value]) => given[name] === value) &&
      (report === null || (report.schemaId === result.id && report.schemaVersion === result.version))
    );
  } catch {
    return false;
  }
}

/** Whether a report came from this attempt of this task, which read this context. */
export function validateAgentActionReportBinding(
  report: unknown,
  task: unknown,
  attempt: unknown,
  context: unknown,
): boolean {
  try {
    if (!isRecord(task) || !isRecord(attempt) || !isRecord(context)) return false;
    const { action } = task;
    if (task['kind'] !== 'plugin-action' || !validateAgentActionTaskFacet(action)) return false;
    // Called without a definition, so the result's data is not matched to a schema here.
    if (!validateAgentActionReport(report)) return false;
    const { subject, requirements } = action;
    // The generation must equal that of the task and of the attempt alike: a report of generation
    // 2 no longer fits once the task stands at 3.
    return (
      report.taskId === task['id'] &&
      report.taskGeneration === task['generation'] &&
      report.attemptId === attempt['id'] &&
      report.taskGeneration === attempt['generation'] &&
      report.attemptId === context['attemptId'] &&
      report.contextRevision === context['digest'] &&
      report.actionId === action.actionId &&
      report.descriptorRevision === action.descriptorRevision &&
      report.subjectId === subject.id &&
      report.subjectRevision === subject.revision &&
      report.result.schemaId === requirements.result.id &&
      report.result.schemaVersion === requirements.result.version
    );
  } catch {
    return false;
  }
}

/**
 * Gives the first row that matches, or undefined when there is none or the rows are no array. The
 * binding check then refuses the undefined attempt or context.
 */
function rowWith(rows: unknown, member: string, id: string): unknown {
  return Array.isArray(rows) ? rows.find((row) => isRecord(row) && row[member] === id) : undefined;
}

/** The reports of one ledger entry, and the reference to the last of them. */
export function validateAgentActionReportCollection(entry: unknown, limit = AGENT_ACTION_LEDGER_REPORT_LIMIT): boolean {
  try {
    if (!isRecord(entry)) return false;
    const { task, attempts, contexts, actionState, actionReports: reports } = entry;
    if (!Array.isArray(reports) || reports.length > limit) return false;
    if (!isRecord(task)) return false;
    if (task['kind'] !== 'plugin-action') return reports.length === 0 && actionState === null;
    if (!isAgentActionLedgerState(actionState)) return false;
    const digests = new Set<string>();
    let previous: AgentActionReport | undefined;
    for (const report of reports as readonly unknown[]) {
      if (!validateAgentActionReport(report) || digests.has(report.digest)) return false;
      // Revisions rise by exactly one, though the first may be any: 3, 4, 5 fits, while 3, 5 and
      // 4, 3 do not.
      if (previous && report.reportRevision !== previous.reportRevision + 1) return false;
      const attempt = rowWith(attempts, 'id', report.attemptId);
      const context = rowWith(contexts, 'attemptId', report.attemptId);
      // Attempts may differ from report to report, but the task is one, so all reports must carry
      // its present generation and subject.
      if (!validateAgentActionReportBinding(report, task, attempt, context)) return false;
      digests.add(report.digest);
      previous = report;
    }
    const latest = actionState.report;
    // With no reports there must be no reference, and with no reference no reports; either one
    // alone is refused.
    if (!previous || !latest) return !previous && !latest;
    return (
      latest.schemaId === previous.result.schemaId &&
      latest.schemaVersion === previous.result.schemaVersion &&
      latest.reportRevision === previous.reportRevision &&
      latest.digest === previous.digest
    );
  } catch {
    return false;
  }
}
