/** Which of a plugin's data is kept, exported or thrown away at its removal, and whether there is room to keep it. */
import { lstatSync, readdirSync, statfsSync } from 'node:fs';
import path from 'node:path';
import { freezeTree } from '#contracts/plugin-api/contracts/freeze-tree.ts';
import { isWholeNumber } from '#contracts/plugin-api/workers/argument-primitives/primitives.ts';
import type { PluginRetentionChoice } from '#contracts/shared/channels/plugins/plugins.ts';
import { look } from './images.ts';
import { MEASURE_ENTRIES, PLUGIN_UNINSTALL_RETENTION_LIMITS } from './limits.ts';

/**
 * The plan walks the classes in this order, which therefore sets the order within its lists and
 * which class is refused first.
 */
export const PLUGIN_UNINSTALL_RETENTION_CLASSES = Object.freeze([
  'private-data',
  'secrets',
  'buffer-recovery',
] as const);
export const PLUGIN_UNINSTALL_RETENTION_CHOICES = Object.freeze(['retain', 'export', 'discard'] as const);
export type RetentionClass = (typeof PLUGIN_UNINSTALL_RETENTION_CLASSES)[number];

/** A figure that is null could not be taken. */
export interface PersistedPluginState {
  /**
   * Null and a missing figure differ here. With `bytes: null` the class is present and can't be
   * retained, because its size is unknown; with `bytes` left out it is present and counts as 0
   * bytes.
   */
  readonly 'private-data'?: { readonly bytes?: number | null } | null;
  readonly secrets?: { readonly count?: number | null } | null;
  readonly 'buffer-recovery'?: { readonly records?: number; readonly dirtyLive?: number } | null;
}

export interface RetentionPlanInput {
  readonly persisted?: PersistedPluginState;
  readonly quota?: { readonly availableBytes: number | null };
  /** A person has answered. Otherwise `policy` must be "full-retain". */
  readonly attended?: boolean;
  readonly policy?: string;
  readonly choice?: Readonly<Partial<Record<RetentionClass, string>>> | null;
  readonly exportable?: readonly RetentionClass[];
}

/**
 * Each class that is present stands in exactly one of the three lists. `retainedBytes` covers
 * private data alone; retained secrets and texts add nothing to it.
 */
export interface RetentionPlan extends Readonly<Record<PluginRetentionChoice, readonly RetentionClass[]>> {
  readonly ok: true;
  readonly retainedBytes: number;
}

export interface RetentionRefusal {
  readonly ok: false;
  readonly code: string;
  readonly [detail: string]: unknown;
}

/**
 * Stops at the first problem, so the caller gets either a complete plan or one refusal, never a
 * partial plan. Both are frozen.
 */
export function planPluginUninstallRetention(input: RetentionPlanInput = {}): RetentionPlan | RetentionRefusal {
  const { persisted = {}, quota, attended, policy, choice, exportable = [] } = input;
  const refuse = (code: string, details: object): RetentionRefusal => freezeTree({ ok: false, code, ...details });
  const classes = PLUGIN_UNINSTALL_RETENTION_CLASSES.filter((name) => isPresent(name, persisted));
  if (attended !== true) {
    const dirtyLive = persisted['buffer-recovery']?.dirtyLive ?? 0;
    if (policy !== 'full-retain') return refuse('uninstall_unattended_retention_required', { classes });
    // Without a person, even an empty `choice` object is refused; only null or undefined passes.
    if (choice != null) return refuse('uninstall_unattended_choice_forbidden', { classes });
    if (dirtyLive > 0) return refuse('uninstall_dirty_buffer', { dirtyLive });
  }
  const lists: Record<PluginRetentionChoice, RetentionClass[]> = { retain: [], export: [], discard: [] };
  let retainedBytes = 0;
  for (const name of classes) {
    // Looking the answer up in the fixed list turns an unknown word such as 'keep' into undefined,
    // which is then refused like a missing answer.
    const answer =
      attended === true ? PLUGIN_UNINSTALL_RETENTION_CHOICES.find((one) => one === choice?.[name]) : 'retain';
    if (!answer) return refuse('uninstall_choice_incomplete', { missing: name });
    if (answer === 'export' && !exportable.includes(name))
      return refuse('uninstall_export_unavailable', { class: name });
    if (answer === 'retain' && name === 'private-data') {
      const { bytes: measured = 0 } = persisted[name] ?? {};
      // A quota that was not given becomes null as well, so private data is never retained without
      // a known amount of room.
      const [bytes, availableBytes] = [determined(measured), determined(quota?.availableBytes)];
      if (bytes === null || availableBytes === null) {
        return refuse('uninstall_retention_quota_unknown', { bytes, availableBytes });
      }
      // An exact fit is allowed: 10 bytes with 10 available pass, 11 are refused.
      if (bytes > availableBytes) return refuse('uninstall_retention_quota_exceeded', { bytes, availableBytes });
      retainedBytes = bytes;
    }
    lists[answer].push(name);
  }
  return freezeTree({ ok: true, ...lists, retainedBytes });
}

/** The size of the regular files below a directory: 0 when it is missing, null when it holds anything else. */
export function measurePluginDirectory(directory: string): number | null {
  try {
    const root = look(directory);
    if (!root) return 0;
    if (!root.isDirectory()) return null;
    // A list of directories still to read takes the place of recursion, so deep nesting can't
    // exhaust the call stack.
    const waiting = [directory];
    let [bytes, visited] = [0, 0];
    for (let parent = waiting.pop(); parent !== undefined; parent = waiting.pop()) {
      for (const name of readdirSync(parent)) {
        // The count runs across the whole tree. Going over it gives null, since a partial sum
        // would understate the size.
        if (++visited > MEASURE_ENTRIES) return null;
        // Links are not followed: one would fall through to the last branch and make the whole
        // result null, as would a socket or a device.
        const found = lstatSync(path.join(parent, name));
        if (found.isDirectory()) waiting.push(path.join(parent, name));
        else if (found.isFile()) bytes += found.size;
        else return null;
      }
    }
    return bytes;
  } catch {
    // Also reached when an entry disappears between the listing and the look at it.
    return null;
  }
}

/** How many more bytes may be kept; null when that can't be told. */
export function pluginRetentionRoom(tombstoneRoot: string): number | null {
  const used = measurePluginDirectory(tombstoneRoot);
  if (used === null) return null;
  try {
    // Before the first removal the root may not exist, and a missing path has no file system to
    // ask about, so its parent is asked.
    const { bavail, bsize } = statfsSync(look(tombstoneRoot) ? tombstoneRoot : path.dirname(tombstoneRoot));
    // The smaller of quota and disk wins: with 1.5 GiB used and 10 GiB free on disk, 0.5 GiB
    // remains of the 2 GiB. A root already above the quota gives 0, not a negative number.
    return Math.max(0, Math.min(PLUGIN_UNINSTALL_RETENTION_LIMITS.quotaBytes - used, bavail * bsize));
  } catch {
    return null;
  }
}

/** What could not be counted may be there. */
function isPresent(name: RetentionClass, persisted: PersistedPluginState): boolean {
  if (!persisted[name]) return false;
  // The fallback of 1 makes an unknown size count as present, so that the class still has to be
  // decided on; a measured 0 drops it.
  if (name === 'private-data') return (persisted[name].bytes ?? 1) > 0;
  if (name === 'secrets') return (persisted[name].count ?? 1) > 0;
  // Here a missing figure means none, unlike the two classes above. Unsaved live texts are enough
  // even without a stored record.
  const { records = 0, dirtyLive = 0 } = persisted[name];
  return records > 0 || dirtyLive > 0;
}

function determined(figure: unknown): number | null {
  return isWholeNumber(figure) ? (figure as number) : null;
}
