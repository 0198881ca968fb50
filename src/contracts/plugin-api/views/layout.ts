/** The plugin tabs of a saved session. A damaged entry costs itself alone, and a damaged layout fails no read. */
import { isPluginId } from '../contracts/identity.ts';
import { isRecord, isWholeNumber } from '../workers/argument-primitives/primitives.ts';
import { closed } from './closed.ts';
import {
  isPluginViewIdentityKey,
  isPluginViewInstallationTag,
  isPluginViewRecordId,
  isPluginViewTemplateId,
} from './ids.ts';
import {
  freezeState,
  PLUGIN_VIEW_STATE_LIMITS,
  pluginViewStateBytes,
  pluginViewStateIssue,
  type PluginViewParams,
  type PluginViewState,
} from './state.ts';

/** Both lie far above what a person opens; they bound the work on a damaged file. */
export const PLUGIN_VIEW_LAYOUT_LIMITS = Object.freeze({ entries: 256, group: 64 });

/** A view record as it is stored. */
export interface PluginViewSnapshot {
  readonly recordId: string;
  readonly templateId: string;
  readonly identityKey: string | null;
  readonly params: PluginViewParams;
  readonly paramsRevision: number;
  /** Null when nothing is stored. */
  readonly restore: PluginViewState;
  readonly restoreRevision: number;
  readonly restoreSchemaVersion: number | null;
}

/**
 * One tab of the layout: whose view it is, where it sits, and the stored record behind it.
 */
export interface PluginViewLayoutEntry {
  readonly pluginId: string;
  readonly installation: string;
  /** The index of the editor group that holds the tab. */
  readonly group: number;
  readonly active: boolean;
  readonly record: PluginViewSnapshot;
}

export interface PluginViewLayout {
  readonly entries: readonly PluginViewLayoutEntry[];
  /**
   * Counts the raw entries that weren't kept, whether damaged, repeated, over a plugin's restore
   * budget or past the entry limit.
   */
  readonly dropped: number;
}

/**
 * Serves both as the exact field set that a snapshot must have and as the list of fields that the
 * reader copies. A new snapshot field has to be added here, or stored records that carry it are
 * refused.
 */
const SNAPSHOT_FIELDS = [
  'recordId',
  'templateId',
  'identityKey',
  'params',
  'paramsRevision',
  'restore',
  'restoreRevision',
  'restoreSchemaVersion',
] as const;

/**
 * Returns the first fault as a sentence, or null. Each state is checked for its content before its
 * bytes are measured against the payload budget.
 */
export function pluginViewSnapshotIssue(snapshot: unknown): string | null {
  if (!closed(snapshot, SNAPSHOT_FIELDS)) return 'a stored view is exactly the eight snapshot fields';
  const { recordId, templateId, identityKey, params, restore, restoreSchemaVersion } = snapshot;
  const { payloadBytes } = PLUGIN_VIEW_STATE_LIMITS;
  if (!isPluginViewRecordId(recordId)) return 'the stored record id is not a durable view record id';
  if (identityKey !== null && !isPluginViewIdentityKey(identityKey)) {
    return 'the stored identity key is neither absent nor a view identity key';
  }
  if (!isPluginViewTemplateId(templateId)) return 'the stored template is not a declared view id';
  // Params must be an object, while the restore state below may be any valid state, including
  // null.
  if (!isRecord(params)) return 'stored params must be an object';
  const paramsIssue = pluginViewStateIssue(params);
  if (paramsIssue) return `stored params: ${paramsIssue}`;
  if (pluginViewStateBytes(params) > payloadBytes) return 'stored params exceed the payload budget';
  if (!isWholeNumber(snapshot['paramsRevision']) || !isWholeNumber(snapshot['restoreRevision'])) {
    return 'a stored revision is not a non-negative integer';
  }
  if (restoreSchemaVersion !== null && !isWholeNumber(restoreSchemaVersion, 1)) {
    return 'the stored restore schema version is neither absent nor a positive integer';
  }
  const restoreIssue = pluginViewStateIssue(restore);
  if (restoreIssue) return `stored restore state: ${restoreIssue}`;
  return pluginViewStateBytes(restore) > payloadBytes ? 'stored restore state exceeds the payload budget' : null;
}

/**
 * Groups run from 0 to 63, as the limit of 64 is a count and `group` an index.
 */
export function isLayoutEntry(entry: unknown): entry is PluginViewLayoutEntry {
  return (
    closed(entry, ['pluginId', 'installation', 'group', 'active', 'record']) &&
    isPluginId(entry['pluginId']) &&
    isPluginViewInstallationTag(entry['installation']) &&
    isWholeNumber(entry['group'], 0, PLUGIN_VIEW_LAYOUT_LIMITS.group - 1) &&
    typeof entry['active'] === 'boolean' &&
    pluginViewSnapshotIssue(entry['record']) === null
  );
}

/** Frozen copies of the valid entries. The first entry of a record wins, as do a plugin's earliest restore states. */
export function readPluginViewLayout(raw: unknown): PluginViewLayout {
  // An absent layout has lost nothing and counts 0; any other value that isn't a list counts as
  // one dropped entry.
  if (!Array.isArray(raw)) return freezeState({ entries: [], dropped: raw === undefined ? 0 : 1 });
  const taken = new Map<string, PluginViewLayoutEntry>();
  const restoreBytes = new Map<string, number>();
  for (const entry of raw.slice(0, PLUGIN_VIEW_LAYOUT_LIMITS.entries)) {
    // Only kept entries are in `taken`, so an entry refused for its restore size doesn't block a
    // later one with the same record id.
    if (!isLayoutEntry(entry) || taken.has(entry.record.recordId)) continue;
    const { pluginId, installation, group, active } = entry;
    // The sum runs per plugin id, across all installations of that plugin in the layout.
    const total = (restoreBytes.get(pluginId) ?? 0) + pluginViewStateBytes(entry.record.restore);
    // The refused total isn't stored, so a later, smaller state may still fit. With room for 100
    // bytes, states of 60, 50 and 30 keep the first and the third.
    if (total > PLUGIN_VIEW_STATE_LIMITS.restoreAggregateBytes) continue;
    restoreBytes.set(pluginId, total);
    // Builds a new record from the known fields, so the layout doesn't hold on to the raw entry
    // object.
    const fields = SNAPSHOT_FIELDS.map((field) => [field, entry.record[field]]);
    const record: PluginViewSnapshot = Object.fromEntries(fields);
    taken.set(record.recordId, { pluginId, installation, group, active, record });
  }
  // The map keeps insertion order, so entries stay in their saved order. The count uses the uncut
  // list: of 300 raw entries with 2 damaged among the first 256, 254 are kept and 46 dropped.
  return freezeState({ entries: [...taken.values()], dropped: raw.length - taken.size });
}
