/** The workbench's tabs as a plugin may know them: by one stable ref each, never by their ids. */
import { PLUGIN_REF_POLICY } from '#contracts/plugin-api/contracts/ref-policy.ts';
import { PluginRefRefusedError } from '#contracts/plugin-api/contracts/refs.ts';
import type { Tab } from '../../../workbench/tabs/contract.ts';
import { REF_CAPACITY_EXHAUSTED, type PluginRefRecord, type PluginRefRegistry } from '../ref-registry.ts';

export const PLUGIN_TAB_REF_LIMITS = Object.freeze({ titleBytes: 256, ownViews: 128, coreDocuments: 512 });

export interface TabFact extends Readonly<Pick<Tab, 'id' | 'kind' | 'title' | 'filePath' | 'ownerPluginId' | 'dirty'>> {
  readonly active: boolean;
}

export interface WorkbenchTabs {
  facts(): readonly TabFact[];
  activateWorkbenchTab(tabId: string): boolean;
  /** As when the person closes it: it may ask, and the tab may stay. */
  closeWorkbenchTab(tabId: string): Promise<unknown>;
  openWorkbenchFile(path: string): Promise<unknown>;
  /** No choice discards text. */
  confirmDirtyDocuments(count: number): Promise<'keep' | 'cancel'>;
}

export interface TabRefPayload {
  readonly tabId: string;
  readonly kind: 'view' | 'document';
}
export type TabRefRecord = PluginRefRecord<TabRefPayload>;

export function tabRefusal(code: string, sentence: string): PluginRefRefusedError {
  return new PluginRefRefusedError('TabRef', code, sentence);
}

/** Cut after the last whole character that fits. */
export function boundedTitle(title: string): string {
  return title.slice(0, new TextEncoder().encodeInto(title, new Uint8Array(PLUGIN_TAB_REF_LIMITS.titleBytes)).read);
}

function liveTabRefs(registry: PluginRefRegistry): Map<string, TabRefRecord> {
  const records = [...registry.records.values()].filter(({ kind }) => kind === 'TabRef') as TabRefRecord[];
  return new Map(records.map((record) => [record.payload.tabId, record]));
}

/** Closes the refs of the tabs that have gone. */
export function sweepTabRefs(registry: PluginRefRegistry, facts: readonly TabFact[]): void {
  const open = new Set(facts.map(({ id }) => id));
  for (const [tabId, { handle }] of liveTabRefs(registry)) if (!open.has(tabId)) registry.close('TabRef', handle);
}

/** `publish` answers the record of every entry by its tab's id: the one that the plugin has, or a new one. */
export function reserveTabRefs(registry: PluginRefRegistry, entries: readonly TabRefPayload[]) {
  const records = liveTabRefs(registry);
  const fresh = entries.filter(({ tabId }) => !records.has(tabId));
  if (fresh.length > PLUGIN_REF_POLICY.TabRef.capacity.factory)
    throw tabRefusal(REF_CAPACITY_EXHAUSTED, 'too many tabs in one answer');
  const reservation = registry.reserve('TabRef', fresh.length);
  return {
    publish(): ReadonlyMap<string, TabRefRecord> {
      const minted = reservation.publish((handle, revision, index) => ({
        dto: { handle, revision },
        payload: fresh[index]!,
      }));
      for (const record of minted) records.set(record.payload.tabId, record);
      return records;
    },
    cancel: (): void => reservation.cancel(),
  };
}

export function listTabRefs(registry: PluginRefRegistry, pluginId: string, facts: readonly TabFact[]) {
  const { ownViews } = PLUGIN_TAB_REF_LIMITS;
  sweepTabRefs(registry, facts);
  const views = facts.filter(({ ownerPluginId }) => ownerPluginId === pluginId);
  if (views.length > ownViews) {
    throw tabRefusal(REF_CAPACITY_EXHAUSTED, `more own views are open than one list may project: ${ownViews}`);
  }
  const records = reserveTabRefs(
    registry,
    views.map(({ id }) => ({ tabId: id, kind: 'view' })),
  ).publish();
  return views.map(({ id, title, active }) => ({
    ref: records.get(id)!.dto,
    kind: 'view',
    title: boundedTitle(title),
    active,
  }));
}

export function resolveOwnView(registry: PluginRefRegistry, ref: unknown, facts: readonly TabFact[]) {
  const record = registry.resolve<TabRefPayload>('TabRef', ref);
  if (record.payload.kind !== 'view') {
    throw tabRefusal(
      'invalid_tab_ref',
      'a document tab is reconciled with tabs.reconcileDocuments, not activated or closed on its own',
    );
  }
  sweepTabRefs(registry, facts);
  return { record, open: registry.has('TabRef', record.handle) };
}

/** False when the tab had gone, or the person keeps it. */
export async function closeTabRef(registry: PluginRefRegistry, tabs: WorkbenchTabs, ref: unknown): Promise<boolean> {
  const { record, open } = resolveOwnView(registry, ref, tabs.facts());
  if (!open) return false;
  await tabs.closeWorkbenchTab(record.payload.tabId);
  const facts = tabs.facts();
  sweepTabRefs(registry, facts);
  return !facts.some(({ id }) => id === record.payload.tabId);
}
