/*
 * Ties the view ids of one plugin generation to the records that hold each view's params and
 * restore state. `mint` makes a new record and passes it to `bind`, which draws a view id from the
 * session; a record from an earlier generation goes to `bind` directly. Changes produce a new
 * record that takes the old one's place under the same view id, so a record obtained earlier may
 * be out of date.
 */
import { mintPluginViewRecordId } from '#contracts/plugin-api/views/ids.ts';
import {
  applyPluginViewParams,
  applyPluginViewRestore,
  createPluginViewRecord,
  RESTORE_DISABLED,
  type PluginViewRecord,
  type PluginViewRecordResult,
} from '#contracts/plugin-api/views/records/record.ts';
import { createPluginViewSession, pluginViewMountPayload } from '#contracts/plugin-api/views/records/session.ts';
import {
  pluginViewRecordSnapshot,
  type PluginViewSnapshotResult,
} from '#contracts/plugin-api/views/records/snapshot.ts';
import { pluginViewStateBytes, type PluginViewParams } from '#contracts/plugin-api/views/state.ts';
import type { PluginViewMountInstance } from '#contracts/plugin-api/workers/argument-primitives/views.ts';
import { accepted } from '../refusals.ts';

/** The ids by which one generation of a plugin knows its views, and the records behind them. */
export class ViewNames {
  readonly #session = createPluginViewSession();
  readonly #records = new Map<string, PluginViewRecord>();

  /** Names a new view. Throws the refusal of its record. */
  mint(
    templateId: string,
    params: PluginViewParams = {},
    declaration = RESTORE_DISABLED,
    identityKey: string | null = null,
  ): string {
    const init = { recordId: mintPluginViewRecordId(), templateId, params, identityKey, ...declaration };
    // `accepted` throws before `bind` runs, so a refused record leaves no view id behind.
    return this.bind(accepted(createPluginViewRecord(init)).record);
  }

  /** Names a view that was open in an earlier generation. */
  bind(record: PluginViewRecord): string {
    const viewId = this.#session.mint(record.recordId);
    this.#records.set(viewId, record);
    return viewId;
  }

  isBound(recordId: string): boolean {
    return this.#session.viewIdFor(recordId) !== null;
  }

  /**
   * Throws for an unknown id, and so do the methods that start from it; `mountPayload` answers
   * undefined instead.
   */
  identity(viewId: string): PluginViewRecord {
    const record = this.#records.get(viewId);
    if (!record) throw new Error('invalid_view_id: the plugin has no such view');
    return record;
  }

  /** What the view is told of itself when it is mounted. */
  mountPayload(viewId: string): PluginViewMountInstance | undefined {
    const record = this.#records.get(viewId);
    return record && pluginViewMountPayload(record, viewId);
  }

  updateParams(viewId: string, expectedRevision: number, params: unknown): PluginViewRecordResult {
    return this.#keep(viewId, applyPluginViewParams(this.identity(viewId), params, expectedRevision));
  }

  /** A plugin's views share one budget, as they do in the saved layout. */
  commitRestore(viewId: string, expectedRevision: number, state: unknown, now: number): PluginViewRecordResult {
    const record = this.identity(viewId);
    // The view's own old state is left out, since the new one replaces it. With stored states of
    // 100, 250 and, for this view, 80 bytes, `aggregateBytes` is 350.
    const others = [...this.#records.values()].filter((other) => other !== record);
    const aggregateBytes = others.reduce((sum, { restore }) => sum + pluginViewStateBytes(restore), 0);
    return this.#keep(viewId, applyPluginViewRestore(record, state, expectedRevision, { now, aggregateBytes }));
  }

  snapshot(viewId: string): PluginViewSnapshotResult {
    return pluginViewRecordSnapshot(this.identity(viewId));
  }

  release(viewId: string): void {
    // Session and records are cleared together, or `isBound` would disagree with what `identity`
    // finds.
    this.#session.release(viewId);
    this.#records.delete(viewId);
  }

  clear(): void {
    this.#session.clear();
    this.#records.clear();
  }

  #keep(viewId: string, result: PluginViewRecordResult): PluginViewRecordResult {
    // A refused change leaves the stored record as it was, and the caller gets the refusal back as
    // a result, not as an exception.
    if (result.ok) this.#records.set(viewId, result.record);
    return result;
  }
}
