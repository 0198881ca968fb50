/** Who owns a plugin's task and where it stands. A change is made to the revision that its author saw, or refused. */
import { hasExactKeys, isBoolean, isRecord, isWholeNumber } from '../../../shared/records/members.ts';
import { oneOf } from '../../../shared/records/shapes.ts';
import { isAgentToken } from '../../../shared/ai-tasks/values.ts';
import { isAgentTaskAcl, type AgentTaskAcl } from './access-list.ts';
import { AGENT_TASK_JOURNAL_FORBIDDEN_FIELDS, isAgentTaskState, type AgentTaskState } from './journal.ts';

/**
 * Checks a plugin's task record and works out the record that follows a change. The checks answer
 * with a code, or null when they find nothing wrong, and they stop at the first fault, so their
 * order decides which code a caller sees. A change goes through applyPluginTaskMutation: the
 * current record is checked first, then the mutation against it, then the record built from both.
 * Nothing is stored and no clock is read here; the caller brings the time and keeps the new
 * record.
 */
export const PLUGIN_TASK_STORE_SCHEMA_VERSION = 1;

export const PLUGIN_TASK_ORIGIN_KINDS = Object.freeze(['host-created', 'neutral-ingress', 'legacy-import'] as const);
export type PluginTaskOriginKind = (typeof PLUGIN_TASK_ORIGIN_KINDS)[number];

export interface PluginTaskOrigin {
  readonly kind: PluginTaskOriginKind;
  /**
   * Both schema fields are null unless the kind is 'legacy-import', which must fill both.
   */
  readonly schema: string | null;
  readonly schemaVersion: number | null;
  readonly at: number;
  /**
   * May be true only for a legacy import.
   */
  readonly relink: boolean;
}

/**
 * These are the exact keys of a stored record: one more or one less and pluginTaskRecordIssue
 * refuses it. A field added to the interface must be added here too.
 */
export const PLUGIN_TASK_RECORD_FIELDS = Object.freeze([
  'schemaVersion',
  'ownerPlugin',
  'taskId',
  'generation',
  'revision',
  'state',
  'origin',
  'acl',
  'createdAt',
  'updatedAt',
] as const);

export interface PluginTaskRecord {
  readonly schemaVersion: typeof PLUGIN_TASK_STORE_SCHEMA_VERSION;
  readonly ownerPlugin: string;
  readonly taskId: string;
  /**
   * Starts at 1. A mutation may keep or raise it, by any step, but not lower it.
   */
  readonly generation: number;
  /**
   * May be 0, unlike the generation, and grows by exactly one with each applied mutation.
   */
  readonly revision: number;
  readonly state: AgentTaskState;
  readonly origin: PluginTaskOrigin;
  readonly acl: AgentTaskAcl;
  /** Milliseconds since the epoch. */
  readonly createdAt: number;
  readonly updatedAt: number;
}

export interface Refusal {
  readonly ok: false;
  readonly code: string;
}

export function refusal(code: string): Refusal {
  return { ok: false, code };
}

/**
 * Widened to plain strings, because includes on the literal tuple wouldn't accept an arbitrary key
 * name.
 */
const FIELDS: readonly string[] = PLUGIN_TASK_RECORD_FIELDS;
const isOriginKind = oneOf(...PLUGIN_TASK_ORIGIN_KINDS);

/**
 * Null means that the version can be read. With the current version 1, the number 2 answers
 * 'task_store_schema_future', while the text "1" is invalid.
 */
export function pluginTaskStoreSchemaIssue(version: unknown): string | null {
  if (!isWholeNumber(version, 1)) return 'task_store_schema_invalid';
  if (version === PLUGIN_TASK_STORE_SCHEMA_VERSION) return null;
  return version > PLUGIN_TASK_STORE_SCHEMA_VERSION ? 'task_store_schema_future' : 'task_store_schema_unsupported';
}

function strayIssue(name: string): string {
  const isForbidden = AGENT_TASK_JOURNAL_FORBIDDEN_FIELDS.includes(name);
  return isForbidden ? 'task_record_field_forbidden' : 'task_record_field_unknown';
}

export function originIssue(origin: unknown): 'task_record_origin_invalid' | null {
  const invalid = 'task_record_origin_invalid';
  if (!isRecord(origin) || !hasExactKeys(origin, ['kind', 'schema', 'schemaVersion', 'at', 'relink'])) return invalid;
  const { kind, schema, schemaVersion, at, relink } = origin;
  if (!isOriginKind(kind) || !isWholeNumber(at) || !isBoolean(relink)) return invalid;
  // The two forms exclude each other: an import without a schema name fails, and so does a
  // host-created origin that names one or sets relink.
  const isSound =
    kind === 'legacy-import'
      ? isAgentToken(schema) && isWholeNumber(schemaVersion)
      : schema === null && schemaVersion === null && !relink;
  return isSound ? null : invalid;
}

/** The first thing wrong with a record, or null. */
export function pluginTaskRecordIssue(record: unknown): string | null {
  if (!isRecord(record)) return 'task_record_shape_invalid';
  // Extra names are looked for before missing ones, so a record with both faults reports the extra
  // one.
  const stray = Object.keys(record).find((name) => !FIELDS.includes(name));
  if (stray !== undefined) return strayIssue(stray);
  if (!FIELDS.every((name) => Object.hasOwn(record, name))) return 'task_record_shape_invalid';
  const { createdAt, updatedAt, acl } = record;
  // The version is judged before the other values, so a record with the known fields but a newer
  // version is called future, not faulty in some field.
  const schema = pluginTaskStoreSchemaIssue(record['schemaVersion']);
  if (schema) return schema;
  if (!isAgentToken(record['ownerPlugin'])) return 'task_record_owner_invalid';
  if (!isAgentToken(record['taskId'])) return 'task_record_identity_invalid';
  if (!isWholeNumber(record['generation'], 1)) return 'task_record_generation_invalid';
  if (!isWholeNumber(record['revision'])) return 'task_record_revision_invalid';
  if (!isAgentTaskState(record['state'])) return 'task_record_state_unknown';
  const origin = originIssue(record['origin']);
  if (origin) return origin;
  // Exactly one entry must come from the creator: none or two are refused. The guard has to run
  // first, since entries is read from a value still unknown.
  if (!isAgentTaskAcl(acl) || acl.entries.filter(({ source }) => source === 'creator').length !== 1) {
    return 'task_record_acl_invalid';
  }
  const isClockSound = isWholeNumber(createdAt) && isWholeNumber(updatedAt) && updatedAt >= createdAt;
  return isClockSound ? null : 'task_record_clock_invalid';
}

/** From each state to those that may follow it. */
const NEXT: Readonly<Record<AgentTaskState, readonly AgentTaskState[]>> = {
  created: ['awaiting-provider', 'running', 'cancelled', 'archived'],
  'awaiting-provider': ['running', 'cancelled', 'archived'],
  running: ['awaiting-provider', 'cancelled', 'archived'],
  cancelled: ['archived'],
  archived: [],
};

/** Such a task takes no more work. */
export function isAgentTaskTerminal(state: AgentTaskState): boolean {
  return state === 'cancelled' || state === 'archived';
}

/**
 * Null means that the step is allowed.
 */
export function agentTaskTransitionIssue(from: AgentTaskState, to: unknown): string | null {
  if (!isAgentTaskState(to)) return 'task_record_state_unknown';
  // Staying in the same state passes, even for an archived task, so a mutation that leaves the
  // state out isn't stopped here.
  if (from === to || NEXT[from].includes(to)) return null;
  // Cancelled to running answers 'task_state_terminal', running to created
  // 'task_transition_forbidden'. Cancelled to archived has already passed through NEXT, although
  // cancelled counts as terminal.
  return isAgentTaskTerminal(from) ? 'task_state_terminal' : 'task_transition_forbidden';
}

export const PLUGIN_TASK_MUTATION_FIELDS = Object.freeze([
  'expectedRevision',
  'at',
  'toRevision',
  'generation',
  'state',
] as const);
const MUTATION_FIELDS: readonly string[] = PLUGIN_TASK_MUTATION_FIELDS;

export interface PluginTaskMutation {
  /** The revision that the author of the change saw. */
  readonly expectedRevision: number;
  readonly at: number;
  /**
   * Only a cross-check: when given it must be the current revision plus one, and the new record
   * computes its revision without it.
   */
  readonly toRevision?: number;
  readonly generation?: number;
  readonly state?: AgentTaskState;
}

export type PluginTaskMutationResult = { readonly ok: true; readonly record: PluginTaskRecord } | Refusal;

export function applyPluginTaskMutation(
  record: PluginTaskRecord,
  mutation: PluginTaskMutation,
): PluginTaskMutationResult {
  // The record goes first because mutationIssue relies on its revision, its clock and a known
  // state to look up in NEXT.
  const issue = pluginTaskRecordIssue(record) ?? mutationIssue(record, mutation);
  if (issue) return refusal(issue);
  const { generation = record.generation, state = record.state, at } = mutation;
  // The given record stays as it was. The freeze is shallow, and origin and acl are the same
  // objects in both records.
  const next = Object.freeze({ ...record, generation, revision: record.revision + 1, state, updatedAt: at });
  // The result must pass the same check as its predecessor, or the next mutation would refuse it.
  const invalid = pluginTaskRecordIssue(next);
  return invalid ? refusal(invalid) : Object.freeze({ ok: true, record: next });
}

function mutationIssue(record: PluginTaskRecord, mutation: unknown): string | null {
  if (!isRecord(mutation) || !Object.keys(mutation).every((name) => MUTATION_FIELDS.includes(name))) {
    return 'task_mutation_shape_invalid';
  }
  const { expectedRevision, at, toRevision = record.revision + 1 } = mutation;
  if (!isWholeNumber(expectedRevision) || !isWholeNumber(at)) return 'task_mutation_shape_invalid';
  // Staleness comes before any look at toRevision: at revision 7, an author who saw 6 gets
  // 'task_revision_stale' whatever target was named.
  if (expectedRevision !== record.revision) return 'task_revision_stale';
  if (!isWholeNumber(toRevision)) return 'task_mutation_shape_invalid';
  // At revision 7 only 8 passes; 7 is a rollback and 9 a gap.
  if (toRevision <= record.revision) return 'task_revision_rollback';
  if (toRevision > record.revision + 1) return 'task_revision_gap';
  const { generation = record.generation, state = record.state } = mutation;
  if (!isWholeNumber(generation, 1)) return 'task_record_generation_invalid';
  if (generation < record.generation) return 'task_generation_rollback';
  // The clock comes last and may stand still: a change at the very time of updatedAt passes.
  return agentTaskTransitionIssue(record.state, state) ?? (at < record.updatedAt ? 'task_record_clock_invalid' : null);
}
