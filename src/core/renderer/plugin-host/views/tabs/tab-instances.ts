/*
 * Opens, finds, restores and closes the tabs of one running plugin. Requests from the plugin or
 * the workbench and entries held from a session all end in #openTabNow, which reserves document
 * slots, puts the tab in the map and lets the workbench draw it. Openings that need document slots
 * run one after another on a shared promise chain, and close and activate messages wait for that
 * chain. A close comes back through the workbench's dispose callback, which first hands a tab
 * whose text must be kept to the held tabs, then takes it out of the map.
 */
import { pluginValueMatches } from '#contracts/plugin-api/contracts/value-matching.ts';
import { pluginDeclaredViews, type PluginDeclaredView } from '#contracts/plugin-api/views/declarations.ts';
import type { PluginViewLayoutEntry, PluginViewSnapshot } from '#contracts/plugin-api/views/layout.ts';
import type { PluginViewRecordResult } from '#contracts/plugin-api/views/records/record.ts';
import { pluginViewRestoreDeclaration, restorePluginViewRecord } from '#contracts/plugin-api/views/records/snapshot.ts';
import type { PluginViewParams } from '#contracts/plugin-api/views/state.ts';
import type { PluginMessage } from '#contracts/plugin-api/workers/messages/table.ts';
import type { PluginDocumentReservation } from '#contracts/shared/channels/plugins/plugins.ts';
import { canonicalJson2 } from '#contracts/shared/json/canonical.ts';
import { sha256Hex } from '#contracts/shared/json/sha256.ts';
import { resolveLocalizedText, type LocalizedText } from '#contracts/shared/i18n/localized-text.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import { pluginErrorText } from '#core/shared/plugin-api/workers/error-text.ts';
import type { CaptureJoin } from '../../../application/tabs/tab-close.ts';
import type { PluginPackageReplacement, PluginRestoringViews } from '../../activation/runtimes/view-recovery.ts';
import type { OwnDocuments } from '../documents/own-documents.ts';
import type { ViewHost, ViewHostFacet } from '../host/contract.ts';
import { accepted } from '../refusals.ts';
import type { PersistableView, TabInstancePorts } from './contract.ts';

type TabRequest = Pick<PluginMessage<'tab-open'>, 'localId' | 'templateId' | 'params' | 'identityKey'> & {
  readonly title: LocalizedText;
};

interface TabInstance {
  readonly viewId: string;
  readonly title: LocalizedText;
  /** A tab without one is in no session. */
  readonly template: PluginDeclaredView | undefined;
  /**
   * Changes when a later request matches this tab, so messages find it by the id of the latest
   * request.
   */
  localId: string;
  /** Empty until the workbench has made the tab. */
  tabId: string;
  /** The person knows that no session keeps it. */
  notDurable?: boolean;
}

/** The tabs of one generation of a plugin. */
export class TabInstances implements ViewHostFacet, PluginRestoringViews {
  readonly messages: NonNullable<ViewHostFacet['messages']> = {
    'tab-open': (request) => this.openTab(request),
    'tab-close': ({ localId }) => this.#inTurn(localId, ({ tabId }) => this.#ports.workbench.requestCloseTab(tabId)),
    'tab-activate': ({ localId }) => this.#inTurn(localId, (tab) => this.#activate(tab, this.#isForeground)),
  };
  readonly #host: ViewHost;
  readonly #documents: OwnDocuments;
  readonly #ports: TabInstancePorts;
  readonly #templates: ReadonlyMap<string, PluginDeclaredView>;
  /** By view id, in the order opened. */
  readonly #tabs = new Map<string, TabInstance>();
  /**
   * By operation id, the record ids of the tabs that the replacement can't carry over.
   */
  readonly #incompatibleRecords = new Map<string, string[]>();
  /** Tabs with document slots open one at a time. Never fails. */
  #tabOpenTail: Promise<unknown> = Promise.resolve();
  #hasTakenHeld = false;

  constructor(host: ViewHost, documents: OwnDocuments, ports: TabInstancePorts) {
    this.#host = host;
    this.#documents = documents;
    this.#ports = ports;
    const tabs = pluginDeclaredViews(host.ports.manifest).filter(({ surface }) => surface === 'tab');
    this.#templates = new Map(tabs.map((template) => [template.id, template]));
  }

  /** Settles when the tabs that were asked for so far are open, or have failed. */
  get settled(): Promise<unknown> {
    return this.#tabOpenTail;
  }

  /** Brings the tab forward when it is open already, and reopens one that was closed with its text kept. */
  async openTab(request: TabRequest, takesFocus = this.#isForeground): Promise<void> {
    // An undeclared template or unfit params reject the call, while a failure of the opening
    // itself is reported to the person and the call still resolves. The default of takesFocus is
    // read at the call, so a wait in the chain doesn't change it.
    const { templateId, params = {} } = request;
    const template = templateId === undefined ? undefined : this.#templates.get(templateId);
    if (templateId !== undefined && !template) throw new Error(`view_not_declared: no tab "${templateId}" is declared`);
    assertParams(template, params);
    // A plugin that opens a tab as it starts means the one that it had.
    this.restoreHeld();
    // The search for a matching tab runs when the turn comes, not now. A tab with document slots
    // that restoreHeld has just queued comes earlier in the chain, so it is found open and isn't
    // opened twice.
    const open = () => this.#openRequested(request, template, takesFocus);
    await (template?.documentSlots?.length ? this.#chain(open) : open()).catch((error: unknown) => {
      if (this.#host.disposed) return;
      const title = resolveLocalizedText(request.title);
      this.#host.ports.reportBlocked(t('pluginTabs.notOpened', { title, error: pluginErrorText(error) }));
    });
  }

  /** As the workbench asks for it. False when the plugin declares no such tab. */
  async openDeclaredTab(templateId: string, params: PluginViewParams, takesFocus: boolean): Promise<boolean> {
    const template = this.#templates.get(templateId);
    if (!template) return false;
    // Equal params give the same key, so asking again with them finds the open tab. Other params
    // give another key and another tab, unless the template is 'single'.
    const identityKey = sha256Hex(canonicalJson2(params));
    const localId = `${templateId}:${identityKey}`;
    await this.openTab({ localId, title: template.title, templateId, params, identityKey }, takesFocus);
    return true;
  }

  async closeViewInstance(viewId: string): Promise<boolean> {
    const { tabId } = this.#declared(viewId);
    if (!this.#isForeground) throw new Error('view_background_forbidden: closing a tab requires a foreground action');
    // Asked for before the close, because closing unmounts the view; the wait itself starts once
    // the tab is gone.
    const retired = this.#documents.awaitRetiredViewDocuments(viewId);
    await this.#ports.workbench.requestCloseTab(tabId);
    // A tab still in the map after the request was not closed, and the answer is false.
    if (this.#tabs.has(viewId)) return false;
    await retired();
    return true;
  }

  /**
   * Unfit params throw before the record is touched, while a refusal by the names, such as for the
   * revision, comes back as a result.
   */
  updateViewInstance(viewId: string, expectedRevision: number, params: unknown) {
    assertParams(this.#declared(viewId).template, params);
    return this.#written(this.#host.names.updateParams(viewId, expectedRevision, params));
  }

  commitRestore(viewId: string, expectedRevision: number, state: unknown) {
    this.#declared(viewId);
    return this.#written(this.#host.names.commitRestore(viewId, expectedRevision, state, this.#host.ports.clock.now()));
  }

  ownsTab(tabId: string): boolean {
    return this.#find((tab) => tab.tabId === tabId) !== undefined;
  }

  /**
   * A tab of someone else has nothing here to object, so the answer is true. The wait for retired
   * documents is handed over before the person can be asked about the text.
   */
  async prepareCloseOwnDocuments(tabId: string, capture?: CaptureJoin): Promise<boolean> {
    const tab = this.#find((each) => each.tabId === tabId);
    if (!tab) return true;
    capture?.(this.#documents.awaitRetiredViewDocuments(tab.viewId));
    return this.#documents.prepareClose(tab.viewId, resolveLocalizedText(tab.title));
  }

  persistableViews(): PersistableView[] {
    const { names, ports } = this.#host;
    return [...this.#tabs.values()].flatMap((tab) => {
      if (!tab.template) return [];
      const result = names.snapshot(tab.viewId);
      // Must be worked out before notDurable is overwritten. A tab whose snapshot fails twice,
      // succeeds, then fails again is reported at the first and the last failure, not at the
      // second.
      const isNews = !result.ok && !tab.notDurable;
      tab.notDurable = !result.ok;
      if (isNews) ports.reportBlocked(`${ports.pluginId}: a tab is not kept in the session (${result.reason})`);
      return result.ok ? [{ tabId: tab.tabId, record: result.snapshot }] : [];
    });
  }

  /** Reopens, once, the tabs that waited for this generation. */
  restoreHeld(): void {
    if (this.#hasTakenHeld || this.#host.disposed) return;
    // Set before anything is opened, so a later call, such as the one in openTab, finds nothing to
    // do.
    this.#hasTakenHeld = true;
    const entries = this.#ports.held.take();
    // With 3 entries taken and 2 accepted, one tab has no way back, and its texts must be given
    // up.
    if (this.restoreViews(entries) < entries.length) this.#ports.tabsGivenUp();
  }

  /**
   * Answers how many entries were opened or queued. Entries of another installation, already
   * bound, without a declared template or with params that no longer fit are skipped and not
   * counted; a disposed host opens none.
   */
  restoreViews(entries: readonly PluginViewLayoutEntry[]): number {
    const { ports, names } = this.#host;
    let opened = 0;
    for (const entry of this.#host.disposed ? [] : entries) {
      const { recordId, templateId, params } = entry.record;
      const template = this.#templates.get(templateId);
      if (entry.installation !== ports.installationTag || names.isBound(recordId)) continue;
      if (!template || !paramsFit(template, params)) continue;
      // It stays in the layout until it is open.
      this.#ports.held.hold(entry);
      // Checked when the turn comes: by then the entry may have left the layout, or a request may
      // have opened the same record.
      const isWanted = (): boolean => this.#ports.held.all().includes(entry) && !names.isBound(recordId);
      const open = async () => isWanted() && this.#reopen(entry, template);
      const isChained = Boolean(template.documentSlots?.length);
      (isChained ? this.#chain(open) : open()).catch((error: unknown) =>
        console.error(`[plugin ${ports.pluginId}] a tab from the last session did not reopen:`, error),
      );
      // A queued opening counts although its outcome is still open; if it fails later, #openTabNow
      // decides whether the texts are given up. Without slots the opening has run already, and the
      // binding tells whether it worked.
      if (isChained || names.isBound(recordId)) opened += 1;
    }
    return opened;
  }

  /**
   * Asks the documents of each declared tab whether they fit the new slots. The first refusal
   * answers false and records nothing under the operation id.
   */
  async prepareDocumentReplacement({ removed, templates }: PluginPackageReplacement, opId?: string): Promise<boolean> {
    const incompatible: string[] = [];
    for (const { viewId, template } of this.#tabs.values()) {
      if (!template) continue;
      const { recordId } = this.#host.names.identity(viewId);
      // Object.hasOwn keeps an id such as "constructor" from matching an inherited property.
      // Undefined means that the template is gone; an empty list means that it stays without
      // slots, and then outcome.fits alone decides.
      const slots = !removed && Object.hasOwn(templates, template.id) ? templates[template.id] : undefined;
      const outcome = await this.#documents.prepareReplacement(viewId, slots ?? [], opId);
      if (!outcome) return false;
      if (!slots || !outcome.fits) incompatible.push(recordId);
    }
    if (opId !== undefined) this.#incompatibleRecords.set(opId, incompatible);
    return true;
  }

  /** Answers them once. */
  replacementIncompatibleRecords(opId: string): readonly string[] {
    const records = this.#incompatibleRecords.get(opId) ?? [];
    this.#incompatibleRecords.delete(opId);
    return records;
  }

  /** The tabs close without a question, and wait in the layout for the plugin's next generation. */
  async closing(): Promise<void> {
    // Must come before the loop, because closing a tab takes it out of the map that
    // persistableViews reads.
    this.#ports.held.capture(this.persistableViews());
    for (const { tabId } of this.#tabs.values()) {
      try {
        this.#ports.workbench.closeTab(tabId);
      } catch (error) {
        // One tab that fails to close doesn't keep the others open.
        console.error(`[plugin ${this.#host.ports.pluginId}] tab close failed:`, error);
      }
    }
    await this.#tabOpenTail;
  }

  get #isForeground(): boolean {
    return this.#host.ports.actions.foreground;
  }

  /**
   * Activates a matching open tab, else reopens a matching held one, else makes a new one, in that
   * order.
   */
  async #openRequested(request: TabRequest, template: PluginDeclaredView | undefined, takesFocus: boolean) {
    const { localId, title, templateId = localId, params, identityKey = null } = request;
    const { names } = this.#host;
    // A 'single' template matches whatever the key is; otherwise the keys must be equal, and a
    // null key matches nothing. Without a template nothing matches here, and the local id decides
    // below.
    const isMeant = (record: Pick<PluginViewSnapshot, 'templateId' | 'identityKey'>): boolean =>
      record.templateId === template?.id &&
      (template.instances === 'single' || (identityKey !== null && record.identityKey === identityKey));
    const siblings = [...this.#tabs.values()].filter((tab) => tab.template === template);
    const open = siblings.find(
      (tab) => isMeant(names.identity(tab.viewId)) || (!identityKey && tab.localId === localId),
    );
    // The tab takes over the new local id, so that later close and activate messages with it find
    // the tab.
    if (open) return this.#activate(Object.assign(open, { localId }), takesFocus);
    // Reached when no open tab matched, so bringing one forward works at the limit too. With
    // maxInstances 2 and two open, a third key is refused; without a limit Infinity lets it pass.
    if (siblings.length >= (template?.maxInstances ?? Infinity)) {
      throw new Error(`view_instance_limit: at most ${template?.maxInstances} of these tabs are open at once`);
    }
    const kept = template && this.#ports.held.all().find(({ record }) => isMeant(record));
    // A function, so that no new identity is minted when a held record is reopened.
    const mint = (): string => names.mint(templateId, params, pluginViewRestoreDeclaration(template), identityKey);
    const tab = await (kept
      ? this.#reopen(kept, template, { localId, title })
      : this.#openTabNow({ viewId: mint(), localId, title, template, tabId: '' }));
    if (takesFocus) this.#activate(tab, true);
  }

  /**
   * With a request the tab takes its local id and title and opens like a new one. Without one it
   * goes by the template, and returns to its former group and active state.
   */
  async #reopen(entry: PluginViewLayoutEntry, template: PluginDeclaredView, asked?: TabRequest): Promise<TabInstance> {
    const { names, ports } = this.#host;
    const { record, dropReason } = accepted(
      restorePluginViewRecord(entry.record, pluginViewRestoreDeclaration(template)),
    );
    if (dropReason !== null) console.warn(`[plugin ${ports.pluginId}] a tab lost its restore state: ${dropReason}`);
    const { localId, title } = asked ?? { localId: template.id, title: template.title };
    return this.#openTabNow({ viewId: names.bind(record), localId, title, template, tabId: '' }, entry, !asked);
  }

  /** Without document slots it has opened when it returns. */
  async #openTabNow(tab: TabInstance, entry?: PluginViewLayoutEntry, inPlace = false): Promise<TabInstance> {
    const { viewId, title, template } = tab;
    const { workbench, held } = this.#ports;
    const { recordId, templateId: key } = this.#host.names.identity(viewId);
    // Reads tab.tabId at each call, since the id is still empty when this is handed to the
    // documents.
    const showDirty = (): void => workbench.setDirty(tab.tabId, this.#documents.isDirty(viewId));
    let reserved: readonly PluginDocumentReservation[] = [];
    let isPastWaiting = false;
    try {
      if (template?.documentSlots?.length) reserved = await this.#documents.reserve(recordId, template.documentSlots);
      // The plugin may have stopped during the reservation. Throwing before the drop keeps the
      // entry held, and the catch gives the slots back.
      if (this.#host.disposed) throw new Error('the plugin stopped');
      // A tab that the host refused stays held: another window may have it.
      held.drop(recordId);
      // From here the entry is no longer held, so a failure means that the tab won't come back.
      isPastWaiting = true;
      const documents = reserved.length > 0 && { documents: this.#documents.attach(viewId, reserved, showDirty) };
      // The slots now belong to the attached documents, and the catch must not release them as
      // well.
      reserved = [];
      // Before the workbench is called, because it may render or dispose the tab before it returns
      // the id.
      this.#tabs.set(viewId, tab);
      tab.tabId = workbench.openPluginTab({
        title,
        activate: inPlace && entry?.active === true,
        ...(inPlace && entry && { restoreGroup: entry.group }),
        render: (pane) => void this.#host.mount(viewId, pane, { kind: 'tab', key, ...documents }),
        dispose: () => this.#closed(tab),
      });
    } catch (error) {
      this.#host.unmount(viewId);
      if (entry && isPastWaiting) this.#ports.tabsGivenUp();
      if (reserved.length > 0) await this.#documents.unreserve(reserved);
      throw error;
    }
    // A text that came back with the tab may be unsaved already, and the tab's id is known only
    // now.
    showDirty();
    if (template) this.#ports.layoutChanged();
    return tab;
  }

  #closed({ viewId, tabId, template }: TabInstance): void {
    const keepsText = !this.#host.disposed && this.#documents.keepsText(viewId);
    // Before the delete, because persistableViews finds the tab in the map. A disposed host
    // captures nothing here.
    if (keepsText) this.#ports.held.capture(this.persistableViews().filter((view) => view.tabId === tabId));
    this.#tabs.delete(viewId);
    this.#host.unmount(viewId);
    if (template) this.#ports.layoutChanged();
  }

  #activate({ tabId }: TabInstance, takesFocus: boolean): void {
    this.#ports.workbench.activatePluginTab(tabId, takesFocus);
  }

  /**
   * A refusal is returned as it is and doesn't mark the layout as changed.
   */
  #written(result: PluginViewRecordResult) {
    if (!result.ok) return { ...result };
    this.#ports.layoutChanged();
    return { ok: true, revision: result.revision };
  }

  #chain<Value>(open: () => Promise<Value>): Promise<Value> {
    // The caller sees the failure through opening, while the tail swallows it, so the next opening
    // still runs.
    const opening = this.#tabOpenTail.then(open);
    this.#tabOpenTail = opening.catch(() => undefined);
    return opening;
  }

  /** After the openings that were asked for before. */
  async #inTurn(localId: string, act: (tab: TabInstance) => unknown): Promise<void> {
    // Waits for the tail as it is at the call, so a close sent right after an open finds the tab.
    // A local id without a tab is ignored.
    await this.#tabOpenTail;
    const tab = this.#find((each) => each.localId === localId);
    if (tab) await act(tab);
  }

  #find(matches: (tab: TabInstance) => boolean): TabInstance | undefined {
    return this.#tabs.values().find(matches);
  }

  /**
   * A tab opened without a template is refused just like an unknown view id.
   */
  #declared(viewId: string): TabInstance {
    const tab = this.#tabs.get(viewId);
    if (!tab?.template) throw new Error('invalid_view_id: no declared tab is bound to this runtime view');
    return tab;
  }
}

/**
 * Without a template or a schema, whatever params are given fit.
 */
function paramsFit(template: PluginDeclaredView | undefined, params: unknown): boolean {
  return !template?.paramsSchema || pluginValueMatches(params, template.paramsSchema);
}

function assertParams(template: PluginDeclaredView | undefined, params: unknown): void {
  if (!paramsFit(template, params)) throw new Error('view_params_invalid: params do not match the declared schema');
}
