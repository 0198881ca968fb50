import type { PluginViewLayoutEntry } from '#contracts/plugin-api/views/layout.ts';
import type { PluginViewClaim } from '../../activation/runtimes/view-recovery.ts';
import type { PersistableView } from '../tabs/contract.ts';

/** An editor group, as far as the layout looks at it. */
export interface LayoutGroup {
  readonly tabIds: readonly string[];
  readonly activeTabId: string | undefined;
}

/** The tabs of the layout that are not open, by plugin. */
export class PluginViewRestoreQueue {
  readonly #held = new Map<string, readonly PluginViewLayoutEntry[]>();

  hold(entry: PluginViewLayoutEntry): void {
    const entries = this.#held.get(entry.pluginId) ?? [];
    if (entries.some(({ record }) => record.recordId === entry.record.recordId)) return;
    this.#held.set(entry.pluginId, [...entries, entry]);
  }

  clear(): void {
    this.#held.clear();
  }

  take(pluginId: string): readonly PluginViewLayoutEntry[] {
    const entries = this.#held.get(pluginId) ?? [];
    this.#held.delete(pluginId);
    return entries;
  }

  drop(pluginId: string, recordId: string): void {
    const rest = this.#held.get(pluginId)?.filter(({ record }) => record.recordId !== recordId) ?? [];
    if (rest.length > 0) this.#held.set(pluginId, rest);
    else this.#held.delete(pluginId);
  }

  all(): readonly PluginViewLayoutEntry[] {
    return [...this.#held.values()].flat();
  }

  /** Every template once: one that is obsolete must not hide a later one. */
  waiting(): readonly PluginViewClaim[] {
    return [...this.#held].flatMap(([pluginId, entries]) =>
      [...new Set(entries.map(({ record }) => record.templateId))].map((templateId) => ({ pluginId, templateId })),
    );
  }
}

/** A tab that is in no group has none. */
export function layoutEntriesOf(
  pluginId: string,
  installation: string,
  views: readonly PersistableView[],
  groups: readonly LayoutGroup[],
): PluginViewLayoutEntry[] {
  return views.flatMap(({ tabId, record }) => {
    const group = groups.findIndex(({ tabIds }) => tabIds.includes(tabId));
    return group < 0 ? [] : [{ pluginId, installation, group, active: groups[group]!.activeTabId === tabId, record }];
  });
}

export function capturePluginViewRestores(
  queue: PluginViewRestoreQueue,
  ...tabs: Parameters<typeof layoutEntriesOf>
): void {
  for (const entry of layoutEntriesOf(...tabs)) queue.hold(entry);
}
