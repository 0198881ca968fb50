import type { PluginDocumentAddress } from '#contracts/plugin-api/views/documents/address.ts';
import { pluginDocumentAddressOf } from '#contracts/plugin-api/views/documents/address.ts';
import type { PluginDocumentRecoveryRecord } from '#contracts/plugin-api/views/documents/recovery.ts';
import type { PluginDocumentSlot } from '#contracts/plugin-api/views/documents/slots.ts';
import type { PluginViewLayoutEntry } from '#contracts/plugin-api/views/layout.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { PluginHostInternals } from '../../internals.ts';

/** The package that is to take a running one's place. */
export interface PluginPackageReplacement {
  readonly removed: boolean;
  /** Template id → its document slots. */
  readonly templates: Readonly<Record<string, readonly PluginDocumentSlot[]>>;
}

export interface PluginRestoringViews {
  restoreViews(entries: readonly PluginViewLayoutEntry[]): number;
  prepareDocumentReplacement(replacement: PluginPackageReplacement, opId: string | undefined): Promise<boolean>;
  replacementIncompatibleRecords(opId: string): readonly string[];
}

export interface PluginViewClaim {
  readonly pluginId: string;
  readonly templateId: string;
}

type StoredText = Pick<PluginDocumentRecoveryRecord, 'slotId' | 'text' | 'projectSessionId'>;

export interface PluginViewRecoveryPorts {
  readonly internals: Pick<PluginHostInternals, 'api' | 'choose'>;
  /** The tabs of the layout that wait for their plugins. */
  readonly viewRestores: {
    hold(entry: PluginViewLayoutEntry): unknown;
    drop(pluginId: string, recordId: string): unknown;
    clear(): void;
    all(): readonly PluginViewLayoutEntry[];
    waiting(): readonly PluginViewClaim[];
  };
  readonly documentBuffers: {
    retainedRecord(key: string): StoredText | null | undefined;
    forgetRetained(key: string): boolean;
    pendingRecovery(installation: string): readonly PluginDocumentRecoveryRecord[];
    quarantine(address: PluginDocumentAddress, retain: boolean, opId: string | undefined): unknown;
    finishReplacement(opId: string, committed: boolean): unknown;
  };
  /** The view host of a plugin whose worker has activated. */
  viewsOf(pluginId: string): PluginRestoringViews | undefined;
  /** Whether the text can be brought back into the slot across a restart. */
  fits(record: PluginDocumentRecoveryRecord, slot: PluginDocumentSlot): boolean;
  projectSessionId(): string;
  /** The session must store its layout again. */
  viewLayoutChanged(): void;
}

/** Plugins' tabs and unsaved texts while no worker has them: at a restore, and while a package is replaced. */
export class PluginViewRecovery {
  readonly #ports: PluginViewRecoveryPorts;
  /** By operation: the tabs that its package can't open. */
  readonly #incompatibleReplacementViews = new Map<string, { pluginId: string; recordId: string }[]>();

  constructor(ports: PluginViewRecoveryPorts) {
    this.#ports = ports;
  }

  /** Opens the tabs of running plugins and holds the others, in the place of whatever an earlier layout left. */
  restoreViews(entries: readonly PluginViewLayoutEntry[]): { opened: number; waiting: readonly PluginViewClaim[] } {
    const { viewRestores } = this.#ports;
    viewRestores.clear();
    let opened = 0;
    for (const entry of entries) {
      const views = this.#ports.viewsOf(entry.pluginId);
      if (views) opened += views.restoreViews([entry]);
      else viewRestores.hold(entry);
    }
    return { opened, waiting: viewRestores.waiting() };
  }

  async exportRetainedDocument(key: string): Promise<boolean> {
    const record = this.#retainedHere(key);
    return record !== undefined && (await this.exportText(record));
  }

  discardRetainedDocument(key: string): boolean {
    if (!this.#retainedHere(key) || !this.#ports.documentBuffers.forgetRetained(key)) return false;
    this.#ports.viewLayoutChanged();
    return true;
  }

  /** Asks about every text that the new package could not open. False stops the replacement. */
  async prepareDocumentReplacement(
    pluginId: string,
    replacement: PluginPackageReplacement,
    opId?: string,
  ): Promise<boolean> {
    const ports = this.#ports;
    const views = ports.viewsOf(pluginId);
    if (views && !(await views.prepareDocumentReplacement(replacement, opId))) return false;
    const noteIncompatible = (recordId: string): void => {
      if (opId === undefined) return;
      const noted = this.#incompatibleReplacementViews.get(opId) ?? [];
      this.#incompatibleReplacementViews.set(opId, [...noted, { pluginId, recordId }]);
    };
    if (opId !== undefined) views?.replacementIncompatibleRecords(opId).forEach(noteIncompatible);
    for (const { installation, record: tab } of ports.viewRestores.all().filter((it) => it.pluginId === pluginId)) {
      const isDeclared = !replacement.removed && Object.hasOwn(replacement.templates, tab.templateId);
      const slots = isDeclared ? replacement.templates[tab.templateId] : undefined;
      const buffers = ports.documentBuffers.pendingRecovery(installation);
      for (const buffer of buffers.filter(({ viewRecordId }) => viewRecordId === tab.recordId)) {
        const slot = slots?.find(({ id }) => id === buffer.slotId);
        if (slot && ports.fits(buffer, slot)) continue;
        const answer = await this.#askAboutText();
        if (answer === 'cancel' || (answer === 'export' && !(await this.exportText(buffer)))) return false;
        ports.documentBuffers.quarantine(pluginDocumentAddressOf(buffer), answer === 'retain', opId);
        noteIncompatible(tab.recordId);
      }
    }
    return true;
  }

  /** One that was not committed puts every text back as it was. */
  finishDocumentReplacement(opId: string, committed: boolean): void {
    const ports = this.#ports;
    ports.documentBuffers.finishReplacement(opId, committed);
    const incompatible = this.#incompatibleReplacementViews.get(opId) ?? [];
    this.#incompatibleReplacementViews.delete(opId);
    if (!committed || incompatible.length === 0) return;
    for (const { pluginId, recordId } of incompatible) ports.viewRestores.drop(pluginId, recordId);
    ports.viewLayoutChanged();
  }

  #retainedHere(key: string): StoredText | undefined {
    const record = this.#ports.documentBuffers.retainedRecord(key);
    return record?.projectSessionId === this.#ports.projectSessionId() ? record : undefined;
  }

  #askAboutText(): Promise<'retain' | 'export' | 'discard' | 'cancel'> {
    return this.#ports.internals.choose<'retain' | 'export' | 'discard' | 'cancel'>(t('plugins.recovered.title'), {
      hint: t('plugins.recovered.hint'),
      options: [
        { id: 'retain', label: t('plugins.recovered.retain'), primary: true },
        { id: 'export', label: t('plugins.recovered.export') },
        { id: 'discard', label: t('plugins.recovered.discard'), danger: true },
      ],
      dismissId: 'cancel',
    });
  }

  /** False when the person picked no file. */
  async exportText({ slotId, text }: StoredText): Promise<boolean> {
    const { api } = this.#ports.internals;
    const path = await api.chooseSavePath({ name: `${slotId}.txt` });
    if (path === null) return false;
    await api.writeFile(path, text);
    return true;
  }
}
