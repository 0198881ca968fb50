/** A view record on its way into a saved session and back. */
import { isWholeNumber, membersOf } from '../../workers/argument-primitives/primitives.ts';
import type { PluginDeclaredView } from '../declarations.ts';
import type { PluginViewSnapshot } from '../layout.ts';
import { freezeState, pluginViewStateIssue, type PluginViewState } from '../state.ts';
import { createPluginViewRecord, pluginViewRefusal, RESTORE_DISABLED, restoreStateRefusal } from './record.ts';
import type { PluginViewRecord, PluginViewRefusal, PluginViewRestoreDeclaration } from './record.ts';

export type PluginViewSnapshotResult = { readonly ok: true; readonly snapshot: PluginViewSnapshot } | PluginViewRefusal;

export interface RestoredPluginViewRecord {
  readonly ok: true;
  readonly record: PluginViewRecord;
  /**
   * True exactly when `dropReason` is set. Stored state that is passed over because restore is
   * disabled counts as no drop, so this stays false then.
   */
  readonly restoreDropped: boolean;
  readonly dropReason: string | null;
}

/** Only a tab that declares both a schema and its version has restore state. */
export function pluginViewRestoreDeclaration(view: PluginDeclaredView | undefined): PluginViewRestoreDeclaration {
  if (view?.surface !== 'tab' || !view.restoreSchema || view.restoreSchemaVersion === undefined)
    return RESTORE_DISABLED;
  return { restoreEnabled: true, restoreSchemaVersion: view.restoreSchemaVersion, restoreSchema: view.restoreSchema };
}

/** Refuses params that hold a ref: the view would reopen against something that is gone. */
export function pluginViewRecordSnapshot(record: PluginViewRecord): PluginViewSnapshotResult {
  const { recordId, templateId, identityKey, params, paramsRevision, restore, restoreRevision } = record;
  const issue = pluginViewStateIssue(params);
  if (issue) return pluginViewRefusal('paramsNotDurable', issue, paramsRevision);
  const state = { params, paramsRevision, restore, restoreRevision, restoreSchemaVersion: record.restoreSchemaVersion };
  return Object.freeze({ ok: true, snapshot: Object.freeze({ recordId, templateId, identityKey, ...state }) });
}

/** Under the declaration of the code that runs now. State that it would not take is dropped; params always stay. */
export function restorePluginViewRecord(
  snapshot: unknown,
  declaration: PluginViewRestoreDeclaration = RESTORE_DISABLED,
): RestoredPluginViewRecord | PluginViewRefusal {
  const stored = membersOf(snapshot);
  const { recordId, templateId, identityKey, params, restore = null, restoreSchemaVersion = null } = stored;
  // Identity and params come from the snapshot, the restore settings from the current declaration.
  // The members of the snapshot are unchecked at this point, and a refusal by
  // `createPluginViewRecord` is handed on as it is.
  const created = createPluginViewRecord({ recordId, templateId, identityKey, params, ...declaration });
  if (!created.ok) return created;
  // A revision that fails the whole number check is read as 0, so a damaged counter does not cost
  // the user the record.
  const revisionOf = (field: string): number => (isWholeNumber(stored[field]) ? stored[field] : 0);
  const bare = { ...created.record, paramsRevision: revisionOf('paramsRevision') };
  const answer = (record: PluginViewRecord, dropReason: string | null = null): RestoredPluginViewRecord =>
    Object.freeze({ ok: true, record: Object.freeze(record), restoreDropped: dropReason !== null, dropReason });

  if (!bare.restoreEnabled) return answer(bare);
  // Versions are compared before the state is looked at, since state of another schema can't be
  // judged by this one. State written under version 1 and read under version 2 is dropped with a
  // reason that names 1; a snapshot without a version is named as null.
  if (restoreSchemaVersion !== bare.restoreSchemaVersion) {
    return answer(bare, `restore state was written for schema version ${JSON.stringify(restoreSchemaVersion)}`);
  }
  if (restore === null) return answer(bare);
  // This has to come before `freezeState`, which throws a TypeError on anything but data where
  // this function should answer with a reason.
  const refusal = restoreStateRefusal(bare, restore);
  if (refusal) return answer(bare, refusal.reason);
  const state = freezeState(restore as PluginViewState);
  // Only here is the stored restore revision taken over. On the other paths the record keeps the
  // restore members that `createPluginViewRecord` gave it.
  return answer({ ...bare, restore: state, restoreRevision: revisionOf('restoreRevision') });
}
