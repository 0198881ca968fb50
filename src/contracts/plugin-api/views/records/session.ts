/** What one generation of a plugin may know of view records: runtime ids, and never the records' own. */
import type { PluginViewMountInstance } from '../../workers/argument-primitives/views.ts';
import { isPluginViewRecordId, isPluginViewRuntimeId, mintPluginViewRuntimeId } from '../ids.ts';
import { pluginViewRecordIdDisclosure } from '../state.ts';
import type { PluginViewRecord } from './record.ts';

/**
 * The two maps mirror each other: `mint` writes both, and `release` and `clear` empty both. A
 * change to one alone would let a lookup find a binding that the other direction has lost.
 */
export function createPluginViewSession() {
  const viewIds = new Map<string, string>();
  const recordIds = new Map<string, string>();
  return Object.freeze({
    get size(): number {
      return viewIds.size;
    },
    mint(recordId: string): string {
      if (!isPluginViewRecordId(recordId)) throw new TypeError('a session binds a durable view record id');
      // A second binding would overwrite the first in `viewIds` but leave its old view id in
      // `recordIds`. Release the first one before minting again.
      if (viewIds.has(recordId)) throw new TypeError('that record is already bound in this session');
      const viewId = mintPluginViewRuntimeId();
      viewIds.set(recordId, viewId);
      recordIds.set(viewId, recordId);
      return viewId;
    },
    viewIdFor: (recordId: string): string | null => viewIds.get(recordId) ?? null,
    /** For the window alone. */
    hostRecordIdFor: (viewId: string): string | null => recordIds.get(viewId) ?? null,
    release(viewId: string): boolean {
      // The record id has to be looked up before the next line deletes it. For a view id that
      // isn't bound, the result is false.
      viewIds.delete(recordIds.get(viewId) ?? '');
      return recordIds.delete(viewId);
    },
    clear(): void {
      viewIds.clear();
      recordIds.clear();
    },
  });
}

export function pluginViewMountPayload(record: PluginViewRecord, viewId: string): PluginViewMountInstance {
  if (!isPluginViewRuntimeId(viewId)) throw new TypeError('a mount payload needs this session’s runtime view id');
  // Fields are picked one by one, so `recordId`, `identityKey` and the commit times stay out.
  const { params, paramsRevision, restoreEnabled, restoreRevision: revision, restore: state } = record;
  const restore = restoreEnabled ? ({ enabled: true, revision, state } as const) : ({ enabled: false } as const);
  const payload = Object.freeze({ viewId, params, paramsRevision, restore: Object.freeze(restore) });
  // Picking fields can't catch a record id that the plugin's own params or state contain, so the
  // finished payload is searched.
  const path = pluginViewRecordIdDisclosure(payload);
  if (path !== null) throw new TypeError(`a mount payload must not carry a view record id (at ${path})`);
  return payload;
}
