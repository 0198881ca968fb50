/** The durable identity and state of one open view. Every write names the revision it expects and makes a new record. */
import { pluginValueMatches } from '../../contracts/value-matching.ts';
import type { PluginValueSchema } from '../../contracts/value-schema.ts';
import { isRecord, isWholeNumber } from '../../workers/argument-primitives/primitives.ts';
import { isPluginViewIdentityKey, isPluginViewRecordId } from '../ids.ts';
import type { PluginViewSnapshot } from '../layout.ts';
import {
  freezeState,
  PLUGIN_VIEW_STATE_LIMITS as LIMITS,
  pluginViewStateBytes,
  pluginViewStateIssue,
} from '../state.ts';
import type { PluginViewParams, PluginViewState } from '../state.ts';

/**
 * The keys name faults inside the code; the values are what a refusal carries. `Fault` and the
 * type of `code` are both derived from this table, so a new entry extends them.
 */
export const PLUGIN_VIEW_RECORD_CODES = Object.freeze({
  recordMalformed: 'view_record_malformed',
  paramsInvalid: 'view_params_invalid',
  paramsConflict: 'view_params_conflict',
  paramsNotDurable: 'view_params_not_durable',
  restoreUndeclared: 'view_restore_undeclared',
  restoreConflict: 'view_restore_conflict',
  restoreRateLimited: 'view_restore_rate_limited',
  restoreInvalid: 'view_restore_invalid',
  restoreQuotaExceeded: 'view_restore_quota_exceeded',
  revisionExhausted: 'view_revision_exhausted',
  payloadTooLarge: 'view_payload_too_large',
});
type Fault = keyof typeof PLUGIN_VIEW_RECORD_CODES;

/**
 * The window slides with each write and belongs to one record. A write exactly this old no longer
 * counts.
 */
const COMMIT_WINDOW_MS = 1000;

/**
 * When restore is on, `createPluginViewRecord` insists on a version of at least 1, but the schema
 * may still be null. Then a state is held only to the general rules of form and size.
 */
export interface PluginViewRestoreDeclaration {
  readonly restoreEnabled: boolean;
  readonly restoreSchemaVersion: number | null;
  readonly restoreSchema: PluginValueSchema | null;
}

export const RESTORE_DISABLED: PluginViewRestoreDeclaration = Object.freeze({
  restoreEnabled: false,
  restoreSchemaVersion: null,
  restoreSchema: null,
});

/**
 * Frozen by `accepted`. A write leaves the old record as it was and returns another, so the caller
 * must keep the returned one.
 */
export interface PluginViewRecord extends PluginViewSnapshot, PluginViewRestoreDeclaration {
  /** When the restore writes of the last second were accepted. */
  readonly restoreCommits: readonly number[];
}

/**
 * Refusals are returned and not thrown; test `ok` before reading `record`.
 */
export interface PluginViewRefusal {
  readonly ok: false;
  readonly code: (typeof PLUGIN_VIEW_RECORD_CODES)[Fault];
  readonly reason: string;
  /** The one at which the record stands. */
  readonly revision: number;
}

export type PluginViewRecordResult =
  | { readonly ok: true; readonly record: PluginViewRecord; readonly revision: number }
  | PluginViewRefusal;

/**
 * The first four fields are `unknown` because `createPluginViewRecord` does the checking itself.
 * Absent params become an empty object, and an absent identity key becomes null.
 */
export interface PluginViewRecordInit extends Partial<PluginViewRestoreDeclaration> {
  readonly recordId: unknown;
  readonly templateId: unknown;
  readonly params?: unknown;
  readonly identityKey?: unknown;
}

/**
 * The default of 0 suits a record that is still being created, as its revisions start there.
 */
export function pluginViewRefusal(fault: Fault, reason: string, revision = 0): PluginViewRefusal {
  return Object.freeze({ ok: false, code: PLUGIN_VIEW_RECORD_CODES[fault], reason, revision });
}

/**
 * The checks run in order and the first failure is the one reported. Both revisions start at 0,
 * with no restore state and no commits.
 */
export function createPluginViewRecord(init: PluginViewRecordInit): PluginViewRecordResult {
  const { recordId, templateId, params = {}, identityKey = null, restoreSchemaVersion, restoreSchema } = init;
  const restoreEnabled = init.restoreEnabled === true;
  const malformed = (reason: string) => pluginViewRefusal('recordMalformed', reason);
  if (!isPluginViewRecordId(recordId)) return malformed('a record needs a durable id');
  if (typeof templateId !== 'string' || templateId === '') {
    return malformed('a record needs the declared view it instantiates');
  }
  if (identityKey !== null && !isPluginViewIdentityKey(identityKey)) {
    return malformed('an identity key is 1…128 bytes of printable ASCII');
  }
  // Refuses an absent, null or zero version, which is what lets the non-null assertion below hold.
  // With restore off, a given version or schema is not refused but stored as null.
  if (restoreEnabled && !isWholeNumber(restoreSchemaVersion, 1)) {
    return malformed('restore needs a declared schema version');
  }
  return (
    paramsRefusal(params, 0) ??
    accepted(0, {
      recordId,
      templateId,
      identityKey,
      params: freezeState(params as PluginViewParams),
      paramsRevision: 0,
      restoreEnabled,
      restoreSchemaVersion: restoreEnabled ? restoreSchemaVersion! : null,
      restoreSchema: (restoreEnabled && restoreSchema) || null,
      restore: null,
      restoreRevision: 0,
      restoreCommits: Object.freeze([]),
    })
  );
}

/**
 * `next` replaces the params as a whole and is not merged into them. The revision is compared
 * strictly, so the string "4" doesn't match revision 4.
 */
export function applyPluginViewParams(
  record: PluginViewRecord,
  next: unknown,
  expectedRevision: unknown,
): PluginViewRecordResult {
  const at = record.paramsRevision;
  if (expectedRevision !== at) return pluginViewRefusal('paramsConflict', `params are at revision ${at}`, at);
  // Each `??` goes on only while there is no refusal, so a refused value never reaches
  // `freezeState`.
  return (
    paramsRefusal(next, at) ??
    exhaustion('params', at) ??
    accepted(at + 1, { ...record, params: freezeState(next as PluginViewParams), paramsRevision: at + 1 })
  );
}

/** `aggregateBytes` is the restore state of the other records that share the budget. */
export function applyPluginViewRestore(
  record: PluginViewRecord,
  next: unknown,
  expectedRevision: unknown,
  { now = Date.now(), aggregateBytes = 0 }: { readonly now?: number; readonly aggregateBytes?: number } = {},
): PluginViewRecordResult {
  const at = record.restoreRevision;
  const refuse = (fault: Fault, reason: string) => pluginViewRefusal(fault, reason, at);
  // Comes before the revision check, so a view without restore gets this code whatever revision
  // the caller names.
  if (!record.restoreEnabled) return refuse('restoreUndeclared', 'this view declares no restore schema');
  if (expectedRevision !== at) return refuse('restoreConflict', `restore state is at revision ${at}`);
  // A time ahead of `now` was taken before the clock was set back.
  const recent = record.restoreCommits.filter((time) => Math.abs(now - time) < COMMIT_WINDOW_MS);
  // Only accepted writes are in the list: a refused one makes no new record, so retrying doesn't
  // lengthen the wait.
  if (recent.length >= LIMITS.commitsPerSecond) {
    return refuse('restoreRateLimited', `at most ${LIMITS.commitsPerSecond} restore commits a second`);
  }
  // Must come before the sum below, so that only a state of valid form and size is measured
  // against the budget.
  const refusal = restoreStateRefusal(record, next);
  if (refusal) return refusal;
  // The record's own old state is left out of the sum, because the new one replaces it. A total of
  // exactly the budget passes.
  if (aggregateBytes + pluginViewStateBytes(next) > LIMITS.restoreAggregateBytes) {
    return refuse(
      'restoreQuotaExceeded',
      `restore state exceeds the ${LIMITS.restoreAggregateBytes} byte window budget`,
    );
  }
  const restore = freezeState(next as PluginViewState);
  // Carrying on only the recent times keeps the list within `commitsPerSecond` entries, however
  // long the record lives.
  const restoreCommits = Object.freeze([...recent, now]);
  return exhaustion('restore', at) ?? accepted(at + 1, { ...record, restore, restoreRevision: at + 1, restoreCommits });
}

/** Null when the record could hold this state. */
export function restoreStateRefusal(record: PluginViewRecord, state: unknown): PluginViewRefusal | null {
  // Null clears the state, so it passes even where the schema wouldn't allow it.
  if (state === null) return null;
  const { restoreSchema, restoreRevision: at } = record;
  const issue = pluginViewStateIssue(state);
  if (issue) return pluginViewRefusal('restoreInvalid', issue, at);
  // A function, so that the schema is matched only once the size has passed.
  const isDeclared = (): boolean => !restoreSchema || pluginValueMatches(state, restoreSchema);
  return (
    oversize('restore state', state, at) ??
    (isDeclared()
      ? null
      : pluginViewRefusal('restoreInvalid', 'restore state does not match the declared restoreSchema', at))
  );
}

/**
 * Refs are allowed in params, but not in restore state. Something other than an object gets its
 * own reason and isn't examined further.
 */
function paramsRefusal(params: unknown, at: number): PluginViewRefusal | null {
  const issue = isRecord(params) ? pluginViewStateIssue(params, { allowRefs: true }) : 'params are an object';
  return issue ? pluginViewRefusal('paramsInvalid', issue, at) : oversize('params', params, at);
}

/**
 * A state of exactly `payloadBytes` still passes.
 */
function oversize(what: string, state: unknown, at: number): PluginViewRefusal | null {
  if (pluginViewStateBytes(state) <= LIMITS.payloadBytes) return null;
  return pluginViewRefusal('payloadTooLarge', `${what} exceeds ${LIMITS.payloadBytes} bytes`, at);
}

/**
 * Above this number adding 1 can give the same number again, and two different writes could then
 * share a revision.
 */
function exhaustion(what: string, at: number): PluginViewRefusal | null {
  if (at < Number.MAX_SAFE_INTEGER) return null;
  return pluginViewRefusal('revisionExhausted', `the ${what} revision is exhausted`, at);
}

/**
 * Freezes the object it is given, so callers pass a new one. The freeze is shallow: params and
 * restore state have been through `freezeState` before.
 */
function accepted(revision: number, record: PluginViewRecord): PluginViewRecordResult {
  return Object.freeze({ ok: true, record: Object.freeze(record), revision });
}
