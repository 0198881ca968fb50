import { existsSync } from 'node:fs';
import { rename } from 'node:fs/promises';
import path from 'node:path';
import type { PluginDocumentAddress } from '#contracts/plugin-api/views/documents/address.ts';
import type { PluginDocumentReservation } from '#contracts/shared/channels/plugins/plugins.ts';
import type { LongText } from '#contracts/shared/channels/long-text.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import {
  type KeptDraftPieces,
  MAX_TABS,
  type PluginTextsAfterRemoval,
  type SessionSaveResult,
  type SessionSnapshot,
} from '#contracts/shared/workspace/session.ts';
import { withCrossProcessFileLease } from '../../filesystem/durable/file-lease.ts';
import { jsonVersion } from '../../filesystem/durable/json-version.ts';
import { VersionedDocumentStore } from '../../filesystem/durable/versioned-document-store.ts';
import { type AdoptionPorts, adoptMovedState } from './adoption.ts';
import { PluginDocumentReservations } from './document-reservations.ts';
import { DraftFiles, type StoredPieces } from './drafts.ts';
import { WorkspaceLastFolder } from './last-folder.ts';
import { MAX_SESSION_BYTES } from './limits.ts';
import { describeFolder, workspaceMetaDocument } from './meta.ts';
import { sessionAt } from './moved-session.ts';
import {
  assertSentPluginRecovery,
  mergePluginRecovery,
  recoveryListsOf,
  recoveryRecordsOf,
  withoutRemovedPluginViews,
  withStoredPluginLists,
} from './plugin-recovery.ts';
import { PluginRecoveryBudget } from './recovery-budget.ts';
import { sanitizeSession, type StoredSession, type StoredTab } from './sanitize-session.ts';
import { stateKey } from './state-directory.ts';
import { readUninstallMarker } from './uninstall-decisions.ts';

/** What a person let the windows use. A session gives it to its window again at the next start. */
export interface SessionRights {
  mayOpenFolder(folder: string): boolean;
  allowFolder(folder: string): void;
  isPicked(file: string): boolean;
  pick(file: string): void;
}

export interface WorkspaceStorePorts extends AdoptionPorts {
  readonly rights: () => SessionRights;
  /** Whether the window with this owner id still runs, in this process or another. */
  readonly isOwnerAlive: (owner: string) => boolean;
}

const serialised = (value: unknown): string => `${JSON.stringify(value, null, 2)}\n`;

/**
 * Everything that the workbench keeps for a project, in one private directory per folder: its session with
 * the unsaved texts, its settings and secrets. Several windows and processes may work in one project;
 * none of them can drop another's unsaved text.
 */
export class WorkspaceStore {
  readonly root: string;
  readonly documentReservations = new PluginDocumentReservations();
  readonly #recoveryBudget: PluginRecoveryBudget;
  readonly #ports: WorkspaceStorePorts;
  readonly #lastFolder: WorkspaceLastFolder;
  /** The drafts for which a window answers: those it wrote and those it restored. */
  readonly #draftsOfOwner = new Map<string, Set<string>>();
  /** What the drafts that were written in this run consist of. */
  readonly #draftPieces = new Map<string, StoredPieces>();
  /** Folders whose description is up to date in this run. */
  readonly #described = new Set<string>();
  #tail: Promise<unknown> = Promise.resolve();

  constructor(userDataDirectory: string, ports: WorkspaceStorePorts) {
    this.root = path.join(userDataDirectory, 'workspaces');
    this.#ports = ports;
    this.#recoveryBudget = new PluginRecoveryBudget(this.root, (file) => sessionDocument(file).read().value);
    this.#lastFolder = new WorkspaceLastFolder(this.root);
  }

  directoryFor(folder: string | null): string {
    return path.join(this.root, stateKey(folder));
  }

  settingsFileFor(folder: string | null): string {
    return path.join(this.directoryFor(folder), 'settings.json');
  }

  lastFolderSync(): string | null {
    return this.#lastFolder.readSync();
  }

  /** The store's part of showing a folder in a window. Only a window that moved on makes it fail. */
  async activate(folder: string | null, assertCurrent: () => void): Promise<void> {
    if (folder !== null) {
      await adoptMovedState(this.root, this.directoryFor(folder), folder, this.#ports).catch((error: unknown) =>
        console.error('[workspace] could not take over the state of a moved folder:', error),
      );
      assertCurrent();
      // Without a description its settings and secrets would stay behind when the folder is renamed.
      if (!existsSync(this.#metaFile(folder))) await this.#describe(folder);
    }
    await this.#remember(folder, assertCurrent);
    assertCurrent();
  }

  /** Stores a window's session with the project of its first folder, and tells what could not be kept. */
  async saveSession(snapshot: SessionSnapshot, owner: string): Promise<SessionSaveResult> {
    const own = sanitizeSession(snapshot);
    if (!own) throw new TypeError('workspace_session_invalid');
    const folder = own.folders[0] ?? null;
    const commitRecovery = this.documentReservations.captureRecoveryCommit(owner, recoveryRecordsOf(own));
    const result = await this.#queued(folder, async (document) => {
      const stored = await this.#readable(document, folder);
      const drafts = new DraftFiles(this.directoryFor(folder));
      const answersFor = this.#draftsFor(owner);
      for (const tab of own.tabs) if (tab.draft) answersFor.add(tab.draft.id);
      const others = (stored?.tabs ?? []).filter(
        (tab) => tab.draft && tab.owner !== owner && !answersFor.has(tab.draft.id),
      );
      const tabs: StoredTab[] = [...own.tabs.map((tab) => ({ ...tab, owner })), ...others];
      const { merged, ...refusal } = this.#withPluginRecovery(snapshot, own, stored);
      await this.#publish(document, { ...merged, tabs, ...this.#rightsOf(own, others, stored) });
      this.#recoveryBudget.forget(this.directoryFor(folder));
      if (refusal.pluginRefusal === undefined) commitRecovery(recoveryRecordsOf(merged));
      const kept = new Set(tabs.map((tab) => tab.draft?.id));
      const gone = [...answersFor].filter((id) => !kept.has(id));
      await drafts.remove(gone);
      for (const id of gone) {
        answersFor.delete(id);
        this.#draftPieces.delete(id);
      }
      return { ...(await this.#whatWasLost(snapshot, own, drafts)), ...refusal };
    });
    if (folder !== null) await this.#describe(folder);
    await this.#remember(folder);
    return result;
  }

  /**
   * The stored session of a project, for a window that restores it. Unsaved text of windows that still run
   * stays with them.
   */
  async readSession(folder: string | null, owner: string): Promise<SessionSnapshot | null> {
    return this.#queued(folder, async (document) => {
      const stored = await this.#readable(document, folder);
      if (!stored) return null;
      const free = stored.tabs.filter(
        (tab) => !tab.owner || tab.owner === owner || !this.#ports.isOwnerAlive(tab.owner),
      );
      const answersFor = this.#draftsFor(owner);
      for (const tab of free) if (tab.draft) answersFor.add(tab.draft.id);
      const { pickedFiles = [], ...session } = withoutRemovedPluginViews(this.root, stored);
      const rights = this.#ports.rights();
      for (const further of session.folders.slice(1)) rights.allowFolder(further);
      for (const file of pickedFiles) rights.pick(file);
      await new DraftFiles(this.directoryFor(folder)).sweep(new Set(stored.tabs.map((tab) => tab.draft?.id ?? '')));
      return { ...session, tabs: free.map(({ owner: _owner, ...tab }) => tab) };
    });
  }

  /** Unlike `readSession`, it hands nothing over to the window that asks. */
  pluginTextsAfterRemoval(folder: string | null, installations: readonly string[]): Promise<PluginTextsAfterRemoval> {
    return this.#queued(folder, async (document) => {
      const { active, retained } = recoveryListsOf(await this.#readable(document, folder));
      const removed = installations.filter((id) => readUninstallMarker(path.dirname(this.root), id));
      return { removed, retained, hasUnsaved: active.some(({ dirty }) => dirty) };
    });
  }

  /** Forgets what a window had open in a project; other windows' unsaved text stays. */
  async clearSession(folder: string | null, owner: string): Promise<void> {
    await this.saveSession(
      { version: 1, savedAt: Date.now(), folders: folder === null ? [] : [folder], tabs: [], activeGroup: 0 },
      owner,
    );
  }

  /** A draft may keep pieces of the one that was written last under its id. */
  async writeDraft(
    folder: string | null,
    id: string,
    parts: readonly (Uint8Array | KeptDraftPieces)[],
    owner: string,
  ): Promise<void> {
    const before = this.#draftPieces.get(id);
    this.#draftPieces.delete(id);
    this.#draftPieces.set(id, await new DraftFiles(this.directoryFor(folder)).write(id, parts, before));
    this.#draftsFor(owner).add(id);
  }

  readDraft(folder: string | null, id: string): Promise<LongText | null> {
    return new DraftFiles(this.directoryFor(folder)).read(id);
  }

  /** Forgets a window that is gone. Its stored texts wait for whoever opens the project next. */
  releaseOwner(owner: string): void {
    for (const id of this.#draftsOfOwner.get(owner) ?? []) this.#draftPieces.delete(id);
    this.#draftsOfOwner.delete(owner);
  }

  /** Holds room for a plugin's documents before their tab opens. It sees every save that was accepted before it. */
  reservePluginDocuments(windowId: string, requests: readonly PluginDocumentReservation[]): Promise<void> {
    return this.#inTurn(() =>
      this.documentReservations.reserve(windowId, requests, this.#recoveryBudget.storedPluginRecovery()),
    );
  }

  releasePluginDocuments(
    windowId: string,
    addresses: readonly PluginDocumentAddress[],
    disposition?: 'keep-in-session',
  ): Promise<void> {
    return this.#inTurn(() => this.documentReservations.release(windowId, addresses, disposition));
  }

  /** In turn too, so that a reservation which still waits doesn't outlive its window. */
  releasePluginDocumentWindow(windowId: string): void {
    void this.#inTurn(() => this.documentReservations.releaseWindow(windowId));
  }

  #withPluginRecovery(
    sent: SessionSnapshot,
    own: StoredSession,
    stored: StoredSession | null,
  ): { merged: StoredSession; pluginRefusal?: string } {
    const folder = own.folders[0] ?? null;
    try {
      assertSentPluginRecovery(sent, folder);
      const merged = mergePluginRecovery(this.root, stored, own);
      this.#recoveryBudget.reservePluginRecoveryForWrite(this.directoryFor(folder), merged);
      return { merged };
    } catch (error) {
      return { merged: withStoredPluginLists(stored, own), pluginRefusal: (error as Error).message };
    }
  }

  /** A page may name any path in its snapshot: only what the person gave it is stored as given. */
  #rightsOf(
    own: StoredSession,
    others: readonly StoredTab[],
    stored: StoredSession | null,
  ): Pick<StoredSession, 'folders' | 'pickedFiles'> {
    const rights = this.#ports.rights();
    const pathsOf = (tabs: readonly StoredTab[]): string[] => tabs.flatMap((tab) => tab.path ?? []);
    const pickedByOthers = pathsOf(others).filter((file) => stored?.pickedFiles?.includes(file));
    return {
      folders: own.folders.filter((folder, index) => index === 0 || rights.mayOpenFolder(folder)),
      pickedFiles: [...new Set([...pathsOf(own.tabs).filter((file) => rights.isPicked(file)), ...pickedByOthers])],
    };
  }

  #draftsFor(owner: string): Set<string> {
    const known = this.#draftsOfOwner.get(owner) ?? new Set();
    this.#draftsOfOwner.set(owner, known);
    return known;
  }

  /** One writer at a time, in this process by the queue and among processes by the file's lease. */
  #queued<T>(folder: string | null, work: (document: VersionedDocumentStore<StoredSession>) => Promise<T>): Promise<T> {
    const file = this.#sessionFile(folder);
    return this.#inTurn(() => withCrossProcessFileLease(file, () => work(sessionDocument(file))));
  }

  #inTurn<T>(work: () => T | Promise<T>): Promise<T> {
    const run = this.#tail.then(work);
    this.#tail = run.catch(() => undefined);
    return run;
  }

  #metaFile(folder: string): string {
    return path.join(this.directoryFor(folder), 'meta.json');
  }

  #sessionFile(folder: string | null): string {
    return path.join(this.directoryFor(folder), 'session.json');
  }

  /**
   * The stored session. One that this build can't read is set aside, so that new work can be stored; the unsaved texts
   * lie in files of their own and come back from there.
   */
  async #readable(
    document: VersionedDocumentStore<StoredSession>,
    folder: string | null,
  ): Promise<StoredSession | null> {
    const { status, value } = document.readUnderLease();
    if (status === 'damaged' || status === 'future') {
      const file = this.#sessionFile(folder);
      const aside = `${file}.${status}-${Date.now()}`;
      await rename(file, aside);
      console.error(`[workspace] the stored session could not be read and was kept as ${aside}`);
      const rescued = rescuedSession(folder, await new DraftFiles(this.directoryFor(folder)).list());
      if (rescued) await this.#publish(document, rescued);
      return rescued;
    }
    return value && sessionAt(folder, value);
  }

  async #publish(document: VersionedDocumentStore<StoredSession>, session: StoredSession): Promise<void> {
    const result = await document.replaceUnderLease(() => serialised(session));
    if (result && !result.ok) throw new Error('workspace_session_unreadable');
  }

  async #whatWasLost(sent: SessionSnapshot, kept: StoredSession, drafts: DraftFiles): Promise<SessionSaveResult> {
    const unsaved = kept.tabs.filter((tab) => tab.draft);
    const stored = await Promise.all(unsaved.map((tab) => drafts.exists(tab.draft!.id)));
    return {
      lostDrafts: unsaved.filter((_tab, index) => !stored[index]).map((tab) => tab.title),
      droppedTabs: Math.max(0, sent.tabs.length - Math.max(MAX_TABS, kept.tabs.length)),
    };
  }

  /** A convenience for the next start: whatever goes wrong with it must not cost the session. */
  async #remember(folder: string | null, assertCurrent?: () => void): Promise<void> {
    await this.#lastFolder.write(folder, assertCurrent).catch(() => undefined);
  }

  /** Once a run: it asks the version control for the repository. */
  async #describe(folder: string): Promise<void> {
    if (this.#described.has(folder)) return;
    this.#described.add(folder);
    try {
      const meta = await describeFolder(folder, await this.#ports.repositoryOf(folder));
      await workspaceMetaDocument(this.#metaFile(folder)).publish(serialised(meta));
    } catch (error) {
      console.error('[workspace] could not describe the project directory:', error);
    }
  }
}

function sessionDocument(file: string): VersionedDocumentStore<StoredSession> {
  return new VersionedDocumentStore({
    file,
    maxBytes: MAX_SESSION_BYTES,
    schema: { version: 1, storedVersion: jsonVersion, parse: (text) => sanitizeSession(JSON.parse(text)) },
    mode: 0o600,
    directoryMode: 0o700,
  });
}

/** What remains of a session without its list: texts whose names nobody knows any more. */
function rescuedSession(folder: string | null, draftIds: readonly string[]): StoredSession | null {
  if (draftIds.length === 0) return null;
  const tabs = draftIds.map((id, index): StoredTab => {
    const draft = { id, baseRevision: null, encoding: 'utf8', eol: 'lf' } as const;
    return {
      kind: 'untitled',
      title: t('tabs.untitledTitle', { index: index + 1 }),
      group: 0,
      active: index === 0,
      draft,
    };
  });
  const folders = folder === null ? [] : [folder];
  return { version: 1, savedAt: Date.now(), folders, tabs, activeGroup: 0, isRescued: true };
}
