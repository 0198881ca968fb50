import { pluginDocumentBufferKey } from '#contracts/plugin-api/views/documents/address.ts';
import { restorePluginDocumentBuffer } from '#contracts/plugin-api/views/documents/outcomes.ts';
import type { PluginDocumentRecoveryRecord } from '#contracts/plugin-api/views/documents/recovery.ts';
import { readPluginViewLayout, type PluginViewLayoutEntry } from '#contracts/plugin-api/views/layout.ts';
import type { PluginTextsAfterRemoval } from '#contracts/shared/workspace/session.ts';
import type { CaptureJoin } from '../../../application/tabs/tab-close.ts';
import { PluginViewRecovery, type PluginViewRecoveryPorts } from '../../activation/runtimes/view-recovery.ts';
import type { RetainedDocumentSummary } from '../../administration/contract.ts';
import type { PluginHostPorts } from '../../feature.ts';
import { PluginDocumentBufferStore } from '../documents/buffer-store.ts';
import type { ViewHost } from '../host/contract.ts';
import type { HeldPluginTabs } from '../tabs/contract.ts';
import { capturePluginViewRestores, layoutEntriesOf, PluginViewRestoreQueue } from './restore-queue.ts';
import type { LayoutGroup } from './restore-queue.ts';

export interface PluginWindowLayoutPorts extends Pick<PluginViewRecoveryPorts, 'internals'> {
  /** Of the workers that start, run or end. */
  viewHosts(): readonly ViewHost[];
  isActive(pluginId: string): boolean;
  groups(): readonly LayoutGroup[];
  /** Of the project that the session is saved with now. */
  projectSessionId(): string;
  textsAfterRemoval(installations: string[]): Promise<PluginTextsAfterRemoval>;
  layoutChanged(): void;
}

/** The plugin tabs and texts of a window, across the generations of its plugins. */
export class PluginWindowLayout {
  readonly documentBuffers = new PluginDocumentBufferStore();
  readonly #ports: PluginWindowLayoutPorts;
  readonly #queue = new PluginViewRestoreQueue();
  readonly #recovery: PluginViewRecovery;
  /** By operation: the installations that it removes. */
  readonly #removals = new Map<string, { readonly pluginId: string; readonly installation: string }[]>();
  /** The project of the held tabs. After a change of project, plugins may start before its layout is read. */
  #heldFor: string | undefined;

  constructor(ports: PluginWindowLayoutPorts) {
    this.#ports = ports;
    this.#recovery = new PluginViewRecovery({
      ...ports,
      viewRestores: this.#queue,
      documentBuffers: this.documentBuffers,
      viewsOf: (pluginId) => (ports.isActive(pluginId) ? this.#hostOf(pluginId)?.facets.tabs : undefined),
      fits: (record, slot) => restorePluginDocumentBuffer(record, slot, record, { acrossRestart: true }).ok,
      viewLayoutChanged: ports.layoutChanged,
    });
  }

  heldTabsOf(pluginId: string, installation: string | undefined, projectSessionId: string): HeldPluginTabs {
    const queue = this.#queue;
    const isHere = (): boolean => this.#heldFor === projectSessionId;
    return {
      all: () => queue.all().filter((it) => isHere() && it.pluginId === pluginId && it.installation === installation),
      take: () => (isHere() ? queue.take(pluginId) : []),
      hold: (entry) => queue.hold(entry),
      drop: (recordId) => queue.drop(pluginId, recordId),
      capture: (views) => {
        if (installation === undefined || views.length === 0) return;
        if (!isHere()) queue.clear();
        this.#heldFor = projectSessionId;
        capturePluginViewRestores(queue, pluginId, installation, views, this.#ports.groups());
      },
    };
  }

  heldViews(): readonly PluginViewLayoutEntry[] {
    return this.#heldFor === this.#ports.projectSessionId() ? this.#queue.all() : [];
  }

  /** Those of the open tabs, or of one. */
  persistableViews(onlyTabId?: string): readonly PluginViewLayoutEntry[] {
    const groups = this.#ports.groups();
    return this.#ports.viewHosts().flatMap(({ ports: { pluginId, installationTag }, facets: { tabs } }) => {
      const views = tabs?.persistableViews().filter(({ tabId }) => tabId === (onlyTabId ?? tabId)) ?? [];
      return installationTag === undefined ? [] : layoutEntriesOf(pluginId, installationTag, views, groups);
    });
  }

  /** Opens one tab beside those of the layout, or holds it until its plugin runs. */
  restoreView(entry: PluginViewLayoutEntry): void {
    if (this.#ports.isActive(entry.pluginId)) this.#hostOf(entry.pluginId)?.facets.tabs?.restoreViews([entry]);
    else this.#queue.hold(entry);
  }

  /** For a plugin that has just started: in the middle of that, it may have looked for its tabs before they were held. */
  openHeld(pluginId: string): void {
    if (this.heldViews().length === 0 || !this.#ports.isActive(pluginId)) return;
    for (const entry of this.#queue.take(pluginId)) this.restoreView(entry);
    this.retainStrayTexts();
  }

  restoreViews(layout: readonly unknown[]): ReturnType<PluginViewRecovery['restoreViews']> {
    this.#heldFor = this.#ports.projectSessionId();
    const restored = this.#recovery.restoreViews(readPluginViewLayout(layout).entries);
    this.retainStrayTexts();
    return restored;
  }

  /** The unsaved texts of held tabs whose plugins don't run. */
  waitingTexts(): readonly { readonly tab: PluginViewLayoutEntry; readonly record: PluginDocumentRecoveryRecord }[] {
    const removed = [...this.#removals.values()].flat();
    const isWaiting = ({ pluginId }: PluginViewLayoutEntry): boolean =>
      !this.#ports.isActive(pluginId) && !removed.some((removal) => removal.pluginId === pluginId);
    const texts = this.documentBuffers.persistable(this.#ports.projectSessionId()).filter(({ dirty }) => dirty);
    return this.heldViews()
      .filter(isWaiting)
      .flatMap((tab) =>
        texts.flatMap((record) => (record.viewRecordId === tab.record.recordId ? { tab, record } : [])),
      );
  }

  /** These tabs will never open again. */
  giveUpHeld(tabs: readonly PluginViewLayoutEntry[]): void {
    for (const { pluginId, record } of tabs) this.#queue.drop(pluginId, record.recordId);
    this.retainStrayTexts();
    this.#ports.layoutChanged();
  }

  /** A text that no open or held tab names has no way back into a plugin: the person gets it. */
  retainStrayTexts(): void {
    const held = new Set(this.heldViews().map(({ record }) => record.recordId));
    const hosts = this.#ports.viewHosts();
    const isStray = ({ viewRecordId }: PluginDocumentRecoveryRecord): boolean =>
      !held.has(viewRecordId) && !hosts.some(({ names }) => names.isBound(viewRecordId));
    const strays = this.documentBuffers.persistable(this.#ports.projectSessionId()).filter(isStray);
    for (const record of strays) {
      const hasTwin = this.documentBuffers.retainedRecord(pluginDocumentBufferKey(record)) !== undefined;
      // One key holds one retained text, and the one that is there must not give way.
      if (!hasTwin) this.documentBuffers.quarantine(record, record.dirty && record.text !== '');
    }
    if (strays.length > 0) this.#ports.layoutChanged();
  }

  /** Settles when the running plugins have opened the tabs that they were given. */
  settled(): Promise<unknown> {
    return Promise.all(this.#ports.viewHosts().flatMap(({ facets }) => facets.tabs?.settled ?? []));
  }

  /** False keeps the tab open. */
  async prepareDocumentClose(tabId: string, capture: CaptureJoin): Promise<boolean> {
    const owner = this.#ports.viewHosts().find(({ facets }) => facets.tabs?.ownsTab(tabId));
    return owner?.facets.tabs?.prepareCloseOwnDocuments(tabId, capture) ?? true;
  }

  readonly documentRecovery: NonNullable<PluginHostPorts['documentRecovery']> = {
    retainedDocumentSummaries: () =>
      this.documentBuffers.retained(this.#ports.projectSessionId()).map((record) => summaryOf(record)),
    waitingDocumentSummaries: () =>
      this.waitingTexts().map(({ tab, record }) => ({ ...summaryOf(record), pluginId: tab.pluginId })),
    exportWaitingDocument: async (key) => {
      const waiting = this.waitingTexts().find(({ record }) => pluginDocumentBufferKey(record) === key);
      return waiting !== undefined && (await this.#recovery.exportText(waiting.record));
    },
    exportRetainedDocument: (key) => this.#recovery.exportRetainedDocument(key),
    discardRetainedDocument: (key) => this.#recovery.discardRetainedDocument(key),
    prepareDocumentReplacement: async (pluginId, replacement, opId) => {
      if (replacement.removed && opId !== undefined) this.#noteRemoval(opId, pluginId);
      // The person has told the host what a removal does with the stored texts, and the drain stores them all.
      if (replacement.removed) return true;
      return this.#recovery.prepareDocumentReplacement(pluginId, replacement, opId);
    },
    finishDocumentReplacement: async (opId, committed) => {
      const removals = this.#removals.get(opId);
      this.#removals.delete(opId);
      this.#recovery.finishDocumentReplacement(opId, committed);
      if (!committed) return;
      for (const { pluginId, installation } of removals ?? []) {
        this.#queue.take(pluginId);
        this.documentBuffers.forgetInstallation(installation);
      }
      if (removals) await this.#followRemoval();
      if (this.#heldFor === this.#ports.projectSessionId()) this.retainStrayTexts();
    },
  };

  /** The host has settled the stored texts as the person chose, also those that no tab here names. */
  async #followRemoval(): Promise<void> {
    const { documentBuffers } = this;
    const project = this.#ports.projectSessionId();
    try {
      const { removed, retained } = await this.#ports.textsAfterRemoval(documentBuffers.installations());
      for (const installation of removed) documentBuffers.forgetInstallation(installation);
      if (project === this.#ports.projectSessionId()) documentBuffers.adoptRetained(retained);
    } catch (error) {
      console.error('[plugins] the kept texts of a removed plugin could not be read:', error);
    }
  }

  #noteRemoval(opId: string, pluginId: string): void {
    const held = this.#queue.all().flatMap((entry) => (entry.pluginId === pluginId ? entry.installation : []));
    const installations = new Set([...held, this.#hostOf(pluginId)?.ports.installationTag ?? []].flat());
    const removed = [...installations].map((installation) => ({ pluginId, installation }));
    this.#removals.set(opId, [...(this.#removals.get(opId) ?? []), ...removed]);
  }

  #hostOf(pluginId: string): ViewHost | undefined {
    return this.#ports.viewHosts().find(({ ports }) => ports.pluginId === pluginId);
  }
}

function summaryOf(record: PluginDocumentRecoveryRecord): RetainedDocumentSummary {
  const { slotId, bytes, installationId } = record;
  return { key: pluginDocumentBufferKey(record), slotId, bytes, installationId };
}
